import { createHash } from 'node:crypto'
import { type Dirent, readdirSync, type Stats } from 'node:fs'
import { join } from 'node:path'
import { isUnfinished } from '../../../../shared/node/wholeFile'
import { orReport, reportUnless } from '../../base/report'
import { statsOf } from '../../base/statsOf'
import { EFFECT_META, TEMPLATE } from './effectFiles'
import { digestOf, isUnreadFilm, readAhead } from './fileDigests'

/** What one walk over an effect's sources finds. Pass it on, and hash, build need and view share the walk. */
export type SourceWalk = {
  /** Relative to the folder, with "/" between parts, sorted by code unit. */
  paths: string[]
  files: ReadonlyMap<string, Stats>
  /** Equal as long as no file was added, removed, resized or touched. */
  signature: string
}

// Not sources at the top of an effect folder: its identity and what is made from the sources.
const OWN_OUTPUT = new Set([EFFECT_META, 'live', 'preview', 'output', 'node_modules'])

export function sourceFiles(folder: string): string[] {
  const files: string[] = []
  const walk = (inside: string) => {
    let entries: Dirent[]
    try {
      entries = readdirSync(join(folder, inside), { withFileTypes: true })
    } catch (error) {
      reportUnless('gone', 'Listing the sources of an effect', error)
      return
    }
    for (const entry of entries) {
      if (
        entry.name.startsWith('.') ||
        isUnfinished(entry.name) ||
        (inside === '' && OWN_OUTPUT.has(entry.name))
      )
        continue
      if (entry.isDirectory()) walk(`${inside}${entry.name}/`)
      else if (entry.isFile()) files.push(inside + entry.name)
    }
  }
  walk('')
  return files.sort()
}

export function walkSources(folder: string): SourceWalk {
  const paths: string[] = []
  const files = new Map<string, Stats>()
  const signature: string[] = []
  for (const path of sourceFiles(folder)) {
    const stats = statsOf(join(folder, path))
    if (!stats) continue
    paths.push(path)
    files.set(path, stats)
    signature.push(`${path}:${stats.size}:${stats.mtimeMs}`)
  }
  return { paths, files, signature: signature.join('|') }
}

const aheads = new Map<string, Promise<void>>()

/** Reads the films of an effect before they are hashed: that may take seconds. Null when all of them are known. */
export function filmsRead(folder: string, walk = walkSources(folder)): Promise<void> | null {
  const reading = aheads.get(folder)
  if (reading) return reading
  const unread = [...walk.files].filter(([, stats]) => isUnreadFilm(stats))
  if (unread.length === 0) return null
  const read = async () => {
    for (const [path, stats] of unread) await readAhead(join(folder, path), stats)
  }
  const ahead = read()
    .catch(orReport('Reading a film of an effect', undefined))
    .finally(() => aheads.delete(folder))
  aheads.set(folder, ahead)
  return ahead
}

/** Covers names and bytes of the files, in the order given. Fails when one of them cannot be read. */
export const filesHash = (folder: string, paths: readonly string[]): string =>
  createHash('sha256')
    .update(paths.map(path => `${path}\n${digestOf(join(folder, path))}\n`).join(''))
    .digest('hex')

// Hashes are asked for in every listing of the library. They depend on nothing but the files, so one memory of
// them serves the whole process.
const known = new Map<string, { signature: string; source?: string; describe?: string }>()

function remembered(
  folder: string,
  walk: SourceWalk,
  name: 'source' | 'describe',
  paths: (walk: SourceWalk) => string[],
): string {
  let entry = known.get(folder)
  if (entry?.signature !== walk.signature) {
    entry = { signature: walk.signature }
    known.set(folder, entry)
  }
  if (entry[name] !== undefined) return entry[name]
  try {
    const hash = filesHash(folder, paths(walk))
    entry[name] = hash
    return hash
  } catch {
    // A file went away or was locked since the walk. What is left has a hash, but not one to remember.
    return filesHash(
      folder,
      paths(walk).filter(path => isReadable(join(folder, path))),
    )
  }
}

function isReadable(file: string): boolean {
  try {
    digestOf(file)
    return true
  } catch {
    return false // gone or locked
  }
}

export const sourceHash = (folder: string, walk = walkSources(folder)): string =>
  remembered(folder, walk, 'source', ({ paths }) => paths)

/** Changes with what an effect looks like, not with its words: a description made for it stays true as long. */
export const describeKey = (folder: string, walk = walkSources(folder)): string =>
  remembered(folder, walk, 'describe', ({ paths }) =>
    paths.filter(path => path === TEMPLATE || path.startsWith('src/')),
  ).slice(0, 16)

/** Whether the member, or anyone else, changed the effect since it got its identity. */
export const isChanged = (effect: { dir: string; base: string | null }, walk?: SourceWalk): boolean =>
  effect.base !== null && effect.base !== sourceHash(effect.dir, walk)
