import { existsSync, renameSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { report } from '../base/report'
import { isSameItem, isTaken } from '../base/safeName'
import { docFileOf } from './projectFiles'

/** Gives a project's folder another name, and its document with it. Null when something else has that name. */
export function renameFolder(folder: string, name: string): string | null {
  const oldName = basename(folder)
  if (name === oldName) return folder
  const target = join(dirname(folder), name)
  // A change of letter case alone finds the folder itself under its new name, on some disks.
  if (isTaken(target) && !isSameItem(folder, target)) return null
  renameSync(folder, target)
  keepDocument(target, oldName)
  return target
}

// Another note must not take the document's place. Where none would, it keeps its name: the member may be writing in it.
function keepDocument(folder: string, oldName: string) {
  const [from, to] = [join(folder, `${oldName}.md`), join(folder, `${basename(folder)}.md`)]
  try {
    if (existsSync(from) && docFileOf(folder) !== from && !isTaken(to)) renameSync(from, to)
  } catch (error) {
    report('Renaming the document of a project', error) // it keeps its name, and is still found
  }
}
