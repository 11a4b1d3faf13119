import { existsSync, lstatSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { realPathIfThere } from '../../../shared/node/realPlace'
import { breather } from '../base/breather'
import { cloneDir } from '../base/cloneFiles'
import { isInside } from '../base/folders'
import { clearParts, newPart } from '../base/hiddenParts'
import { freeDir, freeFile, isTaken } from '../base/safeName'
import { type Move, makeMoves, type PlanFile, takeBack } from './movePlan'
import { BACKUPS, JOINED } from './projectFolders'

type Disk = {
  /** Fails between volumes. */
  rename: (from: string, to: string) => void
  clone: (from: string, to: string) => Promise<void>
}
type MoveOptions = {
  plan: PlanFile
  /** Makes the new root the member's. A failure takes the move back. */
  keep: (moves: Move[]) => void
  inLine?: <T>(work: () => Promise<T>) => Promise<T>
  disk?: Disk
}

const TURNS = join(BACKUPS, 'turns')

export function rootsRelation(from: string, to: string): 'same' | 'nested' | 'apart' {
  const [old, next] = [realPathIfThere(from), realPathOfNew(to)]
  if (old === next) return 'same'
  return isInside(old, next) || isInside(next, old) ? 'nested' : 'apart'
}

// A folder that is still to be made lies where its nearest parent really is.
function realPathOfNew(path: string): string {
  const full = resolve(path)
  if (existsSync(full) || dirname(full) === full) return realPathIfThere(full)
  return join(realPathOfNew(dirname(full)), basename(full))
}

/**
 * Moves everything but hidden entries, all of it or nothing: a failure brings back what was moved. To another volume,
 * the member works on while it is copied; only the last look for changes and the change of place run `inLine`, where
 * nobody else touches the folders.
 */
export async function moveContents(from: string, to: string, options: MoveOptions): Promise<void> {
  const { plan, keep, inLine = work => work(), disk = { rename: renameSync, clone: cloneDir } } = options
  mkdirSync(to, { recursive: true })
  clearParts(to)
  const partDir = newPart(to)
  plan.write({ from, to, partDir, moves: [] })
  // Copies get their names when all are there: a crash before that leaves one hidden folder and no half library.
  const copies = new Map<string, string>()
  let lastLookMs = 0
  async function copyNews() {
    const sinceMs = lastLookMs
    lastLookMs = Date.now()
    for (const { from: item } of pairsOf(from, to)) {
      const copy = copies.get(item) ?? join(partDir, String(copies.size))
      copies.set(item, copy)
      await copyChanges(item, copy, sinceMs, disk)
    }
  }
  function changePlaces(pairs: Pair[]) {
    const moves = freePlaces(pairs).map(pair => ({ ...pair, copy: copies.get(pair.from) ?? null }))
    plan.write({ from, to, partDir, moves })
    makeMoves(moves)
    keep(moves)
  }
  try {
    const isClone = !isSameVolume(from, partDir, disk)
    if (isClone) {
      mkdirSync(partDir)
      await copyNews()
      await copyNews()
    }
    await inLine(async () => {
      if (!isClone) return changePlaces(pairsOf(from, to))
      await copyNews()
      const isCopied = (item: string) => copies.has(item) && isTaken(copies.get(item)!)
      return changePlaces(pairsOf(from, to).filter(pair => isCopied(pair.from))) // what came just now stays behind
    })
  } catch (error) {
    await takeBack(plan)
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

function pairsOf(from: string, to: string): Pair[] {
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

/** Places that nothing has yet, nor gets from another pair. */
function freePlaces(pairs: Pair[]): Pair[] {
  const promised = new Set(pairs.map(({ to }) => to))
  return pairs.map(({ from, to }) => {
    if (!isTaken(to)) return { from, to }
    const free = lstatSync(from).isDirectory() ? freeDir : freeFile
    const place = free(dirname(to), basename(to), path => promised.has(path))
    promised.add(place)
    return { from, to: place }
  })
}
