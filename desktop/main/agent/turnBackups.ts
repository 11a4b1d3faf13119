// What was in a place before an agent's turn changed it first, so that the whole turn can be put back.

import { lstatSync } from 'node:fs'
import { link, mkdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { clone } from '../base/cloneFiles'
import { isDir } from '../base/folders'
import { clearUnfinished } from '../base/hiddenParts'
import { slots } from '../base/turns'
import type { FileChange } from './agentTask'
import { stampOf } from './folderWalks'
import { putBack, type Restored } from './putBack'
import {
  copyFile,
  isCovered,
  openManifest,
  readManifest,
  type TurnEntry,
  turnFolder,
  writeManifest,
} from './turnManifest'
import { exists, ownPlace, relOf } from './workspacePaths'

/** A place that is about to change, or one that a command changed while a copy of it stood ready. */
export type Touched = {
  place: string
  staged?: string
  absent?: boolean
  /** It has changed already, and no copy stands ready. */
  isLate?: boolean
}

const AT_ONCE = 32

export function createTurnBackups() {
  const lines = new Map<string, ReturnType<typeof slots>>()
  /** Looking up, copying and noting are one step for all tools of a turn; other turns go on meanwhile. */
  function inTurn<T>(folder: string, work: () => Promise<T>): Promise<T> {
    const line = lines.get(folder) ?? slots(1)
    lines.set(folder, line)
    return line(work)
  }

  /** Only the first touch of a place counts. Resolves once everything is safe. */
  async function backUp(root: string, turn: string, touched: Touched[]): Promise<void> {
    const folder = turnFolder(root, turn)
    if (touched.length === 0) return
    await inTurn(folder, async () => {
      const manifest = await openManifest(folder)
      const { entries } = manifest
      const known = new Set(entries.map(entry => entry.path))
      const news = touched.flatMap(one => {
        const path = relOf(root, one.place)
        if (isCovered(path, known)) return []
        known.add(path)
        return { ...one, path }
      })
      if (news.length === 0) return
      await mkdir(copyFile(folder, ''), { recursive: true })
      const last = entries.reduce((most, entry) => Math.max(most, Number('copy' in entry && entry.copy)), 0)
      const inSlot = slots(AT_ONCE)
      const kept = await Promise.allSettled(
        news.map((one, index) => inSlot(() => keepPlace(one, folder, String(last + 1 + index)))),
      )
      const added = kept.flatMap(one => (one.status === 'fulfilled' ? one.value : []))
      if (added.length > 0) writeManifest(folder, { ...manifest, entries: [...entries, ...added] })
      const failed = kept.find(one => one.status === 'rejected')
      if (failed) throw failed.reason
    })
  }

  const touch = (root: string, turn: string, places: string[], absent: boolean) =>
    backUp(
      root,
      turn,
      places.map(place => ({ place: ownPlace(place), absent })),
    )
  return {
    backUp,
    /** A turn is put back once; after that there is nothing to do. */
    restore(root: string, turn: string, trash: (path: string) => Promise<void>): Promise<Restored> {
      const folder = turnFolder(root, turn)
      return inTurn(folder, () => putBack(root, folder, trash))
    },
    /** Keeps places that are about to change. */
    keep: (root: string, turn: string, ...places: string[]) => touch(root, turn, places, false),
    /** Notes places that were not there before the turn. */
    noteNew: (root: string, turn: string, ...places: string[]) => touch(root, turn, places, true),
    /** Removes what a crash left half written. Answers what the turn has changed, as its places look now. */
    settle(root: string, turn: string): FileChange[] {
      const entries = readManifest(turnFolder(root, turn))?.entries ?? []
      clearUnfinished(
        root,
        entries.map(({ path }) => path),
      )
      return entries.flatMap(({ path, kind }): FileChange[] => {
        const isThere = exists(join(root, path))
        if (kind === 'absent') return isThere ? [{ path, change: 'created' }] : []
        return [{ path, change: isThere ? 'modified' : 'trashed' }]
      })
    },
  }
}
export type TurnBackups = ReturnType<typeof createTurnBackups>

async function keepPlace(
  { path, place, staged, absent = false, isLate = false }: Touched & { path: string },
  folder: string,
  copy: string,
): Promise<TurnEntry> {
  const late = isLate && { isLate }
  const source = staged ?? place
  if (absent || !exists(source)) return { path, kind: 'absent', ...late }
  const kept = copyFile(folder, copy)
  const kind = isDir(source) ? 'dir' : 'file'
  if (staged) await rename(staged, kept)
  // What came of the change may still be thrown away later in the turn, but it is not worth a long copy.
  else if (isLate) await link(place, kept).catch(() => clone(place, kept))
  else await clone(place, kept)
  const stats = lstatSync(kept)
  return { path, kind, copy, ...(stats.isFile() && stats.nlink > 1 && { stamp: stampOf(stats) }), ...late }
}
