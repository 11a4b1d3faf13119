// Which places of the projects root an agent's tools may touch. The order of the checks decides what the agent is
// told. `root` is the real path of the projects root everywhere.

import { lstatSync, realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, normalize, posix, relative, sep, win32 } from 'node:path'
import { IS_WINDOWS } from '../../../shared/node/platform'
import { ownStatsOf } from '../base/statsOf'
import { ADMIN_DIR, BACKUPS } from '../projects/projectFolders'

/** A path that no tool may touch. The message is meant for the agent. */
export class Refused extends Error {}

const DEVICE = /^(con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]|conin\$|conout\$)\s*(\.|$)/i
const NOT_IN_WINDOWS_NAMES = '< > : " | ? *'

const ownBackups = (name: string | undefined) =>
  name?.toLowerCase() === BACKUPS ? `${BACKUPS}/ is Lumaquill's own` : null
const ownFolder = (name: string | undefined) =>
  name?.toLowerCase() === ADMIN_DIR ? `${ADMIN_DIR}/ is the admin's own` : ownBackups(name)

/** The names that a workspace path is made of; none for the workspace itself. */
export function workspaceParts(path: unknown, windows = IS_WINDOWS): string[] {
  if (typeof path !== 'string') throw new Refused('a path must be text')
  const clean = path.replace(/^(\.\/)+|\/+$/g, '')
  const isDriven = windows && (win32.isAbsolute(clean) || /^[a-z]:/i.test(clean))
  if (isAbsolute(clean) || posix.isAbsolute(clean) || clean.startsWith('~') || isDriven) {
    throw new Refused(`${path} is not relative to the workspace`)
  }
  const names = clean.split('/').filter(name => name !== '' && name !== '.')
  if (names.includes('..') || /[\\\0]/.test(clean)) throw new Refused(`${path} leaves the workspace`)
  if (windows) for (const name of names) checkWindowsName(path, name)
  const own = ownFolder(names[0])
  if (own) throw new Refused(own)
  return names
}

function checkWindowsName(path: string, name: string) {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: Windows refuses them in names
  if (/[<>:"|?*\u0000-\u001f]/.test(name)) {
    throw new Refused(`${path}: a name on Windows cannot have ${NOT_IN_WINDOWS_NAMES}`)
  }
  if (/[. ]$/.test(name)) throw new Refused(`${path}: a name on Windows cannot end in a dot or a space`)
  if (DEVICE.test(name)) throw new Refused(`${path}: ${name} is a device name on Windows`)
}

/** True for a link that leads nowhere too: writing through it would make its target. */
export const exists = (path: string) => ownStatsOf(path) !== null

export function realpath(path: string): string {
  if (!IS_WINDOWS) return realpathSync(path)
  try {
    return realpathSync.native(path) // settles short names and letter case as well
  } catch {
    return realpathSync(path)
  }
}

/** The names below the root, or null for a place outside of it. Both paths are real ones. */
export function insideRoot(realRoot: string, realPath: string): string[] | null {
  const way = relative(realRoot, realPath)
  if (way === '') return []
  return way.startsWith('..') || isAbsolute(way) ? null : way.split(sep)
}

// Windows knows one folder by several names.
function underBackups(realRoot: string, realPath: string): boolean {
  if (!IS_WINDOWS) return false
  const identity = (path: string) => {
    try {
      const { dev, ino } = lstatSync(path, { bigint: true })
      return `${dev}:${ino}`
    } catch {
      return null // not there
    }
  }
  const backups = identity(join(realRoot, BACKUPS))
  if (!backups) return false
  for (let place = realPath; insideRoot(realRoot, place)?.length; place = dirname(place)) {
    if (identity(place) === backups) return true
  }
  return false
}

/** The place of a workspace path, which need not exist. It answers the given names, not where links lead. */
export function resolveInside(
  root: string,
  path: unknown,
  { rootAllowed = false }: { rootAllowed?: boolean } = {},
): string {
  const names = workspaceParts(path)
  if (names.length === 0 && !rootAllowed) throw new Refused('the workspace itself cannot be changed')
  return placeInside(root, names, path)
}

function placeInside(root: string, names: string[], path: unknown, refusal = ownFolder): string {
  const place = normalize(join(root, ...names))

  let nearest = place
  while (!exists(nearest) && dirname(nearest) !== nearest) nearest = dirname(nearest)
  let real: string
  try {
    real = realpath(nearest)
  } catch {
    throw new Refused(`${path} goes through a broken link`)
  }
  // With the names that are still to be made: a link to the root itself leads to own folders that are not there yet.
  const inside = insideRoot(root, join(real, relative(nearest, place)))
  if (!inside) throw new Refused(`${path} is outside the workspace`)
  const own = refusal(inside[0]) ?? (underBackups(root, real) ? refusal(BACKUPS) : null)
  if (own) throw new Refused(own)
  return place
}

/**
 * A place that a tool changed, read from the list of a turn. Only the way to it must stay inside: what stands there
 * now may be a link to anywhere, and a command may have used names that no tool takes or changed the admin's pages.
 */
export function changedPlace(root: string, path: string): string {
  const names = path.split('/')
  if (names.some(name => ['', '.', '..'].includes(name))) throw new Refused(`${path} leaves the workspace`)
  const own = ownBackups(names[0])
  if (own) throw new Refused(own)
  return join(placeInside(root, names.slice(0, -1), path, ownBackups), names.at(-1)!)
}

export const relOf = (root: string, path: string): string => relative(root, path).split(sep).join('/')

/** Where the content of a place really lies: a write through a link changes the file that the link leads to. */
export function contentPlace(place: string): string {
  if (exists(place)) return realpath(place)
  const parent = dirname(place)
  return parent === place ? place : join(contentPlace(parent), place.slice(parent.length))
}

/** The one name of a place that links on the way give several. A link at the place itself stays the link. */
export const ownPlace = (place: string): string => join(contentPlace(dirname(place)), basename(place))
