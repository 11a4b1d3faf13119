// The list of what a turn of an agent changed, and of the copies of what was there before. Each turn has a folder.

import { readdirSync, renameSync } from 'node:fs'
import { rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { asList, asString, isRecord } from '../../../shared/narrow'
import { listDir } from '../base/folders'
import { readJson, writeJson } from '../base/jsonFiles'
import { reportUnless } from '../base/report'
import { BACKUPS } from '../projects/projectFolders'
import { exists, Refused } from './workspacePaths'

/** `isLate`: it was noted only after the change, and nobody can tell what was there before. */
export type TurnEntry = { path: string; isLate?: true } & (
  | { kind: 'absent' }
  /** With a stamp the copy is one and the same file as another, which may have changed since. */
  | { kind: 'file' | 'dir'; copy: string; stamp?: string }
)
/** `lost`: what an undo could not bring back. */
export type TurnManifest = { entries: TurnEntry[]; restored?: true; lost?: string[] }

const MANIFEST = 'manifest.json'
const KEPT_DAYS = 28

const turnsFolder = (root: string) => join(root, BACKUPS, 'turns')
const copiesIn = (folder: string) => join(folder, 'files')
export const copyFile = (folder: string, copy: string) => join(copiesIn(folder), copy)

export function turnFolder(root: string, turn: string): string {
  if (typeof turn !== 'string' || !/^[a-z]+:\d+$/.test(turn)) throw new Refused(`bad turn ${turn}`)
  return join(turnsFolder(root), turn.replace(':', '-'))
}

/** Null when there is none, or none that can be read. */
export function readManifest(folder: string): TurnManifest | null {
  const raw = readJson(join(folder, MANIFEST))
  if (!isRecord(raw) || !Array.isArray(raw.entries)) return null
  const entries = asList(raw.entries).filter(isEntry)
  return raw.restored === true
    ? { entries, restored: true, lost: asList(raw.lost).map(asString) }
    : { entries }
}

export const hasManifest = (folder: string) => exists(join(folder, MANIFEST))
export const writeManifest = (folder: string, manifest: TurnManifest) =>
  writeJson(join(folder, MANIFEST), manifest)

const isEntry = (entry: unknown): entry is TurnEntry =>
  isRecord(entry) &&
  typeof entry.path === 'string' &&
  (entry.kind === 'absent' || (typeof entry.copy === 'string' && /^\d+$/.test(entry.copy)))

/** Whether the place or a folder around it is known. */
export function isCovered(path: string, known: ReadonlySet<string>): boolean {
  for (let covering = path; covering; covering = covering.slice(0, Math.max(0, covering.lastIndexOf('/')))) {
    if (known.has(covering)) return true
  }
  return false
}

/** The list to add to, with no copies in the folder but its own. */
export async function openManifest(folder: string): Promise<TurnManifest> {
  const manifest = readManifest(folder)
  const names = listDir(copiesIn(folder))
  if (manifest && !manifest.restored) {
    // A crash may have left copies that were never noted. New ones must not be poured into them.
    const noted = new Set(manifest.entries.map(entry => entry.kind !== 'absent' && entry.copy))
    for (const name of names) if (!noted.has(name)) await rm(copyFile(folder, name), { recursive: true })
    return manifest
  }
  if (!hasManifest(folder)) await rm(copiesIn(folder), { recursive: true, force: true })
  // A message that was undone may be tried again in the same turn: that is another thing to undo. And without its
  // list nobody can tell what the copies are of, but they may be all that is left of somebody's work.
  else if (names.length > 0) renameSync(copiesIn(folder), join(folder, `files-before-${Date.now()}`))
  return { entries: [] }
}

/** Old turns lose their copies, which can be large. Their lists stay: an undo then tells that it cannot be done. */
export async function clearOldTurns(root: string) {
  for (const turn of listDir(turnsFolder(root))) {
    const folder = join(turnsFolder(root), turn)
    try {
      const { mtimeMs } = await stat(join(folder, MANIFEST))
      if (Date.now() - mtimeMs < KEPT_DAYS * 24 * 60 * 60 * 1000) continue
      const copies = readdirSync(folder).filter(name => name !== MANIFEST)
      for (const name of copies) await rm(join(folder, name), { recursive: true })
    } catch (error) {
      reportUnless('gone', 'Clearing the backups of an old turn', error)
    }
  }
}
