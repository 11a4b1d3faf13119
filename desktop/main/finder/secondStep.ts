// The second step: around the segments that the member kept, or over the whole video in the add hub, speech
// becomes caption lines. The get hub's result is built here, the add hub's by the server.

import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '../../../shared/narrow'
import type { AiPick } from '../../../shared/server/aiChoices'
import type { ChosenSegment, ResultLine, Span } from '../../../shared/server/finder'
import { pathTo } from '../../../shared/server/pathTo'
import type { Hub } from '../../../shared/server/projects'
import type { NamesLanguage, ServerAnswer } from '../../bridge/account'
import type { PageId } from '../../bridge/contract'
import type { FoundElements, FoundSegments } from '../../bridge/found'
import type { GetHubResult } from '../../bridge/videoResult'
import { orCancelled, throwIfCancelled } from '../base/cancelling'
import { isDiskFull } from '../base/download'
import { onVideo } from '../base/onVideo'
import { report } from '../base/report'
import type { CallServer, UploadServer } from '../base/serverCall'
import type { TaskReports } from '../jobs/taskReports'
import { languageOf, linesOf, linesOfSubtitles, pauseIn, type Word } from '../media/captionLines'
import { probe, type VideoFacts } from '../media/probe'
import { extractAudio, extractWav } from '../media/sound'
import { type createSpeech, SPEECH_LOCALES } from '../media/speech'
import { extractFrames, STILL_EVERY, type VideoStill } from '../media/stills'
import type { FinderRuns, FindingContext } from './finderRuns'
import { factsText } from './firstStep'
import { localResult } from './localResult'
import { around, stillRuns } from './scanPlan'
import { type Keeping, keepingStills } from './shownStills'

/**
 * Seconds of sound heard on each side of the part, so that a word crossing its edge can be heard
 * whole. Lines that overlap no chosen span are dropped again in `run`.
 */
const SPEECH_MARGIN = 3

/**
 * One object shared by all runs, so nothing may write to its `ms`; `hear` counts into an object of
 * its own.
 */
const NOT_HEARD: Heard = { words: [], engine: 'subtitles', locale: null, ms: { audio: 0, speech: 0 } }

/**
 * A refusal made here has the form of a server's answer, so a caller reads status and code in the
 * same way for both.
 */
const failed = (status: number, code: string): ServerAnswer => ({ status, json: { code } })

/** `part`: what the first step looked at, null for the whole video. */
type Source = { video: () => string | null; folder: string; facts: VideoFacts; part: Span | null }
/**
 * The times of `words` count from the start of the video, even if just a part was heard. `locale`
 * is null for 'parakeet' and for a video without readable sound.
 */
type Heard = {
  words: Word[]
  engine: 'system' | 'parakeet' | 'subtitles'
  locale: string | null
  ms: SpeechMs
}
type SpeechMs = { audio: number; speech: number }

export type SecondStepDeps = {
  projects: {
    videoPathOf: (id: string) => string | null
    hubOf: (id: string) => Hub | null
    workDir: (id: string) => string
    nameOfProject: (id: string) => string
    taskOfProject: (id: string) => string | null
  }
  runs: FinderRuns
  reports: Pick<TaskReports, 'openTask' | 'taskOf' | 'taskSpan'>
  speech: Pick<ReturnType<typeof createSpeech>, 'systemSpeech' | 'recognize' | 'ensureModel' | 'transcribe'>
  call: CallServer
  upload: UploadServer
  app: string
  /** The system's name and version, such as "macOS 26.1". */
  os: string
}

export function createSecondStep(
  deps: SecondStepDeps,
  savedSegments: (id: string) => FoundSegments | FoundElements | null,
) {
  const { projects, runs, reports, speech, call, upload, app, os } = deps

  // Works inside one run of the project: clip the choice, register, take stills, hear speech, then
  // store a result (get) or send lines for analysis (add). `asked` holds the chosen segments;
  // `subtitles` replace hearing in the add hub and are ignored in the get hub.
  async function run(
    id: string,
    page: PageId,
    names: NamesLanguage,
    ai: AiPick | null = null,
    asked: ChosenSegment[] = [],
    subtitles = '',
  ): Promise<ServerAnswer> {
    // A function instead of a path, so that each use sees the path the project has at that moment.
    const video = () => projects.videoPathOf(id)
    const hub = projects.hubOf(id)
    if (!video() || !hub) return failed(404, 'no-video')

    function openTask() {
      // A get project goes on with the task it already has, as long as the reports still know it.
      // An add project opens a new one for each run.
      const begun = hub === 'get' ? projects.taskOfProject(id) : null
      if (begun && reports.taskOf(begun)) return begun
      return reports.openTask({ kind: hub!, projectId: id, projectName: projects.nameOfProject(id) })
    }

    const folder = projects.workDir(id)
    const framesDir = join(folder, 'frames')
    const extract = async (context: FindingContext, { mayShow, shows }: Keeping): Promise<ServerAnswer> => {
      const { part, chosen } = keptPart(id, asked, context.task)
      // Tested after the clipping, so a choice that lies wholly outside the part ends here too,
      // before anything is registered or read.
      if (hub === 'get' && chosen.length === 0) return failed(422, 'no-frames')
      const refused = await runs.register(id, context.signal)
      if (refused) return refused
      // A picture has no time and no sound. Without stills each style gets a null `frame`, and
      // without words the language is that of the names.
      if (runs.isPicture(id)) {
        context.begin('result')
        return storeResult(id, localResult({ chosen, lines: [], stills: [], language: names }), context)
      }

      const facts = await onVideo(video, file => probe(file, context.signal))
      const source: Source = { video, folder, facts, part }
      // Empty if nothing was chosen; `isKept` then lets each line pass.
      const spans = chosen.flatMap(segment => segment.spans)
      const stills = hub === 'get' ? await takeStills(source, framesDir, spans, context) : []

      context.send('audio', 0)
      context.begin('speech')
      // Null means that speech has to be heard; an empty list means that subtitles were given but
      // yielded no line, which ends the run.
      const written = hub === 'add' && subtitles ? linesOfSubtitles(subtitles, facts.duration) : null
      if (written?.length === 0) return failed(422, 'no-subtitles')
      // The add hub stops here because its analysis is made from lines. The get hub goes on, as
      // `hear` returns no words for such a video.
      if (hub === 'add' && !written && !canBeHeard(facts)) return failed(422, 'no-audio')
      const heard = written
        ? NOT_HEARD
        : await hear(source, context).catch((error: unknown) => {
            // Effects are made of what is seen: a video that cannot be heard here is as good as a silent one.
            if (hub !== 'get' || context.signal.aborted || isDiskFull(error)) throw error
            report('Hearing the speech of a video', error)
            context.log(`not heard: ${messageOf(error)}`)
            return NOT_HEARD
          })
      const only = part ? `, only ${part.from.toFixed(1)}-${part.to.toFixed(1)} s` : ''
      context.log(`${factsText(facts)}${only}, ${heard.words.length} words, ${heard.locale ?? 'no locale'}`)
      const texts = written?.map(line => line.text) ?? heard.words.map(word => word.w)
      const language = languageOf(texts.join(' '))
      const isKept = ({ start, end }: ResultLine) =>
        spans.length === 0 || spans.some(({ from, to }) => end > from && start < to)
      // Heard lines have their ids before the filter, so the ids of the kept ones may start at
      // L02. Subtitle lines are not filtered by the spans.
      const lines = written ?? linesOf(heard.words, language, pauseIn(heard.words)).filter(isKept)

      if (hub === 'get') {
        const result = localResult({ chosen, lines, stills, language })
        // The stills go up before the result that refers to them; if one is refused, no result is
        // stored.
        const refusedStill = await uploadFrames(id, result, stills, context)
        if (refusedStill) return refusedStill
        // From here on the server may store the result even if its answer is never seen, so old
        // and new stills are both kept. A status of 200 settles it, and `shows` lets the old ones
        // go.
        mayShow(stills)
        const stored = await storeResult(id, result, context)
        if (stored.status === 200) shows(stills)
        return stored
      }
      if (lines.length === 0) return failed(422, 'no-speech')
      context.send('upload', 1)
      context.begin('upload')
      const { duration } = facts
      const local = await localFacts(source, heard)
      return context.asking(task => {
        // Without a pick `ai` is left out of the body instead of being sent as null.
        const analysis = { task, language, lines, duration, names, local, ...(ai && { ai }) }
        return call('POST', pathTo('/api/projects/:id/analyze', { id }), analysis)
      })
    }
    // The cleanup of stills belongs to the work handed to `inRun`, whose promise settles only
    // afterwards. A run that began in the same folder before that could lose its new stills.
    return runs.inRun(id, page, openTask, context =>
      keepingStills(framesDir, keeping => extract(context, keeping)),
    )
  }

  // The part that the first step looked at, and what of the chosen segments lies in it.
  function keptPart(
    id: string,
    chosen: ChosenSegment[],
    task: string,
  ): { part: Span | null; chosen: ChosenSegment[] } {
    const saved = chosen.length > 0 ? savedSegments(id) : null
    if (!saved) return { part: null, chosen }
    const titles = chosen.map(segment => segment.title).join('\n')
    reports.taskSpan(task, 'choose', 'member', null, saved.at).end('ok', titles)
    const { from, to } = saved
    // With a part 0.4-3.4, a span 2.5-9 becomes 2.5-3.4. A span 8-9 would end before it starts, so
    // it is dropped, and its segment with it if no other span is left.
    const clipped = chosen.map(segment => ({
      ...segment,
      spans: segment.spans
        .map(span => ({ from: Math.max(from, span.from), to: Math.min(to, span.to) }))
        .filter(span => span.to > span.from),
    }))
    return { part: { from, to }, chosen: clipped.filter(segment => segment.spans.length > 0) }
  }

  async function takeStills(
    { video, facts, part }: Source,
    framesDir: string,
    spans: Span[],
    { send, begin, log, signal }: FindingContext,
  ): Promise<VideoStill[]> {
    send('frames', 0)
    begin('stills')
    const whole = { from: 0, to: facts.duration }
    // Widened by one step on each side, so that a span at the edge of the part still gets its
    // neighbours. Still 0 lies at this `from`, which therefore goes to both `stillRuns` and
    // `extractFrames`.
    const { from, to } = part ? around(part, STILL_EVERY) : whole
    const runs = stillRuns({ from, to: Math.min(to, facts.duration) }, spans)
    // Both ends of a run count: 0-22 and 1779-1787 make 23 + 9 = 32 stills.
    const expected = runs.reduce((sum, { first, last }) => sum + last - first + 1, 0)
    const onCount = (count: number) => send('frames', Math.min(1, count / expected))
    const stills = await onVideo(video, file => extractFrames(file, framesDir, from, runs, signal, onCount))
    log(`${stills.length} stills`)
    // A joined run also covers the pause between its spans; this drops the stills there that are
    // more than one step away from a span.
    return stills.filter(({ t }) =>
      spans.some(({ from, to }) => from - STILL_EVERY <= t && t <= to + STILL_EVERY),
    )
  }

  // The system's speech program reads a WAV file; without such a program, a model that may first
  // have to be downloaded reads raw sound. Both get only the part with its margin, so the times of
  // their words have to be moved before they are returned.
  async function hear(source: Source, { send, signal }: FindingContext): Promise<Heard> {
    const { video, folder, facts } = source
    const part = source.part ? around(source.part, SPEECH_MARGIN) : undefined
    const program = speech.systemSpeech()
    const engine = program ? 'system' : 'parakeet'
    const ms: SpeechMs = { audio: 0, speech: 0 }
    // Returns before a sound file is written or a model is asked for.
    if (!canBeHeard(facts)) return { words: [], engine, locale: null, ms }
    // The work has already been started by the caller; its time is added whether it succeeds or
    // fails.
    async function timed<T>(what: keyof SpeechMs, work: Promise<T>): Promise<T> {
      const begunAt = performance.now()
      try {
        return await work
      } finally {
        ms[what] += Math.round(performance.now() - begunAt)
      }
    }
    const sendModel = (progress: number) => send('model', progress)
    const sendSpeech = (progress: number) => send('transcribe', progress)
    // For a part from 3.3 s the sound starts 3 s earlier, at 0.3 s, so a word heard at 3.1 s
    // belongs at 3.4 s.
    const inVideo = (words: Word[]) => words.map(word => movedBy(part?.from ?? 0, word))

    if (program) {
      const wav = join(folder, 'audio.wav')
      await timed(
        'audio',
        onVideo(video, file => extractWav(file, wav, signal, part)),
      )
      const { words, locale } = await timed(
        'speech',
        speech.recognize(program, wav, signal, sendModel, sendSpeech),
      )
      return { words: inVideo(words), engine, locale, ms }
    }
    const raw = join(folder, 'audio.f32')
    await timed(
      'audio',
      onVideo(video, file => extractAudio(file, raw, signal, part)),
    )
    // Names the step before the wait, since a model that is already there may report no progress.
    sendModel(0)
    // The download goes on after a cancel, for the next run; this one does not wait for it.
    const model = await orCancelled(speech.ensureModel(sendModel), signal)
    sendSpeech(0)
    const words = await timed('speech', speech.transcribe(raw, model, signal, sendSpeech))
    return { words: inVideo(words), engine, locale: null, ms }
  }

  // Sends the middle still of each style, one after another, and gives back the first answer that
  // is not 200. Null means that none was refused.
  async function uploadFrames(
    id: string,
    { styles }: GetHubResult,
    stills: VideoStill[],
    { begin, signal }: FindingContext,
  ): Promise<ServerAnswer | null> {
    for (const { frame } of styles) {
      // A style without stills has a null `frame`, which matches no index and is skipped.
      const still = stills.find(({ i }) => i === frame)
      if (!still) continue
      throwIfCancelled(signal)
      begin('upload')
      const bytes = await readFile(still.file)
      const sent = upload(
        pathTo('/api/projects/:id/stills/:index', { id, index: still.i }),
        bytes,
        'image/jpeg',
        {},
        signal,
      )
      // The upload has the signal too, but the wait must end at once even if the request is slow
      // to react to it.
      const answer = await orCancelled(sent, signal)
      if (answer.status !== 200) return answer
    }
    return null
  }

  async function storeResult(id: string, result: object, { signal }: FindingContext) {
    // The last point at which a cancel keeps the result from being sent. `call` gets no signal, so
    // later a cancel ends just the waiting, and the server may store the result all the same.
    throwIfCancelled(signal)
    return orCancelled(
      call('PUT', pathTo('/api/projects/:id/result', { id }), { result, choices: null }),
      signal,
    )
  }

  // The heard words go along as a count; their text is already in the lines.
  async function localFacts({ video, facts }: Source, heard: Heard) {
    const { width, height, fps } = facts
    const { engine, locale, words, ms } = heard
    const { size } = await onVideo(video, file => stat(file))
    const locales = engine === 'system' ? SPEECH_LOCALES : []
    return { app, os, width, height, fps, size, engine, locales, locale, words: words.length, ms }
  }

  return { run }
}

/** A sound may be in a codec that nothing here knows. */
const canBeHeard = ({ sounds }: VideoFacts) => sounds.some(codec => codec !== null)

const movedBy = (seconds: number, word: Word): Word => ({ ...word, s: word.s + seconds, e: word.e + seconds })
