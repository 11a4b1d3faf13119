// Frames of a video for an agent that compares their pixels: the same time always names the same frame, in the
// colours in which the member sees the video play.

import { frameAt } from '../../../shared/frameTimes'
import { isRecord, type JsonRecord } from '../../../shared/narrow'
import type { KitVideoInfo } from '../kit/video/videoInfo'
import { writeFrames } from '../kit/video/writeFrames'

export type Region = { x: number; y: number; w: number; h: number }

/** The part of the frame that the input asks for by x, y, w and h, brought inside; the whole frame without them. */
export function regionOf(
  input: JsonRecord,
  { width, height }: Pick<KitVideoInfo, 'width' | 'height'>,
): Region {
  const asked = isRecord(input.region) ? input.region : input
  const side = (from: unknown, length: unknown, most: number): [number, number] => {
    const start = Math.round(num(from, 0))
    const end = start + Math.round(num(length, most))
    const first = Math.min(most - 1, Math.max(0, start))
    return [first, Math.max(1, Math.min(most, end) - first)]
  }
  const [x, w] = side(asked.x, asked.w, width)
  const [y, h] = side(asked.y, asked.h, height)
  return { x, y, w, h }
}

export const num = (value: unknown, other: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : other
export const even = (value: number): number => Math.max(2, Math.floor(value / 2) * 2)

/** The filters that bring a frame to a size, in RGB. */
export const sized = ({ shown }: KitVideoInfo, size: string, flags = 'lanczos') =>
  [...shown, `scale=${size}:flags=${flags}`, 'format=rgb24'].join()

/** The filters that show a region of a frame. */
export function shown(video: KitVideoInfo, { x, y, w, h }: Region, scale = 1): string {
  const size = `${even(w * scale)}:${even(h * scale)}`
  const flags = scale > 1 ? 'neighbor' : 'lanczos'
  // Small pictures of the whole frame are asked for by the dozen.
  if (scale < 1 && w === video.width && h === video.height) return sized(video, size)
  // Before a crop: colours are stored for two pixels at a time.
  const crop = `${sized(video, 'iw:ih')},crop=${w}:${h}:${x}:${y}`
  return scale === 1 ? crop : `${crop},scale=${size}:flags=${flags}`
}

/** Writes a PNG for each time into the folder and answers its path. Beyond the end the last frame counts. */
export const takeFrames = (video: KitVideoInfo, times: readonly number[], filter: string, folder: string) =>
  writeFrames(
    video,
    times.map(seconds => frameAt(seconds, video.fps)),
    filter,
    folder,
  )
