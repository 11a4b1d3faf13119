/*
 * Finds the motion changes in a stretch of video and turns them into a short, ascending list of
 * frame numbers. The changes are measured first; choosing frames around them and in the longer
 * gaps between them is plain arithmetic on their bounds.
 */
import { evenly, span, withinChange } from '../video/frameLists'
import { changesOf, type MotionChange } from '../video/motion'
import { videoInfo } from '../video/videoInfo'

const MOST_CHANGES = 4
const MOST_FRAMES = 14

/** The frames between a cue's first and last by which its drawing is judged: where it moves, and where it rests. */
export async function pickFrames(video: string, first: number, last: number): Promise<number[]> {
  const info = await videoInfo(video)
  // A cue may outlast the video.
  const end = Math.min(last, info.frames - 1)
  if (end < first) return []
  const from = Math.max(0, first - 2)
  const to = Math.min(info.frames - 1, last + 2)
  const { changes } = await changesOf(info, [{ from, to, first: from, last: to }])
  return keyFrames(changes, first, end)
}

export function keyFrames(
  changes: readonly Pick<MotionChange, 'from' | 'to' | 'peak'>[],
  first: number,
  last: number,
): number[] {
  const picked = new Set<number>()
  let calm = first
  const inside = changes.filter(({ from, to }) => from <= last && to >= first).slice(0, MOST_CHANGES)
  for (const { from, to, peak } of inside) {
    // `calm` is where the current rest began. With `first` 0 and a change from 20 to 30, 18 > 4
    // picks frame 10, and the next rest begins at 34.
    if (from - 2 > calm + 4) picked.add(Math.round((calm + from) / 2))
    for (const frame of [from - 1, from + 1, peak, Math.round((peak + to) / 2), to, to + 1, to + 3]) {
      if (frame >= first && frame <= last) picked.add(frame)
    }
    for (const frame of withinChange({ from, to }, first, last)) picked.add(frame)
    calm = to + 4
  }
  // After a late change `calm` can lie past the end, so it is capped to keep the midpoint in
  // range.
  if (last > calm + 4 || picked.size === 0) picked.add(Math.round((Math.min(calm, last) + last) / 2))
  return evenly(
    span(first, last).filter(frame => picked.has(frame)),
    MOST_FRAMES,
  )
}
