// What a command changes, found by comparing its folder before and after. What the comparison needs lies on disk: a
// command that ends together with the application can be undone all the same.

import { lstatSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { asList, asString, isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { readJson } from '../base/jsonFiles'
import type { FileChange } from './agentTask'
import { snapshot, stampOf } from './folderWalks'
import { stageCopies } from './stageCopies'
import type { Touched } from './turnBackups'
import { exists } from './workspacePaths'

const SNAPSHOT_FILES = 20_000

/** A folder as it was: a stamp for each file, and their copies in `stageDir`. */
type Before = { folder: string; stageDir: string; stamps: Map<string, string>; links: Set<string> }

const recordOf = (stageDir: string) => `${stageDir}.json`

export async function lookBefore(folder: string, stageDir: string): Promise<Before> {
  const stamps = await snapshot(folder)
  await mkdir(stageDir, { recursive: true })
  const paths = stamps.size <= SNAPSHOT_FILES ? stamps.keys() : []
  const links = await stageCopies(folder, paths, stageDir)
  writeAtomic(recordOf(stageDir), JSON.stringify({ folder, stamps: [...stamps], links: [...links] }))
  return { folder, stageDir, stamps, links }
}

/** What an earlier run of the application saw before a command that ended with it. */
export function seenBefore(stageDir: string): Before | null {
  const seen = readJson(recordOf(stageDir))
  if (!isRecord(seen)) return null
  const stamps = asList(seen.stamps)
    .map(asList)
    .map(([path, stamp]) => [asString(path), asString(stamp)] as const)
  return {
    folder: asString(seen.folder),
    stageDir,
    stamps: new Map(stamps),
    links: new Set(asList(seen.links).map(asString)),
  }
}

/** Answers each file that changed since, and what has to be backed up of it. */
export async function lookAfter({ folder, stageDir, stamps, links }: Before) {
  const after = await snapshot(folder)
  const changes: { path: string; change: FileChange['change'] }[] = []
  // What is gone comes first: a file may stand where its folder was, and must not count as all that was in it.
  for (const path of stamps.keys()) if (!after.has(path)) changes.push({ path, change: 'trashed' })
  for (const [path, stamp] of after) {
    const known = stamps.get(path)
    if (known !== stamp) changes.push({ path, change: known === undefined ? 'created' : 'modified' })
  }
  return changes.map(({ path, change }) => {
    const [place, staged] = [join(folder, path), join(stageDir, path)]
    const isKept = exists(staged) && (!links.has(path) || stampOf(lstatSync(staged)) === stamps.get(path))
    const touched: Touched =
      change === 'created'
        ? { place, absent: true }
        : isKept
          ? { place, staged }
          : { place, absent: change === 'trashed', isLate: true }
    return { path, change, touched }
  })
}

export async function forgetBefore(stageDir: string) {
  for (const path of [stageDir, recordOf(stageDir)]) await rm(path, { recursive: true, force: true })
}
