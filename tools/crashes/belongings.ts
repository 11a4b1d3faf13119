// All that the member has, as a list that can be compared: what the screens show, and the files behind it.

import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import type { Bridge } from '../../desktop/bridge/contract'
import type { Project } from '../../shared/server/projects'
import type { DrivenPage } from '../drivenPage'

declare const lumaquill: Bridge

/**
 * By path below the projects root: what a file holds, and what the core keeps for a project elsewhere. What no screen shows is marked as "unseen", and what lies elsewhere
 * in the home folder as "elsewhere".
 */
export type Belongings = Readonly<Record<string, string>>

/** Built from the member's files, and built again when it is missing; and copies that only an undo needs. */
const MADE_ANEW = /^Effects\/.*\/(live|preview)\/|^\.lumaquill\//

export async function belongingsOf(page: DrivenPage, home: string): Promise<Belongings> {
  for (;;)
    try {
      return await look(page, home)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error // else it moved under the look
    }
}

async function look(page: DrivenPage, home: string): Promise<Belongings> {
  const { root, shown, kept, missing } = await page.evaluate(async () => {
    const { json } = await lumaquill.api('GET', '/api/projects')
    const local = await lumaquill.localProjects()
    const listed = (json.projects as Project[]).map(({ id }) => id)
    const ids = new Set([...listed, ...Object.keys(local).filter(id => local[id]!.pending)])
    const kept: [folder: string, what: string, is: unknown][] = []
    for (const id of ids) {
      const folder = local[id]?.dir
      if (!folder) continue
      const found = await lumaquill.segments(id)
      if (found && 'elements' in found) kept.push([folder, 'elements', found.elements])
      const choices = await lumaquill.unsentChoices(id)
      if (choices) kept.push([folder, 'choices', choices])
    }
    const effects = await lumaquill.galleryEffects('en')
    return {
      root: await lumaquill.projectsRoot(),
      shown: [...[...ids].map(id => local[id]?.dir ?? ''), ...effects.map(({ folder }) => folder)],
      kept,
      missing: [...ids].filter(id => !local[id]?.exists),
    }
  })
  const has: Record<string, string> = Object.fromEntries(missing.map(id => [`no video: ${id}`, '']))
  for (const [folder, what, is] of kept) has[`${relative(root, folder)}/${what}`] = JSON.stringify(is)
  for (const file of filesBelow(root)) {
    const path = relative(root, file)
    if (MADE_ANEW.test(path)) continue
    const isSeen = path.split('/').length < 3 || shown.some(folder => file.startsWith(`${folder}/`))
    has[isSeen ? path : `unseen: ${path}`] = whatIsIn(file)
  }
  const places = readdirSync(home).filter(name => !name.startsWith('.'))
  for (const file of places.flatMap(name => filesBelow(join(home, name))))
    if (!file.startsWith(`${root}/`)) has[`elsewhere: ${relative(home, file)}`] = whatIsIn(file)
  return has
}

/** Hidden ones too: a leftover of gigabytes is no less of a loss for being out of sight. */
const filesBelow = (folder: string): string[] =>
  readdirSync(folder, { withFileTypes: true }).flatMap(entry => {
    const path = join(folder, entry.name)
    return entry.isDirectory() ? filesBelow(path) : [path]
  })

export function whatIsIn(file: string): string {
  if (file.endsWith('/project.json')) {
    // An id is made up anew for each project.
    const { id, ...meta } = JSON.parse(readFileSync(file, 'utf8')) as Record<string, unknown>
    return JSON.stringify(meta)
  }
  return holding(readFileSync(file))
}
/** How the belongings name a file with this in it. */
export const holding = (content: string | Buffer) =>
  `${Buffer.byteLength(content)} bytes, ${createHash('sha1').update(content).digest('hex')}`

/** What one has and the other has not, or has otherwise. Empty when they are equal. */
export function differences(expected: Belongings, found: Belongings): string[] {
  const paths = [...new Set([...Object.keys(expected), ...Object.keys(found)])].sort()
  return paths.flatMap(path => {
    if (expected[path] === found[path]) return []
    return `${path}: ${found[path] ?? 'missing'}${path in expected && path in found ? `, not ${expected[path]}` : ''}`
  })
}
