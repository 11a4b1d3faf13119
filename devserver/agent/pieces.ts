// Tells writing that comes as a whole from writing that comes word by word or letter by letter.

import type { Raster } from '../eyes/raster'
import { atRest, likeness, type SmallFrame, type Thing } from './trackMotion'

/** `letter` counts blanks too: whoever types presses the space bar. */
export type Piece = { thing: Thing; word: number; letter: number }
/** A word that hardly differs from what is behind it is null. */
export type Pieces = { letters: Piece[]; words: (Thing | null)[] }
export type Order = {
  by: 'word' | 'letter'
  /** When each piece was there, from the first one on, in reading order. */
  since: number[]
  /** Seconds between two pieces when they come evenly, else null. */
  every: number | null
  startSeconds: number
  fadeSeconds: number
}

/** The frames run from before the writing is there until it rests. */
export function orderOf(
  pieces: readonly Piece[],
  frames: readonly SmallFrame[],
  empty: Raster,
  stepSeconds: number,
): Order | null {
  if (pieces.length < 2) return null
  const seen = pieces.map(({ thing }) =>
    frames.map(({ picture }) => {
      const { sure, opacity } = likeness(thing, picture, empty, atRest)
      return sure > 0.3 ? opacity * Math.min(1, sure * 1.4) : 0
    }),
  )
  const arrived = seen.map(values => {
    const lastAway = values.findLastIndex(value => value < 0.5)
    return lastAway + 1
  })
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

  const words = [...new Set(pieces.map(({ word }) => word))]
  const ofWord = (word: number) => arrived.filter((_, index) => pieces[index]!.word === word)
  // Letters that are typed come one after the other; those of a word that grows come from its middle.
  let [onward, apart] = [0, 0]
  for (let index = 1; index < pieces.length; index++) {
    if (pieces[index]!.word !== pieces[index - 1]!.word || arrived[index] === arrived[index - 1]) continue
    apart++
    if (arrived[index]! > arrived[index - 1]!) onward++
  }
  const byLetter = words.length === 1 || (apart > pieces.length * 0.3 && onward > apart * 0.75)
  const times = byLetter ? arrived : words.map(word => middleOf(ofWord(word)))
  // Each comes when it can be seen, not between two frames: a line through all of them tells the true pace.
  const places = byLetter ? pieces.map(({ letter }) => letter) : words
  const { first, every } = paceOf(times, places)
  const isEven = times.every((time, index) => Math.abs(time - first - places[index]! * every) < 2.2)
  const begin = isEven ? first : Math.min(...times)
  const rise = seen.map((values, index) => {
    const from = values.slice(0, arrived[index]).findLastIndex(value => value < 0.1)
    const to = values.findIndex((value, at) => at >= arrived[index]! && value > 0.85)
    return Math.max(0, to - from - 1)
  })
  const usualRise = middleOf(rise)
  const start = Math.max(0, begin - usualRise / 2)
  return {
    by: byLetter ? 'letter' : 'word',
    since: times.map(time => Math.max(0, time - begin) * stepSeconds),
    every: isEven ? every * stepSeconds : null,
    startSeconds: frames[0]!.seconds + start * stepSeconds,
    fadeSeconds: usualRise > 1 ? usualRise * stepSeconds : 0,
  }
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
