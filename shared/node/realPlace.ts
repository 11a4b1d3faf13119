// Where a path really leads. Folders from elsewhere may hold links to anywhere, and one place has many names: another
// letter case, /var for /private/var, a short name on Windows. Only real paths can be compared.

import { existsSync, mkdirSync, realpathSync } from 'node:fs'
import { isAbsolute, join, relative, resolve, sep } from 'node:path'

/** Fails when nothing is there. */
export function realPath(path: string): string {
  try {
    return realpathSync.native(path) // settles letter case and short names as well
  } catch {
    return realpathSync(path) // some drives of Windows have no other
  }
}

/** The path as it is written when nothing is there yet. */
export function realPathIfThere(path: string): string {
  try {
    return realPath(path)
  } catch {
    return resolve(path)
  }
}

/** Whether the path exists and leads to the folder or into it. */
export function leadsInto(folder: string, path: string): boolean {
  try {
    const way = relative(realPath(folder), realPath(path))
    return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
  } catch {
    return false
  }
}

/**
 * Makes a folder inside another, and answers its path. Fails when the outer one is gone, so that what was renamed or
 * trashed meanwhile does not come back, and when a link would lead whoever writes there to somewhere else.
 */
export function makeInside(folder: string, inside: string): string {
  let dir = folder
  for (const part of inside.split('/')) {
    dir = join(dir, part)
    if (!existsSync(dir)) mkdirSync(dir)
    if (!leadsInto(folder, dir)) throw new Error(`${inside} is a link that leads out of its folder`)
  }
  return dir
}
