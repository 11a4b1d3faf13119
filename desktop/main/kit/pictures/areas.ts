// Rectangles of a picture, and what covers them. Maps run row by row, an entry for each pixel of their area.

import type { Box } from '../../../../shared/server/finder'
import type { RgbaImage } from '../../../shell/shell'
import type { Area, Rgb } from '../video/colorAreas'

/** A picture whose top left corner lies there in a larger one. */
export type CutImage = RgbaImage & { x: number; y: number }
/** The same with one byte a pixel: what the system takes for a subject. */
export type SubjectMask = { x: number; y: number; width: number; height: number; data: Uint8Array }
/** How much of each pixel a shadow or glow covers, in its colour. */
export type Shade = SubjectMask & { rgb: Rgb }

type Size = { width: number; height: number }

export const areaOf = ({ x, y, width, height }: Omit<SubjectMask, 'data'>): Area => ({
  x,
  y,
  w: width,
  h: height,
})

export function rectOf(box: Box, { width, height }: Size): Area {
  const span = (start: number, length: number, all: number): [number, number] => {
    const from = clamp(Math.floor(start * all), 0, all - 1)
    return [from, clamp(Math.ceil((start + length) * all) - from, 1, all - from)]
  }
  const [x, w] = span(box.x, box.width, width)
  const [y, h] = span(box.y, box.height, height)
  return { x, y, w, h }
}

/** Room around an element in which its background shows. */
const marginOf = ({ w, h }: Area) => Math.max(10, Math.round(0.3 * Math.min(w, h)))

export const grown = ({ x, y, w, h }: Area, by: number, { width, height }: Size): Area =>
  common({ x: x - by, y: y - by, w: w + 2 * by, h: h + 2 * by }, { x: 0, y: 0, w: width, h: height })

/** The part of the picture in which an element with that rectangle is looked for. */
export const areaAround = (rect: Area, picture: Size): Area => grown(rect, marginOf(rect), picture)

/** What lies in both; its sides are 0 when nothing does. */
export function common(a: Area, b: Area): Area {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  const w = Math.max(0, Math.min(a.x + a.w, b.x + b.w) - x)
  const h = Math.max(0, Math.min(a.y + a.h, b.y + b.h) - y)
  return { x, y, w, h }
}
const size = ({ w, h }: Area) => w * h

export const inRect = (r: Area, x: number, y: number) =>
  r.x <= x && x < r.x + r.w && r.y <= y && y < r.y + r.h
export const meet = (a: Area, b: Area) => size(common(a, b)) > 0
/** Whether one is a larger thing around the other, such as a panel behind a line of text. */
export const holds = (outer: Area, inner: Area) =>
  size(common(outer, inner)) > 0.75 * size(inner) && size(outer) > 1.3 * size(inner)

export const maskAt = (mask: SubjectMask, x: number, y: number): number =>
  inRect(areaOf(mask), x, y) ? mask.data[(y - mask.y) * mask.width + x - mask.x]! : 0

/** Calls back for each row of pixels that lies in both, with where it begins in the maps of either. */
export function eachCommonRow(a: Area, b: Area, visit: (inA: number, inB: number, length: number) => void) {
  const { x, y, w, h } = common(a, b)
  for (let row = y; row < y + h; row++) visit((row - a.y) * a.w + x - a.x, (row - b.y) * b.w + x - b.x, w)
}

/** The same for each pixel. */
export function eachCommon(a: Area, b: Area, visit: (inA: number, inB: number) => void) {
  eachCommonRow(a, b, (inA, inB, length) => {
    for (const end = inA + length; inA < end; ) visit(inA++, inB++)
  })
}

export const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value))

type NumberMap = Float32Array | Uint8Array

export function above(map: NumberMap, limit: number): Uint8Array {
  const on = new Uint8Array(map.length)
  for (let at = 0; at < map.length; at++) if (map[at]! > limit) on[at] = 1
  return on
}

export function notAbove(map: NumberMap, limit: number): Uint8Array {
  const on = new Uint8Array(map.length)
  for (let at = 0; at < map.length; at++) if (map[at]! <= limit) on[at] = 1
  return on
}

export function where(map: NumberMap, passes: (value: number, at: number) => boolean): Uint8Array {
  const on = new Uint8Array(map.length)
  for (let at = 0; at < map.length; at++) if (passes(map[at]!, at)) on[at] = 1
  return on
}

/** The part of a map that lies in an area within its own. */
export function cropped(map: Float32Array, from: Area, to: Area, channels = 1): Float32Array {
  const part = new Float32Array(to.w * to.h * channels)
  for (let row = 0; row < to.h; row++) {
    const start = ((to.y + row - from.y) * from.w + to.x - from.x) * channels
    part.set(map.subarray(start, start + to.w * channels), row * to.w * channels)
  }
  return part
}
