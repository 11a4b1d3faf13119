// Stickers, cards and prints have borders that run all around them. Where something hides a part of such a thing, its
// border goes on underneath: as deep within the thing, it has the same colour.

import type { Rgb } from '../video/colorAreas'
import { notAbove, where } from './areas'
import { distance } from './distances'
import { apart, ByteMedian, NEAR } from './paint'

const ONE_COLOR = 0.75
/** In steps: where one colour meets the next, the two mix. */
const MEETING = 4
const LEAST_SEEN = 12

/**
 * Colours what is hidden as deep as the thing has one colour all around, three floats a pixel, in place. `shape` tells
 * how much of each pixel the whole thing covers. Answers what lies deeper than that.
 */
export function paintByDepth(
  colors: Float32Array,
  shape: Float32Array,
  { hidden, seen }: { hidden: Uint8Array; seen: Uint8Array },
  [w, h]: [w: number, h: number],
): Uint8Array {
  const outside = where(shape, value => value < 0.5)
  if (!outside.includes(1)) return notAbove(outside, 0)
  const depth = distance(outside, w, h)
  let deepest = 0
  for (let at = 0; at < hidden.length; at++) if (hidden[at]) deepest = Math.max(deepest, depth[at]!)
  const rings = colorsByDepth(colors, seen, depth, Math.round(deepest))
  for (let at = 0; at < hidden.length; at++) {
    const color = hidden[at] && rings[Math.round(depth[at]!)]
    if (color) colors.set(color, at * 3)
  }
  return where(depth, value => Math.round(value) >= rings.length)
}

function colorsByDepth(colors: Float32Array, seen: Uint8Array, depth: Float32Array, deepest: number): Rgb[] {
  const pixels: number[][] = Array.from({ length: deepest + 1 }, () => [])
  for (let at = 0; at < seen.length; at++) if (seen[at]) pixels[Math.round(depth[at]!)]?.push(at)
  const rings: Rgb[] = []
  let last: Rgb | null = null
  for (const [ring, found] of pixels.entries()) {
    const color = ring === 0 ? null : oneColor(colors, found)
    if (!color) {
      if (ring - rings.length >= MEETING) break
      continue
    }
    // Between two colours, the pixels take the one that is nearer to them.
    const [from, before] = [rings.length, last ?? color]
    for (let between = from; between < ring; between++)
      rings.push(between - from < (ring - from) / 2 ? before : color)
    rings.push(color)
    last = color
  }
  return rings
}

function oneColor(colors: Float32Array, pixels: readonly number[]): Rgb | null {
  if (pixels.length < LEAST_SEEN) return null
  const medians = [new ByteMedian(), new ByteMedian(), new ByteMedian()] as const
  for (const at of pixels)
    for (let channel = 0; channel < 3; channel++) medians[channel]!.add(Math.round(colors[at * 3 + channel]!))
  const color = medians.map(median => median.take()) as Rgb
  let alike = 0
  for (const at of pixels)
    if (apart(colors[at * 3]!, colors[at * 3 + 1]!, colors[at * 3 + 2]!, ...color) < NEAR) alike++
  return alike > ONE_COLOR * pixels.length ? color : null
}
