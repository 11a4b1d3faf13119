import { ascending, evenly, withinChange } from '../video/frameLists'
import type { MotionChange } from '../video/motion'
import type { StudyWindow } from '../video/studyWindows'

export type ChosenFrames = {
  keyFrames: number[]
  /** A frame that shows the video just before the effect, and one just after it. */
  before: number | null
  after: number | null
}

const MOST_FRAMES = 15

export const overlaps = (a: { from: number; to: number }, from: number, to: number) =>
  a.from <= to && a.to >= from

/** Frames in which the effect rests, and those around its changes. `told`: somebody said where the effect is. */
export function chooseFrames(
  windows: readonly StudyWindow[],
  own: readonly MotionChange[],
  told: boolean,
): ChosenFrames {
  const perWindow = Math.max(4, Math.floor(MOST_FRAMES / windows.length))
  const chosen = windows.flatMap(window => evenly(framesOf(window, own, told), perWindow))
  const first = windows[0]!
  const last = windows.at(-1)!
  if (told) {
    const before = first.first < first.from - 1 ? first.first : null
    return {
      keyFrames: ascending(before === null ? chosen : [before, ...chosen]),
      before,
      after: last.last > last.to + 1 ? last.last : null,
    }
  }
  const keyFrames = ascending(chosen)
  const lowest = keyFrames[0]!
  const isBefore = own.length > 0 && lowest < own[0]!.from
  return { keyFrames, before: isBefore ? lowest : null, after: null }
}

function framesOf(window: StudyWindow, own: readonly MotionChange[], told: boolean): number[] {
  const start = told ? window.from : 0
  const end = told ? window.to : window.last
  const frames: number[] = []
  let calm = window.from
  const changes = own.filter(change => overlaps(change, window.first, window.last))
  for (const { from, to, peak } of changes.slice(0, told ? 12 : 8)) {
    if (from - 1 > calm) frames.push(Math.round((calm + from - 1) / 2))
    frames.push(...[from - 1, peak, to + 1].filter(frame => frame >= start && frame <= window.last))
    frames.push(...withinChange({ from, to }, start, end))
    calm = to + 1
  }
  // A picture is a window of one frame, and a change may fill the whole window.
  if (calm < end || frames.length === 0) frames.push(Math.round((Math.min(calm, end) + end) / 2))
  return ascending(frames)
}
