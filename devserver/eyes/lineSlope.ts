// How much a line of writing rises, from the feet of its letters. The networks see a line as a band, which leans where
// tall letters stand at one end and tails hang at the other.

import { colourGap, inkOf } from './colours'
import { boxOf, type Quad, type Raster } from './raster'

const INK_GAP = 60
/** Of the line's height. */
const SLICE = 0.3
const LEAST_FEET = 4
/** A band leans by less than this on its own; what seems to lean by more is something behind the letters. */
const MOST_GAP = 0.08

/** `band`: the slope of the line as the networks see it. Slopes are pixels down for each to the right. */
export function lineSlope(picture: Raster, corners: Quad, band: number): number {
  const { rgb, widthPx, heightPx } = picture
  const box = boxOf(corners)
  const { ink } = inkOf(picture, box)
  const [left, top] = [Math.floor(box.x * widthPx), Math.floor(box.y * heightPx)]
  const width = Math.min(widthPx - left, Math.ceil(box.width * widthPx))
  const height = Math.min(heightPx - top, Math.ceil(box.height * heightPx))
  const isInk = (x: number, y: number) => {
    const at = ((top + y) * widthPx + left + x) * 3
    return colourGap([rgb[at]!, rgb[at + 1]!, rgb[at + 2]!], ink) < INK_GAP
  }
  const feet: { x: number; y: number }[] = []
  const slice = Math.max(2, Math.round(SLICE * height))
  for (let from = 0; from + slice <= width; from += slice) {
    const foot = { x: 0, y: height / 2 }
    for (let x = from; x < from + slice; x++) {
      let y = height - 1
      while (y > foot.y && !isInk(x, y)) y--
      if (y > foot.y) Object.assign(foot, { x, y })
    }
    // What goes on below is no letter.
    if (foot.y > height / 2 && foot.y < height - 1) feet.push(foot)
  }
  const slopes = feet.flatMap((one, index) =>
    feet.slice(index + 1).flatMap(other => {
      const apart = other.x - one.x
      return apart > height ? (other.y - one.y) / apart : []
    }),
  )
  if (feet.length < LEAST_FEET || slopes.length === 0) return band
  const slope = slopes.sort((a, b) => a - b)[slopes.length >> 1]!
  return Math.abs(slope - band) < MOST_GAP ? slope : band
}
