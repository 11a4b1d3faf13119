// The rules of the strip on which a part of a video is chosen. All times are seconds.
import type { Span } from '../../../../../shared/server/finder'

/** How far a press moves sideways before it draws a new range. */
export const DRAW_FROM_PX = 5
const MIN_LENGTH = 0.5
/** A range within this of the whole video counts as the whole. */
export const WHOLE_MARGIN = 0.05
const MAX_LANES = 4
const LANE_MARGIN = 0.001

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most))
const hundredths = (seconds: number) => Math.round(seconds * 100) / 100

export const isWhole = ({ from, to }: Span, duration: number) =>
  from <= WHOLE_MARGIN && to >= duration - WHOLE_MARGIN
export const coversAll = ({ from, to }: Span, duration: number) => to - from >= duration - WHOLE_MARGIN

export const timeAt = (x: number, strip: { left: number; width: number }, duration: number) =>
  clamp(((x - strip.left) / Math.max(1, strip.width)) * duration, 0, duration)

/** The range between the press and the pointer. */
export function drawn(at: number, start: number, duration: number): Span {
  const from = Math.max(0, Math.min(at, start, duration - MIN_LENGTH))
  return { from: hundredths(from), to: hundredths(Math.max(at, start, from + MIN_LENGTH)) }
}

export type Handle = 'from' | 'to' | 'move'

/** The range after one of its ends, or the whole of it, went from the time `start` to the time `at`. */
export function moved(handle: Handle, at: number, base: Span, start: number, duration: number): Span {
  switch (handle) {
    case 'from':
      return { from: hundredths(Math.max(0, Math.min(at, base.to - MIN_LENGTH))), to: base.to }
    case 'to':
      return { from: base.from, to: hundredths(Math.min(duration, Math.max(at, base.from + MIN_LENGTH))) }
    case 'move': {
      const length = base.to - base.from
      const from = Math.max(0, Math.min(duration - length, base.from + at - start))
      return { from: hundredths(from), to: hundredths(from + length) }
    }
  }
}

export type TimelineMark = {
  id: string
  from: number
  to: number
  /** The colour of what it marks. */
  className: string
  dim: boolean
}

/** Marks that overlap lie under each other; the last lane takes all that find no other. */
export function lanesOf(marks: TimelineMark[]): { mark: TimelineMark; lane: number }[] {
  const ends: number[] = []
  return marks
    .toSorted((a, b) => a.from - b.from)
    .map(mark => {
      const free = ends.findIndex(end => end <= mark.from + LANE_MARGIN)
      const lane = free === -1 ? ends.length : free
      ends[lane] = mark.to
      return { mark, lane }
    })
}
export const shownLane = (lane: number) => Math.min(lane, MAX_LANES - 1)
