// Puts back what a turn of an agent changed.

import { lstatSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { breather } from '../base/breather'
import { clone } from '../base/cloneFiles'
import { report } from '../base/report'
import { freeDir, freeFile, isSameItem } from '../base/safeName'
import { slots } from '../base/turns'
import { stampOf } from './folderWalks'
import { copyFile, hasManifest, isCovered, readManifest, type TurnEntry, writeManifest } from './turnManifest'
import { changedPlace, exists, Refused } from './workspacePaths'

/** Workspace paths. `lost` are those of which no backup tells what was there before. */
export type Restored = { restored: string[]; lost: string[] }

type Trash = (path: string) => Promise<void>

const AT_ONCE = 32

export async function putBack(root: string, folder: string, trash: Trash): Promise<Restored> {
  const manifest = readManifest(folder)
  if (!manifest && hasManifest(folder)) throw new Error('the list of what the turn changed cannot be read')
  if (!manifest || manifest.restored) return { restored: [], lost: manifest?.lost ?? [] }
  const { entries } = manifest
  const copyOf = (entry: TurnEntry) => (entry.kind === 'absent' ? null : copyFile(folder, entry.copy))
  const isGone = (copy: string | null) => copy !== null && !exists(copy)
  const gone = entries.filter(entry => isGone(copyOf(entry)))
  // Nothing is thrown away for a copy that is not there.
  if (gone.length > 0) throw new Error(`the backup of "${gone.map(({ path }) => path).join(', ')}" is gone`)

  const isLost = (entry: TurnEntry) =>
    entry.isLate === true ||
    (entry.kind !== 'absent' &&
      entry.stamp !== undefined &&
      entry.stamp !== stampOf(lstatSync(copyOf(entry)!)))
  const lost = entries.filter(isLost).map(({ path }) => path)
  const restored: string[] = []
  /** Folders that were put back: all that they hold comes from their copies. */
  const whole = new Set<string>()
  const aside = createAside(folder, trash)
  const inSlot = slots(AT_ONCE)
  const pause = breather()
  for (const level of levelsOf(entries)) {
    const copies: [from: string, to: string][] = []
    // The last change first, and nothing comes before all that stands in the way is gone: to some disks "a" and "A"
    // are one name.
    for (const entry of level.toReversed()) {
      const place = allowed(root, entry.path)
      const copy = copyOf(entry)
      if (!place) lost.push(entry.path)
      if (!place || (copy && exists(place) && isSameItem(copy, place))) continue
      if (isCovered(entry.path, whole)) rmSync(place, { recursive: true, force: true })
      else if (exists(place)) await aside.put(place, entry.path)
      if (copy) copies.push([copy, place])
      restored.push(entry.path)
      await pause()
    }
    await Promise.all(copies.map(([from, to]) => inSlot(() => clone(from, to))))
    for (const entry of level) if (entry.kind === 'dir') whole.add(entry.path)
  }
  writeManifest(folder, { entries, restored: true, lost })
  await aside.close()
  return { restored, lost }
}

/**
 * Places inside a folder come after it: they were changed before it was kept as a whole, so that its copy holds them
 * as they were in between.
 */
function levelsOf(entries: readonly TurnEntry[]): TurnEntry[][] {
  const levels: TurnEntry[][] = []
  for (const entry of entries) {
    const depth = entry.path.split('/').length
    levels[depth] ??= []
    levels[depth].push(entry)
  }
  return levels.filter(Boolean)
}

function allowed(root: string, path: string): string | null {
  try {
    return changedPlace(root, path)
  } catch (error) {
    if (error instanceof Refused) return null
    throw error
  }
}

/** What makes way is gathered in one folder of the Trash: thousands of single items take minutes. */
function createAside(folder: string, trash: Trash) {
  const bin = freeDir(folder, `Undone ${basename(folder)}`)
  return {
    async put(place: string, path: string) {
      const parent = join(bin, dirname(path))
      mkdirSync(parent, { recursive: true })
      try {
        renameSync(place, freeFile(parent, basename(path)))
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
        await trash(place) // it lies on another disk, behind a link
      }
    },
    async close() {
      // Where there is no Trash it stays with the copies of the turn.
      if (exists(bin))
        await trash(bin).catch(error => report('What an undo replaced stays in its folder', error))
    },
  }
}
