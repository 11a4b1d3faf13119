// Wood, brushed metal and rows of boards run in one direction. This finds it, around a place that is to be painted.

import type { Area } from '../video/colorAreas'
import { clamp, grown } from './areas'

/** How much of all steps between pixels must go across the grain, from 0 for none to 1 for all. */
const MOSTLY_ACROSS = 0.75
/** How much the picture may change along the grain, compared with the same way across. */
const STEADY = 0.5
const SAMPLES = 20_000
/** Half pixels, the nearest first. */
const NUDGES = Array.from({ length: 17 }, (_, at) => Math.ceil(at / 2) * (at % 2 === 0 ? 1 : -1))

export type Grainy = {
  /** Three floats a pixel. */
  rgb: Float32Array
  source: Uint8Array
  hole: Uint8Array
  w: number
  h: number
}

/** The picture turned so that its grain runs along `u`, more or less. */
export type GrainView = {
  rgb: Float32Array
  source: Uint8Array
  /** The sides of the picture, and how far a step along each leads. */
  us: number
  vs: number
  stepU: number
  stepV: number
  /** What is to be painted. */
  box: { u: number; v: number; us: number; vs: number }
}

/** The line `c` is at that height in the middle of the box, and rises by `slope + turn * c` a step. */
export type GrainLines = { middle: number; slope: number; turn: number }

export function grainAround(picture: Grainy, box: Area): { view: GrainView; lines: GrainLines } | null {
  const { rgb, source, w, h } = picture
  const reach = Math.max(24, Math.round(0.25 * Math.min(box.w, box.h)))
  const steepness = leastChange(picture, grown(box, reach, { width: w, height: h }))
  if (steepness === null) return null
  const isLevel = Math.abs(steepness) <= 1
  const slope = isLevel ? steepness : 1 / steepness
  const view = isLevel
    ? { us: w, vs: h, stepU: 1, stepV: w, box: { u: box.x, v: box.y, us: box.w, vs: box.h } }
    : { us: h, vs: w, stepU: w, stepV: 1, box: { u: box.y, v: box.x, us: box.h, vs: box.w } }
  const turned = { rgb, source, ...view }
  return isSteady(turned, slope, reach) ? { view: turned, lines: linesOf(turned, slope, reach) } : null
}

const lightIn = (rgb: Float32Array) => (at: number) => rgb[at * 3]! + rgb[at * 3 + 1]! + rgb[at * 3 + 2]!
const strideFor = (pixels: number) => Math.max(1, Math.floor(Math.sqrt(pixels / SAMPLES)))

/** How steeply the picture runs in the direction in which it changes least, if that is a clear one. */
function leastChange({ rgb, source, w }: Grainy, area: Area): number | null {
  const light = lightIn(rgb)
  const stride = strideFor(area.w * area.h)
  let [xx, xy, yy] = [0, 0, 0]
  for (let y = area.y + 1; y < area.y + area.h - 1; y += stride) {
    for (let x = area.x + 1; x < area.x + area.w - 1; x += stride) {
      const at = y * w + x
      if (!source[at] || !source[at - 1] || !source[at + 1] || !source[at - w] || !source[at + w]) continue
      const dx = light(at + 1) - light(at - 1)
      const dy = light(at + w) - light(at - w)
      xx += dx * dx
      xy += dx * dy
      yy += dy * dy
    }
  }
  const most = Math.atan2(2 * xy, xx - yy) / 2
  return Math.hypot(xx - yy, 2 * xy) > MOSTLY_ACROSS * (xx + yy) ? -1 / Math.tan(most) : null
}

/** A single edge has a direction as well, but nothing around it goes on along it. */
function isSteady(view: GrainView, slope: number, reach: number): boolean {
  const way = 24
  const [from, to] = [view.box.v - reach, view.box.v + view.box.vs + reach]
  const along = changeOver(view, [way, slope * way], from, to)
  const across = changeOver(view, [Math.round(-slope * way), way], from, to)
  return Number.isFinite(across) && along < STEADY * across
}

/** Boards that are seen from one end run together: the lines of both halves are looked at alone. */
function linesOf(view: GrainView, slope: number, reach: number): GrainLines {
  const { u, v, us, vs } = view.box
  const half = vs / 2 + reach
  const upper = steadiest(view, slope, v - reach, v - reach + half)
  const lower = steadiest(view, slope, v - reach + half, v - reach + 2 * half)
  // No two of them may meet within the box.
  const turn = clamp((lower - upper) / half, -1 / us, 1 / us)
  return { middle: u + us / 2, slope: (upper + lower) / 2 - turn * (v + vs / 2), turn }
}

/** The slope near that one along which the picture stays most alike, looked at over ever longer ways. */
function steadiest(view: GrainView, slope: number, from: number, to: number): number {
  let best = slope
  for (const way of [24, 96]) {
    const around = best
    let least = Number.POSITIVE_INFINITY
    for (const nudge of NUDGES) {
      const tried = around + nudge / (2 * way)
      const change = changeOver(view, [way, tried * way], from, to)
      // Where nothing but light changes, all slopes are alike.
      if (change > 0.99 * least) continue
      least = change
      best = tried
    }
  }
  return best
}

/** How different pixels are that lie so far from each other, on average. Without many of them it is infinite. */
function changeOver(view: GrainView, [along, rise]: [along: number, rise: number], from: number, to: number) {
  const { rgb, source, us, vs, stepU, stepV, box } = view
  const light = lightIn(rgb)
  const [left, right] = [Math.max(0, box.u - box.us, -along), Math.min(us, box.u + 2 * box.us, us - along)]
  const stride = strideFor((right - left) * (to - from))
  const whole = Math.floor(rise)
  const part = rise - whole
  let [sum, count] = [0, 0]
  for (let v = Math.max(0, Math.round(from), -whole); v < Math.min(vs, to, vs - whole - 1); v += stride) {
    for (let u = left; u < right; u += stride) {
      const at = u * stepU + v * stepV
      const there = at + along * stepU + whole * stepV
      if (!source[at] || !source[there] || !source[there + stepV]) continue
      sum += Math.abs(light(there) * (1 - part) + light(there + stepV) * part - light(at))
      count++
    }
  }
  return count < 200 ? Number.POSITIVE_INFINITY : sum / count
}
