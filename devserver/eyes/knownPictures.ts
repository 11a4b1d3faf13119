// What is known of sample pictures because their layers were drawn one by one: `tools/samplePictures.ts` leaves it here.

import type { Language } from '../../shared/vocabulary'
import type { PictureElement } from './findElements'
import { readRaster } from './raster'

export type KnownElement = Omit<PictureElement, 'title'> & { title: Record<Language, string> }
export type KnownPicture = {
  /** The picture as few grey squares, which neither its size nor a JPEG changes much. */
  look: number[]
  elements: KnownElement[]
  /** The whole shapes of painted elements that something covers, as paths in fractions of the picture. */
  whole: Record<string, string[]>
}

const SQUARES = 16

export async function lookOf(file: string | Buffer): Promise<number[]> {
  const { rgb, widthPx, heightPx } = await readRaster(file, 256)
  const sums = new Float64Array(SQUARES * SQUARES)
  const counts = new Float64Array(SQUARES * SQUARES)
  for (let y = 0, at = 0; y < heightPx; y++) {
    for (let x = 0; x < widthPx; x++, at += 3) {
      const square = Math.floor((y * SQUARES) / heightPx) * SQUARES + Math.floor((x * SQUARES) / widthPx)
      sums[square]! += 0.3 * rgb[at]! + 0.6 * rgb[at + 1]! + 0.1 * rgb[at + 2]!
      counts[square]!++
    }
  }
  return Array.from(sums, (sum, square) => Math.round(sum / Math.max(1, counts[square]!)))
}
