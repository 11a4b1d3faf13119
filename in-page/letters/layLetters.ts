// Lays a font's drawing of a line onto the line as it is in a picture, bent and squeezed, and tells how well the two
// agree.

import { type FlatLetters, ROWS } from './flatLetters'
import { addSample, begin, equations, solve } from './leastSquares'
import type { LineInk } from './lineInk'

/** c0 + c1·s + c2·s², with s from 0 to 1 along a line. */
export type Curve = [number, number, number]

export type Lay = {
  /** Upper and lower edge of the font's ink along the line, in fractions of its height. */
  top: Curve
  bottom: Curve
  /** How the letters grow along the line. */
  squeeze: number
  score: number
}

const LEAST_SAMPLES = 12

/** The place on the line where a place in the font's ink lies. */
export const alongLine = (r: number, squeeze: number) => (r * (1 + squeeze)) / (1 + r * squeeze)
/** Where a place on the line lies in the font's ink. */
const alongInk = (s: number, squeeze: number) => s / (1 + squeeze - squeeze * s)

export const curveAt = ([c0, c1, c2]: Curve, s: number) => c0 + (c1 + c2 * s) * s

/** The runs of ink that come to lie on a column of the line. */
export const runsAt = ({ runs }: FlatLetters, s: number, squeeze: number): Uint8Array =>
  runs[Math.min(runs.length - 1, Math.floor(alongInk(s, squeeze) * runs.length))]!

/** The first of the line's rows that a row of the drawing reaches. */
export function rowAt(tall: number, top: number, height: number, row: number): number {
  const at = Math.ceil((top + (row / ROWS) * height) * tall - 0.5)
  return Math.min(tall, Math.max(0, at))
}

/** Lays the font's drawing between two curves so that its edges meet those of the line. */
export function layLetters(line: LineInk, letters: FlatLetters, squeeze: number): Lay | null {
  const edges = edgesOf(line, letters, squeeze)
  if (edges.count < LEAST_SAMPLES) return null
  let limit = Number.POSITIVE_INFINITY
  for (let pass = 0; pass < 3; pass++) {
    if (!fitCurves(edges, limit)) return null
    measureMisses(edges)
    limit = Math.max(0.02, 2.5 * middleOf(edges))
    let within = 0
    for (let i = 0; i < edges.count; i++) if (edges.misses[i]! <= limit) within++
    if (within < edges.count / 2 || within === edges.count) break
  }
  const [t0, t1, t2, b0, b1, b2] = edges.curves as unknown as [...Curve, ...Curve]
  const lay = { top: [t0, t1, t2] as Curve, bottom: [b0, b1, b2] as Curve, squeeze }
  const score = overlap(line, letters, lay)
  return score === null ? null : { ...lay, score }
}

/** Where the outer edges of both inks lie, in each column. */
type Edges = {
  count: number
  /** Along the line. */
  s: Float64Array
  /** The row in the font's drawing, from 0 to 1. */
  v: Float64Array
  /** The row in the line, from 0 to 1. */
  y: Float64Array
  misses: Float64Array
  order: Float64Array
  /** The upper curve and the lower one. */
  curves: Float64Array
}

const emptyEdges = (most: number): Edges => ({
  count: 0,
  s: new Float64Array(most),
  v: new Float64Array(most),
  y: new Float64Array(most),
  misses: new Float64Array(most),
  order: new Float64Array(most),
  curves: new Float64Array(6),
})

// Letters are laid a hundred thousand times: new arrays for each would take longer than the rest.
let kept = emptyEdges(0)
const sums = equations()
const features = new Float64Array(6)

function edgesOf({ wide, tall, tops, bottoms }: LineInk, letters: FlatLetters, squeeze: number): Edges {
  if (kept.s.length < wide * 2) kept = emptyEdges(wide * 2)
  const edges = kept
  edges.count = 0
  const add = (s: number, row: number, y: number) => {
    edges.s[edges.count] = s
    edges.v[edges.count] = row / ROWS
    edges.y[edges.count++] = y / tall
  }
  for (let x = 0; x < wide; x++) {
    if (tops[x]! < 0) continue
    const s = (x + 0.5) / wide
    const runs = runsAt(letters, s, squeeze)
    if (runs.length === 0) continue
    add(s, runs[0]!, tops[x]!)
    add(s, runs[runs.length - 1]!, bottoms[x]!)
  }
  return edges
}

/** Least squares over the edges that missed by no more than the limit. */
function fitCurves({ count, s, v, y, misses, curves }: Edges, limit: number): boolean {
  // Lines are seldom bent, so that bending has to be worth it.
  begin(sums, unknown => (unknown % 3 === 2 ? 0.0001 * count : 1e-6))
  for (let i = 0; i < count; i++) {
    if (limit < Number.POSITIVE_INFINITY && misses[i]! > limit) continue
    const [along, down] = [s[i]!, v[i]!]
    features[0] = 1 - down
    features[1] = (1 - down) * along
    features[2] = (1 - down) * along * along
    features[3] = down
    features[4] = down * along
    features[5] = down * along * along
    addSample(sums, features, y[i]!)
  }
  return solve(sums, curves)
}

function measureMisses({ count, s, v, y, misses, curves }: Edges) {
  for (let i = 0; i < count; i++) {
    const [along, down] = [s[i]!, v[i]!]
    const top = curves[0]! + (curves[1]! + curves[2]! * along) * along
    const bottom = curves[3]! + (curves[4]! + curves[5]! * along) * along
    misses[i] = Math.abs((1 - down) * top + down * bottom - y[i]!)
  }
}

/** The middle of the misses in their order, without putting all of them in order. */
function middleOf({ count, misses, order }: Edges): number {
  order.set(misses.subarray(0, count))
  const wanted = count >> 1
  let low = 0
  let high = count - 1
  while (low < high) {
    const pivot = order[(low + high) >> 1]!
    let i = low
    let j = high
    while (i <= j) {
      while (order[i]! < pivot) i++
      while (order[j]! > pivot) j--
      if (i > j) break
      const value = order[i]!
      order[i++] = order[j]!
      order[j--] = value
    }
    if (wanted <= j) high = j
    else if (wanted >= i) low = i
    else break
  }
  return order[wanted]!
}

/** The part of the ink of both that lies on one another. */
function overlap(
  { wide, tall, above, total }: LineInk,
  letters: FlatLetters,
  { top, bottom, squeeze }: Omit<Lay, 'score'>,
): number | null {
  let both = 0
  let drawn = 0
  for (let x = 0; x < wide; x++) {
    const s = (x + 0.5) / wide
    const upper = curveAt(top, s)
    const height = curveAt(bottom, s) - upper
    if (!(height > 0.05)) return null
    const runs = runsAt(letters, s, squeeze)
    const start = x * (tall + 1)
    for (let run = 0; run < runs.length; run += 2) {
      const from = rowAt(tall, upper, height, runs[run]!)
      const to = rowAt(tall, upper, height, runs[run + 1]!)
      drawn += to - from
      both += above[start + to]! - above[start + from]!
    }
  }
  const either = total + drawn - both
  return either > 0 ? both / either : 0
}
