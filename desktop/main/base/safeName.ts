import { lstatSync } from 'node:fs'
import { extname, join } from 'node:path'
import { firstFree } from '../../../shared/firstFree'
import { IS_WINDOWS, MAX_NAME_BYTES } from '../../../shared/node/platform'
import { cutName } from './cutName'

const MOST = { chars: 120, bytes: MAX_NAME_BYTES }

// Windows keeps these names for devices, whatever ending they have.
const DEVICE_NAME = /^(con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]|conin\$|conout\$)(?=\s*(\.|$))/i

/** The name as it can stand as one folder or file name. */
export function safeName(name: string, windows = IS_WINDOWS): string {
  // A zero byte ends a path for the system, on every system.
  let safe = cutName(name.replace(/[/:\\\0]/g, '-').replace(/^[\s.]+/, ''), MOST).trimEnd()
  if (windows) {
    safe = safe
      // biome-ignore lint/suspicious/noControlCharactersInRegex: Windows refuses them in names
      .replace(/[<>"|?*\u0000-\u001f]/g, '-')
      .replace(/[.\s]+$/, '')
      .replace(DEVICE_NAME, '$1_')
  }
  return safe || 'Untitled'
}

/** True for a link that leads nowhere too: nothing can be made in its place. */
export const isTaken = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined

/** Whether two names that exist lead to one and the same item. */
export function isSameItem(one: string, other: string): boolean {
  const [a, b] = [lstatSync(one, { bigint: true }), lstatSync(other, { bigint: true })]
  return a.dev === b.dev && a.ino === b.ino
}

/**
 * The first of "name", "name 2", "name 3" … that nothing in the parent folder has, nor will have, by `isPromised`.
 * Nothing is created.
 */
export const freeDir = (parent: string, name: string, isPromised?: (path: string) => boolean) =>
  free(parent, safeName(name), '', isPromised)

/** The same for a file, whose ending stays at the end. The name must be a plain one. */
export function freeFile(parent: string, name: string, isPromised?: (path: string) => boolean): string {
  const ending = extname(name)
  return free(parent, ending ? name.slice(0, -ending.length) : name, ending, isPromised)
}

const free = (parent: string, stem: string, ending: string, isPromised = (_path: string) => false) =>
  firstFree(join(parent, stem), path => isTaken(path) || isPromised(path), ending)
