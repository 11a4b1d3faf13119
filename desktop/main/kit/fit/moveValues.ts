// The moves that bring a drawing closer to the original. Each starts from a state and answers a better one, or the same.

import type { DrawingBoard, State } from './drawingBoard'
import { equationsAt, plannedValues } from './equations'
import type { FitValue } from './fittedValues'
import { solve } from './solve'

type IsOver = () => boolean

/** How strongly each value is held where the template has it. */
const STAY = 0.1
const MOST_STEPS = 12
/** Letters stand on parts of pixels, which blurs what a step changes and makes the way look shorter than it is. */
const STRIDES = [1, 2, 4]
const MOST_WHOLE = 12
const NUDGES = [-1, 1, -2, 2]

/** Moves all smooth values together, a round at a time, as long as that helps. */
export async function descend(
  board: DrawingBoard,
  state: State,
  smooth: readonly FitValue[],
  { radius, rounds, isOver }: { radius: number; rounds: number; isOver: IsOver },
): Promise<State> {
  const values = plannedValues(smooth)
  if (values.length === 0 || isOver()) return state
  let drawings = await board.draw(state)
  const aims = board.aim(drawings, radius)
  let cost = board.cost(aims, drawings)
  let damping = 0.05
  for (let round = 0; round < rounds && !isOver(); round++) {
    const { a, b } = await equationsAt(board, state, values, { aims, drawings, isOver })
    for (const [index, { path, start, step }] of values.entries()) {
      a[index]![index]! += STAY
      b[index]! -= (STAY * ((state.get(path) ?? start) - start)) / step
    }
    // The others change nothing in the picture.
    const active = values.flatMap((_, index) => (a[index]![index]! > 1.2 * STAY ? index : []))
    const activeA = active.map(row => active.map(column => a[row]![column]!))
    const activeB = active.map(row => b[row]!)

    if (active.length === 0) return state

    const moves = [0, 1, 2].flatMap(times => {
      const held = damping * 6 ** times + (times > 0 ? 0.02 : 0)
      const steps = solve(activeA, activeB, held)
      return (times === 0 ? STRIDES : [1]).map(stride => ({ held, steps: steps.map(one => one * stride) }))
    })
    const tries = moves.map(({ steps }) => {
      const next = new Map(state)
      for (const [place, count] of steps.entries()) {
        const { path, start, step } = values[active[place]!]!
        const bounded = Math.max(-MOST_STEPS, Math.min(MOST_STEPS, count))
        next.set(path, (state.get(path) ?? start) + step * bounded)
      }
      return next
    })
    const costs = (await board.drawEach(tries)).map(drawn => ({ drawn, cost: board.cost(aims, drawn) }))
    const best = costs.reduce((one, other) => (other.cost < one.cost ? other : one))
    const gain = 1 - best.cost / cost
    if (!(gain > 0.002)) return state
    const index = costs.indexOf(best)
    damping = Math.max(0.005, moves[index]!.held / 3)
    ;[state, drawings, cost] = [tries[index]!, best.drawn, best.cost]
    if (gain < 0.01) return state
  }
  return state
}

/** Tries whole values one after another at their neighbours: between two of them there is nothing to measure. */
export async function nudge(
  board: DrawingBoard,
  state: State,
  whole: readonly FitValue[],
  isOver: IsOver,
): Promise<State> {
  if (whole.length === 0 || isOver()) return state
  let drawings = await board.draw(state)
  const aims = board.aim(drawings, 2)
  let cost = board.cost(aims, drawings)
  for (const { path, start, frames } of whole.slice(0, MOST_WHOLE)) {
    if (isOver()) break
    const tries = NUDGES.map(by => new Map(state).set(path, start + by))
    const before = drawings
    for (const [index, drawn] of (await board.drawEach(tries, frames)).entries()) {
      const next = tries[index]!
      const nextDrawings = new Map([...before, ...drawn]) // the other frames are drawn without it
      const nextCost = board.cost(aims, nextDrawings)
      if (nextCost < 0.98 * cost) [state, drawings, cost] = [next, nextDrawings, nextCost]
    }
  }
  return state
}

/** Values often move along with one that was wrong. Those that need not go back to where the template has them. */
export async function takeBack(
  board: DrawingBoard,
  state: State,
  values: readonly FitValue[],
  isOver: IsOver,
): Promise<State> {
  if (state.size === 0 || isOver()) return state
  let drawings = await board.draw(state)
  const aims = board.aim(drawings, 1)
  let cost = board.cost(aims, drawings)
  const stepsOf = ({ path, start, step }: FitValue) => Math.abs(state.get(path)! - start) / step
  const moved = values.filter(({ path }) => state.has(path)).sort((a, b) => stepsOf(a) - stepsOf(b))
  for (const { path, frames } of moved) {
    if (isOver()) break
    const next = new Map(state)
    next.delete(path)
    const nextDrawings = new Map([...drawings, ...(await board.draw(next, frames))])
    const nextCost = board.cost(aims, nextDrawings)
    if (nextCost < 1.01 * cost) [state, drawings, cost] = [next, nextDrawings, Math.min(cost, nextCost)]
  }
  return state
}
