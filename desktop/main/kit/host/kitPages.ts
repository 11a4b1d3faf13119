// Pages without a window in which the kit measures: each reaches its own files and nothing else.

import { extname, join } from 'node:path'
import { leadsInto } from '../../../../shared/node/realPlace'
import { decodedPath, fileResponse, notFound } from '../../../shell/fileResponse'
import type { OffscreenPage, RyAnswer, RyRequest, Shell } from '../../../shell/shell'
import { isInside } from '../../base/folders'
import { shut } from '../../effects/drawing/effectStage'
import { EFFECT_FILE_TYPES } from '../../effects/library/galleryResponse'
import type { KitPage, KitServices } from '../protocol'

const FIRST_SIZE = { widthPx: 320, heightPx: 240 }

/** Runs in a page: after it, the page is drawn at its new size. */
const SETTLE =
  'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done))))'

/** Counted for as long as the core runs: no page ever answers to the id of an earlier one. */
let serial = 0

type PageServices = Pick<KitServices, 'open' | 'evaluate' | 'size' | 'shot' | 'close'>

/** The pages of one run. `end` closes those that it left open. */
export function createKitPages(
  openOffscreen: Shell['openOffscreen'],
): PageServices & { end: () => Promise<void> } {
  const pages = new Map<string, OffscreenPage>()
  // Set by `end`, for pages that are still being opened then: they are not in `pages` yet, so
  // `end` can't close them itself.
  let ended = false

  function pageOf(id: string): OffscreenPage {
    const page = pages.get(id)
    if (!page) throw new Error('the page is closed')
    return page
  }

  return {
    async open(page) {
      const id = `k${++serial}`
      // The id is also the host of the page's address, so a request for any other host finds
      // nothing.
      const serve = (request: RyRequest) => (request.host === id ? answerOf(page, request) : notFound)
      const opened = await openOffscreen({ ...FIRST_SIZE, density: 1, serve })
      try {
        // When the run ended during the wait above, this throws, and the catch below shuts the new
        // page.
        if (ended) throw new Error('the page is closed')
        // Entered before loading, so that `end` can also close a page that is still loading.
        pages.set(id, opened)
        opened.onGone(() => pages.delete(id))
        await opened.load(`ry://${id}/`)
        return id
      } catch (error) {
        pages.delete(id)
        await shut(opened)
        throw error
      }
    },
    evaluate: async ({ id, code }) => pageOf(id).evaluate(code),
    async size({ id, width, height }) {
      const page = pageOf(id)
      await page.resize({ widthPx: width, heightPx: height })
      await page.evaluate(SETTLE)
    },
    async shot({ id, width, height }) {
      const picture = await pageOf(id).captureRgba({ x: 0, y: 0, width, height })
      // The caller gets exactly the size it asked for or an error, never a picture of another
      // size.
      if (picture.width !== width || picture.height !== height) {
        throw new Error(`drawn at ${picture.width}×${picture.height}, not ${width}×${height}`)
      }
      return picture
    },
    async close({ id }) {
      const page = pages.get(id)
      // Taken out before the wait, so a second `close` or an `end` in the meantime doesn't close
      // it again. An unknown id is passed over quietly.
      pages.delete(id)
      await page?.close()
    },
    async end() {
      ended = true
      const open = [...pages.values()]
      pages.clear()
      await Promise.all(open.map(shut))
    },
  }
}

/**
 * The order decides which source answers: the page itself at `/`, then `texts`, then `dirs`, and
 * `files` last.
 */
export function answerOf({ html, texts, files, dirs }: KitPage, request: RyRequest): RyAnswer {
  const path = decodedPath(request.path)
  const text = (type: string, body: string): RyAnswer => ({
    status: 200,
    headers: { 'content-type': type },
    body,
  })
  if (path === null) return notFound
  if (path === '/') return text('text/html; charset=utf-8', html)
  if (Object.hasOwn(texts, path)) return text('text/javascript; charset=utf-8', texts[path]!)
  // Each key of `dirs` is the beginning of a path that its folder stands for: with `/font/` for
  // `/a`, the path `/font/b.ttf` becomes `/a/b.ttf`. `join` resolves any `..` in the rest, so the
  // result is checked against the folder afterwards.
  const inDirs = Object.entries(dirs).flatMap(([beginning, dir]) => {
    const file = join(dir, path.slice(beginning.length))
    return path.startsWith(beginning) && isInside(dir, file) && leadsInto(dir, file) ? [file] : []
  })
  // Where several folders match, the one listed last wins, so a narrower beginning has to come
  // after a wider one.
  const file = inDirs.at(-1) ?? (Object.hasOwn(files, path) ? files[path] : undefined)
  if (file === undefined) return notFound
  const type = EFFECT_FILE_TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
  return fileResponse(file, type, request)
}
