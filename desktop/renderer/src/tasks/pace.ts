// How long the server's work usually takes on this computer, and how far a step without any news is by now.
import { asList, isNumber } from '../../../../shared/narrow'
import { readKept, writeKept } from '../state/kept'

export type PaceKind = 'find' | 'extract' | 'add' | 'picture'

const USUAL: Record<PaceKind, number> = { find: 45, extract: 150, add: 90, picture: 45 }
const KEPT_RUNS = 20

const keyOf = (kind: PaceKind) => `lumaquill.pace.${kind}`
const lately = (kind: PaceKind) =>
  asList(readKept(keyOf(kind)))
    .filter(isNumber)
    .filter(seconds => seconds > 0)

export function notePace(kind: PaceKind, seconds: number) {
  if (seconds > 1) writeKept(keyOf(kind), [...lately(kind), Math.round(seconds)].slice(-KEPT_RUNS))
}

/** The median of the last runs. */
export function usualSeconds(kind: PaceKind): number {
  const runs = lately(kind).sort((a, b) => a - b)
  return runs[Math.floor(runs.length / 2)] ?? USUAL[kind]
}

/** Four fifths after the usual time, and never quite the whole. */
export const curve = (seconds: number, usual: number) => 1 - Math.exp((-1.6 * Math.max(0, seconds)) / usual)
