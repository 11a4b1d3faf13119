import type { Outline } from './elementFolder'

type Point = Outline[0]
/** Three rows of three: how a plane is seen on another one. */
export type PlaneMap = [number, number, number, number, number, number, number, number, number]

/** Lays the unit square onto four corners, clockwise from its upper left. Null when they lie in a line. */
export function mapOf([p0, p1, p2, p3]: Outline): PlaneMap | null {
  const [[x0, y0], [x1, y1], [x2, y2], [x3, y3]] = [p0!, p1!, p2!, p3!]
  const [dx1, dx2, dx3] = [x1 - x2, x3 - x2, x0 - x1 + x2 - x3]
  const [dy1, dy2, dy3] = [y1 - y2, y3 - y2, y0 - y1 + y2 - y3]
  const det = dx1 * dy2 - dx2 * dy1
  if (Math.abs(det) < 1e-6) return null
  const g = (dx3 * dy2 - dx2 * dy3) / det
  const h = (dx1 * dy3 - dx3 * dy1) / det
  return [x1 - x0 + g * x1, x3 - x0 + h * x3, x0, y1 - y0 + g * y1, y3 - y0 + h * y3, y0, g, h, 1]
}

export function inverseOf([a, b, c, d, e, f, g, h, i]: PlaneMap): PlaneMap | null {
  const [A, B, C] = [e * i - f * h, f * g - d * i, d * h - e * g]
  const det = a * A + b * B + c * C
  if (Math.abs(det) < 1e-9) return null
  const adjugate = [
    A,
    c * h - b * i,
    b * f - c * e,
    B,
    a * i - c * g,
    c * d - a * f,
    C,
    b * g - a * h,
    a * e - b * d,
  ]
  return adjugate.map(value => value / det) as PlaneMap
}

export function at([a, b, c, d, e, f, g, h, i]: PlaneMap, x: number, y: number): Point {
  const w = g * x + h * y + i
  return [(a * x + b * y + c) / w, (d * x + e * y + f) / w]
}
