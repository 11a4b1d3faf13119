import { slots } from '../../base/turns'
import { ffmpegPath, readFromFfmpeg, run, secondsText } from '../../media/ffmpeg'
import type { Area } from './colorAreas'
import { groupsOf, runsIn } from './frameLists'
import { type KitVideoInfo, videoInfo } from './videoInfo'

export type Size = { width: number; height: number }
/** Three bytes a pixel, rows from the top. */
export type RgbFrame = Uint8Array

// Each thread keeps some frames: together these take the whole computer, but not all of its memory.
export const inSlot = slots(3)
const THREADS = '3'

/**
 * Input and first filter of a read whose frame k is the video's frame first + k, with true time stamps. The read
 * begins at a key frame: the picture shown at that moment may have begun long before.
 */
export function readingFrom(first: number, info: KitVideoInfo): { input: string[]; filter: string } {
  const start = first / info.fps
  const seekTo = start - info.seeksLate
  const seek = seekTo > 0 ? ['-noaccurate_seek', '-ss', secondsText(seekTo)] : []
  return {
    input: ['-threads', THREADS, ...seek, '-copyts', '-start_at_zero', '-i', info.file],
    filter: `fps=${info.rate}:start_time=${secondsText(start)}`,
  }
}

/** A filter that lets those frames through; its frame 0 is the video's frame `first`. */
export const selected = (frames: readonly number[], first = frames[0]!) =>
  `select='${runsIn(frames)
    .map(([from, to]) => `between(n,${from - first},${to - first})`)
    .join('+')}'`

/** A picture made of several frames, which are ascending, by filters of its own. */
export type FramePicture = { frames: readonly number[]; filters: string[]; file: string }

/** Draws all pictures while the video is decoded once. */
export async function drawPictures(info: KitVideoInfo, pictures: readonly FramePicture[]): Promise<void> {
  const first = Math.min(...pictures.map(({ frames }) => frames[0]!))
  const last = Math.max(...pictures.map(({ frames }) => frames.at(-1)!))
  const { input, filter } = readingFrom(first, info)
  const inputs = pictures.map((_, index) => `[in${index}]`).join('')
  const graph = [
    // Filters that wait for the end, as a sheet with room left does, must not read on to the end of the video.
    `[0:${info.stream}]${filter},trim=end_frame=${last - first + 1},split=${pictures.length}${inputs}`,
    ...pictures.map(({ frames, filters }, index) =>
      [`[in${index}]${selected(frames, first)}`, ...info.shown, ...filters].join(',').concat(`[out${index}]`),
    ),
  ]
  const outputs = pictures.flatMap(({ file }, index) => [
    ...['-map', `[out${index}]`, '-frames:v', '1', '-q:v', '2', '-update', '1'],
    file,
  ])
  const args = ['-v', 'error', '-y', '-nostdin', ...input, '-filter_complex', graph.join(';'), ...outputs]
  await inSlot(() => run(ffmpegPath(), args))
}

export type FrameShape = Size & {
  pixels: 'rgb24' | 'gray'
  /** The part that is read; it has that size already. */
  crop?: Area
}

/** A filter that leaves only that part of a frame, to the pixel. */
export const cropTo = ({ x, y, w, h }: Area) => `crop=${w}:${h}:${x}:${y}:exact=1`

function shaped(info: KitVideoInfo, { width, height, pixels, crop }: FrameShape) {
  const isScaled = !crop && (width !== info.width || height !== info.height)
  const flags = isScaled ? 'area+full_chroma_int+full_chroma_inp+accurate_rnd' : 'bicubic'
  return {
    filters: [...(crop ? [cropTo(crop)] : []), `scale=${width}:${height}:flags=${flags}`],
    output: ['-fps_mode', 'passthrough', '-f', 'rawvideo', '-pix_fmt', pixels, '-'],
    bytes: width * height * (pixels === 'gray' ? 1 : 3),
  }
}

type OnFrame = (frame: number, pixels: Uint8Array) => unknown

async function decode(
  info: KitVideoInfo,
  frames: { first: number; count: number; choose: string[] },
  shape: FrameShape,
  onFrame: (index: number, pixels: Uint8Array) => unknown,
) {
  const { input, filter } = readingFrom(frames.first, info)
  const { filters, output, bytes } = shaped(info, shape)
  const chain = [filter, ...frames.choose, ...info.shown, ...filters].join(',')
  const count = ['-frames:v', String(frames.count)]
  const args = ['-v', 'error', '-nostdin', ...input, '-map', `0:${info.stream}`]
  args.push('-vf', chain, ...count, ...output)
  let index = 0
  await inSlot(() => readFromFfmpeg(args, bytes, pixels => onFrame(index++, pixels)))
}

/**
 * Hands over chosen frames one at a time, so that a caller who keeps none of them needs little memory. They come in no
 * order; frames outside of the video and those that cannot be decoded don't come.
 */
export async function readFrames(
  info: KitVideoInfo,
  frames: readonly number[],
  shape: FrameShape,
  onFrame: OnFrame,
): Promise<void> {
  const inside = frames.filter(frame => frame >= 0 && frame < info.frames)
  const reads = groupsOf(inside).map(group =>
    decode(
      info,
      { first: group[0]!, count: group.length, choose: [selected(group)] },
      shape,
      (index, pixels) => onFrame(group[index]!, pixels),
    ),
  )
  await Promise.all(reads)
}

/** Hands over every frame from first to last, in their order. */
export const readStretch = (
  info: KitVideoInfo,
  [first, last]: [number, number],
  shape: FrameShape,
  onFrame: OnFrame,
): Promise<void> =>
  decode(info, { first, count: last - first + 1, choose: [] }, shape, (index, pixels) =>
    onFrame(first + index, pixels),
  )

export const wholeFrame = ({ width, height }: Size): FrameShape => ({ width, height, pixels: 'rgb24' })
export const partOfFrame = (crop: Area): FrameShape => ({
  width: crop.w,
  height: crop.h,
  pixels: 'rgb24',
  crop,
})

/** Whole frames in the order asked; nothing stands for those that the video does not give. */
export async function rgbFrames(
  info: KitVideoInfo,
  frames: readonly number[],
): Promise<(RgbFrame | undefined)[]> {
  const read = new Map<number, RgbFrame>()
  await readFrames(info, frames, wholeFrame(info), (frame, pixels) => read.set(frame, pixels))
  return frames.map(frame => read.get(frame))
}

/** Frames of that width, as high as the video's shape makes them. */
export async function smallFrames(
  video: string,
  frames: readonly number[],
  width = 480,
): Promise<Map<number, RgbFrame>> {
  const info = await videoInfo(video)
  const height = Math.round((width * info.height) / info.width)
  const read = new Map<number, RgbFrame>()
  await readFrames(info, frames, { width, height, pixels: 'rgb24' }, (frame, pixels) =>
    read.set(frame, pixels),
  )
  return read
}
