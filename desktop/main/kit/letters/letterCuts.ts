/*
 * Finds a way from top to bottom between neighbouring letters, so that they can be parted even
 * where one reaches under the other. Each gap opens a window of columns in the fine ink, wayDown
 * finds the cheapest path through it row by row, and the path is thinned to a fixed number of
 * places, given as shares of the line's width.
 */
import type { LineFit } from '../../../../in-page/letters/fitFaces'
import { FINE, TALL } from './letterLines'

const LEVELS = 25
const MOST_COLUMNS = 3
/**
 * A full sidestep of 3 columns costs 0.42, less than crossing one inked pixel, which costs at
 * least 1.
 */
const COLUMN_COST = 0.14
const PULL = 0.08

/** Ways between the letters of a line: for each gap where the cut runs, from the line's top to its bottom. */
export const cutsOf = (fine: Uint8Array, gaps: LineFit['gaps']): number[][] =>
  gaps.map(([middle, reach]) => {
    const from = Math.min(FINE - 1, Math.max(0, Math.floor((middle - reach) * FINE)))
    const to = Math.max(from, Math.min(FINE - 1, Math.ceil((middle + reach) * FINE)))
    const columns = wayDown(fine, from, to - from + 1, middle, Math.max(1e-6, reach))
    return Array.from({ length: LEVELS }, (_, level) => {
      // Level 0 reads row 0, level 12 row 48 and level 24 row 95, so both ends of the path are
      // kept.
      const column = columns[Math.round((level / (LEVELS - 1)) * (TALL - 1))]!
      return Math.round(((column + 0.5) / FINE) * 1e4) / 1e4
    })
  })

/** The columns of the cheapest way through a window: through little ink, steep, and near the gap's middle. */
function wayDown(fine: Uint8Array, from: number, width: number, middle: number, reach: number): number[] {
  const costs = new Float64Array(width * TALL)
  const steps = new Int8Array(width * TALL)
  for (let row = 0; row < TALL; row++) {
    for (let column = 0; column < width; column++) {
      const here = row * width + column
      let least = row === 0 ? 0 : Number.POSITIVE_INFINITY
      for (let step = -MOST_COLUMNS; row > 0 && step <= MOST_COLUMNS; step++) {
        if (column + step < 0 || column + step >= width) continue
        const cost = costs[here - width + step]! + Math.abs(step) * COLUMN_COST
        if (cost >= least) continue
        least = cost
        steps[here] = step
      }
      const pixel = row * FINE + from + column
      let beside = 0
      for (let off = 1; off <= 4; off++) beside += (fine[pixel - off] ?? 0) + (fine[pixel + off] ?? 0)
      const off = ((from + column + 0.5) / FINE - middle) / reach
      // Ink on both sides adds up to 0.25, which keeps the path off the letters' edges.
      costs[here] = least + fine[pixel]! + (0.25 * beside) / 8 + PULL * off * off
    }
  }
  let column = 0
  const last = (TALL - 1) * width
  for (let next = 1; next < width; next++) if (costs[last + next]! < costs[last + column]!) column = next
  const way: number[] = []
  // Steps lead from a row to the one above, so the path is read from the foot upwards.
  for (let row = TALL - 1; row >= 0; row--) {
    way[row] = from + column
    column += steps[row * width + column]!
  }
  return way
}
