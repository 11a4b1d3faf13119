// Words that change colour while they are spoken, or that get a box around them.

import { colourGap, hexOf, type Rgb } from '../../../eyes/colours'
import type { Area, Film } from '../film'
import { colourAt, medianColour, type Plate, plateAround } from './letterLook'

export type Highlight = {
  color: string
  /** The colour before and after that. */
  base: Rgb
  /** A word keeps the colour once it was spoken. */
  stays: boolean
  /** Seconds in the video at which each word lights up, line by line. */
  at: number[][]
}

const moments = 32

/** Looks evenly from one time to the other, never at the ends. */
export async function watch(film: Film, area: Area, from: number, to: number) {
  const seconds = Array.from(
    { length: moments },
    (_, index) => from + ((index + 0.5) / moments) * (to - from),
  )
  const halves = [seconds.slice(0, moments / 2), seconds.slice(moments / 2)]
  const frames = (await Promise.all(halves.map(half => film.close(half, area)))).flat()
  /** When each word lights up, line by line: halfway between two looks. */
  const timesOf = (words: readonly unknown[][], { starts, known }: Lit): number[][] => {
    const times = starts.map((start, index) => {
      const frame = start >= 0 ? start : (starts.slice(index).find(other => other >= 0) ?? known.at(-1)!)
      return Math.max(from, seconds[frame]! - (to - from) / moments / 2)
    })
    let next = 0
    return words.map(line => line.map(() => times[next++]!))
  }
  return { frames, timesOf }
}

type Lit = { starts: number[]; known: number[] }

/** For each word the looks at which it is lit. Words that are spoken light up one after the other. */
function inTurn(glows: readonly boolean[][]): Lit | null {
  // While all of them fade in or out, they have other colours too.
  const starts = glows.map(ofWord => ofWord.findIndex((isLit, look) => isLit && ofWord[look + 1]))
  const known = starts.filter(start => start >= 0)
  const isInOrder = known.every((start, index) => index === 0 || start >= known[index - 1]!)
  // One word in another colour for the whole time is paint, not light.
  const isApart = new Set(known).size >= known.length * 0.7 && known.at(-1)! - known[0]! >= 3
  if (known.length < Math.max(2, glows.length * 0.6) || !isInOrder || !isApart) return null
  return { starts, known }
}

export async function seeHighlight(
  film: Film,
  area: Area,
  /** For each line, the fully covered pixels of each of its words. */
  words: number[][][],
  { from, to, base }: { from: number; to: number; base: Rgb },
): Promise<Highlight | null> {
  const all = words.flat()
  if (all.length < 2 || all.some(pixels => pixels.length < 12)) return null
  const { frames, timesOf } = await watch(film, area, from, to)
  const colours = all.map(pixels => frames.map(frame => medianColour(frame, pixels)))
  const isLit = colours.map(ofWord => ofWord.map(colour => colourGap(colour, base) > 70))
  const lit = colours.flatMap((ofWord, word) => ofWord.filter((_, frame) => isLit[word]![frame]))
  if (lit.length === 0) return null
  const color = ([0, 1, 2] as const).map(
    channel => lit.map(colour => colour[channel]).sort((a, b) => a - b)[lit.length >> 1]!,
  ) as unknown as Rgb

  const lightOf = (light: Rgb, dark: Rgb) => {
    const glows = colours.map(ofWord => ofWord.map(colour => colourGap(colour, light) < 50))
    const lit = inTurn(glows)
    if (!lit) return null
    const stays =
      glows.filter(ofWord => ofWord.includes(true) && ofWord.at(-2)).length > lit.known.length * 0.6
    return { light, dark, lit, stays }
  }
  /** Words that come one by one have the colour of what is behind them until then, and so has what is around them. */
  const isInk = (colour: Rgb) => {
    const inked = new Set(all.flat())
    const around = all.at(-1)!.flatMap(pixel => [pixel - 3, pixel + 3].filter(near => !inked.has(near)))
    return colourGap(medianColour(frames[1]!, around), colour) > 50
  }
  // Most words may have been sung already when the letters were looked at.
  const found = lightOf(color, base) ?? (isInk(color) ? lightOf(base, color) : null)
  if (!found) return null
  return {
    color: hexOf(found.light),
    base: found.dark,
    stays: found.stays,
    at: timesOf(words, found.lit),
  }
}

export type WordBox = {
  /** As it stands behind the word of that number. */
  plate: Plate
  word: number
  at: number[][]
}

/** Of the pixels around a word, that of an even box. */
const evenShare = 0.8
const sameBox = 40

/** A box that goes from word to word, on whatever footage. */
export async function seeWordBox(
  film: Film,
  area: Area,
  /** For each line, the letters of each of its words, and pixels close around them. */
  words: { letters: number[]; around: number[] }[][],
  { from, to, size, stroke }: { from: number; to: number; size: number; stroke: number },
): Promise<WordBox | null> {
  const all = words.flat()
  if (all.length < 2 || all.some(({ around }) => around.length < 20)) return null
  const { frames, timesOf } = await watch(film, area, from, to)
  const colours = all.map(({ around }) => frames.map(frame => medianColour(frame, around)))
  const shareOf = (word: number, look: number, colour: Rgb) => {
    const { around } = all[word]!
    return (
      around.filter(pixel => colourGap(colourAt(frames[look]!, pixel), colour) < sameBox).length /
      around.length
    )
  }
  const even = colours.flatMap((ofWord, word) =>
    ofWord.filter((colour, look) => shareOf(word, look, colour) > evenShare),
  )
  /** The colour that stands around most of the words at some time, and around none for all of it. */
  const tried = even.filter((_, index) => index % Math.ceil(even.length / 40) === 0)
  for (const colour of tried) {
    const glows = colours.map((ofWord, word) =>
      ofWord.map((own, look) => colourGap(own, colour) < sameBox && shareOf(word, look, colour) > evenShare),
    )
    const lit = inTurn(glows)
    const isPassing = glows.every(ofWord => ofWord.filter(Boolean).length < moments * 0.8)
    if (!lit || !isPassing) continue
    const word = lit.starts.findIndex(start => start >= 0)
    const look = Math.min(moments - 1, lit.starts[word]! + 1)
    const dark = glows[word]!.findLastIndex(isLit => !isLit)
    const mask = new Uint8Array(area.w * area.h)
    for (const pixel of all[word]!.letters) mask[pixel] = 255
    const plate = plateAround({ picture: frames[look]!, empty: frames[dark]!, mask, size }, stroke)
    if (plate) return { plate, word, at: timesOf(words, lit) }
  }
  return null
}
