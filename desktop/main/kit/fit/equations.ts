// What a step of each value changes in the picture, against what is wrong with it: from that follows how far all of
// them have to go together.

import { evenly } from '../video/frameLists'
import { residualOf, trustIn } from './agreement'
import type { Aims, DrawingBoard, Drawings, State } from './drawingBoard'
import type { FitValue } from './fittedValues'

export type Equations = { a: number[][]; b: number[] }
export type PlannedValue = FitValue & { probed: ReadonlySet<number> }

const FRAMES_PER_VALUE = 8
/** Drawings in one round of tries. */
const MAX_CELLS = 2400

/** As many as can be tried in one round, each in a few of its frames. */
export function plannedValues(smooth: readonly FitValue[]): PlannedValue[] {
  let cells = 0
  return smooth.flatMap(value => {
    const probed = new Set(evenly(value.frames, FRAMES_PER_VALUE))
    cells += probed.size
    return cells <= MAX_CELLS ? [{ ...value, probed }] : []
  })
}

export async function equationsAt(
  board: DrawingBoard,
  state: State,
  values: readonly PlannedValue[],
  { aims, drawings, isOver }: { aims: Aims; drawings: Drawings; isOver: () => boolean },
): Promise<Equations> {
  const equations = { a: values.map(() => values.map(() => 0)), b: values.map(() => 0) }
  const probes = [...drawings.keys()].flatMap(frame =>
    values.flatMap((value, index) => (value.probed.has(frame) ? { frame, value, index } : [])),
  )
  const jobs = probes.map(({ frame, value: { path, start, step } }) =>
    board.jobOf(frame, new Map(state).set(path, (state.get(path) ?? start) + step)),
  )
  let responses: Response[] = []
  let base: Float32Array = new Float32Array()
  let drawn = 0
  for await (const drawing of board.drawJobs(jobs)) {
    const { frame, index } = probes[drawn]!
    const aim = aims.get(frame)!
    if (frame !== probes[drawn - 1]?.frame) base = residualOf(aim, drawings.get(frame)!)!
    const residual = residualOf(aim, drawing)
    if (residual) responses.push(responseOf(index, residual, base))
    drawn++
    if (frame !== probes[drawn]?.frame || isOver()) {
      addFrame(equations, responses, base)
      responses = []
    }
    if (isOver()) break
  }
  return equations
}

/** Most values change a small part of the picture: outside of `from` to `to` it stays the same. */
type Response = { index: number; change: Float32Array; from: number; to: number }

function responseOf(index: number, residual: Float32Array, base: Float32Array): Response {
  const change = residual.map((value, cell) => value - base[cell]!)
  let [from, to] = [0, change.length]
  while (from < to && Math.abs(change[from]!) < 1e-5) from++
  while (to > from && Math.abs(change[to - 1]!) < 1e-5) to--
  return { index, change, from, to }
}

function addFrame({ a, b }: Equations, responses: readonly Response[], base: Float32Array) {
  const trust = trustIn(base)
  const wrong = { change: base, from: 0, to: base.length }
  for (const [place, one] of responses.entries()) {
    b[one.index]! -= product(one, wrong, trust)
    for (const other of responses.slice(place)) {
      const sum = product(one, other, trust)
      a[one.index]![other.index]! += sum
      if (one !== other) a[other.index]![one.index]! += sum
    }
  }
}

type Change = Omit<Response, 'index'>

function product(one: Change, other: Change, trust: Float32Array): number {
  const to = Math.min(one.to, other.to)
  let sum = 0
  for (let cell = Math.max(one.from, other.from); cell < to; cell++) {
    sum += one.change[cell]! * other.change[cell]! * trust[cell]!
  }
  return sum
}
