import type { FlatLetters } from './flatLetters'
import { curveAt, type Lay, rowAt, runsAt } from './layLetters'
import { COLUMN_WORDS, type LineInk } from './lineInk'

const MOST_SLIP = 12
const SLIPS = 2 * MOST_SLIP + 1
const START_SLIP = 2
/** To slip by one more column costs as much as that part of a column that differs. */
const SLIP_COST = 0.04

type Columns = { words: Uint32Array; counts: Uint8Array }
/** The best ways so far that end with each slip: what they cost, and the ink of both and of either on them. */
type Ways = { costs: Float64Array; both: Float64Array; either: Float64Array }

/**
 * The part of the ink of both that lies on one another when letters may stand a little beside their place, as they do in
 * another browser or program.
 */
export function slippedOverlap(line: LineInk, letters: FlatLetters, lay: Lay): number {
  const laid = columnsOf(line, letters, lay)
  let ways = noWays()
  for (let slip = -START_SLIP; slip <= START_SLIP; slip++) ways.costs[MOST_SLIP + slip] = 0
  for (let x = 0; x < line.wide; x++) ways = nextColumn(ways, line, laid, x)
  const { costs, both, either } = ways
  let best = MOST_SLIP
  for (let slip = 0; slip < SLIPS; slip++) if (costs[slip]! < costs[best]!) best = slip
  return either[best]! > 0 ? both[best]! / either[best]! : 0
}

const noWays = (): Ways => ({
  costs: new Float64Array(SLIPS).fill(Number.POSITIVE_INFINITY),
  both: new Float64Array(SLIPS),
  either: new Float64Array(SLIPS),
})

/** The letters as they are laid onto the line. */
function columnsOf({ wide, tall }: LineInk, letters: FlatLetters, { top, bottom, squeeze }: Lay): Columns {
  const columns = { words: new Uint32Array(wide * COLUMN_WORDS), counts: new Uint8Array(wide) }
  for (let x = 0; x < wide; x++) {
    const s = (x + 0.5) / wide
    const upper = curveAt(top, s)
    const height = curveAt(bottom, s) - upper
    const runs = runsAt(letters, s, squeeze)
    let count = 0
    for (let run = 0; run < runs.length; run += 2) {
      const to = rowAt(tall, upper, height, runs[run + 1]!)
      for (let y = rowAt(tall, upper, height, runs[run]!); y < to; y++, count++)
        columns.words[x * COLUMN_WORDS + (y >> 5)]! |= 1 << (y & 31)
    }
    columns.counts[x] = count
  }
  return columns
}

/** Goes on with each way by one column of the line. */
function nextColumn(ways: Ways, line: LineInk, laid: Columns, x: number): Ways {
  const next = noWays()
  for (let slip = 0; slip < SLIPS; slip++) {
    const other = x + slip - MOST_SLIP
    if (other < 0 || other >= line.wide) continue
    const from = x === 0 ? slip : cheapest(ways.costs, slip)
    const cost = ways.costs[from]! + (from === slip ? 0 : SLIP_COST)
    if (cost === Number.POSITIVE_INFINITY) continue
    const both = sharedRows(line, x, laid, other)
    const either = line.counts[x]! + laid.counts[other]! - both
    next.costs[slip] = cost + (either - both) / line.tall
    next.both[slip] = ways.both[from]! + both
    next.either[slip] = ways.either[from]! + either
  }
  return next
}

/** The slip of the column before from which this one is reached best. */
function cheapest(costs: Float64Array, slip: number): number {
  let best = slip
  let cost = costs[slip]!
  for (const near of [slip - 1, slip + 1]) {
    if (near < 0 || near >= SLIPS || costs[near]! + SLIP_COST >= cost) continue
    best = near
    cost = costs[near]! + SLIP_COST
  }
  return best
}

function sharedRows(one: Columns, x: number, other: Columns, otherX: number): number {
  let count = 0
  for (let word = 0; word < COLUMN_WORDS; word++) {
    count += bitsOf(one.words[x * COLUMN_WORDS + word]! & other.words[otherX * COLUMN_WORDS + word]!)
  }
  return count
}

function bitsOf(word: number): number {
  let bits = word - ((word >>> 1) & 0x55555555)
  bits = (bits & 0x33333333) + ((bits >>> 2) & 0x33333333)
  return (((bits + (bits >>> 4)) & 0x0f0f0f0f) * 0x01010101) >>> 24
}
