// Which colours the words of a picture may be painted in: those that are there, and hardly around them. A colour that
// changes from the top of the letters to their bottom is followed from one stretch to the next.

import type { RgbaImage } from '../../../shell/shell'
import type { Area, Rgb } from '../video/colorAreas'
import { clamp } from './areas'
import { apart, FAR, median, NEAR } from './paint'

const STRETCHES = 6
const SAMPLES = 60_000
export const BOXES = 4096
const MOST_INKS = 6
const STAIN = 4

/** Colours are counted in boxes of nearly the same. */
export const boxOf = (data: Uint8Array, pixel: number) =>
  ((data[pixel]! >> 4) << 8) | ((data[pixel + 1]! >> 4) << 4) | (data[pixel + 2]! >> 4)

/** Where words stand in an area of the picture. */
export type WordsPlace = {
  area: Area
  /** How far each pixel lies from what the words' corners enclose. */
  beside: Float32Array
  /** From 0 at the top of the words to 1 at their bottom. */
  depthAt: (at: number) => number
  /** The shorter side of the words. */
  size: number
  /** The height of one of their lines, or that side if it is less. */
  lineSize: number
}
/** A colour for each stretch from top to bottom. */
export type Ink = Rgb[]

const stretchAt = ({ depthAt }: WordsPlace, at: number) =>
  clamp(depthAt(at) * STRETCHES - 0.5, 0, STRETCHES - 1)

/** The ink's colour at each pixel. */
export function inkAt(ink: Ink, place: WordsPlace): (at: number) => Rgb {
  const isFlat = ink.every(color => apart(...color, ...ink[0]!) < 1)
  if (isFlat) return () => ink[0]!
  return at => {
    const stretch = stretchAt(place, at)
    const upper = ink[Math.floor(stretch)]!
    const lower = ink[Math.ceil(stretch)]!
    const part = stretch - Math.floor(stretch)
    return [0, 1, 2].map(channel => upper[channel]! + (lower[channel]! - upper[channel]!) * part) as Rgb
  }
}

/** The commonest first. */
export function inksIn({ width, data }: RgbaImage, place: WordsPlace): Ink[] {
  const { area, beside, size } = place
  const step = Math.max(1, Math.floor(Math.sqrt((area.w * area.h) / SAMPLES)))
  const stretches = Array.from({ length: STRETCHES }, () => ({
    total: 0,
    counts: new Uint32Array(BOXES),
    sums: new Float64Array(BOXES * 3),
  }))
  const around = { total: 0, counts: new Uint32Array(BOXES) }
  for (let y = 0; y < area.h; y += step) {
    for (let x = 0; x < area.w; x += step) {
      const at = y * area.w + x
      const pixel = ((area.y + y) * width + area.x + x) * 4
      const box = boxOf(data, pixel)
      if (beside[at] === 0) {
        const stretch = stretches[Math.round(stretchAt(place, at))]!
        stretch.total++
        stretch.counts[box]!++
        for (let channel = 0; channel < 3; channel++)
          stretch.sums[box * 3 + channel]! += data[pixel + channel]!
      } else if (beside[at]! > 0.12 * size) {
        around.total++
        around.counts[box]!++
      }
    }
  }
  const colors = stretches.map(({ total, counts, sums }) => {
    const found: { rgb: Rgb; share: number }[] = []
    const boxes = Array.from(counts, (count, box) => ({
      box,
      share: count / Math.max(1, total) - (1.5 * around.counts[box]!) / Math.max(1, around.total),
    }))
    for (const { box, share } of boxes
      .filter(({ share }) => share > 0.015)
      .sort(byShare)
      .slice(0, 12)) {
      const rgb = [0, 1, 2].map(channel => sums[box * 3 + channel]! / counts[box]!) as Rgb
      const same = found.find(other => apart(...other.rgb, ...rgb) < NEAR)
      if (same) same.share += share
      else found.push({ rgb, share })
    }
    return found
  })
  const middle = STRETCHES >> 1
  const inks: Ink[] = []
  for (const { rgb } of [...colors[middle]!, ...colors[middle - 1]!].sort(byShare)) {
    if (inks.length === MOST_INKS) break
    if (inks.some(ink => apart(...ink[middle]!, ...rgb) < NEAR)) continue
    const ink: Ink = []
    ink[middle] = rgb
    for (let at = middle - 1; at >= 0; at--) ink[at] = nextTo(ink[at + 1]!, colors[at]!)
    for (let at = middle + 1; at < STRETCHES; at++) ink[at] = nextTo(ink[at - 1]!, colors[at]!)
    inks.push(levelled(ink))
  }
  return inks
}

/** One colour all over, if what is behind the words has only stained it here and there. */
function levelled(ink: Ink): Ink {
  const usual = [0, 1, 2].map(channel => median(ink.map(color => color[channel]!))) as Rgb
  const isUsual = (color: Rgb) => apart(...color, ...usual) < STAIN
  if (!ink.slice(1, -1).every(isUsual)) return ink
  // Only the ends of a d or a p reach into the outer stretches: where the colour jumps there, a pale wall outvoted them.
  const even = ink.map(color => (apart(...color, ...usual) < NEAR ? color : usual))
  return even.every(isUsual) ? ink.map(() => usual) : even
}

const byShare = (a: { share: number }, b: { share: number }) => b.share - a.share

function nextTo(color: Rgb, found: readonly { rgb: Rgb }[]): Rgb {
  let [next, least] = [color, 1.2 * FAR]
  for (const { rgb } of found) {
    const off = apart(...rgb, ...color)
    if (off < least) [next, least] = [rgb, off]
  }
  return next
}
