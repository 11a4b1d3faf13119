import { isRecord, type JsonRecord } from '../../../shared/narrow'
import type { VideoFacts as PageVideoFacts } from '../../bridge/projects'
import { ffprobePath, inputArgs, run } from './ffmpeg'

/** Width and height are those of the picture as it is shown, and as ffmpeg's filters see it. */
export type VideoFacts = {
  /** Seconds; 0 when nothing tells them. */
  duration: number
  width: number
  height: number
  hasAudio: boolean
  /** Numerator/denominator as the file has it, "0/0" included. */
  rate: string
  fps: number
}

const list = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : [])

export async function probe(file: string, signal?: AbortSignal): Promise<VideoFacts> {
  const show = async (...what: string[]) => {
    const output = await run(ffprobePath(), ['-v', 'error', ...what, ...inputArgs(file)], signal)
    return JSON.parse(output) as JsonRecord
  }
  const { streams, format } = await show('-print_format', 'json', '-show_format', '-show_streams')
  const all = list(streams)
  // A film's cover is a video stream too.
  const isCover = (stream: JsonRecord) =>
    isRecord(stream.disposition) && stream.disposition.attached_pic === 1
  const picture = all.find(stream => stream.codec_type === 'video' && !isCover(stream))
  if (!picture) throw new Error('not a video')
  const container = isRecord(format) ? format : {}

  let turned = isTurned(picture)
  if (isPictureFormat(container)) {
    // A photo's orientation is told only with the decoded picture.
    const { frames } = await show('-print_format', 'json', '-show_frames', '-select_streams', 'v:0')
    turned = list(frames).slice(0, 1).some(isTurned)
  }
  const across = sizeOf(picture.width)
  const down = sizeOf(picture.height)
  return {
    duration:
      positive(container.duration) ||
      positive(picture.duration) ||
      (isPictureFormat(container) ? 0 : await lastPacketSeconds(file, Number(picture.index), signal)),
    width: turned ? down : across,
    height: turned ? across : down,
    hasAudio: all.some(stream => stream.codec_type === 'audio'),
    ...rateOf(picture.r_frame_rate, picture.avg_frame_rate),
  }
}

/** A video's facts in the form in which the page and the agents read them. */
export async function videoMeta(file: string): Promise<PageVideoFacts> {
  const { width, height, fps, duration } = await probe(file)
  return { width, height, fps, duration }
}

const isPictureFormat = (format: JsonRecord) => /^image2|_pipe$/.test(String(format.format_name))

const sizeOf = (value: unknown) => (typeof value === 'number' && value > 0 ? value : 0)

function positive(value: unknown): number {
  const seconds = Number(value)
  return seconds > 0 && Number.isFinite(seconds) ? seconds : 0
}

// Phones store a portrait video lying, with the turn beside it.
function isTurned(holder: JsonRecord): boolean {
  const tags = isRecord(holder.tags) ? holder.tags : {}
  const side = list(holder.side_data_list).find(data => data.rotation !== undefined)
  const degrees = Number(side?.rotation ?? tags.rotate ?? 0)
  return Math.abs(Math.round(degrees / 90)) % 2 === 1
}

// The first rate is the tidy one (30/1 where the average is 1185/59), but some recordings name their clock
// there: 1000/1.
function rateOf(tidy: unknown, average: unknown): { rate: string; fps: number } {
  const read = (value: unknown) => {
    const match = /^(\d+)\/(\d+)$/.exec(String(value))
    return match && { rate: match[0], fps: positive(Number(match[1]) / Number(match[2])) }
  }
  const first = read(tidy)
  if (first && first.fps <= 120) return { rate: first.rate, fps: first.fps || 30 }
  const second = read(average)
  return second?.fps ? second : { rate: '30/1', fps: 30 }
}

// Recordings made by browsers have no duration in their head.
async function lastPacketSeconds(file: string, stream: number, signal?: AbortSignal): Promise<number> {
  const entries = ['-select_streams', String(stream), '-show_entries', 'packet=pts_time,duration_time']
  const output = await run(
    ffprobePath(),
    ['-v', 'error', ...entries, '-of', 'csv=p=0', ...inputArgs(file)],
    signal,
  )
  let end = 0
  for (const line of output.split('\n')) {
    const [at, length] = line.split(',')
    end = Math.max(end, positive(at) + positive(length))
  }
  return end
}
