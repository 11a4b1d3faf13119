import { frameAt } from '../../../../shared/frameTimes'
import type { Span } from '../../../../shared/server/finder'
import type { KitVideoInfo } from './videoInfo'

/** A stretch that holds the effect, in frames. */
export type StudyWindow = {
  from: number
  to: number
  /** What is looked at: the same with some room on both sides. */
  first: number
  last: number
}

/** Seconds. Stretches that lie closer are one, and each is looked at with so much room. */
export const MARGIN = 0.5
const STUDY_SECONDS = 12
const STUDY_WINDOWS = 4

/** `left` tells how many stretches are not studied. Without spans the whole video is one. */
export function windowsOf(
  { fps, frames }: Pick<KitVideoInfo, 'fps' | 'frames'>,
  spans: readonly Span[] | null,
): { windows: StudyWindow[]; left: number } {
  const last = frames - 1
  const merged = mergedSpans(spans ?? [], fps, last)
  if (merged.length === 0) return { windows: [{ from: 0, to: last, first: 0, last }], left: 0 }

  let room = STUDY_SECONDS * fps
  const picked: { from: number; to: number }[] = []
  const length = ({ from, to }: { from: number; to: number }) => to - from
  for (const stretch of merged.toSorted((a, b) => length(b) - length(a) || a.from - b.from)) {
    if (picked.length === STUDY_WINDOWS) break
    if (picked.length > 0 && length(stretch) > room) continue
    picked.push({ from: stretch.from, to: Math.round(Math.min(stretch.to, stretch.from + room)) })
    room -= length(stretch)
  }
  const margin = Math.round(MARGIN * fps)
  const windows = picked
    .sort((a, b) => a.from - b.from)
    .map(({ from, to }) => ({
      from,
      to,
      first: Math.max(0, from - margin),
      last: Math.min(last, to + margin),
    }))
  return { windows, left: merged.length - picked.length }
}

function mergedSpans(spans: readonly Span[], fps: number, last: number) {
  const merged: { from: number; to: number }[] = []
  for (const span of spans.toSorted((a, b) => a.from - b.from)) {
    const from = frameAt(span.from, fps)
    const to = Math.min(last, Math.ceil(span.to * fps - 0.000001))
    const before = merged.at(-1)
    if (before && from - before.to <= MARGIN * fps) before.to = Math.max(before.to, to)
    else if (to > from) merged.push({ from, to })
  }
  return merged
}
