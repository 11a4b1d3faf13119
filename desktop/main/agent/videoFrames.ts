// Frames of a video for an agent that compares their pixels: the same time always names the same frame, in the
// colours in which the member sees the video play.

import { existsSync } from 'node:fs'
import { copyFile, mkdir, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, type JsonRecord } from '../../../shared/narrow'
import type { VideoFacts } from '../../bridge/projects'
import { slots } from '../base/turns'
import { ffmpegPath, run, secondsText } from '../media/ffmpeg'
import { probe } from '../media/probe'
import { pictureStream, shownPicture } from '../media/shownPicture'
import { STANDING, soughtFrom } from '../media/stills'

export type Region = { x: number; y: number; w: number; h: number }
export type Video = VideoFacts & {
  file: string
  /** Names the picture among the file's streams. */
  stream: string[]
  /** Filters that come before all others. */
  shown: string[]
  /** Decoding takes all processors: more of it at once is only slower. */
  inSlot: ReturnType<typeof slots>
}

/** Times that lie this close come out of one decode. A seek would decode the same stretch for each of them. */
const CLOSE_SECONDS = 2
const MOST_OF_ONE_RUN = 48
const CLOCK = 90_000

export async function openVideo(file: string, facts: VideoFacts, inSlot = slots(4)): Promise<Video> {
  const stream = pictureStream(await probe(file))
  return { ...facts, file, stream, shown: await shownPicture(file), inSlot }
}

/** Half a frame before the start of the frame that holds the time: rounding can reach no neighbour from there. */
export const seekTo = (seconds: number, fps: number): number =>
  Math.max(0, (Math.floor(Math.max(0, seconds) * fps + 0.000001) - 0.5) / fps)

/** The part of the frame that the input asks for by x, y, w and h, brought inside; the whole frame without them. */
export function regionOf(input: JsonRecord, { width, height }: Pick<VideoFacts, 'width' | 'height'>): Region {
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
export const sized = ({ shown }: Video, size: string, flags = 'lanczos') =>
  [...shown, `scale=${size}:flags=${flags}`, 'format=rgb24'].join()

/** The filters that show a region of a frame. */
export function shown(video: Video, { x, y, w, h }: Region, scale = 1): string {
  const size = `${even(w * scale)}:${even(h * scale)}`
  const flags = scale > 1 ? 'neighbor' : 'lanczos'
  // Small pictures of the whole frame are asked for by the dozen.
  if (scale < 1 && w === video.width && h === video.height) return sized(video, size)
  // Before a crop: colours are stored for two pixels at a time.
  const crop = `${sized(video, 'iw:ih')},crop=${w}:${h}:${x}:${y}`
  return scale === 1 ? crop : `${crop},scale=${size}:flags=${flags}`
}

type Taking = {
  filter: string
  fileOf: (index: number) => string
  signal?: AbortSignal
}

/** Writes a PNG for each time. Beyond the end the last frame counts. */
export async function takeFrames(
  video: Video,
  times: readonly number[],
  { filter, fileOf, signal }: Taking,
): Promise<void> {
  const wanted = times
    .map((seconds, index) => ({ seek: seekTo(seconds, video.fps), index }))
    .sort((a, b) => a.seek - b.seek)
  const groups: (typeof wanted)[] = []
  for (const one of wanted) {
    const group = groups.at(-1)
    const isClose = group && one.seek - group.at(-1)!.seek < CLOSE_SECONDS && group.length < MOST_OF_ONE_RUN
    if (isClose) group.push(one)
    else groups.push([one])
  }

  async function take(group: typeof wanted) {
    const start = group[0]!.seek
    const folder = `${fileOf(group[0]!.index)}.frames`
    await mkdir(folder, { recursive: true })
    try {
      const seeks = [...new Set(group.map(({ seek }) => secondsText(seek - start)))]
      // The first frame at or after each of them.
      const chosen = seeks.map(at => `gte(t,${at})*(isnan(prev_t)+lt(prev_t,${at}))`).join('+')
      await decode(['-ss', secondsText(start), '-i', video.file], `select='${chosen}',`, [
        ...['-frames:v', String(seeks.length), '-fps_mode', 'passthrough'],
        ...['-enc_time_base', `1:${CLOCK}`, '-frame_pts', '1', join(folder.replaceAll('%', '%%'), '%d.png')],
      ])
      const found = (await readdir(folder)).map(name => Number.parseInt(name, 10)).sort((a, b) => a - b)
      const placed = new Map<number, string>()
      for (const { seek, index } of group) {
        const from = (seek - start) * CLOCK
        const at = found.find(pts => pts >= from - 2)
        if (at === undefined) await takeLast(seek, fileOf(index))
        else if (at > from + CLOCK / video.fps) await takeStanding(seek + 0.5 / video.fps, fileOf(index))
        else if (placed.has(at)) await copyFile(placed.get(at)!, fileOf(index))
        else {
          await rename(join(folder, `${at}.png`), fileOf(index))
          placed.set(at, fileOf(index))
        }
      }
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  }

  /** Every frame written over the one before leaves the last. */
  async function takeLast(seek: number, file: string) {
    const from = Math.max(0, Math.min(seek, video.duration || seek) - 2)
    await decode([...soughtFrom(from), '-i', video.file], '', ['-update', '1', file])
  }

  /** The next frame comes only later: in a show of slides, or where a recording stood still. */
  async function takeStanding(seconds: number, file: string) {
    const once = ['-frames:v', '1', '-update', '1', file]
    await decode([...soughtFrom(seconds), '-i', video.file], `${STANDING},`, once)
    if (!existsSync(file)) await takeLast(seconds, file)
  }

  const decode = (input: string[], select: string, output: string[]) =>
    run(
      ffmpegPath(),
      [
        ...['-y', '-loglevel', 'error', ...input, ...video.stream],
        ...['-vf', `${select}${filter}`, '-compression_level', '1', ...output],
      ],
      signal,
    )

  await Promise.all(groups.map(group => video.inSlot(() => take(group), signal)))
}
