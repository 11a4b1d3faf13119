// Tells writing that comes as a whole from writing that comes word by word or letter by letter.

import type { Raster } from '../eyes/raster'
import { atRest, likeness, type SmallFrame, type Thing } from './trackMotion'

export type Piece = { thing: Thing; word: number }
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
  const within = words.map(ofWord).filter(times => times.length > 2)
  const spreads = within.map(times => Math.max(...times) - Math.min(...times))
  const byLetter = words.length === 1 || spreads.reduce((sum, value) => sum + value, 0) > within.length * 1.5
  const times = byLetter
    ? smooth
    : words.map(word => ofWord(word).sort((a, b) => a - b)[Math.floor(ofWord(word).length / 2)]!)

  const first = times[0]!
  const since = times.map(frame => (frame - first) * stepSeconds)
  const every = since.at(-1)! / (since.length - 1)
  const isEven = since.every((seconds, index) => Math.abs(seconds - index * every) < stepSeconds * 2)
  const rise = seen.map((values, index) => {
    const from = values.slice(0, arrived[index]).findLastIndex(value => value < 0.1)
    const to = values.findIndex((value, at) => at >= arrived[index]! && value > 0.85)
    return Math.max(0, to - from - 1)
  })
  const usualRise = rise.sort((a, b) => a - b)[rise.length >> 1]!
  return {
    by: byLetter ? 'letter' : 'word',
    since,
    every: isEven ? every : null,
    startSeconds: frames[Math.max(0, first - Math.floor(usualRise / 2))]?.seconds ?? 0,
    fadeSeconds: usualRise > 1 ? usualRise * stepSeconds : 0,
  }
}
