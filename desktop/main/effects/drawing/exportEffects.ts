// Effects as files for other video tools: single cues, several effects at once, and a subtitle effect over every line
// of a subtitle file.

import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { type Cue, isCue } from '../../../../shared/effectFormat'
import { firstFree } from '../../../../shared/firstFree'
import { asList, isNumber, isRecord, type JsonRecord } from '../../../../shared/narrow'
import type { CueFormat } from '../../../bridge/exports'
import { CANCELLED, failureText } from '../../base/cancelling'
import { exportedFile } from '../../base/leftParts'
import { freeDir, safeName } from '../../base/safeName'
import type { ExportStart, Runner, RunnerAnswer, RunnerContext } from '../../jobs/exportQueue'
import type { ExportFacts } from '../../jobs/records'
import { type FeedFrames, pipeToFfmpeg, type RawFilm, rawFrames, type WriteFrame } from '../../media/ffmpeg'
import { PRORES_4444, REC709 } from '../../media/prores'
import { repeatFrames } from '../../media/repeatFrames'
import type { DrawEffectTrack, TrackEffect } from '../../projects/projectExport'
import type { BusyMarks } from '../library/busyMarks'
import {
  canvasOf,
  cuesOf,
  drawnSize,
  type EffectTexts,
  mainCue,
  type Size,
  templateOf,
  typesOf,
} from '../library/effectTexts'
import type { Effect } from '../library/scanEffects'
import { isTrackEffect } from './drawTrack'
import { onStage, showFitted } from './effectStage'
import type { CueFilms } from './filmCue'
import type { OpenStage } from './stage'

type Drawing = Partial<Pick<RunnerContext, 'signal' | 'progress'>>

const MAX_SUBTITLE_LINES = 20_000

const QUIET = ['-y', '-loglevel', 'error']
/**
 * Gives the encoder half of the processors, but at least two threads: 5 of 10, and 2 of 2.
 */
const proresArgs = (film: RawFilm, path: string) => [
  ...[...QUIET, ...rawFrames(film), '-vf', REC709, ...PRORES_4444],
  // The pages that draw need the other processors.
  ...['-threads', String(Math.max(2, Math.ceil(availableParallelism() / 2))), '-f', 'mov', path],
]
/** For how many frames a title may rest before it pays to leave them to the copying, which moves the whole movie. */
const SHORT_REST = 24

/** Encodes only frames that look other than the one before, but for short rests. */
async function encodeMovie(film: RawFilm, path: string, feed: FeedFrames, signal?: AbortSignal) {
  // One entry for each encoded frame: how many frames of the film it stands for. The sum is the
  // length of the film in frames.
  const times: number[] = []
  const writeNew = (write: WriteFrame): WriteFrame => {
    let rested = 0
    return async (frame, isRepeated) => {
      rested = isRepeated ? rested + 1 : 0
      // A picture that rests for 30 repeats has the first 24 encoded as frames of their own. The
      // other 6 are only counted, so the last entry becomes 7. The first frame must not be flagged
      // as repeated; `drawFrames` sees to that.
      if (rested > SHORT_REST) times[times.length - 1]!++
      else {
        times.push(1)
        await write(frame)
      }
    }
  }
  await pipeToFfmpeg(proresArgs(film, path), write => feed(writeNew(write)), signal)
  // Runs once ffmpeg is done with the file, and stretches the encoded frames back to their full
  // time.
  await repeatFrames(path, film.fps, times)
}

/**
 * `yuva420p` keeps the transparency, and libvpx needs `-auto-alt-ref 0` for it. With `-b:v 0` the
 * quality is set by `-crf` alone.
 */
const clipArgs = (film: RawFilm, path: string) => [
  ...[...QUIET, ...rawFrames(film)],
  ...['-c:v', 'libvpx-vp9', '-pix_fmt', 'yuva420p', '-crf', '32', '-b:v', '0', '-cpu-used', '3'],
  ...['-row-mt', '1', '-auto-alt-ref', '0', '-an', '-f', 'webm', path],
]

/**
 * `sizeFor` turns the size of the effect's canvas into that of the film, and `encode` pulls the
 * frames through `feed` into the file at `path`.
 */
type FilmFormat = {
  ending: string
  sizeFor: (canvas: Size) => Size
  encode: (film: RawFilm, path: string, feed: FeedFrames, signal?: AbortSignal) => Promise<unknown>
}
const FILMS = {
  /** A ProRes movie for editing programs. */
  video: { ending: 'mov', sizeFor: whole => whole, encode: encodeMovie },
  /** A small WebM for previews. */
  clip: {
    ending: 'webm',
    // A canvas of 1920 by 1080 gives a clip of 480 by 270. A side of 100 gives 24, since the
    // eighth is cut to 12 before it is doubled.
    sizeFor: canvas => ({ width: clipSide(canvas.width), height: clipSide(canvas.height) }),
    // Hands the feed on as it is: the counting of resting frames belongs to `encodeMovie`.
    encode: (film, path, feed, signal) => pipeToFfmpeg(clipArgs(film, path), feed, signal),
  },
} satisfies Record<string, FilmFormat>
/** A PNG, or a film. */
export type DrawKind = 'image' | keyof typeof FILMS

/**
 * Local time down to the second. The padding gives stamps one length, so names that differ only in
 * the stamp sort by time.
 */
function exportStamp(at = new Date()): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const day = `${at.getFullYear()}${two(at.getMonth() + 1)}${two(at.getDate())}`
  return `${day}-${two(at.getHours())}${two(at.getMinutes())}${two(at.getSeconds())}`
}

/** Clips have a quarter of the picture's sides, and even ones. The page itself draws them so small. */
const clipSide = (side: number) => Math.max(2, Math.trunc(side / 8) * 2)

/**
 * Falls back to 30 where the rate is missing, not a number, zero or negative, because times are
 * divided by it.
 */
const fpsOf = ({ fps }: JsonRecord) => (isNumber(fps) && fps > 0 ? fps : 30)

/**
 * Separators become underscores first, so a text such as "a/b" stays one name and does not turn
 * into a folder and a file.
 */
const fileName = (text: string) => safeName(text.replace(/[/\\:]/g, '_'))

export type ExportCue = ReturnType<typeof createExports>['exportCue']

/**
 * `exportCue` draws single cues and serves both `exportOne` and `exportMany`, while subtitles go
 * through `drawEffectTrack`. Refusals and drawing errors come back as answers with `ok: false`.
 */
export function createExports(deps: {
  find: (id: unknown) => Effect | null
  readTexts: (folder: string) => EffectTexts
  whyNoPlayer: (effect: Effect) => Promise<string | null>
  openStage: OpenStage
  filmCue: CueFilms['filmCue']
  busy: Pick<BusyMarks, 'takeExport' | 'exporting'>
  drawEffectTrack: DrawEffectTrack
  downloadsDir: () => string
}) {
  const { find, readTexts, busy } = deps

  /** Where exports of single effects go. Nothing is added to the folders of earlier versions. */
  const outputDir = ({ dir, name, legacy }: Effect) =>
    legacy ? join(deps.downloadsDir(), safeName(name)) : join(dir, 'output')

  /** Draws one cue into a file of the folder. It appears whole or not at all. */
  async function exportCue(
    effect: Effect,
    cue: Cue,
    kind: DrawKind,
    folder: string,
    name: string,
    { signal, progress }: Drawing = {},
  ): Promise<RunnerAnswer> {
    const problem = await deps.whyNoPlayer(effect)
    // Looked at after the wait above, and before `problem`, so a folder that is gone is answered
    // as a bad request whatever the player check said.
    if (!existsSync(effect.dir)) return failed('bad request')
    if (problem) return failed(problem)
    const texts = readTexts(effect.dir)
    if (!texts.template) return failed(texts.problems[0]!.message)
    if (kind === 'image' && templateOf(texts).still !== true) return failed('not a picture')
    // Taken after the checks, so the early answers above have nothing to give back. From the `try`
    // on, the `finally` releases it however the drawing ends.
    const release = busy.takeExport(effect.id)
    if (!release) return failed('busy')
    // The canvas is chosen by the cue's class, since size and frame rate are both read from it.
    const canvas = canvasOf(
      texts,
      typesOf(texts).find(one => one.class === cue.class),
    )
    const size = drawnSize(canvas)
    try {
      if (kind === 'image') {
        // A picture is frame 0 of the cue, drawn once the stage has been fitted to the size its
        // player reports.
        const picture = await onStage(deps.openStage, effect, size, async stage => {
          await showFitted(stage, cue)
          return stage.draw(0)
        })
        const path = await exportedFile(join(folder, `${name}.png`), partPath => writeFile(partPath, picture))
        return { ok: true, path }
      }
      const { ending, sizeFor, encode }: FilmFormat = FILMS[kind]
      // Filled while the file is being made and read after it is complete. Missing fonts do not
      // fail the film; they are named in `skipped`.
      let missingFonts: string[] = []
      const path = await exportedFile(join(folder, `${name}.${ending}`), async partPath => {
        missingFonts = await deps.filmCue({
          effect,
          cue,
          expected: { ...size, fps: fpsOf(canvas) },
          sizeFor,
          encode: (film, feed) => encode(film, partPath, feed, signal),
          signal,
          onProgress: fraction => progress?.(fraction),
        })
      })
      return { ok: true, path, skipped: missingFonts }
    } catch (error) {
      return failed(failureText(error, signal))
    } finally {
      release()
    }
  }

  /** The effect with the one that its copies and installs lead back to. */
  function exportedEffect(id: string): ExportFacts['effects'][number] {
    let source = id
    // Follows copies to what they were copied from and installs to their library pack. If c is a
    // copy of b and b was installed from a, the source of c is a. An id that `find` does not know
    // ends the walk and still counts as the source. The limit of 50 steps ends a circle of
    // origins.
    for (let step = 0; step < 50; step++) {
      const origin = find(source)?.origin
      const next = origin?.kind === 'copy' ? origin.from : origin?.kind === 'library' ? origin.pack : source
      if (next === source) break
      source = next
    }
    return { id, source: source === id ? null : source }
  }

  const exportOne =
    (kind: CueFormat): Runner =>
    async ([id, cue], context) => {
      const effect = find(id)
      if (!effect || !isCue(cue)) return failed('bad request')
      const name = fileName(`${cue.id}_${exportStamp()}`)
      const answer = await exportCue(effect, cue, kind, outputDir(effect), name, context)
      // Only films are passed to `exported`; a single picture is not.
      if (answer.ok && kind === 'video') {
        context.exported({ format: 'effect', effects: [exportedEffect(effect.id)] })
      }
      return answer
    }

  const exportMany: Runner = async ([ids], context) => {
    // Ids that lead to no effect are dropped silently. Only an empty rest is a bad request.
    const effects = asList(ids).flatMap(id => find(id) ?? [])
    if (effects.length === 0) return failed('bad request')
    // Asked before a folder is chosen: any export already running refuses the whole batch.
    if (busy.exporting() !== null) return failed('busy')
    const groups = new Set(effects.map(effect => effect.group))
    // A group that all the effects share names the folder. With mixed groups, or none, the fixed
    // label does.
    const label = (groups.size === 1 && effects[0]!.group) || 'Lumaquill'
    const folder = freeDir(deps.downloadsDir(), fileName(`${label} ${exportStamp()}`))

    // Held in lower case, because on many file systems "Intro" and "intro" are the same file. A
    // name is taken only once its film exists, so a failed effect leaves its name free.
    const taken = new Set<string>()
    const errors: string[] = []
    const skipped: string[] = []
    const skippedFonts: string[] = []
    for (const [index, effect] of effects.entries()) {
      // A cancel ends the batch, here between effects and again after a failed one. Otherwise the
      // effect it interrupted would be listed as skipped.
      if (context.signal.aborted) return failed(CANCELLED)
      context.part(index + 1, effects.length)
      const texts = readTexts(effect.dir)
      // An effect without a main cue is exported with its first cue. One without cues counts as
      // skipped.
      const cue = mainCue(texts)?.cue ?? cuesOf(texts)[0]
      const name = firstFree(fileName(effect.name), one => taken.has(one.toLowerCase()))
      const answer = cue
        ? await exportCue(effect, cue, 'video', folder, name, context)
        : failed('no effect to draw')
      if (answer.ok) {
        taken.add(name.toLowerCase())
        context.exported({ format: 'effects', effects: [exportedEffect(effect.id)] })
        skippedFonts.push(...(answer.skipped ?? []))
        continue
      }
      if (context.signal.aborted) return failed(CANCELLED)
      errors.push(answer.error)
      skipped.push(effect.name)
    }
    // The batch fails only if no effect could be exported, with the first error. If 2 of 5 fail,
    // it succeeds with a count of 3 and names those two, followed by the missing fonts, each once.
    if (skipped.length === effects.length) return failed(errors[0]!)
    return {
      ok: true,
      path: folder,
      count: effects.length - skipped.length,
      skipped: [...skipped, ...new Set(skippedFonts)],
    }
  }

  const exportSubtitles: Runner = async ([id, rawLines, name], context) => {
    const effect = find(id)
    // The id overwrites any `pack` a line brings, so every line is drawn with this effect. An
    // entry that is no record becomes false and fails the check below.
    const lines = asList(rawLines).map(line => isRecord(line) && { ...line, pack: id })
    if (!effect || lines.length === 0 || lines.length > MAX_SUBTITLE_LINES) return failed('bad request')
    if (!lines.every(isTrackEffect)) return failed('bad request')
    const texts = readTexts(effect.dir)
    if (!texts.template) return failed('template.json cannot be read')
    const release = busy.takeExport(effect.id)
    if (!release) return failed('busy')

    const canvas = canvasOf(texts)
    const fps = fpsOf(canvas)
    const effects = lines.map(line => onFrames(line, fps))
    // The latest end, not the end of the last line: lines may overlap or come in any order.
    const endSeconds = effects.reduce((end, { at, cue }) => Math.max(end, at + cue.end - cue.start), 0)
    // Rounded, because `onFrames` ends lines a trace early: 89.99997 must count as 90.
    const frames = Math.max(1, Math.round(endSeconds * fps))
    // `drawEffectTrack` rounds duration times fps up. Half a frame less keeps floating point from
    // adding one: for 90 frames it gets 89.5 and draws 90, while a product just above 90 would
    // give 91.
    const track = { ...drawnSize(canvas), fps, duration: (frames - 0.5) / fps }
    const title = typeof name === 'string' ? safeName(name) : 'subtitles'
    let skipped: string[] = []
    try {
      const path = await exportedFile(join(outputDir(effect), `${title}_${exportStamp()}.mov`), partPath =>
        encodeMovie(
          track,
          partPath,
          async write => {
            // The feed is the only place where the fonts are told, so they are kept outside for
            // the answer.
            skipped = await deps.drawEffectTrack(effects, track, write, context.progress, context.signal)
          },
          context.signal,
        ),
      )
      context.exported({ format: 'subtitles', effects: [exportedEffect(effect.id)] })
      return { ok: true, path, skipped }
    } catch (error) {
      return failed(failureText(error, context.signal))
    } finally {
      release()
    }
  }

  return {
    outputDir,
    exportCue,
    exportedEffect,
    runners: {
      'effect-video': exportOne('video'),
      'effect-image': exportOne('image'),
      effects: exportMany,
      subtitles: exportSubtitles,
    } satisfies Partial<ExportStart['runners']>,
  }
}

const failed = (error: string): RunnerAnswer => ({ ok: false, error })

/**
 * Moves a line onto the track's frames. It ends a trace before the frame on which the next one may start: else both
 * would claim that frame, and neighbouring lines flicker.
 */
export function onFrames({ pack, cue, at }: TrackEffect, fps: number): TrackEffect {
  const snapped = (seconds: number) => Math.round(seconds * fps) / fps
  const start = snapped(at)
  // Both ends are snapped, not the length, so a line that ends when the next one starts still does
  // so on the frames. A line that would shrink to nothing gets one frame.
  const seconds = Math.max(1 / fps, snapped(at + cue.end - cue.start) - start)
  // Only the end of the cue moves; its start stays, as it is the cue's own time. A line up to
  // frame 31 at 30 fps ends just before 31/30, so frame 31 is free for the next.
  return { pack, at: start, cue: { ...cue, end: cue.start + seconds - 1e-6 } }
}
