import { slots } from '../../base/turns'
import { ffmpegPath, readFromFfmpeg, run, secondsText } from '../../media/ffmpeg'
import { groupsOf } from './frameLists'
import { type KitVideoInfo, videoInfo } from './videoInfo'

export type Size = { width: number; height: number }
/** Three bytes a pixel, rows from the top. */
export type RgbFrame = Uint8Array

// One decode already takes most of the processors.
const inSlot = slots(3)

// Where pictures were left out, a seek may come out behind the pause that it aimed into.
const LONGEST_PAUSE = 5

/**
 * Input and first filter of a read whose frame k is the video's frame first + k, with true time stamps. The read
 * begins at a key frame: the picture shown at that moment may have begun long before.
 */
function readingFrom(first: number, info: KitVideoInfo): { input: string[]; filter: string } {
  const [numerator, denominator] = info.rate.split('/').map(Number) as [number, number]
  const start = (first * denominator) / numerator
  const seekTo = info.isSteady ? start : start - LONGEST_PAUSE
  const seek = seekTo > 0 ? ['-noaccurate_seek', '-ss', secondsText(seekTo)] : []
  return {
    input: [...seek, '-copyts', '-start_at_zero', '-i', info.file, '-map', `0:${info.stream}`],
    filter: `fps=${info.rate}:start_time=${secondsText(start)}`,
  }
}

const selected = (frames: readonly number[]) =>
  `select='${frames.map(frame => `eq(n,${frame - frames[0]!})`).join('+')}'`

/** Writes one picture of the frames, which are ascending, with whatever the filters make of them. */
export async function drawFrames(
  info: KitVideoInfo,
  frames: readonly number[],
  filters: string[],
  output: string[],
): Promise<void> {
  const { input, filter } = readingFrom(frames[0]!, info)
  // A filter that waits for the end, as a sheet with room left does, must not read on to the end of the video.
  const end = `trim=end_frame=${frames.at(-1)! - frames[0]! + 1}`
  const chain = [filter, end, selected(frames), ...info.shown, ...filters].join(',')
  const args = ['-v', 'error', '-y', '-nostdin', ...input, '-vf', chain, '-frames:v', '1', ...output]
  await inSlot(() => run(ffmpegPath(), args))
}

export type FrameShape = Size & {
  pixels: 'rgb24' | 'gray'
  /** Filters before the frame is brought to its size. */
  before?: string[]
}

function shaped(info: KitVideoInfo, { width, height, pixels, before = [] }: FrameShape) {
  const isWhole = width === info.width && height === info.height
  const flags = isWhole ? 'bicubic' : 'area'
  return {
    filters: [...before, `scale=${width}:${height}:flags=${flags}`],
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
  const args = ['-v', 'error', '-nostdin', ...input, '-vf', chain, ...count, ...output]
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
