// How much of a colour lies where in a picture, on half its size: what the fit brings into agreement. A soft measure,
// so that an edge that is off by little costs little.

import type { Rgb } from '../video/colorAreas'

export type Grid = { width: number; height: number }

/** How far a pixel may be from a colour to count towards it. */
const REACH = 90

export const halfGrid = ({ width, height }: Grid): Grid => ({
  width: Math.floor(width / 2),
  height: Math.floor(height / 2),
})

/** A map for each colour: 1 where four pixels have just that colour. */
export function coverage(pixels: Uint8Array, size: Grid, colors: readonly Rgb[]): Float32Array[] {
  const grid = halfGrid(size)
  return colors.map(([red, green, blue]) => {
    const map = new Float32Array(grid.width * grid.height)
    for (let y = 0; y < 2 * grid.height; y++) {
      let from = y * size.width * 3
      const row = (y >> 1) * grid.width
      for (let x = 0; x < 2 * grid.width; x++, from += 3) {
        const dr = pixels[from]! - red
        const dg = pixels[from + 1]! - green
        const db = pixels[from + 2]! - blue
        const squared = dr * dr + dg * dg + db * db
        if (squared < REACH * REACH) map[row + (x >> 1)]! += (1 - Math.sqrt(squared) / REACH) / 4
      }
    }
    return map
  })
}

/** Each cell is the mean of what four pixels have. */
export function half(size: Grid, at: (pixel: number) => number): Float32Array {
  const grid = halfGrid(size)
  const halved = new Float32Array(grid.width * grid.height)
  for (let y = 0; y < grid.height; y++) {
    for (let x = 0; x < grid.width; x++) {
      const from = 2 * (y * size.width + x)
      const sum = at(from) + at(from + 1) + at(from + size.width) + at(from + size.width + 1)
      halved[y * grid.width + x] = sum / 4
    }
  }
  return halved
}

/** Spreads each value over its surroundings, further with a larger radius. */
export function blur(map: Float32Array, { width, height }: Grid, radius: number): Float32Array {
  const once = (values: Float32Array) =>
    turnedMeans(turnedMeans(values, width, height, radius), height, width, radius)
  return once(once(map))
}

/** The means along the rows, as columns. */
function turnedMeans(map: Float32Array, width: number, height: number, radius: number): Float32Array {
  const means = new Float32Array(map.length)
  const count = 2 * radius + 1
  for (let y = 0; y < height; y++) {
    const row = y * width
    let sum = 0
    for (let x = 0; x < Math.min(radius, width); x++) sum += map[row + x]!
    for (let x = 0; x < width; x++) {
      if (x + radius < width) sum += map[row + x + radius]!
      if (x > radius) sum -= map[row + x - radius - 1]!
      means[x * height + y] = sum / count
    }
  }
  return means
}
