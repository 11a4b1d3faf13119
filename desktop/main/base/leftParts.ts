// Exports take minutes, and each has a name of its own. So what a crash leaves half written is written over by nobody:
// it is noted while it grows, and the next start removes it.

import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { asList } from '../../../shared/narrow'
import { isUnfinished, wholeFile, writeAtomic } from '../../../shared/node/wholeFile'
import { readJson } from './jsonFiles'
import { report } from './report'

let list: string | null = null
const growing = new Set<string>()

function save() {
  if (!list) return
  try {
    writeAtomic(list, JSON.stringify([...growing]))
  } catch (error) {
    report('Noting an unfinished export', error) // the export itself is as good without
  }
}

/** Called once at start. */
export async function clearLeftParts(userDataDir: string) {
  list = join(userDataDir, 'unfinished.json')
  const left = asList(readJson(list)).filter(
    path => typeof path === 'string' && isUnfinished(path),
  ) as string[]
  for (const path of left) growing.add(path)
  for (const path of left)
    try {
      await rm(path, { recursive: true, force: true })
      growing.delete(path)
    } catch (error) {
      report('Removing half an export', error) // the next start tries again
    }
  if (left.length > 0) save()
}

export async function growingPart<T>(path: string, work: () => Promise<T>): Promise<T> {
  growing.add(path)
  save()
  try {
    return await work()
  } finally {
    growing.delete(path)
    save()
  }
}

/** As `wholeFile`, for exports. */
export const exportedFile = (file: string, write: (partFile: string) => Promise<unknown>) =>
  wholeFile(file, partFile => growingPart(partFile, () => write(partFile)))
