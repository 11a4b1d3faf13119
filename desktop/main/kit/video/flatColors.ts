import { type Area, distance, type Rgb, rgbHex } from './colorAreas'

export type FlatColor = {
  hex: string
  rgb: Rgb
  /** The part of the area that it takes, 0 to 1. */
  share: number
}

/** Bins of colours that agree in the upper bits of red, green and blue. */
const BITS = 6
const BINS = 1 << (3 * BITS)
const LEAST_SHARE = 0.002
const SAME = 28

const binOf = (frame: Uint8Array, at: number) =>
  ((frame[at]! >> 2) << 12) | ((frame[at + 1]! >> 2) << 6) | (frame[at + 2]! >> 2)

/** The colours that fill stretches of the area evenly: plates, letters, outlines. The most frequent first. */
export function flatColors(frame: Uint8Array, width: number, area: Area): FlatColor[] {
  const pixels = area.w * area.h
  const counts = new Uint32Array(BINS)
  eachPixel(width, area, at => {
    counts[binOf(frame, at)]!++
  })
  const places = new Int32Array(BINS).fill(-1)
  const bins: { count: number; sums: number[] }[] = []
  for (let bin = 0; bin < BINS; bin++) {
    if (counts[bin]! < LEAST_SHARE * pixels) continue
    places[bin] = bins.length
    bins.push({ count: counts[bin]!, sums: [0, 0, 0] })
  }
  eachPixel(width, area, at => {
    const sums = bins[places[binOf(frame, at)]!]?.sums
    if (!sums) return
    sums[0]! += frame[at]!
    sums[1]! += frame[at + 1]!
    sums[2]! += frame[at + 2]!
  })
  const found: { rgb: Rgb; count: number }[] = []
  for (const { count, sums } of bins.sort((a, b) => b.count - a.count)) {
    const rgb = sums.map(sum => Math.round(sum / count)) as Rgb
    const same = found.find(color => distance(color.rgb, rgb) < SAME)
    if (same) same.count += count
    else found.push({ rgb, count })
  }
  return found
    .map(({ rgb, count }) => ({ hex: rgbHex(rgb), rgb, share: count / pixels }))
    .sort((a, b) => b.share - a.share)
}

/** Calls with the place of each pixel's first byte; `step` 2 leaves out every second column and row. */
export function eachPixel(width: number, { x, y, w, h }: Area, work: (at: number) => void, step = 1) {
  for (let row = y; row < y + h; row += step) {
    const end = (row * width + x + w) * 3
    for (let at = (row * width + x) * 3; at < end; at += 3 * step) work(at)
  }
}
