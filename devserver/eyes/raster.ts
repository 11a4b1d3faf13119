// A picture as plain pixels, small enough to be looked at.

import sharp from 'sharp'

export type Raster = { widthPx: number; heightPx: number /** Three bytes a pixel. */; rgb: Buffer }

/** Transparent places count as mid grey. The picture is never enlarged. */
export async function readRaster(file: string | Buffer, longestPx: number): Promise<Raster> {
  const { data, info } = await sharp(file)
    .rotate()
    .resize(longestPx, longestPx, { fit: 'inside', withoutEnlargement: true, kernel: 'cubic' })
    .flatten({ background: '#808080' })
    .toColourspace('srgb')
    .raw()
    .toBuffer({ resolveWithObject: true })
  return { widthPx: info.width, heightPx: info.height, rgb: data }
}

/**
 * Between two pixels, by the places of their first bytes: the gap of the channel in which they differ most. Beyond the
 * picture everything differs.
 */
export function pixelGap(one: Uint8Array, at: number, other: Uint8Array, otherAt = at): number {
  if (otherAt < 0 || otherAt >= other.length) return 255
  const red = Math.abs(one[at]! - other[otherAt]!)
  const green = Math.abs(one[at + 1]! - other[otherAt + 1]!)
  return Math.max(red, green, Math.abs(one[at + 2]! - other[otherAt + 2]!))
}

export type Point = [x: number, y: number]

/** Four corners as fractions of the picture, clockwise from the upper left of the writing. */
export type Quad = readonly [Point, Point, Point, Point]

export type Box = { x: number; y: number; width: number; height: number }

export function boxOf(points: readonly Point[]): Box {
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)]
  const [x, y] = [Math.max(0, Math.min(...xs)), Math.max(0, Math.min(...ys))]
  return { x, y, width: Math.min(1, Math.max(...xs)) - x, height: Math.min(1, Math.max(...ys)) - y }
}

export const quadOf = ({ x, y, width, height }: Box): Quad => [
  [x, y],
  [x + width, y],
  [x + width, y + height],
  [x, y + height],
]

/** The four corners around two pieces of writing, as slanted as the first. */
export function quadAround(first: Quad, second: Quad): Quad {
  const [[x, y], [rightX, rightY], , [downX, downY]] = first
  const across = [rightX - x, rightY - y] as const
  const down = [downX - x, downY - y] as const
  const size = across[0] * down[1] - across[1] * down[0]
  const along = (point: Point, [dx, dy]: readonly [number, number]) =>
    ((point[0] - x) * dy - (point[1] - y) * dx) / size
  const all = [...first, ...second]
  const us = all.map(point => along(point, down))
  const vs = all.map(point => -along(point, across))
  const at = (u: number, v: number): Point => [
    x + u * across[0] + v * down[0],
    y + u * across[1] + v * down[1],
  ]
  const [left, right, top, bottom] = [Math.min(...us), Math.max(...us), Math.min(...vs), Math.max(...vs)]
  return [at(left, top), at(right, top), at(right, bottom), at(left, bottom)]
}

export function joined(a: Box, b: Box): Box {
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)]
  return {
    x,
    y,
    width: Math.max(a.x + a.width, b.x + b.width) - x,
    height: Math.max(a.y + a.height, b.y + b.height) - y,
  }
}

/** The part of the smaller box that lies in the other. */
export function overlap(a: Box, b: Box): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
  if (width <= 0 || height <= 0) return 0
  return (width * height) / Math.max(1e-9, Math.min(a.width * a.height, b.width * b.height))
}
