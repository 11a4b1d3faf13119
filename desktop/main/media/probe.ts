import { isRecord, type JsonRecord } from '../../../shared/narrow'
import type { VideoFacts as PageVideoFacts } from '../../bridge/projects'
import { readOnce } from '../base/readOnce'
import { ffprobePath, inputOf, run } from './ffmpeg'

/** Width and height are those of the picture as it is shown, and as `shownPicture` gives it to ffmpeg's filters. */
export type VideoFacts = {
  /** Seconds; 0 when nothing tells them. */
  duration: number
  bytes: number
  width: number
  height: number
  hasAudio: boolean
  /** Numerator/denominator as the file has it, "0/0" included. */
  rate: string
  fps: number
  picture: PictureFacts
  /** The codec of every sound track, null for one that ffmpeg does not know. */
  sounds: (string | null)[]
  /**
   * The file's own time at its first moment; cut recordings may begin anywhere, even before 0. Everything here
   * counts from that moment, as ffmpeg does. Browsers count from the file's 0.
   */
  startSeconds: number
  /** By how many seconds a seek may come out behind its aim. */
  seeksLate: number
}

export type PictureFacts = {
  /** The stream of the file that holds the picture, as every run has to be told with `-map`. */
  stream: number
  /** Not counting covers. */
  isOnlyOne: boolean
  /** Sound may go on after the picture. */
  duration: number
  codec: string
  pixelFormat: string
  /** How its colours are written. */
  matrix: Matrix | 'rgb'
  /** Films of phones are often brighter than any plain video can be. */
  hdr: 'hlg' | 'pq' | null
  /** Camcorders and old discs store wide pictures with pixels that are not square. */
  isSqueezed: boolean
  /** Each frame holds two moments, one in its even lines and one in the others, as television was filmed. */
  isInterlaced: boolean
}
export type Matrix = 'bt601' | 'bt709' | 'smpte240m' | 'bt2020'

// Transport streams have no list of their key frames: after a seek nothing is seen until the next one comes, which
// may take 250 frames.
const LONGEST_WAIT = 11

/** Callers may ask as often as they like. */
export const probe = readOnce(readFacts)

const list = (value: unknown): JsonRecord[] => (Array.isArray(value) ? value.filter(isRecord) : [])

async function readFacts(file: string): Promise<VideoFacts> {
  const { streams, format } = await show(file, '-show_format', '-show_streams')
  const all = list(streams)
  const pictures = all.filter(stream => stream.codec_type === 'video' && !isFlagged(stream, 'attached_pic'))
  const picture = pictures.reduce<JsonRecord | undefined>(
    (best, next) => (best && rank(best) >= rank(next) ? best : next),
    undefined,
  )
  if (!picture) throw new Error('not a video')
  const container = isRecord(format) ? format : {}
  const startSeconds = Number(container.start_time) || 0
  const stream = Number(picture.index)

  const isPicture = /^image2|_pipe$/.test(String(container.format_name))
  // A photo's orientation is told only with the decoded picture.
  const frames = isPicture ? list((await show(file, '-show_frames', '-select_streams', 'v:0')).frames) : []
  const turned = [picture, ...frames.slice(0, 1)].some(isTurned)
  const pixelAspect = pixelAspectOf(picture.sample_aspect_ratio)
  const across = Math.round(sizeOf(picture.width) * pixelAspect)
  const down = sizeOf(picture.height)
  const sounds = all.filter(stream => stream.codec_type === 'audio')
  const duration = isPicture ? 0 : await secondsOf(file, container, picture, sounds)
  return {
    duration,
    bytes: positive(container.size),
    width: turned ? down : across,
    height: turned ? across : down,
    hasAudio: sounds.length > 0,
    ...rateOf(picture.r_frame_rate, picture.avg_frame_rate),
    picture: {
      stream,
      isOnlyOne: pictures.length === 1,
      duration: Math.min(duration, streamSeconds(picture) || duration),
      codec: String(picture.codec_name),
      pixelFormat: String(picture.pix_fmt),
      matrix: matrixOf(picture, down),
      hdr: hdrOf(picture.color_transfer),
      isSqueezed: pixelAspect !== 1,
      isInterlaced: /^[tb]{2}$/.test(String(picture.field_order)),
    },
    sounds: sounds.map(({ codec_name: name }) =>
      typeof name === 'string' && !/^(none|unknown)$/.test(name) ? name : null,
    ),
    startSeconds,
    seeksLate: /^mpeg(ts)?$/.test(String(container.format_name)) ? LONGEST_WAIT : 0,
  }
}

/** A video's facts in the form in which the page and the agents read them. */
export async function videoMeta(file: string): Promise<PageVideoFacts> {
  const { width, height, fps, duration } = await probe(file)
  return { width, height, fps, duration }
}

async function show(file: string, ...what: string[]): Promise<JsonRecord> {
  const { args, options } = inputOf(file)
  const asked = ['-v', 'error', '-print_format', 'json', ...what, ...args]
  return JSON.parse(await run(ffprobePath(), asked, undefined, undefined, options)) as JsonRecord
}

const isFlagged = ({ disposition }: JsonRecord, flag: string) =>
  isRecord(disposition) && disposition[flag] === 1

/** Of several videos in one file, players show the one that the file names, and else the largest. */
const rank = (stream: JsonRecord) =>
  sizeOf(stream.width) * sizeOf(stream.height) + (isFlagged(stream, 'default') ? 1e12 : 0)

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

/** A video that does not say how its colours are written is read the way browsers read it: by its height. */
function matrixOf({ color_space: space, pix_fmt: format }: JsonRecord, height: number): Matrix | 'rgb' {
  if (space === 'gbr' || /^(gbr|rgb|bgr|argb|abgr|pal8)/.test(String(format))) return 'rgb'
  if (space === 'bt709' || space === 'smpte240m') return space
  if (/^bt2020/.test(String(space))) return 'bt2020'
  if (/^(smpte170m|bt470bg|fcc)$/.test(String(space))) return 'bt601'
  return height < 720 ? 'bt601' : 'bt709'
}

function hdrOf(transfer: unknown): PictureFacts['hdr'] {
  if (transfer === 'arib-std-b67') return 'hlg'
  return transfer === 'smpte2084' ? 'pq' : null
}

function pixelAspectOf(ratio: unknown): number {
  const [across = 0, down = 0] = String(ratio).split(':').map(Number)
  const isSqueezed = across > 0 && down > 0 && Math.abs(across / down - 1) > 0.02
  return isSqueezed ? across / down : 1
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

/** What a stream tells of its own length. Matroska files have it in a tag: 00:00:20.020000000. */
function streamSeconds({ duration, tags }: JsonRecord): number {
  const told = /^(\d+):(\d+):([\d.]+)$/.exec(String(isRecord(tags) && tags.DURATION))
  const [, hours, minutes, seconds] = told ?? []
  return positive(duration) || Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds) || 0
}

/** Later than this, a start is no rounding of the first frame's time. */
export const LATE_START = 0.1

async function secondsOf(file: string, container: JsonRecord, picture: JsonRecord, sounds: JsonRecord[]) {
  const told = positive(container.duration)
  const start = Number(container.start_time) || 0
  if (told && Math.abs(start) < LATE_START) return told
  // Some files that begin late count their length from there, others from 0.
  if (positive(picture.duration)) {
    // The picture may begin after the sound, and end before it.
    const endOf = (stream: JsonRecord) => (Number(stream.start_time) || 0) + positive(stream.duration)
    return Math.max(...[picture, ...sounds].map(endOf)) - start
  }
  return Math.max(0, (await lastPacketSeconds(file, Number(picture.index), told)) - start)
}

/** Recordings made by browsers have no duration in their head. */
export async function lastPacketSeconds(file: string, stream: number, told: number): Promise<number> {
  const near = told > 10 ? ['-read_intervals', `${told - 10}%`] : []
  const entries = ['-select_streams', String(stream), '-show_entries', 'packet=pts_time,duration_time']
  const { args, options } = inputOf(file)
  const output = await run(
    ffprobePath(),
    ['-v', 'error', ...near, ...entries, '-of', 'csv=p=0', ...args],
    undefined,
    undefined,
    options,
  )
  let end = 0
  for (const line of output.split('\n')) {
    const [at, length] = line.split(',')
    end = Math.max(end, positive(at) + positive(length))
  }
  return end
}
