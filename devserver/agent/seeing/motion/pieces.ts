// Tells writing that comes as a whole from writing that comes word by word or letter by letter.

import type { Raster } from '../../../eyes/raster'
import { fitEntrance, type Move, noMove } from './fitMotion'
import { follow, type Pose, type SmallFrame, type Thing, visiblePart } from './trackMotion'

/** `letter` counts blanks too: whoever types presses the space bar. */
export type Arrival = {
  word: number
  letter: number
  /** How much of it is there at each moment, from 0 to 1. */
  seen: number[]
}

/** A part that hardly differs from what is behind it is null. */
export type Pieces = {
  letters: Thing[]
  words: (Thing | null)[]
  lines: (Thing | null)[]
}
export const noPieces: Pieces = { letters: [], words: [], lines: [] }
export type Order = {
  by: 'line' | 'word' | 'letter'
  /** When each piece came, from the first one on, in reading order. */
  since: number[]
  /** Seconds between two pieces when they come evenly, else null. */
  every: number | null
  startSeconds: number
  enter: Move
}

/** All letters are there at once, however the whole of them comes. */
export function comesAsOne(letters: readonly Arrival[]): boolean {
  const times = letters.map(arrivalOf).sort((a, b) => a - b)
  const part = (share: number) => times[Math.round((times.length - 1) * share)] ?? 0
  return part(0.9) - part(0.1) < 3
}

const arrivalOf = ({ seen }: Arrival) => seen.findLastIndex(value => value < 0.5) + 1

/** Letters that are typed. The moments run from before the writing is there until it rests. */
export function typedOrder(
  pieces: readonly Arrival[],
  moments: readonly number[],
  stepSeconds: number,
): Order | null {
  if (pieces.length < 2) return null
  const arrived = pieces.map(arrivalOf)
  // Small letters are sometimes missed; their neighbours speak for them.
  const smooth = arrived.map((_, index) => {
    const near = arrived.slice(Math.max(0, index - 1), index + 2).sort((a, b) => a - b)
    return near[near.length >> 1]!
  })
  const span = smooth.at(-1)! - smooth[0]!
  if (span < 4) return null
  let [forward, backward] = [0, 0]
  for (let one = 0; one < smooth.length; one++) {
    for (let other = one + 1; other < smooth.length; other++) {
      if (smooth[other]! > smooth[one]!) forward++
      if (smooth[other]! < smooth[one]!) backward++
    }
  }
  if (backward > forward * 0.12) return null

  // Letters that are typed come one after the other; those of a word that grows come from its middle.
  let [onward, apart] = [0, 0]
  for (let index = 1; index < pieces.length; index++) {
    if (pieces[index]!.word !== pieces[index - 1]!.word || arrived[index] === arrived[index - 1]) continue
    apart++
    if (arrived[index]! > arrived[index - 1]!) onward++
  }
  if (apart < pieces.length * 0.3 || onward < apart * 0.75) return null
  // Each comes when it can be seen, not between two frames: a line through all of them tells the true pace.
  const places = pieces.map(({ letter }) => letter)
  const { first, every } = paceOf(arrived, places)
  const isEven = arrived.every((time, index) => Math.abs(time - first - places[index]! * every) < 2.2)
  const begin = isEven ? first : Math.min(...arrived)
  // Its first and last quarter are lost in what moves behind.
  const rise = pieces.map(({ seen }, index) => {
    const from = seen.slice(0, arrived[index]).findLastIndex(value => value < 0.25)
    const to = seen.findIndex((value, at) => at >= arrived[index]! && value > 0.75)
    return Math.max(0, to - from - 1) * 2
  })
  const usualRise = middleOf(rise)
  const start = Math.max(0, begin - usualRise / 2)
  return {
    by: 'letter',
    since: arrived.map(time => Math.max(0, time - begin) * stepSeconds),
    every: isEven ? every * stepSeconds : null,
    startSeconds: moments[0]! + start * stepSeconds,
    enter: { ...noMove, fadeSeconds: usualRise > 1 ? usualRise * stepSeconds : 0 },
  }
}

/** Lines or words that come one after the other, each in the same way: the one that is seen best shows how. */
export function groupOrder(
  { lines, words }: Pieces,
  frames: readonly SmallFrame[],
  empty: Raster,
  stepSeconds: number,
): Order | null {
  const comingOf = (thing: Thing | null) => {
    if (!thing) return null
    const moments = follow(thing, frames.toReversed(), empty, { hasTwins: true }).reverse()
    const visible = (pose: Pose) => visiblePart(thing, empty, pose)
    const entrance = fitEntrance(moments, { sizePx: thing.size, stepSeconds, visible })
    const present = moments.filter(({ sure }) => sure > 0)
    const sure = present.reduce((sum, moment) => sum + moment.sure, 0) / Math.max(1, present.length)
    // As long as some of its words are missing, a line explains little of what is there.
    return entrance && { ...entrance, sure, isWhole: sure > 0.85 }
  }
  const orderBy = (by: 'line' | 'word', seen: ReturnType<typeof comingOf>[]): Order | null => {
    const known = seen.filter(one => one !== null)
    if (known.length < seen.length || known.length < 2) return null
    const starts = known.map(({ startSeconds }) => startSeconds)
    const isInOrder = starts.every(
      (start, index) => index === 0 || start > starts[index - 1]! - stepSeconds * 1.2,
    )
    if (!isInOrder || starts.at(-1)! - starts[0]! < stepSeconds * 3) return null
    const { first, every } = paceOf(
      starts,
      starts.map((_, index) => index),
    )
    const isEven = starts.every((start, index) => Math.abs(start - first - index * every) < stepSeconds * 1.6)
    return {
      by,
      since: starts.map(start => Math.max(0, start - starts[0]!)),
      every: isEven ? every : null,
      startSeconds: starts[0]!,
      enter: known.reduce((one, other) => (other.sure > one.sure ? other : one)).move,
    }
  }
  const ofLines = lines.map(comingOf)
  if (ofLines.every(line => line?.isWhole)) return orderBy('line', ofLines)
  return orderBy('word', words.map(comingOf))
}

const middleOf = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0

function paceOf(times: readonly number[], places: readonly number[]): { first: number; every: number } {
  const meanOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length
  const [meanPlace, meanTime] = [meanOf(places), meanOf(times)]
  let [both, own] = [0, 0]
  for (const [index, time] of times.entries()) {
    both += (places[index]! - meanPlace) * (time - meanTime)
    own += (places[index]! - meanPlace) ** 2
  }
  const every = both / own
  return { first: meanTime - every * meanPlace, every }
}
