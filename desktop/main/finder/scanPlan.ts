import type { Span } from '../../../shared/server/finder'
import { SCAN_MAX_EDGE, STILL_EVERY, STILL_MAX_EDGE, type StillRun } from '../media/stills'

const SCAN_EVERY = 0.2
const SCAN_TOKEN_BUDGET = 150_000
export const MAX_IMAGES = 600
const MAX_IMAGE_TOKENS = 4784
const TILE_PX = 28

/** What a model counts for one picture: a token for every started tile. */
export function visualTokens(width: number, height: number): number {
  const scale = Math.min(1, STILL_MAX_EDGE / Math.max(width, height, 1))
  const tiles = (side: number) => Math.ceil((side * scale) / TILE_PX)
  return Math.min(MAX_IMAGE_TOKENS, tiles(width) * tiles(height))
}

/** How many stills of that size one scan may take. */
export const scanBudget = (width: number, height: number): number =>
  Math.max(1, Math.min(MAX_IMAGES, Math.floor(SCAN_TOKEN_BUDGET / Math.max(1, visualTokens(width, height)))))

export type ScanPlan = Span & { every: number; expected: number }

/** Where and how often a scan looks at a video, so that its stills stay within the budget. */
export function scanPlan(video: { width: number; height: number; duration: number }, range: Span): ScanPlan {
  const { width, height, duration } = video
  const from = Math.min(Math.max(0, range.from), duration)
  const to = Math.max(from + 0.5, Math.min(range.to, duration))
  const fit = Math.min(1, SCAN_MAX_EDGE / Math.max(width, height, 1))
  const exact = (to - from) / scanBudget(Math.round(width * fit), Math.round(height * fit))
  let every = Math.max(SCAN_EVERY, Math.round(exact * 100) / 100)
  // Rounded down, the step can give a few stills more than the server takes.
  if (Math.ceil((to - from) / every) > MAX_IMAGES) every = Math.ceil(exact * 100) / 100
  return { from, to, every, expected: Math.max(1, Math.floor((to - from) / every)) }
}

export const around = (part: Span, margin: number): Span => ({
  from: Math.max(0, part.from - margin),
  to: part.to + margin,
})

/** Starting anew further on in a video takes as long as this many stills. */
const FEW_STILLS = 40

/** Which stills of the part show the spans, with one more on each side. */
export function stillRuns(part: Span, spans: Span[]): StillRun[] {
  const last = Math.floor((part.to - part.from) / STILL_EVERY)
  const runs: StillRun[] = []
  for (const { from, to } of spans.toSorted((a, b) => a.from - b.from)) {
    const run = {
      first: Math.max(0, Math.ceil((from - part.from) / STILL_EVERY - 1)),
      last: Math.min(last, Math.floor((to - part.from) / STILL_EVERY + 1)),
    }
    const before = runs.at(-1)
    if (run.first > run.last) continue
    if (before && run.first - before.last <= FEW_STILLS) before.last = Math.max(before.last, run.last)
    else runs.push(run)
  }
  return runs
}
