// Many frames in one picture, each with its number and time.

import { join } from 'node:path'
import { labelFont } from '../../media/pictureLabel'
import type { Area } from './colorAreas'
import { evenly, span } from './frameLists'
import type { MotionChange, MotionRegion } from './motion'
import { cropTo, type FramePicture } from './readFrames'
import type { StudyWindow } from './studyWindows'
import type { KitVideoInfo } from './videoInfo'

const TILED_PX = 2544

/** A filter that writes the text at a place, yellow on black. What means something to ffmpeg must be escaped in it. */
export const label = (text: string, size = 'h/12', x = 8, y = 8): string =>
  `drawtext=fontfile=${labelFont()}:text='${text}':x=${x}:y=${y}:fontsize=${size}:fontcolor=yellow:box=1:boxcolor=black@0.75:boxborderw=6`

const frameLabel = (rate: string, size?: string) =>
  label(`f%{eif\\:round(t*${rate})\\:d}  %{pts\\:flt}s`, size)

function tile(
  info: KitVideoInfo,
  frames: readonly number[],
  { columns, crop, file }: { columns: number; crop: Area | null; file: string },
): FramePicture {
  const cell = Math.floor(TILED_PX / columns / 2) * 2
  const filters = [
    ...(crop ? [cropTo(crop)] : []),
    `scale=${cell}:-2:flags=bicubic`,
    frameLabel(info.rate, crop ? 'max(18\\,h/9)' : undefined),
    `tile=${columns}x${Math.ceil(frames.length / columns)}`,
  ]
  return { frames, filters, file }
}

/** What happens in a window at a glance. */
export function overview(info: KitVideoInfo, { first, last }: StudyWindow, outDir: string): FramePicture {
  const frames = evenly(span(first, last), 36)
  return tile(info, frames, { columns: 6, crop: null, file: join(outDir, `总图_f${first}-${last}.jpg`) })
}

/** A change frame by frame, of the region alone where there is one. */
export function strip(
  info: KitVideoInfo,
  change: Pick<MotionChange, 'from' | 'to'>,
  { window, region }: { window: StudyWindow; region: MotionRegion | null },
  outDir: string,
): FramePicture {
  const shown = span(Math.max(window.first, change.from - 3), Math.min(window.last, change.to + 3))
  const frames = evenly(shown, region && region.w > 2 * region.h ? 24 : 12)
  const file = join(outDir, `帧${frames[0]}-${frames.at(-1)}.jpg`)
  return tile(info, frames, { columns: 4, crop: region, file })
}
