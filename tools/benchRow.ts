// A row of `npm run bench` compares two ways of doing the same: ours and a plain one that bounds it. Both run in
// turn on the same machine in the same minute, because only their ratio says anything on another machine.

export type BenchRow = {
  name: string
  unit: string
  /** Each gives one measured figure a call. The first call of each warms up and does not count. */
  ours: () => Promise<number>
  against: { name: string; measure: () => Promise<number> }
  rounds?: number
  close?: () => Promise<void> | void
}
/** A file in tools/bench exports this as `rows`: what it needs is set up only when its turn comes. */
export type BenchRows = (() => Promise<BenchRow> | BenchRow)[]

export const FRAME_MS = 1000 / 60

/**
 * An expression for the page: the milliseconds from what the member does to the page laid out anew. `work` is a
 * function's body that may count on `count`, another number each time.
 */
export const redrawMs = (work: string) => `(async () => {
  window.benchCount = (window.benchCount ?? 0) + 1
  const count = window.benchCount
  const startedMs = performance.now()
  ${work}
  await Promise.resolve()
  document.body.offsetHeight
  return performance.now() - startedMs
})()`
