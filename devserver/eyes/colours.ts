// The colours of letters and shapes, and what people call them.

import type { Language } from '../../shared/vocabulary'
import type { Box, Raster } from './raster'

export type Rgb = readonly [number, number, number]

export const hexOf = (rgb: Rgb) =>
  `#${rgb.map(part => Math.round(part).toString(16).padStart(2, '0')).join('')}`.toUpperCase()

export const colourGap = (a: Rgb, b: Rgb) => Math.max(...a.map((part, index) => Math.abs(part - b[index]!)))

/** Colours inside a box against those around it: what stands out is the ink, what surrounds it evenly a plate. */
export function inkOf(picture: Raster, box: Box): { ink: Rgb; plate?: Rgb } {
  const edge = Math.max(2 / picture.heightPx, box.height * 0.16)
  const grown = (by: number): Box => ({
    x: box.x - by,
    y: box.y - by,
    width: box.width + 2 * by,
    height: box.height + 2 * by,
  })
  const inside = binsOf(picture, box)
  const rim = binsOf(picture, grown(0), grown(-edge))
  const outside = binsOf(picture, grown(box.height * 0.9), grown(box.height * 0.6))
  const standsOut = (bin: Bin, key: number) =>
    bin.count / inside.total - near(rim, key) / Math.max(1, rim.total)
  let best: { bin: Bin; share: number } | undefined
  for (const [key, bin] of inside.bins) {
    const share = standsOut(bin, key)
    // Dark outlines often cover more than the thin bright letters inside them.
    const weight = share * (Math.max(...meanOf(bin)) < 70 ? 0.45 : 1)
    if (!best || weight > best.share) best = { bin, share: weight }
  }
  const ink = best ? meanOf(best.bin) : ([255, 255, 255] as const)
  const [rimColour, rimShare] = mainOf(rim)
  const isPlate = rimShare > 0.6 && near(outside, keyOf(rimColour)) / Math.max(1, outside.total) < 0.3
  return { ink, ...(isPlate && colourGap(ink, rimColour) > 40 && { plate: rimColour }) }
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
