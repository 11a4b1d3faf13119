import { existsSync, lstatSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { cloneDir } from '../base/cloneFiles'
import { clearParts, newPart } from '../base/hiddenParts'
import { report } from '../base/report'
import { freeDir, freeFile, isTaken } from '../base/safeName'
import { ADMIN_DIR, breather, EFFECTS_DIR, FONTS_DIR, HUB_DIRS, isInside, realPath } from './projectFolders'

type Disk = {
  /** Fails between volumes. */
  rename: (from: string, to: string) => void
  clone: (from: string, to: string) => Promise<void>
}
type MoveOptions = { inLine?: <T>(work: () => Promise<T>) => Promise<T>; disk?: Disk }
export type Move = { from: string; to: string; isClone: boolean }

// Both roots may have these. They are joined: a second "Effects 2" would hide a whole library.
const JOINED = [...Object.values(HUB_DIRS), EFFECTS_DIR, FONTS_DIR, ADMIN_DIR]
const TURNS = join('.lumaquill', 'turns')

export function rootsRelation(from: string, to: string): 'same' | 'nested' | 'apart' {
  const [old, next] = [realPath(from), realPathOfNew(to)]
  if (old === next) return 'same'
  return isInside(old, next) || isInside(next, old) ? 'nested' : 'apart'
}

// A folder that is still to be made lies where its nearest parent really is.
function realPathOfNew(path: string): string {
  const full = resolve(path)
  if (existsSync(full) || dirname(full) === full) return realPath(full)
  return join(realPathOfNew(dirname(full)), basename(full))
}

/**
 * Moves everything but hidden entries, all of it or nothing: a failure brings back what was moved, and so does one
 * of `keep`, which makes the new root the member's. To another volume, the member works on while it is copied; only
 * the last look for changes and the change of place run `inLine`, where nobody else touches the folders.
 */
export async function moveContents(
  from: string,
  to: string,
  keep: (moves: Move[]) => void,
  { inLine = work => work(), disk = { rename: renameSync, clone: cloneDir } }: MoveOptions = {},
): Promise<Move[]> {
  mkdirSync(to, { recursive: true })
  clearParts(to)
  const partDir = newPart(to)
  const isClone = !isSameVolume(from, partDir, disk)
  // Copies get their names when all are there: a crash before that leaves one hidden folder and no half library.
  const copies = new Map<string, string>()
  let lastLookMs = 0
  async function copyNews() {
    const sinceMs = lastLookMs
    lastLookMs = Date.now()
    for (const { from: item } of planOf(from, to)) {
      const copy = copies.get(item) ?? join(partDir, String(copies.size))
      copies.set(item, copy)
      await copyChanges(item, copy, sinceMs, disk)
    }
  }
  try {
    if (isClone) {
      mkdirSync(partDir)
      await copyNews()
      await copyNews()
    }
    return await inLine(async () => {
      if (!isClone) return changePlaces(planOf(from, to), copies, keep)
      await copyNews()
      const isCopied = (item: string) => copies.has(item) && isTaken(copies.get(item)!)
      const copied = planOf(from, to).filter(pair => isCopied(pair.from)) // what came just now stays behind
      return changePlaces(copied, copies, keep)
    })
  } finally {
    rmSync(partDir, { recursive: true, force: true })
  }
}

function changePlaces(plan: Pair[], copies: Map<string, string>, keep: (moves: Move[]) => void): Move[] {
  const moves: Move[] = []
  try {
    for (const { from, to } of plan) {
      mkdirSync(dirname(to), { recursive: true })
      const target = free(from, to)
      const copy = copies.get(from)
      renameSync(copy ?? from, target)
      moves.push({ from, to: target, isClone: copy !== undefined })
    }
    keep(moves)
    return moves
  } catch (error) {
    undo(moves)
    throw error
  }
}

const COARSE_CLOCK_MS = 2000

/** Brings the copy up to date with what changed since. */
async function copyChanges(item: string, copy: string, sinceMs: number, disk: Disk, pause = breather()) {
  await pause()
  const [now, before] = [item, copy].map(path => lstatSync(path, { throwIfNoEntry: false }))
  if (now?.isDirectory() && before?.isDirectory()) {
    const names = new Set([item, copy].flatMap(folder => readdirSync(folder)))
    for (const name of names) await copyChanges(join(item, name), join(copy, name), sinceMs, disk, pause)
    return
  }
  const changedMs = now ? Math.max(now.ctimeMs, now.mtimeMs) + COARSE_CLOCK_MS : Number.POSITIVE_INFINITY
  if (before && changedMs < sinceMs) return
  rmSync(copy, { recursive: true, force: true })
  if (now) await disk.clone(item, copy)
}

function isSameVolume(from: string, partDir: string, { rename }: Disk): boolean {
  if (!existsSync(from)) return true
  const probe = newPart(from)
  try {
    mkdirSync(probe) // a disk that can only be read can still be copied
    rename(probe, partDir)
    return true
  } catch {
    return false // another disk
  } finally {
    rmSync(probe, { recursive: true, force: true })
  }
}

type Pair = { from: string; to: string }

function planOf(from: string, to: string): Pair[] {
  if (!existsSync(from)) return []
  const names = readdirSync(from).filter(name => !name.startsWith('.'))
  const plan = names.flatMap(name => {
    const pair = { from: join(from, name), to: join(to, name) }
    const isJoined = JOINED.includes(name) && existsSync(pair.to) && lstatSync(pair.from).isDirectory()
    if (!isJoined) return [pair]
    const children = readdirSync(pair.from).filter(child => child !== '.DS_Store')
    return children.map(child => ({ from: join(pair.from, child), to: join(pair.to, child) }))
  })
  // The backups that undo the agent's turns belong to the files. A turn that the new root has already is kept.
  const turns = existsSync(join(from, TURNS)) ? readdirSync(join(from, TURNS)) : []
  const backups = turns.map(turn => ({ from: join(from, TURNS, turn), to: join(to, TURNS, turn) }))
  return [...plan, ...backups.filter(pair => !isTaken(pair.to))]
}

function free(from: string, to: string): string {
  if (!isTaken(to)) return to
  return (lstatSync(from).isDirectory() ? freeDir : freeFile)(dirname(to), basename(to))
}

function undo(moves: Move[]) {
  for (const { from, to, isClone } of [...moves].reverse()) {
    try {
      if (isClone) rmSync(to, { recursive: true, force: true })
      else renameSync(to, from)
    } catch (error) {
      report('Putting back what was moved', error) // the others can still go back
    }
  }
}

/** The folders that were joined are empty now. */
export function removeEmptied(root: string) {
  for (const name of JOINED) {
    try {
      rmSync(join(root, name, '.DS_Store'), { force: true })
      rmdirSync(join(root, name))
    } catch {
      // moved as a whole, or not empty after all
    }
  }
}

/** Where a path is after the moves. */
export function movedPath(path: string, moves: Move[]): string {
  for (const { from, to } of moves) {
    const way = relative(from, path)
    if (way === '' || (!way.startsWith('..') && !isAbsolute(way))) return join(to, way)
  }
  return path
}
