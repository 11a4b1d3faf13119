// Finds out in which font a line is set, and how: draws its words in every font and compares.

import { settingsOf, sharpen } from './fontSettings'
import {
  better,
  createSheet,
  type FontAxes,
  fitWhole,
  isTrial,
  type Sheet,
  settled,
  type Trial,
} from './fontTrial'
import { loadInTime } from './loadFonts'
import { shareWeights } from './shareWeights'
import { type GlyphTarget, smaller, type TargetLetters, targetLetters } from './targetLetters'

export type FontAsk = {
  targets: GlyphTarget[]
  room: number
  fonts: {
    /** As a font rule of a page names it. */
    source: string
    axes: FontAxes
    /** Lines that it has no letters for. */
    lacks: number[]
  }[]
  /** No new font is tried after that. */
  budgetMs: number
}
export type FontPick = Omit<Trial, 'place' | 'gap'> & {
  others: { index: number; score: number }[]
  target: number
  group: number
}
type Picked = { trial: Trial; others: Trial[]; seen: TargetLetters }

const FINALISTS = 12
const FINALISTS_OF_A_FONT = 4
/** The ways to read a line are told in the order of their likeliness: a later one has to be clearly better. */
const CLEARLY = 0.015

/** For each line the font that draws it best, or null where none draws it. */
export async function fitFonts({ targets, room, fonts, budgetMs }: FontAsk): Promise<(FontPick | null)[]> {
  const seen = targets.map(target => targetLetters(target, room))
  const scaled = createSheet(
    seen,
    fonts.map(({ axes }) => axes),
  )
  const trials = await tryAll(scaled, seen, fonts, budgetMs)
  const sheet = { ...scaled, isScaled: false }
  const picks: (Picked | null)[] = []
  for (const [target, one] of seen.entries()) {
    picks[one.group] ??= null
    const known = picks[one.group]
    const found = bestOf(sheet, one, trials[target]!)
    if (found && (!known || found.trial.score > known.trial.score + CLEARLY)) picks[one.group] = found
  }
  shareWeights(
    sheet,
    picks.filter(pick => pick !== null),
  )
  return picks.map(pick => {
    if (!pick) return null
    const { place: _, gap: __, ...trial } = settled(sheet, pick.trial, pick.seen)
    const others = pick.others.map(({ index, score }) => ({ index, score }))
    return { ...trial, others, target: seen.indexOf(pick.seen), group: pick.seen.group }
  })
}

/** A quick look at each font in all its settings: the trials for each of the targets. */
async function tryAll(
  sheet: Sheet,
  seen: readonly TargetLetters[],
  fonts: FontAsk['fonts'],
  budgetMs: number,
): Promise<Trial[][]> {
  const trials: Trial[][] = seen.map(() => [])
  const coarse = seen.map(smaller)
  const sources = fonts.map(({ source, lacks }) =>
    seen.every(({ group }) => lacks.includes(group)) ? null : source,
  )
  for await (const index of loadInTime(sources, budgetMs)) {
    const { axes, lacks } = fonts[index]!
    for (const setting of settingsOf(index, axes)) {
      for (const [target, one] of coarse.entries()) {
        const trial = lacks.includes(one.group) ? null : fitWhole(sheet, setting, one)
        if (trial) trials[target]!.push(trial)
      }
    }
  }
  return trials
}

/** Looks closely at the trials that did best. */
function bestOf(sheet: Sheet, seen: TargetLetters, trials: Trial[]): Picked | null {
  const finalists = trials
    .sort(better)
    .filter(({ index }, place) => {
      const before = trials.slice(0, place).filter(trial => trial.index === index)
      return before.length < FINALISTS_OF_A_FONT
    })
    .slice(0, FINALISTS)
    .map(trial => fitWhole(sheet, trial, seen))
    .filter(isTrial)
    .sort(better)
  // Between its whole hundreds a font may fit better than the one that was ahead.
  const [trial, ...others] = finalists
    .filter(({ index }, place) => finalists.findIndex(other => other.index === index) === place)
    .slice(0, 3)
    .map(finalist => sharpen(sheet, finalist, seen))
    .sort(better)
  return trial ? { trial, others, seen } : null
}
