import { existsSync, readdirSync, renameSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { unfinished, wholeFile } from '../../../shared/node/wholeFile'
import type { Span } from '../../../shared/server/finder'
import { report } from '../base/report'
import { ffmpegPath, inputOf, run, secondsText } from './ffmpeg'
import { probe, type VideoFacts } from './probe'
import { pictureStream, shownPicture } from './shownPicture'

export type VideoStill = {
  /** From 0. */
  i: number
  /** Seconds in the video, rounded to hundredths. */
  t: number
  file: string
}
/** Numbers of stills that follow each other, both ends included. */
export type StillRun = { first: number; last: number }

export const STILL_EVERY = 0.5
export const STILL_MAX_EDGE = 2576
export const SCAN_MAX_EDGE = 768
const STILL_QUALITY = 2
const SCAN_QUALITY = 4

// JPEG knows but one way to write colours, that of old television.
const AS_JPEG = 'scale=out_color_matrix=bt601:out_range=pc,format=yuvj420p'

/**
 * An input argument and a first filter, after which the film begins at that moment. A picture that stands there may
 * have come long before, as in screen recordings and shows of slides: so reading begins at the key frame before, and
 * every frame is there until the next one comes.
 */
function readFrom(seconds: number, { seeksLate }: VideoFacts) {
  const room = Math.min(seconds, seeksLate)
  const rate = "'if(between(source_fps,20,120),source_fps,30)'"
  return {
    seek: ['-noaccurate_seek', '-ss', secondsText(seconds - room)],
    standing: `fps=${rate}:start_time=${secondsText(room)},setpts=PTS-STARTPTS`,
  }
}

type OnCount = (count: number) => void
type Extraction = {
  every: number
  part: Span
  /** The number of the first still. */
  first: number
  maxEdge: number
  quality: number
  signal?: AbortSignal
  onCount?: OnCount
}

/**
 * A still is called after its moment: taken again it is the same picture, and stills of several runs can stand side by
 * side.
 */
export const stillName = (seconds: number) => `${seconds.toFixed(2)}.jpg`

/**
 * Adds to the folder. Still k shows the video at k times the step, counted from `from`.
 * `onCount` hears how many are there while they come.
 */
export async function extractFrames(
  file: string,
  folder: string,
  from: number,
  runs: StillRun[],
  signal?: AbortSignal,
  onCount?: OnCount,
): Promise<VideoStill[]> {
  const how = { every: STILL_EVERY, maxEdge: STILL_MAX_EDGE, quality: STILL_QUALITY, signal, onCount }
  const timeOf = (still: number) => from + still * STILL_EVERY
  const stills: VideoStill[] = []
  for (const { first, last } of runs) {
    // Half a step more, so that no rounding of frame times adds or takes away one.
    const part = { from: timeOf(first), to: timeOf(last + 0.5) }
    await extract(file, folder, { ...how, part, first }, stills)
  }
  return stills
}

/** As `extractFrames`, with small stills of the whole part. */
export async function extractScan(
  file: string,
  folder: string,
  from: number,
  to: number,
  every: number,
  signal: AbortSignal | undefined,
  onCount: OnCount,
): Promise<VideoStill[]> {
  const stills: VideoStill[] = []
  const small = { maxEdge: SCAN_MAX_EDGE, quality: SCAN_QUALITY }
  await extract(file, folder, { every, part: { from, to }, first: 0, ...small, signal, onCount }, stills)
  return stills
}

async function extract(file: string, folder: string, how: Extraction, stills: VideoStill[]) {
  const { every, part, first, maxEdge, quality, signal, onCount } = how
  const facts = await probe(file, signal)
  const { seek, standing } = readFrom(part.from, facts)
  const filters = [
    standing,
    `trim=end=${secondsText(Math.max(0.1, part.to - part.from))}`,
    `select=gte(t\\,selected_n*${secondsText(every)})`,
    ...(await shownPicture(file, signal, { width: maxEdge, height: maxEdge })),
    AS_JPEG,
  ]
  // The decoder waits while a still is sized. A few threads shorten that; more only take the cores from it, unless
  // there are colours of HDR to work out.
  const threads = facts.picture.hdr ? [] : ['-filter_threads', '3', '-threads', '2']
  const output = ['-fps_mode', 'vfr', ...threads, '-q:v', String(quality), '%05d.jpg']
  const input = ['-y', '-loglevel', 'error', ...seek, '-i', resolve(file), ...pictureStream(facts)]
  const args = [...input, '-vf', filters.join()]
  // Run in the folder: a "%20d" in its path would be read as a pattern too.
  const partDir = unfinished(join(folder, 'new'))
  await rm(partDir, { recursive: true, force: true })
  await mkdir(partDir, { recursive: true })
  let taken = 0
  function takeOver(names: string[]) {
    for (const name of names) {
      const t = Math.round((part.from + taken * every) * 100) / 100
      const still = { i: first + taken, t, file: join(folder, stillName(t)) }
      renameSync(join(partDir, name), still.file)
      taken++
      stills.push(still)
    }
    onCount?.(stills.length)
  }
  const whileComing = setInterval(() => {
    try {
      takeOver(newStills(partDir).slice(0, -1)) // the newest may be half-written
    } catch (error) {
      report('Showing stills while they come', error) // they are taken over in the end, or that fails as a whole
    }
  }, 250)
  try {
    await run(ffmpegPath(), [...args, ...output], signal, undefined, { cwd: partDir })
    takeOver(newStills(partDir))
  } finally {
    clearInterval(whileComing)
    await rm(partDir, { recursive: true, force: true })
  }
}

const newStills = (partDir: string) =>
  readdirSync(partDir)
    .filter(name => /^\d+\.jpg$/.test(name))
    .sort()

/** One picture of the video as a JPEG, at most `heightPx` high. It appears whole or not at all. */
export async function takeFrame(
  file: string,
  atSeconds: number,
  heightPx: number,
  out: string,
  signal?: AbortSignal,
): Promise<void> {
  const at = Math.max(0, atSeconds)
  const { args: input, options } = inputOf(file)
  const room = { width: Number.POSITIVE_INFINITY, height: heightPx }
  const filters = [...(await shownPicture(file, signal, room)), AS_JPEG]
  const facts = await probe(file, signal)
  const take = (from: number, partFile: string, ...only: string[]) => {
    const { seek, standing } = readFrom(from, facts)
    const shown = [...(from > 0 ? [standing] : []), ...filters].join()
    const taking = ['-y', '-loglevel', 'error', ...(from > 0 ? seek : []), ...input]
    taking.push(...pictureStream(facts), ...only)
    const picture = ['-vf', shown, '-q:v', '4', '-c:v', 'mjpeg', '-f', 'image2', '-update', '1', partFile]
    return run(ffmpegPath(), [...taking, ...picture], signal, undefined, options)
  }
  await wholeFile(out, async partFile => {
    await take(at, partFile, '-frames:v', '1')
    // Nothing comes when the last frame stands still until the end. Writing each over the one before leaves it.
    if (!existsSync(partFile)) await take(Math.max(0, at - 10), partFile)
  })
}
