// Words that change colour while they are spoken.

import { colourGap, hexOf, type Rgb } from '../eyes/colours'
import type { Area, Film } from './film'
import { medianColour } from './letterLook'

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

export async function seeHighlight(
  film: Film,
  area: Area,
  /** For each line, the fully covered pixels of each of its words. */
  words: number[][][],
  { from, to, base }: { from: number; to: number; base: Rgb },
): Promise<Highlight | null> {
  const all = words.flat()
  if (all.length < 2 || all.some(pixels => pixels.length < 12)) return null
  const seconds = Array.from(
    { length: moments },
    (_, index) => from + ((index + 0.5) / moments) * (to - from),
  )
  const halves = [seconds.slice(0, moments / 2), seconds.slice(moments / 2)]
  const frames = (await Promise.all(halves.map(half => film.close(half, area)))).flat()
  const colours = all.map(pixels => frames.map(frame => medianColour(frame, pixels)))
  const isLit = colours.map(ofWord => ofWord.map(colour => colourGap(colour, base) > 70))
  const lit = colours.flatMap((ofWord, word) => ofWord.filter((_, frame) => isLit[word]![frame]))
  if (lit.length === 0) return null
  const color = ([0, 1, 2] as const).map(
    channel => lit.map(colour => colour[channel]).sort((a, b) => a - b)[lit.length >> 1]!,
  ) as unknown as Rgb

  const lightOf = (light: Rgb, dark: Rgb) => {
    const glows = colours.map(ofWord => ofWord.map(colour => colourGap(colour, light) < 50))
    const starts = glows.map(ofWord => ofWord.indexOf(true))
    const known = starts.filter(start => start >= 0)
    const isInOrder = known.every((start, index) => index === 0 || start >= known[index - 1]!)
    // One word in another colour for the whole time is paint, not light.
    if (known.length < Math.max(2, all.length * 0.6) || !isInOrder || known.at(-1)! - known[0]! < 3)
      return null
    const stays = glows.filter(ofWord => ofWord.includes(true) && ofWord.at(-2)).length > known.length * 0.6
    return { light, dark, starts, known, stays }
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
  const { light, dark, starts, known, stays } = found
  const times = starts.map((start, index) => {
    const frame = start >= 0 ? start : (starts.slice(index).find(other => other >= 0) ?? known.at(-1)!)
    return Math.max(from, seconds[frame]! - (to - from) / moments / 2)
  })
  let next = 0
  return {
    color: hexOf(light),
    base: dark,
    stays,
    at: words.map(line => line.map(() => times[next++]!)),
  }
}
