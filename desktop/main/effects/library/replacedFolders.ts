// Takes the place of an effect's folder in one move. Until the new one stands there and the old one lies in the trash,
// the old one has a place in the work folder that is never just cleared: it may be all that the member has of it.

import { randomUUID } from 'node:crypto'
import { mkdirSync, renameSync, rmdirSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { asList, asString, isRecord } from '../../../../shared/narrow'
import { readRecord } from '../../../../shared/node/readEffectFile'
import { listDir } from '../../base/folders'
import { report } from '../../base/report'
import { freeDir } from '../../base/safeName'
import { effectsDir } from '../../projects/projectFolders'
import { readMeta, splitId, TEMPLATE } from './effectFiles'
import { workDir } from './folderActions'
import type { Effect } from './scanEffects'

const REPLACED = 'replaced-'

type Trash = (path: string) => Promise<void>

/** Either the new folder stands in the place afterwards, or the old one still does. */
export async function replaceFolder(root: string, dir: string, newDir: string, trash: Trash) {
  const oldDir = join(workDir(root), `${REPLACED}${randomUUID()}`, basename(dir))
  mkdirSync(dirname(oldDir), { recursive: true })
  renameSync(dir, oldDir)
  try {
    renameSync(newDir, dir)
  } catch (error) {
    renameSync(oldDir, dir)
    throw error
  }
  await throwAway(oldDir, trash)
}

/** Clears what an earlier run left. A folder whose successor never came goes back into the library. */
export async function clearWork(root: string, scan: () => Effect[], trash: Trash) {
  const replaced: string[] = []
  for (const name of listDir(workDir(root))) {
    const path = join(workDir(root), name)
    const inside = name.startsWith(REPLACED) ? listDir(path) : []
    replaced.push(...inside.map(folder => join(path, folder)))
    if (inside.length === 0) attempt(() => rmSync(path, { recursive: true, force: true }))
  }
  if (replaced.length === 0) return
  const ids = new Set(scan().map(effect => effect.id))
  const hasSuccessor = (dir: string) => successorsOf(dir).some(id => ids.has(id))
  const [succeeded, lost] = [replaced.filter(hasSuccessor), replaced.filter(dir => !hasSuccessor(dir))]
  for (const dir of lost)
    attempt(() => {
      renameSync(dir, freeDir(effectsDir(root), basename(dir)))
      rmdirSync(dirname(dir))
    })
  for (const dir of succeeded) await throwAway(dir, trash)
}

/** The ids of what can take an effect's place: its own, or one for each of its types. */
function successorsOf(dir: string): string[] {
  const id = readMeta(dir)?.id
  const types = asList(readRecord(dir, TEMPLATE)?.effects).filter(isRecord)
  return id ? [id, ...types.map(type => splitId(id, asString(type.class)))] : []
}

async function throwAway(dir: string, trash: Trash) {
  try {
    await trash(dir)
    rmdirSync(dirname(dir))
  } catch (error) {
    report('Moving a replaced effect to the trash', error) // the next start tries again
  }
}

/** What another program holds stays until the next start. */
function attempt(work: () => void) {
  try {
    work()
  } catch (error) {
    report('Clearing the work folder of the effect library', error)
  }
}
