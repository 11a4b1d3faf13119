// The transparent film that lies on a video stands still for most of its length. Only frames that look other than the
// one before are written; the others are counted.

import type { FeedFrames, WriteFrame } from '../media/ffmpeg'
import { type Rate, timedHeader, timedStart } from '../media/timedFrames'

export type Stretch = { from: number; to: number }

type Film = { width: number; height: number; rate: Rate; frames: number }

/**
 * Brings frames of another rate into the film's. Captions are drawn on them later, so each frame in which these move
 * has to be written, too. Fills `times` with how often each written frame is seen.
 */
export function standingFrames(
  { rate, frames, ...size }: Film,
  feed: FeedFrames,
  feedFps: number,
  moving: readonly Stretch[],
  times: number[],
  onProgress: (fraction: number) => void,
): FeedFrames {
  const second = rate[0] / rate[1]
  const moves = (frame: number) =>
    moving.some(({ from, to }) => from <= frame / second && (frame - 1) / second <= to)
  return async write => {
    let next = 0
    let newest: Uint8Array = Buffer.alloc(0)
    async function show(picture: Uint8Array, isRepeated: boolean, end: number) {
      newest = picture
      for (let isNew = !isRepeated || times.length === 0; next < Math.min(frames, end); next++) {
        if (isNew || moves(next)) {
          await write(timedHeader(next, picture.length))
          await write(picture)
          times.push(1)
          onProgress(Math.min(0.99, next / frames))
        } else times[times.length - 1]!++
        isNew = false
      }
    }
    await write(timedStart(size, rate))
    let fed = 0
    const take: WriteFrame = (picture, isRepeated = false) =>
      show(picture, isRepeated, Math.round((++fed / feedFps) * second))
    await feed(take)
    await show(newest, true, frames)
  }
}
