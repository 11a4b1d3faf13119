// What was in a place before an agent's turn changed it first, so that the whole turn can be put back.

import { type Dirent, lstatSync, readdirSync, renameSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { asList, isRecord } from '../../../shared/narrow'
import { cloneDir, cloneFile } from '../base/cloneFiles'
import { readJson, writeJson } from '../base/jsonFiles'
import { reportUnless } from '../base/report'
import { slots } from '../base/turns'
import { isDir } from '../projects/projectFolders'
import { BACKUPS, changedPlace, exists, ownPlace, Refused, realpath, relOf } from './workspacePaths'

export type TurnEntry =
  { path: string; kind: 'absent' } | { path: string; kind: 'file' | 'dir'; copy: string }
export type TurnManifest = { entries: TurnEntry[]; restored?: true }

/** A place that is about to change, or one that a command changed while a copy of it stood ready. */
export type Touched = { place: string; staged?: string; absent?: boolean }

const MANIFEST = 'manifest.json'

export function turnFolder(root: string, turn: string): string {
  if (typeof turn !== 'string' || !/^[a-z]+:\d+$/.test(turn)) throw new Refused(`bad turn ${turn}`)
  return join(realpath(root), BACKUPS, 'turns', turn.replace(':', '-'))
}

/** Copies a file, a folder or a link as it is to a place whose parents may be missing. */
export async function clone(from: string, to: string) {
  await mkdir(dirname(to), { recursive: true })
  if (lstatSync(from).isFile()) await cloneFile(from, to)
  else await cloneDir(from, to)
}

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
      const manifest = openManifest(folder)
      const { entries } = manifest
      const known = new Set(entries.map(entry => entry.path))
      const before = entries.length
      try {
        for (const { place, staged, absent = false } of touched) {
          const path = relOf(root, place)
          if (isCovered(path, known)) continue
          const source = absent ? undefined : (staged ?? (exists(place) ? place : undefined))
          if (source === undefined) entries.push({ path, kind: 'absent' })
          else {
            const copy = String(entries.length + 1)
            const kept = join(folder, 'files', copy)
            // A crash may have left a copy that was never noted. This one must not be poured into it.
            await rm(kept, { recursive: true, force: true })
            const kind = isDir(staged ?? place) ? 'dir' : 'file'
            if (staged) {
              await mkdir(dirname(kept), { recursive: true })
              await rename(staged, kept)
            } else await clone(place, kept)
            entries.push({ path, kind, copy })
          }
          known.add(path)
        }
      } finally {
        if (entries.length > before) {
          await mkdir(folder, { recursive: true })
          writeManifest(folder, manifest)
        }
      }
    })
  }

  /** Answers the workspace paths put back. A turn is put back once; after that there is nothing to do. */
  async function restore(
    root: string,
    turn: string,
    trash: (path: string) => Promise<void>,
  ): Promise<string[]> {
    const folder = turnFolder(root, turn)
    return inTurn(folder, async () => {
      const manifest = readManifest(folder)
      if (!manifest && exists(join(folder, MANIFEST))) throw new Error(`the list of ${turn} cannot be read`)
      if (!manifest || manifest.restored || manifest.entries.length === 0) return []
      const copyOf = (entry: TurnEntry) =>
        entry.kind === 'absent' ? null : join(folder, 'files', entry.copy)
      const isLost = (entry: TurnEntry) => {
        const copy = copyOf(entry)
        return copy !== null && !exists(copy)
      }
      const lost = manifest.entries.filter(isLost).map(entry => entry.path)
      // Nothing is thrown away for a copy that is not there.
      if (lost.length > 0) throw new Error(`the backup of "${lost.join(', ')}" is gone`)

      const restored: string[] = []
      for (const entry of manifest.entries.toReversed()) {
        const place = allowed(root, entry.path)
        if (!place) continue
        if (exists(place)) await trash(place)
        const copy = copyOf(entry)
        if (copy) await clone(copy, place)
        restored.push(entry.path)
      }
      writeManifest(folder, { ...manifest, restored: true })
      return restored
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
    restore,
    /** Keeps places that are about to change. */
    keep: (root: string, turn: string, ...places: string[]) => touch(root, turn, places, false),
    /** Notes places that were not there before the turn. */
    noteNew: (root: string, turn: string, ...places: string[]) => touch(root, turn, places, true),
  }
}
export type TurnBackups = ReturnType<typeof createTurnBackups>

function isCovered(path: string, known: ReadonlySet<string>): boolean {
  for (let covering = path; covering; covering = covering.slice(0, Math.max(0, covering.lastIndexOf('/')))) {
    if (known.has(covering)) return true
  }
  return false
}

function allowed(root: string, path: string): string | null {
  try {
    return changedPlace(root, path)
  } catch (error) {
    if (error instanceof Refused) return null
    throw error
  }
}

/** Null when there is none, or none that can be read. */
export function readManifest(folder: string): TurnManifest | null {
  const raw = readJson(join(folder, MANIFEST))
  if (!isRecord(raw) || !Array.isArray(raw.entries)) return null
  return { entries: asList(raw.entries).filter(isEntry), ...(raw.restored === true && { restored: true }) }
}

const writeManifest = (folder: string, manifest: TurnManifest) => writeJson(join(folder, MANIFEST), manifest)

const isEntry = (entry: unknown): entry is TurnEntry =>
  isRecord(entry) &&
  typeof entry.path === 'string' &&
  (entry.kind === 'absent' || (typeof entry.copy === 'string' && /^\d+$/.test(entry.copy)))

function openManifest(folder: string): TurnManifest {
  const manifest = readManifest(folder)
  if (manifest && !manifest.restored) return manifest
  // A message that was undone may be tried again in the same turn: that is another thing to undo. And without its
  // list nobody can tell what the copies are of, but they may be all that is left of somebody's work.
  if (exists(join(folder, MANIFEST)) && filesIn(folder).length > 0) {
    renameSync(join(folder, 'files'), join(folder, `files-before-${Date.now()}`))
  }
  return { entries: [] }
}

function filesIn(folder: string): Dirent[] {
  try {
    return readdirSync(join(folder, 'files'), { withFileTypes: true })
  } catch (error) {
    reportUnless('gone', 'Listing the backups of a turn', error)
    return [] // it kept no copies
  }
}
