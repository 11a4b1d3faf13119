// Photos, cards, notes and posters have four straight sides. Where their colours are those of what lies behind them, a
// single pixel cannot tell to whom it belongs, but the whole side can.

import type { RgbaImage } from '../../../shell/shell'
import type { Rgb } from '../video/colorAreas'
import { clamp } from './areas'
import type { Outline } from './elementFolder'
import { simpler } from './outlines'
import { apart, FAR, NEAR } from './paint'

/** Stronger steps of colour count no more: a print within the border has some, too. */
const CLEAR_STEP = 24
/** What a step must be on average along a side. */
const LEAST_STEP = 5
/** How much a side gives up to stay where it was drawn. */
const STAY = 6

type Point = Outline[0]
/** A side as its two ends, in pixels. */
type Side = [from: Point, to: Point]

const lengthOf = ([[x0, y0], [x1, y1]]: Side) => Math.hypot(x1 - x0, y1 - y0)

/** The four corners of an outline in pixels, or null when it has another shape. */
function cornersOf(outline: Outline, tolerance: number): Outline | null {
  if (outline.length <= 4) return outline.length === 4 ? outline : null
  const farthest = (from: Point) =>
    outline.reduce(
      (best, point, at) => (lengthOf([from, point]) > lengthOf([from, outline[best]!]) ? at : best),
      0,
    )
  const first = farthest(outline[0]!)
  const loop = [...outline.slice(first), ...outline.slice(0, first)]
  const half = loop.reduce(
    (best, point, at) => (lengthOf([loop[0]!, point]) > lengthOf([loop[0]!, loop[best]!]) ? at : best),
    0,
  )
  const corners = [
    ...simpler(loop.slice(0, half + 1), tolerance).slice(0, -1),
    ...simpler([...loop.slice(half), loop[0]!], tolerance).slice(0, -1),
  ]
  return corners.length === 4 ? corners : null
}

/**
 * The corners of a thing with four straight sides as they lie in the picture, given its outline in pixels. Null for
 * any other thing, and when a side cannot be seen. `isCovered` tells where something lies in front.
 */
export function straightSides(
  picture: RgbaImage,
  outline: Outline,
  isCovered: (x: number, y: number) => boolean,
): Outline | null {
  const shortest = (corners: Outline) =>
    Math.min(...corners.map((corner, at) => lengthOf([corner, corners[(at + 1) % 4]!])))
  const size = Math.max(...outline.map(point => lengthOf([outline[0]!, point])))
  const corners = cornersOf(outline, Math.max(1.5, 0.008 * size))
  if (!corners || shortest(corners) < 24) return null
  const reach = Math.round(clamp(0.03 * shortest(corners), 3, 16))
  const sides: Side[] = []
  for (const [at, corner] of corners.entries()) {
    const side = moved(picture, [corner, corners[(at + 1) % 4]!], reach, isCovered)
    if (!side) return null
    sides.push(side)
  }
  const found = sides.map((side, at) => crossing(sides[(at + 3) % 4]!, side))
  const isNear = found.every((point, at) => point && lengthOf([point, corners[at]!]) < 3 * reach)
  return isNear && !hasRoundCorner(picture, found as Outline, isCovered) ? (found as Outline) : null
}

/** Whether a rim of one colour is missing in a corner: a panel with round corners may come with four points, too. */
function hasRoundCorner(
  { width, height, data }: RgbaImage,
  corners: Outline,
  isCovered: (x: number, y: number) => boolean,
): boolean {
  const colorAt = ([x, y]: Point): Rgb | null => {
    const [column, row] = [Math.floor(x), Math.floor(y)]
    if (column < 0 || row < 0 || column >= width || row >= height || isCovered(x, y)) return null
    const at = (row * width + column) * 4
    return [data[at]!, data[at + 1]!, data[at + 2]!]
  }
  return corners.some((corner, at) => {
    const [one, other] = [corners[(at + 1) % 4]!, corners[(at + 3) % 4]!]
    const into = (alongOne: number, alongOther: number): Point => {
      const [a, b] = [alongOne / lengthOf([corner, one]), alongOther / lengthOf([corner, other])]
      return [0, 1].map(
        axis => corner[axis]! + (one[axis]! - corner[axis]!) * a + (other[axis]! - corner[axis]!) * b,
      ) as Point
    }
    const tip = colorAt(into(3, 3))
    const rims = [
      colorAt(into(0.3 * lengthOf([corner, one]), 3)),
      colorAt(into(3, 0.3 * lengthOf([corner, other]))),
    ]
    if (!tip || !rims[0] || !rims[1] || apart(...rims[0], ...rims[1]) > NEAR) return false
    return apart(...tip, ...rims[0]) > FAR
  })
}

/** The side where the picture steps from one colour to another all along it. */
function moved(
  { width, height, data }: RgbaImage,
  side: Side,
  reach: number,
  isCovered: (x: number, y: number) => boolean,
): Side | null {
  const length = lengthOf(side)
  const [[x0, y0], [x1, y1]] = side
  const [across, down] = [(y1 - y0) / length, (x0 - x1) / length]
  const count = Math.round(clamp(length / 3, 16, 160))
  const offsets = 2 * reach + 1
  const rows: { part: number; steps: Float32Array }[] = []
  for (let at = 0; at < count; at++) {
    // Corners may be round.
    const part = 0.08 + (0.84 * (at + 0.5)) / count
    const [x, y] = [x0 + (x1 - x0) * part, y0 + (y1 - y0) * part]
    if (isCovered(x, y)) continue
    const colorAt = (off: number) => {
      const column = Math.floor(x + across * off)
      const row = Math.floor(y + down * off)
      return column < 0 || row < 0 || column >= width || row >= height ? -1 : (row * width + column) * 4
    }
    const steps = new Float32Array(offsets)
    for (let off = -reach; off <= reach; off++) {
      // Pixels side by side tell the place, those further apart also see a soft edge.
      for (const half of [0.5, 1.5]) {
        const [a, b] = [colorAt(off - half), colorAt(off + half)]
        if (a < 0 || b < 0) continue
        const step = apart(data[a]!, data[a + 1]!, data[a + 2]!, data[b]!, data[b + 1]!, data[b + 2]!)
        steps[off + reach]! += Math.min(CLEAR_STEP, step) / 2
      }
    }
    rows.push({ part, steps })
  }
  // It lies under others, and may stay as it was drawn.
  if (rows.length < count / 5) return side

  let best = { value: Number.NEGATIVE_INFINITY, step: 0, start: 0, end: 0 }
  for (let start = -reach; start <= reach; start++) {
    for (let end = -reach; end <= reach; end++) {
      let sum = 0
      for (const { part, steps } of rows) sum += steps[Math.round(start + (end - start) * part) + reach]!
      const step = sum / rows.length
      const value = step - (STAY * (Math.abs(start) + Math.abs(end))) / (2 * reach)
      if (value > best.value) best = { value, step, start, end }
    }
  }
  if (best.step < LEAST_STEP) return null
  return [
    [x0 + across * best.start, y0 + down * best.start],
    [x1 + across * best.end, y1 + down * best.end],
  ]
}

/** Where the lines of two sides meet. */
function crossing([[ax, ay], [bx, by]]: Side, [[cx, cy], [dx, dy]]: Side): Point | null {
  const size = (bx - ax) * (dy - cy) - (by - ay) * (dx - cx)
  if (Math.abs(size) < 1e-6) return null
  const part = ((cx - ax) * (dy - cy) - (cy - ay) * (dx - cx)) / size
  return [ax + part * (bx - ax), ay + part * (by - ay)]
}
