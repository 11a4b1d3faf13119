// The rules of the moving mosaics: how many cells there are, and where and how strongly each of them shows. Every
// picture is worked out anew from the time, so the same moment always looks the same.

export type Grid = { columns: number; rows: number }

export const clamp01 = (value: number) => Math.min(1, Math.max(0, value))
const round = Math.round

/** A fixed value from 0 to 1 for each pair of whole numbers. */
export function noise(a: number, b: number): number {
  const x = Math.sin(127.1 * a + 311.7 * b) * 43758.5453
  return x - Math.floor(x)
}

export const ease = (x: number) => 1 - (1 - x) ** 4

export function smoothStep(from: number, to: number, x: number): number {
  const t = clamp01((x - from) / (to - from))
  return t * t * (3 - 2 * t)
}

// The field: a ring of light runs outwards every 9 seconds.

export const fieldWave = (seconds: number, still: boolean) => (still ? -1 : (seconds % 9) / 5)

/** `far` is the distance from the middle as a share of that of the corners. */
export function fieldAlpha(far: number, grain: number, wave: number): number {
  const lifted = Math.max(0, 1 - Math.abs(far - wave) * 5.5) * grain
  return Math.max(0, far - 0.34) * (0.02 + 0.06 * grain) + lifted * 0.05
}

// The cover that dissolves from the top left

const REVEAL_SECONDS = 1.1

export const revealAt = (seconds: number, delay: number, still: boolean) =>
  still ? 1 : (seconds - delay) / REVEAL_SECONDS

/** What is left of a cell of the cover, from 1 to 0. */
export function coverLeft(at: number, { columns, rows }: Grid, column: number, row: number): number {
  const across = (column / columns + row / rows) / 2
  const starts = 0.6 * (0.55 * across + 0.45 * noise(column + columns, row))
  return 1 - clamp01((at - starts) / 0.4)
}

// The search: the stills turn into each other cell by cell, sharp around a wandering focus.

const HOLD_MS = 1900
const TURN_MS = 1500
const CYCLE_MS = HOLD_MS + TURN_MS
const REACH = 0.34

export function searchGrid(width: number, height: number, p: number): Grid {
  const finest = Math.floor(Math.max(width, height) / 10)
  const across = Math.max(8, Math.min(finest, round(34 + 22 * clamp01(p))))
  const columns = width >= height ? across : Math.max(6, round((across * width) / height))
  return { columns, rows: Math.max(4, round((columns * height) / width)) }
}

export type SearchMoment = {
  cycle: number
  /** How far the turn to the next still is. */
  into: number
  /** Seconds that move the focus and the shimmer. */
  s: number
  still: boolean
  focusX: number
  focusY: number
  reach: number
}

export function searchMoment(width: number, height: number, ms: number, still: boolean): SearchMoment {
  const s = still ? 2 : ms / 1000
  return {
    cycle: still ? 0 : Math.floor(ms / CYCLE_MS),
    into: still ? 0 : Math.max(0, (ms % CYCLE_MS) - HOLD_MS) / TURN_MS,
    s,
    still,
    focusX: width * (0.5 + 0.33 * Math.sin(0.43 * s + 0.6 * Math.sin(0.31 * s))),
    focusY: height * (0.5 + 0.3 * Math.sin(0.61 * s + 1.3 + 0.5 * Math.sin(0.23 * s))),
    reach: Math.min(width, height) * REACH,
  }
}

export type SearchCell = {
  /** It shows the coming still already. */
  turned: boolean
  alpha: number
  /** Sub-cells on each side. */
  fine: 1 | 2 | 4
  /** How much of its place a sub-cell fills. */
  size: number
}

/** `far` is the distance from the focus to the cell's middle, as a share of the reach. */
export function searchCell(
  { cycle, into, s, still }: SearchMoment,
  { columns, rows }: Grid,
  column: number,
  row: number,
  far: number,
): SearchCell {
  const across = (column / columns + row / rows) / 2
  const starts = 0.76 * (0.6 * across + 0.4 * noise(column, row + cycle))
  const own = (into - starts) / 0.24
  const dip = own > 0 && own < 1 ? Math.abs(own - 0.5) * 2 : 1
  const near = 1 - smoothStep(0.55, 1.5, far)
  const rest = still ? 0.5 : 0.5 + 0.5 * Math.sin(0.9 * s + noise(column, row) * 6.28)
  const fine = far < 0.62 ? 4 : far < 1 ? 2 : 1
  const share = fine === 4 ? 0.95 : fine === 2 ? 0.92 : 0.88
  return {
    turned: own >= 0.5,
    alpha: (0.52 + 0.06 * rest + 0.42 * near) * (0.5 + 0.5 * dip),
    fine,
    size: share * (0.66 + 0.34 * dip),
  }
}

// The extraction: a slanted front sweeps over the canvas and builds the next still behind it.

const SWEEP_MS = 2600
const PERIOD_MS = SWEEP_MS + 350
const COARSE = 24
const FINE = 112
const LEAN = 0.18
export const SPARKS = 46

export function extractGrid(width: number, height: number, p: number): Grid {
  const across = Math.min(
    Math.floor(Math.max(width, height) / 4),
    round(COARSE + (FINE - COARSE) * clamp01(p)),
  )
  const columns = width >= height ? across : Math.max(4, round((across * width) / height))
  return { columns, rows: Math.max(4, round((columns * height) / width)) }
}

export type Sweep = {
  index: number
  /** 1 once the front has crossed the canvas. */
  done: number
  lean: number
  /** Where the front stands at half height. */
  at: number
}

export function sweepAt(width: number, height: number, ms: number, still: boolean): Sweep {
  const done = still ? 1 : Math.min(1, (ms % PERIOD_MS) / SWEEP_MS)
  const lean = LEAN * height
  return {
    index: still ? 0 : Math.floor(ms / PERIOD_MS),
    done,
    lean,
    at: -lean + (width + 2 * lean) * done,
  }
}

/** The part of the sweep's period in which the front, its glow and its sparks are seen. */
export const isSweeping = (ms: number) => ms % PERIOD_MS <= SWEEP_MS

/** How strongly the still of the sweep before shows where the front has not come yet. */
export const waitingAlpha = (ahead: number, width: number) => 0.16 + 0.34 * Math.min(1, ahead / (0.5 * width))

export type GrownCell = { lift: number; size: number; alpha: number }

/** A cell that the front passed `passed` pixels ago. */
export function grownCell(
  passed: number,
  width: number,
  { active, still }: { active: boolean; still: boolean },
  column: number,
  row: number,
  sweep: number,
): GrownCell {
  const grown = still ? 1 : ease(Math.min(1, passed / (0.16 * width)))
  const young = 1 - grown
  return {
    lift: young * (10 + 26 * noise(column, row + sweep)),
    size: 0.84 + young * 0.7 * noise(row, column + sweep),
    alpha: active ? 0.25 + 0.67 * grown : 0.28,
  }
}

/** Null while the spark is not born yet or has gone out. */
export function sparkAt(width: number, height: number, { index: sweep, done, lean }: Sweep, spark: number) {
  const born = spark / SPARKS
  const age = (done - born) / 0.24
  if (age < 0 || age > 1) return null
  const drift = ease(age)
  return {
    x: -lean + (width + 2 * lean) * born - drift * width * (0.03 + 0.1 * noise(spark, sweep)),
    y: height * noise(spark, sweep + 7) - drift * 0.1 * height * noise(spark, sweep + 13),
    size: 1 + 2.4 * noise(spark, sweep + 3) * (1 - age),
    alpha: (1 - age) * 0.9,
  }
}
