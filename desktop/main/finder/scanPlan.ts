import type { Span } from '../../bridge/found'
import { SCAN_MAX_EDGE, STILL_MAX_EDGE, type VideoPart } from '../media/stills'

export const SCAN_EVERY = 0.2
export const SCAN_TOKEN_BUDGET = 150_000
export const MAX_IMAGES = 600
export const MAX_IMAGE_TOKENS = 4784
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

export type ScanPlan = VideoPart & { every: number; expected: number }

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
