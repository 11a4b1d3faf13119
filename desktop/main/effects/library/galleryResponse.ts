// Serves effect folders to the pages that play them: the built player, and the fonts and pictures it draws with.

import { readFileSync } from 'node:fs'
import { extname, join } from 'node:path'
import { leadsInto } from '../../../../shared/node/realPlace'
import { PICTURE_TYPES } from '../../../../shared/pictureTypes'
import { pointedPage } from '../../../../shared/playerPage'
import { fileResponse, notFound } from '../../../shell/fileResponse'
import type { RyAnswer, RyRequest } from '../../../shell/shell'
import { fileMemo } from '../../base/fileMemo'
import { isInside } from '../../base/folders'
import { reportUnless } from '../../base/report'
import { exposeTemplate } from './exposeTemplate'
import type { Effect } from './scanEffects'

/** What pages of effects load, by the ending of its file. */
export const EFFECT_FILE_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  ...PICTURE_TYPES,
  '.otf': 'font/otf',
  '.ttf': 'font/ttf',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}
const AREAS = ['live', 'public', 'preview']

export function createGalleryResponse(deps: {
  find: (id: string) => Pick<Effect, 'dir'> | null
  /** What a page gets before and after the effect's own code: others may lead its player, or draw it. */
  pageScripts: { first: () => Promise<string>; last: () => Promise<string> }
}) {
  const staged = new Map<string, string>()
  const exposed = fileMemo(file => exposeTemplate(readFileSync(file, 'utf8')))

  async function galleryResponse(request: Pick<RyRequest, 'path' | 'range'>): Promise<RyAnswer> {
    const parts = decoded(request.path)
    const [key = '', area = '', ...rest] = parts ?? []
    const type = EFFECT_FILE_TYPES[extname(rest.at(-1) ?? '').toLowerCase()]
    if (!AREAS.includes(area) || !type) return notFound
    const folder = staged.get(key) ?? deps.find(key)?.dir
    if (!folder) return notFound
    const areaDir = join(folder, area)
    const file = join(areaDir, ...rest)
    // A link may lead from one file of the effect to another, and nowhere else.
    if (!isInside(areaDir, file) || !leadsInto(folder, file)) return notFound
    try {
      const answer = fileResponse(file, type, request)
      if (answer.status === 404) return notFound
      const headers = { ...answer.headers, 'cache-control': 'no-cache' }
      const text = area === 'live' && rest.length === 1 ? await pageText(key, rest[0]!, file) : null
      if (text === null) return { ...answer, headers }
      return { status: 200, headers: { 'content-type': type, 'cache-control': 'no-cache' }, body: text }
    } catch (error) {
      reportUnless('gone', 'Serving a file of an effect', error)
      return notFound
    }
  }

  async function pageText(key: string, name: string, file: string): Promise<string | null> {
    if (name === 'live.js') return `${await deps.pageScripts.first()}${exposed(file)}`
    if (name !== 'index.html') return null
    // Whatever id the page was built with: its fonts and pictures lie where it is served from.
    return `${pointedPage(readFileSync(file, 'utf8'), key)}<script>${await deps.pageScripts.last()}</script>`
  }

  /** Serves a folder outside of the library under a key of its own. Answers how to end that. */
  function serveStaged(key: string, folder: string): () => void {
    staged.set(key, folder)
    return () => void staged.delete(key)
  }

  return { galleryResponse, serveStaged }
}

function decoded(path: string): string[] | null {
  try {
    return path.split('/').filter(Boolean).map(decodeURIComponent)
  } catch {
    return null // no address that we made
  }
}
