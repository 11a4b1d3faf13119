import { connected } from '../../../../shared/pieces'
import { type Area, distance, type Rgb, rgbHex } from '../video/colorAreas'
import type { RgbFrame, Size } from '../video/readFrames'
import { ALIKE, inkOfLine } from './inkOfLine'

/** The box of a line's letters in frame pixels. */
export type GlyphShape = Area & {
  /** How much of each pixel they cover, a byte each, in base64: the box and `ROOM` pixels beyond it on each side. */
  mask: string
  color: string
}

export const ROOM = 4
const LEAST_BOX = [20, 14] as const
const LEAST_SHAPE = [20, 12] as const
const LEAST_FILLED = 0.08
/** Of the square of the box's height. */
const SPECK = 0.002

/** The letters of a line whose box is in fractions of the frame: a shape for each way in which they may be told apart. */
export function glyphs(frame: RgbFrame, info: Size, line: Area): GlyphShape[] {
  const box = roomyBox(info, line)
  if (box.w < LEAST_BOX[0] || box.h < LEAST_BOX[1]) return []
  const colors = inkOfLine(frame, info.width, box)
  if (!colors) return []
  const { backs, inks } = colors
  const [main] = inks as [Rgb]
  const likeness = inks.map(ink =>
    likenessTo(
      frame,
      ink,
      [...backs, ...inks].filter(other => distance(other, ink) >= ALIKE),
    ),
  )
  const shapes = [wayTo(frame, backs[0]!, main), ...likeness].flatMap((coverage, index) => {
    const shape = shapeIn(info.width, box, coverage)
    return shape ? [{ ...shape, color: rgbHex(inks[Math.max(0, index - 1)]!) }] : []
  })
  // What fades from one colour to another is no ink, but its outline is.
  const filled = shapeIn(info.width, box, at => 1 - likeness[0]!(at))
  return filled ? [...shapes, { ...filled, color: rgbHex(middleColor(frame, info.width, filled)) }] : shapes
}

/** The mean of the fully covered pixels. */
function middleColor(frame: RgbFrame, width: number, { x, y, w, h, mask }: Omit<GlyphShape, 'color'>): Rgb {
  const cover = Buffer.from(mask, 'base64')
  const sum = [0, 0, 0, 0]
  for (let row = 0; row < h; row++) {
    for (let column = 0; column < w; column++) {
      if (cover[(row + ROOM) * (w + 2 * ROOM) + column + ROOM]! < 250) continue
      const at = ((y + row) * width + x + column) * 3
      for (const channel of [0, 1, 2]) sum[channel]! += frame[at + channel]!
      sum[3]!++
    }
  }
  return sum.slice(0, 3).map(value => Math.round(value / Math.max(1, sum[3]!))) as unknown as Rgb
}

/** How much of the pixel that begins at that byte the letters cover, 0 to 1. */
type Coverage = (at: number) => number

const within = (value: number, most: number) => Math.min(most, Math.max(0, value))

/** By how far a pixel has come on the way from what is behind to the ink. */
function wayTo(frame: RgbFrame, back: Rgb, ink: Rgb): Coverage {
  // Videos keep the lightness of every pixel, but one colour for each four.
  const isClear = Math.abs(lightness(ink) - lightness(back)) >= CLEAR
  const weights = isClear ? LIGHTNESS : ink.map((value, channel) => value - back[channel]!)
  const [red, green, blue] = weights as Rgb
  const along = (r: number, g: number, b: number) => r * red + g * green + b * blue
  const from = along(...back)
  const way = along(...ink) - from
  return at => within((along(frame[at]!, frame[at + 1]!, frame[at + 2]!) - from) / way, 1)
}

const LIGHTNESS: Rgb = [0.299, 0.587, 0.114]
const CLEAR = 30
const lightness = ([red, green, blue]: Rgb) => LIGHTNESS[0] * red + LIGHTNESS[1] * green + LIGHTNESS[2] * blue

/** By how much a pixel looks like the ink; half is as far as halfway to the nearest other colour. */
function likenessTo(frame: RgbFrame, ink: Rgb, others: readonly Rgb[]): Coverage {
  const nearest = Math.min(...others.map(other => apart(...other, ink)))
  return at => within(1 - apart(frame[at]!, frame[at + 1]!, frame[at + 2]!, ink) / nearest, 1)
}

/** How far a colour is from another, less by its hue than by its lightness, which alone is sharp in a video. */
function apart(red: number, green: number, blue: number, other: Rgb): number {
  const [r, g, b] = [red - other[0], green - other[1], blue - other[2]]
  const light = lightness([r, g, b])
  return Math.sqrt(3 * light ** 2 + ((r - light) ** 2 + (g - light) ** 2 + (b - light) ** 2) / 4)
}

/** In frame pixels, with some room around the letters. */
export function roomyBox({ width, height }: Size, line: Area): Area {
  const room = Math.max(4, Math.round(0.1 * line.h * height))
  const x = within(Math.round(line.x * width) - room, width)
  const y = within(Math.round(line.y * height) - room, height)
  return {
    x,
    y,
    w: within(Math.round((line.x + line.w) * width) + room, width) - x,
    h: within(Math.round((line.y + line.h) * height) + room, height) - y,
  }
}

/** What is covered and does not hang together with the border of the box. */
function shapeIn(width: number, box: Area, coverage: Coverage): Omit<GlyphShape, 'color'> | null {
  const { w, h } = box
  const cover = new Uint8Array(w * h)
  for (let y = 0; y < h; y++) {
    for (let x = 0; x < w; x++) {
      cover[y * w + x] = Math.round(255 * coverage(((box.y + y) * width + box.x + x) * 3))
    }
  }
  const marks = cover.map(value => (value > 127 ? 1 : 0))
  clearStrays(marks, w, h)
  let [left, right, top, bottom, count] = [w, -1, h, -1, 0]
  for (let at = 0; at < marks.length; at++) {
    if (marks[at] === 0) continue
    const x = at % w
    left = Math.min(left, x)
    right = Math.max(right, x)
    const y = (at - x) / w
    top = Math.min(top, y)
    bottom = y
    count++
  }
  const [across, down] = [right - left + 1, bottom - top + 1]
  if (across < LEAST_SHAPE[0] || down < LEAST_SHAPE[1] || count < LEAST_FILLED * across * down) return null

  const isMarked = (x: number, y: number) => x >= 0 && x < w && y >= 0 && y < h && marks[y * w + x] === 1
  const mask = new Uint8Array((across + 2 * ROOM) * (down + 2 * ROOM))
  let place = 0
  for (let y = top - ROOM; y <= bottom + ROOM; y++) {
    for (let x = left - ROOM; x <= right + ROOM; x++) {
      // A letter's soft rim counts, specks around it do not.
      const isRim = [-1, 0, 1].some(down => [-1, 0, 1].some(over => isMarked(x + over, y + down)))
      if (isRim && x >= 0 && x < w && y >= 0 && y < h) mask[place] = cover[y * w + x]!
      place++
    }
  }
  const shape = { x: box.x + left, y: box.y + top, w: across, h: down }
  return { ...shape, mask: Buffer.from(mask).toString('base64') }
}

/** Clears what hangs together with the border, and specks that are too small for the dot of a letter. */
function clearStrays(marks: Uint8Array, w: number, h: number) {
  const isBorder = (at: number) => at % w === 0 || at % w === w - 1 || at < w || at >= w * (h - 1)
  for (const piece of connected(marks.length, w, at => marks[at] === 1)) {
    if (piece.length < SPECK * h ** 2 || piece.some(isBorder)) for (const at of piece) marks[at] = 0
  }
}
