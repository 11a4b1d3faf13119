// When two colours count as one paint.

import { clamp } from './areas'

/** Closer colours are the same paint. */
export const NEAR = 14
/** Colours further apart are different. */
export const FAR = 38

/** How different two colours look: from 0 to about 255. */
export function apart(r: number, g: number, b: number, R: number, G: number, B: number): number {
  return Math.sqrt(apartSquared(r, g, b, R, G, B)) / 3
}

/** Nine times the square of `apart`, for loops that only compare. */
export function apartSquared(r: number, g: number, b: number, R: number, G: number, B: number): number {
  const red = (r + R) / 512
  const dr = r - R
  const dg = g - G
  const db = b - B
  return (2 + red) * dr * dr + 4 * dg * dg + (2 + 255 / 256 - red) * db * db
}

/** From 0 to 1 without corners. */
export function ramp(value: number, low: number, high: number): number {
  const t = clamp((value - low) / (high - low), 0, 1)
  return t * t * (3 - 2 * t)
}

/** Sorts the list. Of an even count it takes the upper middle. */
export const median = (list: number[] | Float32Array): number =>
  (list as Float32Array).sort((a, b) => a - b)[list.length >> 1]!

/** The same for bytes that are counted rather than kept. */
export class ByteMedian {
  private readonly counts = new Uint32Array(256)
  private total = 0

  add(value: number) {
    this.counts[value]!++
    this.total++
  }
  /** Begins anew. */
  take(): number {
    let left = this.total >> 1
    let value = 0
    while (value < 255 && left >= this.counts[value]!) left -= this.counts[value++]!
    this.counts.fill(0)
    this.total = 0
    return value
  }
}
