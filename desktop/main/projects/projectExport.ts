// The export of a project: its video with the chosen captions and effects, as an MP4 file or as a package for
// Final Cut. Whatever is written stands under its name only once it is whole.

import { existsSync } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join, parse } from 'node:path'
import type { Cue } from '../../../shared/effectFormat'
import { firstFree } from '../../../shared/firstFree'
import { isNumber, isRecord } from '../../../shared/narrow'
import { unfinished } from '../../../shared/node/wholeFile'
import { isProjectId } from '../../../shared/projectIds'
import type { NamesLanguage } from '../../bridge/account'
import type { ProjectFormat } from '../../bridge/exports'
import { failureText } from '../base/cancelling'
import { cutName } from '../base/cutName'
import { growingPart } from '../base/leftParts'
import type { RunnerAnswer, RunnerContext } from '../jobs/exportQueue'
import type { ExportFacts } from '../jobs/records'
import type { CaptionFont } from '../media/captionFont'
import { buildAss, type CaptionCue, captionMoves, parseLook } from '../media/captionTrack'
import {
  type CaptionFiles,
  captionFilters,
  effectFilters,
  evenSides,
  matrixOf,
  plainPicture,
  scaledEffects,
  transparentCaptions,
} from '../media/drawnOverVideo'
import {
  type FeedFrames,
  ffmpegPath,
  framesWritten,
  pipeToFfmpeg,
  progressOf,
  rawFrames,
  run,
  secondsText,
  type WriteFrame,
} from '../media/ffmpeg'
import { finalCutProject, OVERLAY_NAME } from '../media/finalCutProject'
import { probe, type VideoFacts } from '../media/probe'
import { PRORES_4444, REC709 } from '../media/prores'
import { repeatFrames } from '../media/repeatFrames'
import { shownPicture } from '../media/shownPicture'
import { inFrames, type Rate, TIMED_FRAMES } from '../media/timedFrames'
import { type Stretch, standingFrames } from './standingFrames'

/** An effect that starts at `at` seconds of the video and plays its whole cue. */
export type TrackEffect = { pack: string; cue: Cue; at: number }
export type EffectTrack = { width: number; height: number; fps: number; duration: number }
/**
 * Writes every frame of the track as RGBA bytes. They are gone when the next is written. Answers the files of fonts
 * that did not load, so that others took their place.
 */
export type DrawEffectTrack = (
  effects: readonly TrackEffect[],
  track: EffectTrack,
  write: WriteFrame,
  onProgress: (fraction: number) => void,
  signal: AbortSignal,
) => Promise<string[]>

export type ProjectExportDeps = {
  videoPathOf: (projectId: string) => string | null
  outputDirOf: (projectId: string) => string | null
  workDir: (projectId: string) => string
  fontOfExport: (projectId: string, language: NamesLanguage, targetDir: string) => Promise<CaptionFont>
  isTrackEffect: (value: unknown) => value is TrackEffect
  drawEffectTrack: DrawEffectTrack
  exportedEffect: (pack: string) => ExportFacts['effects'][number]
}
type ExportContext = Pick<RunnerContext, 'signal' | 'progress' | 'exported'>

const MAX_TRACK_EDGE = 1920
const MAX_TRACK_FPS = 30

const H264 = ['-c:v', 'libx264', '-preset', 'medium', '-crf', '18', '-pix_fmt', 'yuv420p']
const QUIET = ['-y', '-loglevel', 'error']

export function createProjectExport(deps: ProjectExportDeps) {
  async function exportProject(
    id: string,
    kind: ProjectFormat,
    items: unknown,
    language: NamesLanguage,
    { signal, progress, exported }: ExportContext,
  ): Promise<RunnerAnswer> {
    const video = isProjectId(id) ? deps.videoPathOf(id) : null
    if (!video) return { ok: false, error: 'no-video' }
    const cues = cuesOf(items, deps.isTrackEffect)
    if (!cues) return { ok: false, error: 'bad request' }
    const { captions, effects } = cues
    try {
      progress(0)
      const outputDir = () => deps.outputDirOf(id) ?? dirname(video)
      const scratchDir = join(deps.workDir(id), 'export')
      await Promise.all([outputDir(), scratchDir].map(dir => mkdir(dir, { recursive: true })))
      const [facts, font] = await Promise.all([
        probe(video, signal),
        deps.fontOfExport(id, language, join(scratchDir, 'fonts')),
      ])
      const assFile = join(scratchDir, 'subtitles.ass')
      await writeFile(assFile, buildAss(captions, facts.width, facts.height, font.name))
      const source: Source = {
        video: () => deps.videoPathOf(id) ?? video,
        facts,
        captions: { assFile, fontsDir: font.dir, coloured: captions.some(isColoured) },
        moving: captionMoves(captions),
      }
      const track = trackOf(facts)
      let missingFonts: string[] = []
      const drawing: Drawing = {
        signal,
        progress,
        track,
        draw:
          effects.length === 0
            ? null
            : async write => {
                const onProgress = (fraction: number) => progress(Math.min(0.99, fraction))
                missingFonts = await deps.drawEffectTrack(effects, track, write, onProgress, signal)
              },
      }
      const write = WRITERS[kind]
      const { path, pictureSeconds } = await write(source, outputDir, drawing)
      progress(1)
      const packs = [...new Set(effects.map(effect => effect.pack))]
      exported({ format: kind, project: id, effects: packs.map(deps.exportedEffect) })
      const skipped = [...lostPart(facts, pictureSeconds, language), ...missingFonts]
      return { ok: true, path, ...(skipped.length > 0 && { skipped }) }
    } catch (error) {
      return { ok: false, error: failureText(error, signal) }
    }
  }

  return { exportProject }
}

type Written = {
  path: string
  /** How much of the video's picture there is to see. */
  pictureSeconds: number
}
type Writer = (source: Source, outputDir: () => string, drawing: Drawing) => Promise<Written>
const WRITERS: Record<ProjectFormat, Writer> = { mp4: exportMp4, fcp: exportFinalCut }

const MOST_LOST = 0.5

/** ffmpeg takes a damaged video for one that ends where it cannot read on. */
function lostPart({ picture }: VideoFacts, pictureSeconds: number, language: NamesLanguage): string[] {
  if (pictureSeconds > picture.duration - MOST_LOST) return []
  const [from, to] = [pictureSeconds, picture.duration].map(seconds => `${seconds.toFixed(1)} s`)
  return [
    language === 'zh'
      ? `${from} 到 ${to}（视频文件这一段已损坏）`
      : `${from} to ${to}, where the video file is damaged`,
  ]
}

/** Null when any item is not valid: half an export would be worse than none. */
function cuesOf(items: unknown, isTrackEffect: ProjectExportDeps['isTrackEffect']) {
  const captions: CaptionCue[] = []
  const effects: TrackEffect[] = []
  for (const item of Array.isArray(items) ? items : []) {
    if (!isRecord(item)) return null
    const { start, end, text } = item
    if (!isNumber(start) || !isNumber(end) || end <= start || typeof text !== 'string') return null
    if ('effect' in item) {
      const effect = isRecord(item.effect)
        ? { pack: item.effect.pack, cue: item.effect.cue, at: start }
        : null
      if (!isTrackEffect(effect)) return null
      effects.push(effect)
    } else {
      const look = parseLook(item.look, isRecord(item.look) ? item.look.kind : null)
      if (!look) return null
      captions.push({ start, end, text, look })
    }
  }
  return { captions, effects }
}

const isGrey = (color: string) =>
  color.slice(1, 3) === color.slice(3, 5) && color.slice(3, 5) === color.slice(5, 7)
const isColoured = ({ look }: CaptionCue) =>
  [look.color, look.stroke, look.boxColor].some(color => color !== undefined && !isGrey(color))

function trackOf({ width, height, fps, duration }: VideoFacts): EffectTrack {
  const scale = Math.min(1, MAX_TRACK_EDGE / Math.max(width, height, 1))
  const side = (size: number) => Math.max(2, Math.round((size * scale) / 2) * 2)
  return {
    width: side(width),
    height: side(height),
    fps: Math.min(MAX_TRACK_FPS, fps || MAX_TRACK_FPS),
    duration,
  }
}

type Source = {
  /** Its path and that of the output change when the member renames the project during the export. */
  video: () => string
  facts: VideoFacts
  captions: CaptionFiles
  moving: Stretch[]
}
type Drawing = {
  signal: AbortSignal
  progress: (fraction: number) => void
  track: EffectTrack
  draw: FeedFrames | null
}

// Run in the folder of its output: ffmpeg opens the file once more at the end, wherever the folder is by then.
function runIn(cwd: string, args: string[], { facts }: Source, { draw, signal, progress }: Drawing) {
  const told = [...QUIET, '-progress', 'pipe:1', ...args]
  return draw
    ? pipeToFfmpeg(told, draw, signal, { cwd })
    : run(ffmpegPath(), told, signal, progressOf(facts.duration, progress), { cwd })
}

async function exportMp4(source: Source, outputDir: () => string, drawing: Drawing): Promise<Written> {
  const { video, facts, captions } = source
  const { track, draw, signal } = drawing
  const matrix = matrixOf(facts.picture)
  const [num, den] = rateOf(facts)
  const shown = await shownPicture(video(), signal)
  // At a steady rate, and to the end of the sound: captions move where the picture stands still, too.
  const standsSeconds = Math.max(0, facts.duration - facts.picture.duration)
  const standing = `tpad=stop_mode=clone:stop_duration=${secondsText(standsSeconds)}`
  // The length of an unsteady picture is a guess of its file: it may stand longer than that says already.
  const ending = standsSeconds > 0 ? [standing, `trim=end=${secondsText(facts.duration)}`] : []
  const steady = [...shown, `fps=${num}/${den}:start_time=0`, ...ending, ...plainPicture(matrix)]
  const picture = `[0:${facts.picture.stream}]${steady.join()}`
  const effects = draw
    ? `[video];[1:v]${effectFilters(track, facts, matrix).join()}[effects];[video][effects]overlay=0:0:eof_action=pass`
    : ''
  const above = [...captionFilters(captions, matrix), ...evenSides(facts)]
  let frames = 0
  const path = await whole(outputDir, nameOf(video()), '.mp4', async (folder, part) => {
    const args = [
      ...['-i', video(), ...(draw ? rawFrames(track) : [])],
      ...['-filter_complex', `${picture}${effects},${above.join()}[out]`, '-map', '[out]'],
      ...soundArgs(facts.sounds),
      ...[...H264, '-movflags', '+faststart', '-f', 'mp4', `./${part}`],
    ]
    frames = framesWritten(await runIn(folder, args, source, drawing))
  })
  return { path, pictureSeconds: (frames * den) / num }
}

const SOUNDS_OF_MP4 = ['aac', 'mp3', 'ac3', 'eac3', 'alac', 'opus', 'vorbis']

/** Sound is taken over as it is where MP4 has a place for it. */
const soundArgs = (sounds: (string | null)[]) =>
  sounds
    .flatMap((codec, track) => (codec === null ? [] : [{ codec, track }]))
    .flatMap(({ codec, track }, index) => [
      ...['-map', `0:a:${track}`, `-c:a:${index}`],
      ...(SOUNDS_OF_MP4.includes(codec) ? ['copy'] : ['aac', `-b:a:${index}`, '256k']),
    ])

async function exportFinalCut(source: Source, outputDir: () => string, drawing: Drawing): Promise<Written> {
  const { video, facts, captions } = source
  const { track, draw, signal, progress } = drawing
  const { width, height, duration, hasAudio, startSeconds } = facts
  const rate = rateOf(facts)
  const [num, den] = rate
  const size = draw ? track : { width, height }
  const film = {
    width: size.width,
    height: size.height,
    rate,
    frames: Math.max(1, Math.round((duration * num) / den)),
  }
  const blank: FeedFrames = write => write(Buffer.alloc(width * height * 4))
  const times: number[] = []
  const feed = standingFrames(
    film,
    draw ?? blank,
    track.fps,
    source.moving,
    times,
    draw ? () => {} : progress,
  )
  const drawn = transparentCaptions(captions, { overEffects: draw !== null })
  // Only now, with all captions on them, may the frames stand close together.
  const filters = [inFrames(rate), ...scaledEffects(size, facts), ...drawn, 'setpts=N', REC709].join()

  const overlay = `${OVERLAY_NAME}.mov`
  async function drawOverlay(folder: string, part: string) {
    const partDir = join(folder, part)
    await mkdir(partDir)
    const args = [...TIMED_FRAMES, '-vf', filters, ...PRORES_4444, '-r', rate.join('/'), overlay]
    await pipeToFfmpeg([...QUIET, ...args], feed, signal, { cwd: partDir })
  }
  async function describe(partDir: string, path: string) {
    await repeatFrames(join(partDir, overlay), num / den, times)
    const { name } = parse(video())
    const shown = { name, file: video(), width, height, duration, hasAudio, num, den, startSeconds }
    const project = finalCutProject(shown, join(path, overlay))
    await writeFile(join(partDir, `${nameOf(video())}.fcpxml`), project)
  }
  const path = await whole(outputDir, `${nameOf(video())} Final Cut`, '', drawOverlay, describe)
  return { path, pictureSeconds: facts.picture.duration }
}

/** A screen recording may hold a frame a second, and captions have to come and go between them. */
function rateOf({ rate, fps }: VideoFacts): Rate {
  if (fps < 20) return [30, 1]
  const [num = 0, den = 0] = rate.split('/').map(Number)
  return num > 0 && den > 0 ? [num, den] : [30, 1]
}

// A name of 250 bytes has room for nothing more.
const nameOf = (video: string) => `${cutName(parse(video).name, { bytes: 200 })} · Lumaquill`

/** Answers the path, at which nothing stands before everything is written. */
async function whole(
  outputDir: () => string,
  name: string,
  ending: string,
  write: (folder: string, part: string) => Promise<void>,
  complete?: (partPath: string, path: string) => Promise<void>,
): Promise<string> {
  const part = unfinished(`${name}${ending}`)
  const partPath = () => join(outputDir(), part)
  await rm(partPath(), { recursive: true, force: true })
  try {
    await growingPart(partPath(), () => write(outputDir(), part))
    const path = firstFree(join(outputDir(), name), existsSync, ending)
    await complete?.(partPath(), path)
    await rename(partPath(), path)
    return path
  } finally {
    await rm(partPath(), { recursive: true, force: true })
  }
}
