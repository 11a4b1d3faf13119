// A text is read while it fades in or out, too, but its colours are half those of the film then. A slow fade is no
// movement from one frame to the next: it is told by the edges of the letters, which are weaker.

import type { Area } from '../video/colorAreas'
import { eachPixel } from '../video/flatColors'
import type { RgbFrame } from '../video/readFrames'

/** Of the contrast in the middle of its time. */
const FULL = 0.92
/** Of the pixels around a text, at least so many lie on the edges of its letters. */
const ON_EDGES = 0.03
/** In pixels: so soft a film makes an edge. */
const ACROSS = 3

/** Of the ascending frames that show a text in an area, those between its fades. */
export function fullyShown(
  frames: readonly number[],
  pictureOf: (frame: number) => RgbFrame,
  { width, area }: { width: number; area: Area },
): number[] {
  const middle = (frames[0]! + frames.at(-1)!) / 2
  const contrastIn = (frame: number) => contrastOf(pictureOf(frame), width, area)
  const inner = frames.reduce((best, frame) =>
    Math.abs(frame - middle) < Math.abs(best - middle) ? frame : best,
  )
  const least = FULL * contrastIn(inner)
  const isFull = (frame: number) => contrastIn(frame) >= least
  return frames.slice(frames.findIndex(isFull), frames.findLastIndex(isFull) + 1)
}

function contrastOf(picture: RgbFrame, width: number, area: Area): number {
  const counts = new Uint32Array(3 * 255 + 1)
  const left = { ...area, w: Math.max(0, area.w - ACROSS) }
  eachPixel(width, left, at => {
    let step = 0
    for (let channel = at; channel < at + 3; channel++)
      step += Math.abs(picture[channel]! - picture[channel + 3 * ACROSS]!)
    counts[step]!++
  })
  let step = counts.length - 1
  for (let stronger = counts[step]!; step > 0 && stronger < ON_EDGES * left.w * left.h; )
    stronger += counts[--step]!
  return step
}
