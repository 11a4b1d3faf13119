/*
 * Picks a handful of telling frames from a finished study and saves them as PNG files.
 * `stillFrames` makes the choice from the study's windows, changes and read words without touching
 * the video. `stillImages` then reads just those frames, writes each one whole and answers the
 * files in frame order.
 */
import { join } from 'node:path'
import { ascending, evenly } from '../video/frameLists'
import { readFrames, wholeFrame } from '../video/readFrames'
import { videoInfo } from '../video/videoInfo'
import { overlaps } from './chooseFrames'
import type { StudyResult } from './study'
import { writePng } from './textSection'

export type StillFrame = { frame: number; file: string }

const CALM = 3
const ENTRANCES = 2
const MOST = 7

type Studied = Pick<StudyResult, 'windows' | 'changes' | 'keyFrames' | 'before' | 'read'>

/** Writes a few whole frames: the effect at rest, and on its way in. */
export async function stillImages(video: string, outDir: string, result: Studied): Promise<StillFrame[]> {
  const info = await videoInfo(video)
  const stills: StillFrame[] = []
  await readFrames(info, stillFrames(result), wholeFrame(info), async (frame, picture) => {
    const file = await writePng(picture, info, join(outDir, `大图_f${frame}.png`))
    stills.push({ frame, file })
  })
  // Each push waits for its own file to be written, so the order is settled here.
  return stills.sort((a, b) => a.frame - b.frame)
}

export function stillFrames({ windows, changes, keyFrames, before, read }: Studied): number[] {
  const isInside = (frame: number) =>
    frame !== before && windows.some(({ from, to }) => frame >= from && frame <= to)
  // A change counts from two frames before to one after, so a still is not taken just as the
  // picture settles.
  const isMoving = (frame: number) => changes.some(change => overlaps(change, frame - 2, frame + 1))
  const candidates = [...(read?.lines ?? []).map(({ frame }) => frame), ...keyFrames].filter(isInside)
  const calm = [...new Set(candidates.filter(frame => !isMoving(frame)))].slice(0, CALM)
  const resting = calm.length > 0 ? calm : evenly(keyFrames.filter(isInside), CALM)
  const entering = windows.slice(0, ENTRANCES).flatMap(({ from, to }) => {
    const change = changes.find(one => overlaps(one, from, to))
    if (!change) return []
    // With a window from 30 and a change from 28 to 41, this is (30 + 41) / 2, rounded to 36.
    const halfway = Math.round((Math.max(change.from, from) + change.to) / 2)
    return [halfway, Math.min(change.to, change.peak + 1)].filter(isInside)
  })
  return ascending([...resting, ...entering]).slice(0, MOST)
}
