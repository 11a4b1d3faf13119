import { randomUUID } from 'node:crypto'
import { readdirSync, rm, rmSync } from 'node:fs'
import { join } from 'node:path'
import { unfinished } from '../../../shared/node/wholeFile'
import { report, reportUnless } from './report'

// What is copied into a folder of the member's stands there under a hidden name until it is whole: what a quit or a
// crash leaves is no half project and no half film.

const PART = /^\.[\da-f-]{36}\.part$/
const ours = new Set<string>()

export function newPart(folder: string): string {
  const name = unfinished(`.${randomUUID()}`)
  ours.add(name)
  return join(folder, name)
}

/** Removes what earlier runs of the application left. */
export function clearParts(folder: string) {
  let names: string[] = []
  try {
    names = readdirSync(folder).filter(name => PART.test(name) && !ours.has(name))
  } catch (error) {
    reportUnless('gone', 'Leftovers could not be looked for', error)
  }
  for (const name of names) rm(join(folder, name), { recursive: true, force: true }, () => {})
}

/** The same for files that were being written, and may not be written again soon. */
export function clearUnfinished(folder: string, names: readonly string[]) {
  try {
    for (const name of names) rmSync(unfinished(join(folder, name)), { force: true })
  } catch (error) {
    report('Removing what is left of an unfinished file', error)
  }
}
