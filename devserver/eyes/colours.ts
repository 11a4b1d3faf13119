// The colours of letters and shapes, and what people call them.

import type { Language } from '../../shared/vocabulary'
import type { Box, Raster } from './raster'
import { standingOut } from './standingOut'

export type Rgb = readonly [number, number, number]

export const hexOf = (rgb: Rgb) =>
  `#${rgb.map(part => Math.round(part).toString(16).padStart(2, '0')).join('')}`.toUpperCase()

export const rgbOf = (hex: string): [number, number, number] =>
  [1, 3, 5].map(at => Number.parseInt(hex.slice(at, at + 2), 16)) as [number, number, number]

export const colourGap = (a: Rgb, b: Rgb) =>
  Math.max(Math.abs(a[0] - b[0]), Math.abs(a[1] - b[1]), Math.abs(a[2] - b[2]))

/** Colours inside a box against those around it: what stands out is the ink, what surrounds it evenly a plate. */
export function inkOf(picture: Raster, box: Box): { ink: Rgb; plate?: Rgb } {
  const edge = Math.max(2 / picture.heightPx, box.height * 0.16)
  const grown = (by: number): Box => ({
    x: box.x - by,
    y: box.y - by,
    width: box.width + 2 * by,
    height: box.height + 2 * by,
  })
  const rim = binsOf(picture, grown(0), grown(-edge))
  const outside = binsOf(picture, grown(box.height * 0.9), grown(box.height * 0.6))
  // Letters that fill their box are found within its rim, but not across it.
  const ink = inkIn(picture, box, binsOf(picture, grown(edge / 2), grown(-edge / 2)))
  const [rimColour, rimShare] = mainOf(rim)
  const isPlate = rimShare > 0.6 && near(outside, keyOf(rimColour)) / Math.max(1, outside.total) < 0.3
  return { ink, ...(isPlate && colourGap(ink, rimColour) > 40 && { plate: rimColour }) }
}

/** The colour of most of what is lighter or darker than its surroundings, and does not go on at the rim. */
function inkIn({ rgb, widthPx, heightPx }: Raster, box: Box, rim: Bins): Rgb {
  const [left, top] = [Math.max(0, Math.floor(box.x * widthPx)), Math.max(0, Math.floor(box.y * heightPx))]
  const width = Math.min(widthPx, Math.ceil((box.x + box.width) * widthPx)) - left
  const height = Math.min(heightPx, Math.ceil((box.y + box.height) * heightPx)) - top
  const at = (pixel: number) => ((top + Math.floor(pixel / width)) * widthPx + left + (pixel % width)) * 3
  const light = Uint8Array.from({ length: width * height }, (_, pixel) => {
    const place = at(pixel)
    return 0.3 * rgb[place]! + 0.5 * rgb[place + 1]! + 0.2 * rgb[place + 2]!
  })
  const strokes = standingOut(light, width, height, Math.ceil(height / 3))
  const colours = new Map<number, { weight: number; sum: [number, number, number] }>()
  for (const [pixel, stroke] of strokes.entries()) {
    const place = at(pixel)
    const colour: Rgb = [rgb[place]!, rgb[place + 1]!, rgb[place + 2]!]
    if (isSlope(light, pixel, 1) || isSlope(light, pixel, width)) continue
    // Dark outlines and shadows often cover more than the thin bright letters inside them.
    const weight = stroke < 0 ? -0.45 * stroke : stroke
    const bin = colours.get(keyOf(colour)) ?? { weight: 0, sum: [0, 0, 0] }
    bin.weight += weight
    for (const channel of [0, 1, 2] as const) bin.sum[channel] += colour[channel] * weight
    colours.set(keyOf(colour), bin)
  }
  const mostOfRim = Math.max(1, ...[...rim.bins.values()].map(({ count }) => count))
  const candidates = [...colours]
    .map(([key, { weight, sum }]) => ({
      weight: weight * (1 - (rim.bins.get(key)?.count ?? 0) / mostOfRim),
      colour: sum.map(part => part / weight) as unknown as Rgb,
    }))
    .sort((a, b) => b.weight - a.weight)
  const [most] = candidates
  if (!most || most.weight <= 0) return [255, 255, 255]
  const colourAt = (pixel: number): Rgb => [rgb[at(pixel)]!, rgb[at(pixel) + 1]!, rgb[at(pixel) + 2]!]
  const pixels = Array.from({ length: width * height }, (_, pixel) => colourAt(pixel))
  return insideOf(
    most.colour,
    candidates
      .slice(1, MOST_COLOURS)
      .filter(({ weight }) => weight > most.weight * LEAST_WEIGHT)
      .map(({ colour }) => colour),
    { pixels, width },
  )
}

const MOST_COLOURS = 12
/** What shines through letters stands out far less than they do. */
const LEAST_WEIGHT = 0.2
const SAME_INK = 56

/** An outline may cover more than its letters, but it lies around them, and they never around it. */
function insideOf(strongest: Rgb, others: Rgb[], { pixels, width }: { pixels: Rgb[]; width: number }): Rgb {
  const reach = Math.ceil((pixels.length / width) * 0.35)
  const ofColour = (colour: Rgb) => pixels.map(pixel => colourGap(pixel, colour) < SAME_INK)
  /** The part of the first colour that has the other one on both sides. */
  const enclosed = (own: boolean[], around: boolean[]) => {
    const meets = (pixel: number, way: number) => {
      for (let step = 1; step <= reach; step++) if (around[pixel + way * step]) return true
      return false
    }
    let [count, inside] = [0, 0]
    for (const [pixel, isOwn] of own.entries()) {
      if (!isOwn) continue
      count++
      if ([1, width].some(way => meets(pixel, way) && meets(pixel, -way))) inside++
    }
    return { count, share: inside / Math.max(1, count) }
  }
  const outline = ofColour(strongest)
  let best = { colour: strongest, lead: 0 }
  for (const colour of others) {
    if (colourGap(colour, strongest) < 2 * SAME_INK) continue
    const own = ofColour(colour)
    const [inner, outer] = [enclosed(own, outline), enclosed(outline, own)]
    const lead = inner.share - outer.share
    // Shadows and scenery lie between letters too, but letters have their outline nearly everywhere.
    const least = inner.share > 0.9 ? LEAST_LEAD / 2 : LEAST_LEAD
    const isInside = inner.share > 0.6 && inner.count > outer.count * 0.2 && lead > least
    if (isInside && lead > best.lead) best = { colour, lead }
  }
  return best.colour
}

const LEAST_LEAD = 0.2

/** Between letters and their outline lie pixels of a colour that neither has. */
function isSlope(light: Uint8Array, pixel: number, apart: number): boolean {
  const [before, after] = [light[pixel - apart], light[pixel + apart]]
  if (before === undefined || after === undefined) return false
  const [low, high] = [Math.min(before, after), Math.max(before, after)]
  return light[pixel]! > low + 12 && light[pixel]! < high - 12
}

type Bin = { count: number; sum: [number, number, number] }
type Bins = { bins: Map<number, Bin>; total: number }

const keyOf = ([red, green, blue]: Rgb) => ((red >> 5) << 6) | ((green >> 5) << 3) | (blue >> 5)
const meanOf = ({ count, sum }: Bin): Rgb => [sum[0] / count, sum[1] / count, sum[2] / count]

function binsOf({ rgb, widthPx, heightPx }: Raster, box: Box, hole?: Box): Bins {
  const bins = new Map<number, Bin>()
  let total = 0
  const span = (from: number, length: number, px: number) =>
    [Math.max(0, Math.floor(from * px)), Math.min(px, Math.ceil((from + length) * px))] as const
  const [left, right] = span(box.x, box.width, widthPx)
  const [top, bottom] = span(box.y, box.height, heightPx)
  const [holeLeft, holeRight] = hole ? span(hole.x, hole.width, widthPx) : [0, 0]
  const [holeTop, holeBottom] = hole ? span(hole.y, hole.height, heightPx) : [0, 0]
  for (let y = top; y < bottom; y++) {
    for (let x = left; x < right; x++) {
      if (y >= holeTop && y < holeBottom && x >= holeLeft && x < holeRight) continue
      const at = (y * widthPx + x) * 3
      const colour: Rgb = [rgb[at]!, rgb[at + 1]!, rgb[at + 2]!]
      const key = keyOf(colour)
      const bin = bins.get(key) ?? { count: 0, sum: [0, 0, 0] }
      bin.count++
      colour.forEach((part, index) => {
        bin.sum[index]! += part
      })
      bins.set(key, bin)
      total++
    }
  }
  return { bins, total }
}

function mainOf({ bins, total }: Bins): [Rgb, number] {
  const main = [...bins.entries()].sort((a, b) => b[1].count - a[1].count)[0]
  return main ? [meanOf(main[1]), near({ bins, total }, main[0]) / total] : [[0, 0, 0], 0]
}

/** Pixels of a bin and of those that touch it: an even colour may lie on the border between two. */
function near({ bins }: Bins, key: number): number {
  let count = 0
  for (const [other, bin] of bins) {
    const apart = [6, 3, 0].map(shift => Math.abs(((other >> shift) & 7) - ((key >> shift) & 7)))
    if (Math.max(...apart) <= 1) count += bin.count
  }
  return count
}

const names = {
  white: '白色',
  black: '黑色',
  grey: '灰色',
  red: '红色',
  orange: '橙色',
  yellow: '黄色',
  green: '绿色',
  teal: '青色',
  blue: '蓝色',
  purple: '紫色',
  pink: '粉色',
} as const
export type ColourName = keyof typeof names

export function colourName([red, green, blue]: Rgb): ColourName {
  const [high, low] = [Math.max(red, green, blue), Math.min(red, green, blue)]
  const strength = high - low
  if (high < 60) return 'black'
  if (strength < 34 || strength / high < 0.16) return high > 185 ? 'white' : 'grey'
  const part =
    high === red
      ? (green - blue) / strength
      : high === green
        ? 2 + (blue - red) / strength
        : 4 + (red - green) / strength
  const hue = (part * 60 + 360) % 360
  if (hue < 14 || hue >= 346) return low > 110 ? 'pink' : 'red'
  if (hue < 42) return 'orange'
  if (hue < 70) return 'yellow'
  if (hue < 160) return 'green'
  if (hue < 196) return 'teal'
  if (hue < 252) return 'blue'
  return hue < 292 ? 'purple' : 'pink'
}

export const colourWord = (name: ColourName, language: Language) =>
  language === 'zh' ? names[name] : name[0]!.toUpperCase() + name.slice(1)
