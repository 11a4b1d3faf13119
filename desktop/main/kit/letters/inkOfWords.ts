/*
 * Reads the colours that words have at the head and at the foot of their letters. Opaque pixels of
 * the cut are sampled on a grid, mapped back into the unit square of the words' corners and given
 * a depth within their line. Either end's colour is the median of the samples furthest inside the
 * strokes. Two colours that clearly differ are drawn out to the very ends; otherwise the measured
 * ones stand, either fills in for a missing other, and white serves when there is no sample.
 */
import type { Curve } from '../../../../in-page/letters/layLetters'
import type { CutImage } from '../pictures/areas'
import { distance } from '../pictures/distances'
import type { Words } from '../pictures/elementFolder'
import { apart, median, NEAR } from '../pictures/paint'
import { inverseOf, mapOf, at as placeAt } from '../pictures/squareMap'
import { type Rgb, rgbHex } from '../video/colorAreas'

const SAMPLES = 60_000

type Sample = { pixel: number; depth: number; inside: number }

/** The colours at the head and at the foot of letters. */
export function inkOfWords(cut: CutImage, words: Words): { color: string; colorBottom: string } {
  const samples = samplesOf(cut, words)
  const upper = paintOf(cut, samples, depth => depth <= 0.4)
  const lower = paintOf(cut, samples, depth => depth >= 0.6)
  const ends = upper && lower && apart(...upper.rgb, ...lower.rgb) > NEAR ? [0, 1] : []
  // With medians at depths 0.2 and 0.8, the head's part is -1/3 and the foot's 4/3: a channel of
  // 90 above and 150 below becomes 70 and 170. The depths are at least 0.2 apart, so the division
  // holds.
  const [color, colorBottom] = ends.map(depth => {
    // Most of the ink lies away from both ends.
    const part = (depth - upper!.depth) / (lower!.depth - upper!.depth)
    return upper!.rgb.map((value, channel) => value + (lower!.rgb[channel]! - value) * part)
  })
  const white = [255, 255, 255]
  return {
    color: hexOf(color ?? upper?.rgb ?? lower?.rgb ?? white),
    colorBottom: hexOf(colorBottom ?? lower?.rgb ?? upper?.rgb ?? white),
  }
}

/**
 * Colours drawn out beyond the samples can leave 0 to 255, hence the clamp before rounding.
 */
const hexOf = (rgb: readonly number[]) =>
  rgbHex(rgb.map(value => Math.round(Math.min(255, Math.max(0, value))))).toLowerCase()

/** Opaque pixels: how deep they lie in a stroke, and where between the head and the foot of their line's letters. */
function samplesOf({ x, y, width, height, data }: CutImage, { quad, lines }: Words): Sample[] {
  const map = mapOf(quad)
  const back = map && inverseOf(map)
  if (!back) return []
  const off = new Uint8Array(width * height)
  for (let at = 0; at < off.length; at++) if (data[at * 4 + 3]! <= 240) off[at] = 1
  const inside = distance(off, width, height)
  // A cut of 600 by 400 gives a step of 2, so about 60,000 places are looked at. Distances still
  // come from the full grid.
  const step = Math.max(1, Math.floor(Math.sqrt((width * height) / SAMPLES)))
  const samples: Sample[] = []
  for (let row = 0; row < height; row += step) {
    for (let column = 0; column < width; column += step) {
      const at = row * width + column
      if (off[at]) continue
      const [u, v] = placeAt(back, x + column + 0.5, y + row + 0.5)
      const line = lines.find(({ y: [top, bottom] }) => v >= top && v <= bottom)
      if (!line) continue
      const s = (u - line.x[0]) / (line.x[1] - line.x[0])
      const [top, bottom] = [curveAt(line.top, s), curveAt(line.bottom, s)]
      // The curves count in heights of the line. For a line from 0.5 to 1, v = 0.7 lies at 0.4;
      // between curves at 0.2 and 0.8 that is a depth of 1/3.
      const depth = ((v - line.y[0]) / (line.y[1] - line.y[0]) - top) / (bottom - top)
      samples.push({ pixel: at * 4, depth, inside: inside[at]! })
    }
  }
  return samples
}

const curveAt = ([c0, c1, c2]: Curve, s: number) => c0 + (c1 + c2 * s) * s

/** In the middle of the strokes: their rim may have another colour. */
function paintOf({ data }: CutImage, samples: readonly Sample[], isThere: (depth: number) => boolean) {
  const found = samples.filter(({ depth }) => isThere(depth)).sort((a, b) => b.inside - a.inside)
  // Rounded up, so that even a single sample gives a colour.
  const inner = found.slice(0, Math.ceil(found.length / 4))
  if (inner.length === 0) return null
  const rgb = [0, 1, 2].map(channel => median(inner.map(({ pixel }) => data[pixel + channel]!))) as Rgb
  return { rgb, depth: median(inner.map(({ depth }) => depth)) }
}
