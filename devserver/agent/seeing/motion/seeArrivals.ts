// Tells when each letter came, from its own pixels in the full size of the video: whatever moves behind the letters is
// not taken for them.

import { pixelGap, type Raster } from '../../../eyes/raster'
import type { Film } from '../film'
import { areaOf, type Letters, letterPixels, withRim } from '../letters/letterMasks'
import type { Arrival } from './pieces'

const perCall = 16
/** So many moments at the beginning, and nothing is there yet. */
const emptyMoments = 4
const leastGap = 24

export async function seeArrivals(
  film: Film,
  letters: Letters,
  rimPx: number,
  moments: readonly number[],
): Promise<Arrival[]> {
  const { writing, mask, box } = letters
  const { left, top, right, bottom } = box
  const part = areaOf(writing.area, {
    left: Math.max(0, left - rimPx),
    top: Math.max(0, top - rimPx),
    right: Math.min(writing.area.w, right + rimPx),
    bottom: Math.min(writing.area.h, bottom + rimPx),
  })
  const [across, down] = [part.x - writing.area.x, part.y - writing.area.y]
  const inPart = (pixel: number) =>
    (Math.floor(pixel / writing.area.w) - down) * part.w + (pixel % writing.area.w) - across
  const calls = Array.from({ length: Math.ceil(moments.length / perCall) }, (_, index) =>
    film.close(moments.slice(index * perCall, (index + 1) * perCall), part),
  )
  const [[rest], ...frames] = await Promise.all([film.close([writing.seconds], part), ...calls])
  return letterPixels(letters).flatMap(({ word, letter, pixels }): Arrival[] => {
    if (pixels.length < 4) return []
    const own = withRim(pixels, mask, writing.area.w, rimPx).map(inPart)
    const gaps = frames.flat().map(frame => gapOf(rest!, frame, own))
    const away = Math.max(...gaps.slice(0, emptyMoments))
    // In the colour of what is behind it, a letter says nothing.
    return away < leastGap ? [] : [{ word, letter, seen: gaps.map(gap => Math.max(0, 1 - gap / away)) }]
  })
}

function gapOf({ rgb }: Raster, other: Raster, pixels: readonly number[]): number {
  let sum = 0
  for (const pixel of pixels) sum += pixelGap(rgb, pixel * 3, other.rgb)
  return sum / Math.max(1, pixels.length)
}
