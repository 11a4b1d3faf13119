export type EasingGuess = {
  /** Places in the list between which the value moves. */
  start: number
  end: number
  /** The part of the way that is done at half of the time. */
  progress: number
  kind: string
}

const LEAST_WAY = 12
const STILL = 0.02

/** How a value moves that was measured once for each frame; null when it hardly does. */
export function easingOf(values: readonly number[]): EasingGuess | null {
  const first = values[0] ?? 0
  const last = values.at(-1) ?? 0
  const way = last - first
  if (Math.abs(way) < LEAST_WAY) return null
  const slack = STILL * Math.abs(way)
  const moved = values.findIndex(value => Math.abs(value - first) > slack)
  const start = Math.max(0, moved - 1)
  const end = values.findIndex((value, place) => place > start && Math.abs(value - last) <= slack)
  if (moved < 0 || end <= start) return null
  const middle = (start + end) / 2
  const halfway = (values[Math.floor(middle)]! + values[Math.ceil(middle)]!) / 2
  const done = (halfway - first) / way
  return { start, end, progress: Math.round(done * 100) / 100, kind: kindOf(done) }
}

function kindOf(progress: number): string {
  if (progress < 0.35) return '先慢后快（ease-in）'
  if (progress > 0.65) return '先快后慢（ease-out）'
  return '接近匀速或两头慢（ease-in-out）'
}
