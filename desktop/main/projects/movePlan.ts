// A move of the projects folder is written down before its first change. After a crash the next start takes it back,
// or finishes it where the new place was the member's already: never is a library half here and half there, or twice.

import { existsSync, mkdirSync, renameSync, rmdirSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative } from 'node:path'
import { isRecord } from '../../../shared/narrow'
import { readJson, writeJson } from '../base/jsonFiles'
import { orReport, report } from '../base/report'
import { isTaken } from '../base/safeName'
import { JOINED } from './projectFolders'

/** `copy`: what gets the new name, while `from` stays until all is done. Null where the item itself moves. */
export type Move = { from: string; to: string; copy: string | null }
export type MovePlan = {
  /** The roots. */
  from: string
  to: string
  /** Holds the copies until they get their names. */
  partDir: string
  moves: Move[]
}

export type PlanFile = ReturnType<typeof createPlanFile>
export function createPlanFile(dataDir: string) {
  const file = join(dataDir, 'moving.json')
  return {
    write: (plan: MovePlan) => writeJson(file, plan),
    read(): MovePlan | null {
      const plan = existsSync(file) ? readJson(file) : null
      return isRecord(plan) ? (plan as MovePlan) : null
    },
    drop: () => rmSync(file, { force: true }),
  }
}

export function makeMoves(moves: Move[]) {
  for (const { from, to, copy } of moves) {
    mkdirSync(dirname(to), { recursive: true })
    renameSync(copy ?? from, to)
  }
}

/** Brings back what was moved before a failure or a crash, at once; the copies are cleared away in the background. */
export async function takeBack(file: PlanFile) {
  const plan = file.read()
  if (!plan || !existsSync(plan.from) || !existsSync(plan.to)) return // a disk may be away
  for (const { from, to, copy } of [...plan.moves].reverse()) {
    const place = copy ?? from
    if (isTaken(place) || !isTaken(to)) continue // it had not been moved yet
    try {
      renameSync(to, place)
    } catch (error) {
      report('Taking back a move', error) // the others can still go back
    }
  }
  await rm(plan.partDir, { recursive: true, force: true })
  file.drop()
}

/** When the new place is the member's: clears away what was copied. */
export async function finishMove(file: PlanFile, trash: (path: string) => Promise<void>) {
  const plan = file.read()
  if (!plan) return
  for (const { from, copy } of plan.moves)
    if (copy && isTaken(from)) await trash(from).catch(orReport('Clearing away what was moved', undefined))
  removeEmptied(plan.from)
  await rm(plan.partDir, { recursive: true, force: true })
  file.drop()
}

/** The folders that were joined are empty now. */
function removeEmptied(root: string) {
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
