import { type Dirent, readdirSync } from 'node:fs'
import { isAbsolute, relative, resolve } from 'node:path'
import { reportUnless } from './report'
import { ownStatsOf, statsOf } from './statsOf'

/** A link to a folder counts. */
export const isDir = (path: string) => statsOf(path)?.isDirectory() === true

export const isPlainFolder = (path: string) => ownStatsOf(path)?.isDirectory() === true

/** Empty for a folder that is gone or closed to us. */
export function listDir(folder: string): string[] {
  try {
    return readdirSync(folder).sort()
  } catch (error) {
    reportUnless('gone', 'Listing a folder', error)
    return []
  }
}

export const byName = (a: Dirent, b: Dirent) => (a.name < b.name ? -1 : 1)

/** Whether the path lies strictly inside, by its text alone. */
export function isInside(root: string, path: string): boolean {
  const way = relative(resolve(root), resolve(root, path))
  return way !== '' && !way.startsWith('..') && !isAbsolute(way)
}
