// Words on a strong arc turn letter by letter. No font looks like them until they stand in a row again.

import type { CutImage } from '../pictures/areas'
import type { LetterTarget } from './letterLines'

const SAMPLES = 40_000
/** Weaker arcs are followed by the fit itself. */
const LEAST_ANGLE = 0.9
/** How much lower than the arc its letters are. */
const LOWER = 0.75

/** A line of words straightened, with its new corners. Null when it runs along no strong arc. */
export function unbent({ id, texts, cut }: LetterTarget): LetterTarget | null {
  if (texts.length !== 1) return null
  const ink = inkOf(cut)
  const circle = circleThrough(ink)
  if (!circle) return null
  const { x, y, radius } = circle
  // On a smile the letters' feet are further out than their heads.
  const middleY = ink.reduce((sum, point) => sum + point[1], 0) / ink.length
  const up = middleY < y ? -1 : 1
  let [left, right, inner, outer] = [0, 0, Number.POSITIVE_INFINITY, 0]
  let [top, bottom] = [Number.POSITIVE_INFINITY, 0]
  for (const [px, py] of ink) {
    const angle = Math.atan2(px - x, up * (py - y))
    const away = Math.hypot(px - x, py - y)
    ;[left, right] = [Math.min(left, angle), Math.max(right, angle)]
    ;[inner, outer] = [Math.min(inner, away), Math.max(outer, away)]
    ;[top, bottom] = [Math.min(top, py), Math.max(bottom, py)]
  }
  if (right - left < LEAST_ANGLE || right - left > 6 || outer - inner > LOWER * (bottom - top)) return null

  const width = Math.ceil((right - left) * radius)
  const height = Math.ceil(outer - inner)
  const data = new Uint8Array(width * height * 4)
  for (let row = 0, to = 3; row < height; row++) {
    const away = up < 0 ? outer - row - 0.5 : inner + row + 0.5
    for (let column = 0; column < width; column++, to += 4) {
      const angle = left + (column + 0.5) / radius
      const px = Math.floor(x + away * Math.sin(angle))
      const py = Math.floor(y + up * away * Math.cos(angle))
      if (px >= 0 && py >= 0 && px < cut.width && py < cut.height)
        data[to] = cut.data[(py * cut.width + px) * 4 + 3]!
    }
  }
  const quad: LetterTarget['quad'] = [
    [0, 0],
    [width, 0],
    [width, height],
    [0, height],
  ]
  return { id, texts, quad, cut: { x: 0, y: 0, width, height, data } }
}

type Points = [x: number, y: number][]

function inkOf({ width, height, data }: CutImage): Points {
  const step = Math.max(1, Math.floor(Math.sqrt((width * height) / SAMPLES)))
  const ink: Points = []
  for (let y = 0; y < height; y += step)
    for (let x = 0; x < width; x += step) if (data[(y * width + x) * 4 + 3]! >= 128) ink.push([x, y])
  return ink
}

type Circle = { x: number; y: number; radius: number }

function circleThrough(points: Points): Circle | null {
  let circle = firstCircle(points)
  for (let round = 0; circle && round < 8; round++) circle = closerCircle(circle, points)
  return circle
}

/** Least squares over x² + y² = 2ax + 2by + c, seen from the middle of the points. */
function firstCircle(points: Points): Circle | null {
  const count = points.length
  if (count < 20) return null
  const mean = [0, 1].map(axis => points.reduce((sum, point) => sum + point[axis]!, 0) / count)
  let [xx, xy, yy, xz, yz, zz] = [0, 0, 0, 0, 0, 0]
  for (const [px, py] of points) {
    const [x, y] = [px - mean[0]!, py - mean[1]!]
    const z = x * x + y * y
    xx += x * x
    xy += x * y
    yy += y * y
    xz += x * z
    yz += y * z
    zz += z
  }
  const det = 2 * (xx * yy - xy * xy)
  if (Math.abs(det) < 1e-6) return null
  const [a, b] = [(xz * yy - yz * xy) / det, (yz * xx - xz * xy) / det]
  return { x: mean[0]! + a, y: mean[1]! + b, radius: Math.sqrt(zz / count + a * a + b * b) }
}

/** Tall letters pull the first circle inwards. Each of these steps brings it nearer to the middle of the line. */
function closerCircle({ x, y }: Circle, points: Points): Circle | null {
  const count = points.length
  let [u, v, d, uu, uv, vv, ud, vd] = [0, 0, 0, 0, 0, 0, 0, 0]
  for (const [px, py] of points) {
    const away = Math.max(1e-6, Math.hypot(px - x, py - y))
    const [across, down] = [(px - x) / away, (py - y) / away]
    u += across
    v += down
    d += away
    uu += across * across
    uv += across * down
    vv += down * down
    ud += across * away
    vd += down * away
  }
  uu -= (u * u) / count
  uv -= (u * v) / count
  vv -= (v * v) / count
  ud -= (u * d) / count
  vd -= (v * d) / count
  const det = uu * vv - uv * uv
  if (Math.abs(det) < 1e-9 * count) return null
  return { x: x + (ud * vv - vd * uv) / det, y: y + (vd * uu - ud * uv) / det, radius: d / count }
}
