import type { CutImage } from '../pictures/areas'
import type { Outline } from '../pictures/elementFolder'
import { at, inverseOf, mapOf, type PlaneMap } from '../pictures/squareMap'

/** Columns and rows of a line's ink, as fonts are compared with it. */
export const WIDE = 240
export const TALL = 96
/** Columns of the ink in which cuts between letters are looked for. */
export const FINE = 960

const OPAQUE = 128
const FAINT = 24
const ROWS = 400
const ROW_SAMPLES = 300
const COLUMNS = 600
const COLUMN_SAMPLES = 60
const EMPTY = 2

export type LetterTarget = {
  id: string
  /** The lines of its text. */
  texts: string[]
  /** The corners of the words, clockwise from where they begin, in pixels of the picture. */
  quad: Outline
  cut: CutImage
}
/** A line of words, straightened. Its place counts in the unit square of the corners. */
export type LetterLine = {
  text: string
  x: [left: number, right: number]
  y: [top: number, bottom: number]
  bits: Uint8Array
  fine: Uint8Array
  aspect: number
}

/** Null where the lines cannot be told apart. */
export function linesOf({ texts, quad, cut }: LetterTarget): LetterLine[] | null {
  const map = mapOf(quad)
  const reverse = map && inverseOf(map)
  if (!reverse) return null
  const ink = inkBox(cut, reverse)
  if (!ink) return null
  const [x0, x1, y0, y1] = ink

  const isInk = (u: number, v: number, least = OPAQUE) => {
    const [x, y] = at(map, u, v)
    const column = Math.floor(x - cut.x)
    const row = Math.floor(y - cut.y)
    if (column < 0 || row < 0 || column >= cut.width || row >= cut.height) return false
    return cut.data[(row * cut.width + column) * 4 + 3]! >= least
  }
  const rows = Array.from({ length: ROWS }, (_, row) => {
    const v = y0 + ((row + 0.5) / ROWS) * (y1 - y0)
    let count = 0
    for (let i = 0; i < ROW_SAMPLES; i++) if (isInk(x0 + ((i + 0.5) / ROW_SAMPLES) * (x1 - x0), v)) count++
    return count
  })
  const cuts = cutsBetween(rows, texts.length - 1)
  if (!cuts) return null
  const ends = [0, ...cuts, ROWS].map(row => y0 + (row / ROWS) * (y1 - y0))

  return texts.map((text, index) => {
    const [top, bottom] = [ends[index]!, ends[index + 1]!]
    let [left, right] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY]
    for (let column = 0; column < COLUMNS; column++) {
      const u = x0 + ((column + 0.5) / COLUMNS) * (x1 - x0)
      for (let i = 0; i < COLUMN_SAMPLES; i++) {
        if (!isInk(u, top + ((i + 0.5) / COLUMN_SAMPLES) * (bottom - top))) continue
        left = Math.min(left, u)
        right = u
        break
      }
    }
    const hasInk = right > left
    const x: LetterLine['x'] = hasInk ? [left, right] : [x0, x1]
    const sampled = (columns: number, least: number) => {
      const grid = new Uint8Array(columns * TALL)
      for (let row = 0, place = 0; hasInk && row < TALL; row++) {
        const v = top + ((row + 0.5) / TALL) * (bottom - top)
        for (let column = 0; column < columns; column++, place++)
          if (isInk(left + ((column + 0.5) / columns) * (right - left), v, least)) grid[place] = 1
      }
      return grid
    }
    const y: LetterLine['y'] = [top, bottom]
    return {
      text,
      x,
      y,
      bits: sampled(WIDE, OPAQUE),
      fine: sampled(FINE, FAINT),
      aspect: aspectOf(map, x, y),
    }
  })
}

/** Where the ink lies in the unit square; null without any, or when it reaches far beyond the corners. */
function inkBox(cut: CutImage, reverse: PlaneMap): [x0: number, x1: number, y0: number, y1: number] | null {
  let [x0, x1, y0, y1] = [
    Number.POSITIVE_INFINITY,
    Number.NEGATIVE_INFINITY,
    Number.POSITIVE_INFINITY,
    Number.NEGATIVE_INFINITY,
  ]
  for (let y = 0, pixel = 3; y < cut.height; y++) {
    for (let x = 0; x < cut.width; x++, pixel += 4) {
      if (cut.data[pixel]! < OPAQUE) continue
      const [u, v] = at(reverse, cut.x + x + 0.5, cut.y + y + 0.5)
      if (u < x0) x0 = u
      if (u > x1) x1 = u
      if (v < y0) y0 = v
      if (v > y1) y1 = v
    }
  }
  const isNear = x1 > x0 && y1 > y0 && x0 >= -1 && x1 <= 2 && y0 >= -1.5 && y1 <= 2.5
  return isNear ? [x0, x1, y0, y1] : null
}

/** The widest gaps between inked rows, from top to bottom; null when there are too few. */
function cutsBetween(rows: number[], count: number): number[] | null {
  const gaps: { middle: number; size: number }[] = []
  for (let row = 1; row < rows.length; row++) {
    if (rows[row]! > EMPTY || rows[row - 1]! <= EMPTY) continue
    let end = row
    while (end < rows.length && rows[end]! <= EMPTY) end++
    if (end < rows.length) gaps.push({ middle: (row + end) / 2, size: end - row })
  }
  if (gaps.length < count) return null
  const widest = gaps.sort((a, b) => b.size - a.size).slice(0, count)
  return widest.map(({ middle }) => middle).sort((a, b) => a - b)
}

/** How wide a part of the square is on the picture for its height, measured through its middle. */
function aspectOf(map: PlaneMap, [left, right]: LetterLine['x'], [top, bottom]: LetterLine['y']): number {
  const [middle, center] = [(top + bottom) / 2, (left + right) / 2]
  const length = (a: Outline[0], b: Outline[0]) => Math.hypot(a[0] - b[0], a[1] - b[1])
  const width = length(at(map, left, middle), at(map, right, middle))
  return width / Math.max(1e-6, length(at(map, center, top), at(map, center, bottom)))
}
