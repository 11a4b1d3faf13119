/*
 * Runs both steps of the finder through its handlers, on real clips made with ffmpeg and real
 * temporary folders, while the server, the projects and the speech engines are replaced. The clips
 * are made once and shared; each test has a user data folder of its own. `finderOf` wires one
 * project and records requests and progress. Finders made in the same test share that project's
 * folder on disk, so `choose` clips to what an earlier `find` saved there, and without one it
 * takes the whole video.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import type { JsonRecord } from '../../../shared/narrow'
import type { ChosenSegment } from '../../../shared/server/finder'
import type { Hub } from '../../../shared/server/projects'
import type { ServerAnswer } from '../../bridge/account'
import type { ProgressMessage } from '../../bridge/finder'
import type { UploadServer } from '../base/serverCall'
import { createTaskReports } from '../jobs/taskReports'
import type { Word } from '../media/captionLines'
import { ffmpegPath, run } from '../media/ffmpeg'
import { hideCodec } from '../media/testSound'
import { finderHandlers } from './finderHandlers'
import { createFinderRuns } from './finderRuns'
import { createVideoFinder, type VideoFinderDeps } from './videoFinder'

const PAGE = 'page'
let clips = ''
let userDataDir = ''
const saves: (() => void)[] = [] // a report that is saved later would bring the removed folder back

beforeAll(async () => {
  clips = mkdtempSync(join(tmpdir(), 'finder-clips-'))
  // Each clip is 4 s long and 320 pixels wide, which the expected counts and times below depend
  // on.
  const picture = ['-y', '-loglevel', 'error', '-f', 'lavfi', '-i', 'testsrc2=d=4:s=320x180:r=25']
  const encode = ['-c:v', 'libx264', '-preset', 'ultrafast']
  const sound = ['-f', 'lavfi', '-i', 'sine=d=4', '-c:a', 'aac']
  await run(ffmpegPath(), [...picture, ...sound, ...encode, join(clips, 'spoken.mp4')])
  await run(ffmpegPath(), [...picture, ...encode, join(clips, 'silent.mp4')])
  await run(ffmpegPath(), [...picture, ...sound, ...encode, join(clips, 'unknown.mp4')])
  const surround = ['-f', 'lavfi', '-i', 'aevalsrc=0|0|0|0:d=4:c=quad']
  // Puts the plain tone first and the four-channel sound last, marked as the default. Hiding the
  // last codec then leaves a clip whose default sound cannot be read, next to one that can.
  const both = ['-map', '0', '-map', '2', '-map', '1', '-disposition:a:1', 'default']
  await run(ffmpegPath(), [...picture, ...surround, ...sound, ...both, ...encode, join(clips, 'phone.mp4')])
  for (const name of ['unknown.mp4', 'phone.mp4']) hideCodec(join(clips, name), 'last')
  // Has the name of a video but no video in it, so probing it fails.
  writeFileSync(join(clips, 'notes.mp4'), 'no video')
  // Empty will do: the run of a picture ends before its file is probed.
  writeFileSync(join(clips, 'photo.PNG'), '')
})
afterAll(() => rmSync(clips, { recursive: true, force: true }))
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'finder-'))
})
afterEach(() => {
  // `splice(0)` also empties the list, so a later test does not save the reports of an earlier
  // one.
  for (const save of saves.splice(0)) save()
  rmSync(userDataDir, { recursive: true, force: true })
})

type Request = { method: string; path: string; body?: JsonRecord }
/**
 * Stands for a server or an engine that does not answer; a run waiting for it can end only by a
 * cancel.
 */
const never = new Promise<never>(() => {})

// One project, and a server of which a test may replace single answers.
function finderOf({ clip = 'spoken.mp4', hub = 'get' as Hub, words = [] as Word[] } = {}) {
  const requests: Request[] = []
  const progress: ProgressMessage[] = []
  const answers: Record<string, () => ServerAnswer | Promise<ServerAnswer>> = {}
  const watch = { onProgress: (_message: ProgressMessage) => {} }
  // `mood` is a field beyond the usual ones, there to show that segments are passed on and saved
  // whole.
  const segments = [{ id: 'T1', kind: 'flower', title: 'Title', spans: [{ from: 1, to: 2 }], mood: 'loud' }]
  let task: string | null = null

  async function answer(method: string, path: string, body?: JsonRecord): Promise<ServerAnswer> {
    // Recorded before it is answered, so `asked` also finds requests that were left hanging.
    requests.push({ method, path, body })
    // Names a request by what follows the project: '/api/projects/p1/segments' splits into an
    // empty piece, 'api', 'projects', 'p1' and 'segments', which is at 4.
    const what = path.split('/')[4]!
    if (answers[what]) return await answers[what]()
    return { status: 200, json: what === 'segments' ? { segments } : {} }
  }
  const call = (method: string, path: string, body?: unknown) => answer(method, path, body as JsonRecord)
  const reports = createTaskReports({
    userDataDir,
    homeDir: '/home/ann',
    // The reports' own server does not answer; `report` reads the events that are still pending.
    call: () => never,
    member: () => null,
    app: '1.0',
    os: 'macOS 26',
    device: 'desk',
  })
  saves.push(reports.saveNow)
  const projects = {
    // Any id other than 'p1' is a project without a video.
    videoPathOf: (id: string) => (id === 'p1' ? join(clips, clip) : null),
    hubOf: () => hub,
    workDir: (id: string) => join(userDataDir, 'work', id),
    nameOfProject: () => 'Trip',
    taskOfProject: () => task,
    // Keeps the task between the steps, so that the second step of a get project goes on with the
    // report of the first.
    setProjectTask: (_id: string, given: string) => {
      task = given
    },
    // Null lets the run go on. This does not pass through `answer`, so `asked` does not see it.
    register: async () => ((await answers.register?.()) ?? null) as ServerAnswer | null,
  }
  // Without a system program the finder takes the way through `ensureModel` and `transcribe`;
  // `recognize` would hang if it were called by mistake.
  const speech: VideoFinderDeps['speech'] = {
    systemSpeech: () => null,
    recognize: () => never,
    ensureModel: async () => '/model',
    transcribe: async () => words,
  }
  const push = (name: string, payload: unknown) => {
    if (name !== 'progress') return
    progress.push(payload as ProgressMessage)
    watch.onProgress(payload as ProgressMessage)
  }
  const runs = createFinderRuns({ projects, reports, call, push })
  // Keeps whether the bytes start as a JPEG does, and the signal, which the cancel test looks at
  // later.
  const upload: UploadServer = (path, bytes, _type, _headers, signal) =>
    answer('PUT', path, { jpeg: bytes[0] === 0xff, signal })
  const deps = { projects, runs, reports, shownElements: () => null, speech, call, upload }
  const finder = createVideoFinder({ ...deps, app: '1.0', os: 'macOS 26' })
  const handlers = finderHandlers(finder, runs)
  const find = (from = 0, to = 4) => handlers.findSegments(PAGE, 'p1', from, to, 'en', null)
  const choose = (chosen: ChosenSegment[] = [], subtitles: string | null = null) =>
    handlers.run(PAGE, 'p1', 'en', null, chosen, subtitles)
  // Reads the task's events and leaves out starts and log lines, so what remains are steps that
  // ended and how. A run must have opened a task before this is called.
  const report = () => {
    reports.saveNow()
    const { state, stuck, pending } = reports.taskOf(task)!
    const spans = pending.filter(event => event.state !== 'start' && event.state !== 'log')
    return { state, stuck, spans: spans.map(event => `${event.step} ${event.place} ${event.state}`) }
  }
  const asked = (what: string) => requests.filter(({ path }) => path.split('/')[4] === what)
  return { finder, runs, handlers, find, choose, report, asked, progress, answers, watch, speech, projects }
}
/**
 * A set keeps the order of first appearance, so this gives the steps in the order in which they
 * began.
 */
const steps = (progress: ProgressMessage[]) => [...new Set(progress.map(message => message.step))]
const title = (from: number, to: number): ChosenSegment => ({
  title: 'Title',
  kind: 'flower',
  spans: [{ from, to }],
})

test('a video goes from stills to segments, and what was chosen becomes a result', async () => {
  // The part 0.4-3.4 with 3 s of margin begins at 0, so these times stay as they are.
  const heard = [
    { w: 'before', s: 0, e: 0.4 },
    { w: 'over', s: 1.2, e: 1.6 },
    { w: 'after', s: 3, e: 3.5 },
  ]
  const { finder, find, choose, report, asked, progress } = finderOf({ words: heard })
  const found = await find(0.4, 3.4)
  // 3 s at one still every 0.2 s make 15; the second one lies at 0.4 + 0.2 = 0.6 s.
  expect(found).toMatchObject({ status: 200, json: { from: 0.4, to: 3.4, every: 0.2, count: 15 } })
  expect(found.json.segments).toMatchObject([{ id: 'T1', mood: 'loud' }])
  expect(finder.savedSegments('p1')).toEqual(found.json)
  expect(steps(progress)).toEqual(['scan', 'upload', 'looking'])
  expect(progress.filter(({ step }) => step === 'upload').at(-1)!.progress).toBe(1)
  expect(asked('scan')).toHaveLength(15)
  expect(asked('scan').every(({ body }) => body!.jpeg)).toBe(true)
  const [question] = asked('segments')
  expect(question!.body).toMatchObject({
    from: 0.4,
    to: 3.4,
    names: 'en',
    frames: { length: 15, 1: { i: 1, t: 0.6 } },
  })
  expect(question!.body).not.toHaveProperty('ai')
  expect(report()).toMatchObject({
    state: 'waiting',
    spans: ['open computer ok', 'stills computer ok', 'upload computer ok', 'find claude ok'],
  })

  // Cleared so that the next check sees the steps of the second step alone.
  progress.length = 0
  // The second span is cut to 2.5-3.4 and the third lies past the part, so two styles remain.
  expect(await choose([title(1, 2), title(2.5, 9), title(8, 9)])).toEqual({ status: 200, json: {} })
  expect(steps(progress)).toEqual(['frames', 'audio', 'model', 'transcribe'])
  const { result, choices } = asked('result')[0]!.body as JsonRecord & { result: JsonRecord }
  expect(choices).toBeNull()
  // Stills lie 0.5 s apart: 1-2 holds numbers 2 to 4, and 2.5-3.4 holds 5 and 6. The first word
  // lies in no span, so its line L01 is gone while the others keep their ids.
  expect(result).toMatchObject({
    language: 'en',
    lines: [{ id: 'L02', text: 'over' }, { id: 'L03' }],
    styles: [
      { id: 'S1', title: 'Title', frame: 3, frames: [2, 3, 4] },
      { id: 'S2', title: 'Title 2', frame: 6, frames: [5, 6] },
    ],
    lineStyles: { L02: 'S1', L03: 'S2' },
  })
  // Only the middle still of each style goes to the server.
  expect(asked('stills').map(({ path }) => path.split('/').at(-1))).toEqual(['3', '6'])
  // Four entries from the first step, then the choice, then stills, speech and an upload for each
  // of the two stills.
  expect(report()).toMatchObject({ state: 'waiting', spans: { length: 9, 4: 'choose member ok' } })

  finder.clearSegments('p1')
  expect(finder.savedSegments('p1')).toBeNull()
  expect(existsSync(join(userDataDir, 'work/p1/scan'))).toBe(false)

  // A scan takes half a second at least, which is more than there is.
  expect((await find(3.8, 4)).json).toMatchObject({ from: 3.8, to: 4 })
})

test('the words of a part are moved to their time in the video', async () => {
  const { find, choose, asked, speech } = finderOf({ words: [{ w: 'one', s: 0.1, e: 0.2 }] })
  // A program here switches `hear` to the system's way, so the words given to `finderOf` are not
  // used.
  speech.systemSpeech = () => '/speech'
  speech.recognize = async (_program, wavFile, _signal, onAssets) => {
    onAssets(1)
    // A WAV file begins with these four letters, so this shows that the program gets a real one.
    expect(readFileSync(wavFile).subarray(0, 4).toString()).toBe('RIFF')
    return { words: [{ w: 'one', s: 0.1, e: 0.2 }], locale: 'en-US' }
  }
  // The sound of this part begins 3 s earlier, at 0.3 s.
  await find(3.3, 4)
  await choose([title(0, 4)])
  expect(asked('result')[0]!.body!.result).toMatchObject({ lines: [] }) // 0.4 s lies before the part
  speech.recognize = async () => ({ words: [{ w: 'one', s: 3.1, e: 3.2 }], locale: 'en-US' })
  await choose([title(0, 4)])
  const { lines } = asked('result')[1]!.body!.result as { lines: { start: number }[] }
  // 3.1 + 0.3 = 3.4, compared loosely because 3.3 - 3 is not exact in floating point.
  expect(lines[0]!.start).toBeCloseTo(3.4)
})

// Without `silent`, the cancel comes with the first progress message of the step `during`. With
// it, the named request is left unanswered and the cancel comes while the run waits for it.
test.each([
  { during: 'scan', step: 1 },
  { during: 'upload', step: 1, silent: 'scan' },
  { during: 'segments', step: 1, silent: 'segments' },
  { during: 'register', step: 1, silent: 'register' },
  { during: 'frames', step: 2 },
  { during: 'model', step: 2 },
  { during: 'transcribe', step: 2 },
  { during: 'stills', step: 2, silent: 'stills' },
  { during: 'result', step: 2, silent: 'result' },
])('a cancel ends step $step at once during $during', async ({ during, step, silent }) => {
  const { find, choose, runs, answers, watch, speech, report, asked, finder } = finderOf()
  // The answer of an earlier scan, which a cancelled run must leave as it was.
  const before = { from: 0, to: 4, every: 0.2, count: 20, segments: [], at: 1 }
  mkdirSync(join(userDataDir, 'work/p1'), { recursive: true })
  writeFileSync(join(userDataDir, 'work/p1/segments.json'), JSON.stringify(before))
  const shown = ['scan', 'frames'].map(name => join(userDataDir, 'work/p1', name))
  for (const dir of shown) {
    mkdirSync(dir)
    // Stands for a still that the page is showing; it must outlive the cancelled run.
    writeFileSync(join(dir, '9.00.jpg'), 'shown')
  }
  speech.ensureModel = () => (during === 'model' ? never : Promise.resolve('/model'))
  speech.transcribe = (_raw, _model, signal) =>
    new Promise((resolve, reject) => {
      // Ends at once in the cases that cancel elsewhere; in its own case only the abort ends it.
      if (during !== 'transcribe') resolve([])
      signal.addEventListener('abort', () => reject(new Error('cancelled')))
    })
  // Put off until the current call has returned, so that the run is already waiting when the
  // cancel arrives.
  const cancelSoon = () => void setImmediate(() => runs.cancel('p1'))
  if (silent) {
    answers[silent] = () => {
      cancelSoon()
      return never
    }
  } else watch.onProgress = message => message.step === during && cancelSoon()

  expect(await (step === 1 ? find() : choose([title(1, 2)]))).toEqual({
    status: 499,
    json: { code: 'cancelled' },
  })
  expect(report()).toMatchObject({ state: 'stopped', stuck: null })
  expect(report().spans.at(-1)).toMatch(/stopped$/)
  // The server is told to stop only if it was already looking for segments; in the other cases it
  // has nothing to end.
  expect(asked('stop')).toHaveLength(during === 'segments' ? 1 : 0)
  // A still that arrived later would take the place of the next scan's.
  const uploads = [...asked('scan'), ...asked('stills')]
  expect(uploads.every(({ body }) => (body!.signal as AbortSignal).aborted)).toBe(true)
  expect(finder.savedSegments('p1')).toEqual(before)
  // The server may have taken a result that it was being told.
  const left = (dir: string) => readdirSync(dir).filter(name => during !== 'result' || name === '9.00.jpg')
  // In the case 'result' new stills may remain beside the old one, because `mayShow` was called
  // before the request; `left` ignores them there.
  expect(shown.map(left)).toEqual([['9.00.jpg'], ['9.00.jpg']])
  expect(runs.startWork('p1')).not.toBeNull() // free again
})

test('a project has one run at a time, and a cancel without one does nothing', async () => {
  const { find, choose, runs } = finderOf()
  runs.cancel('p1')
  // Not awaited, so it holds the project while the next two calls are turned away.
  const first = find()
  expect(await choose([title(1, 2)])).toEqual({ status: 409, json: { code: 'running' } })
  expect(await find()).toEqual({ status: 409, json: { code: 'running' } })
  expect((await first).status).toBe(200)
})

test('a refused still ends the step with that answer, and the server is not asked', async () => {
  const { find, answers, asked, report } = finderOf()
  answers.scan = () => ({ status: 402, json: { code: 'credits' } })
  expect(await find()).toEqual({ status: 402, json: { code: 'credits' } })
  // Some uploads may be under way when the first refusal comes, but far fewer than the 20 stills
  // of the whole clip.
  expect(asked('scan').length).toBeLessThanOrEqual(4)
  expect(asked('segments')).toEqual([])
  expect(report()).toMatchObject({
    state: 'failed',
    stuck: { place: 'computer', step: 'upload', part: null, text: 'credits' },
  })
})

test.each(['register', 'scan', 'segments'])('a server out of reach at %s is "offline"', async what => {
  const { find, choose, answers } = finderOf()
  answers[what] = () => ({ status: 0, json: {} })
  expect(await find()).toEqual({ status: 0, json: { code: 'offline' } })
  // The second step sends no scan and no segments, so for those two cases its result request has
  // to fail instead.
  answers.result = answers[what]
  expect(await choose([title(1, 2)])).toEqual({ status: 0, json: { code: 'offline' } })
})

test('a full disk has a code of its own', async () => {
  const { choose, speech } = finderOf()
  // A get run goes on without words if hearing fails, but a full disk is passed on, as writing the
  // stills or the result needs room too.
  speech.ensureModel = () => Promise.reject(new Error('ENOSPC: no space left on device, write'))
  expect(await choose([title(1, 2)])).toMatchObject({ status: 500, json: { code: 'disk-full' } })
})

test('failures of this computer and of the arguments are told apart', async () => {
  const { find, handlers, answers, finder } = finderOf({ clip: 'notes.mp4' })
  expect(await find()).toMatchObject({ status: 500, json: { code: 'local', error: expect.any(String) } })
  // An empty range is refused as an argument, before the file is looked at.
  expect(await find(10, 10)).toEqual({ status: 400, json: { code: 'bad request' } })
  // Refused for its form with 400, while the well-formed but unknown id below gets 404.
  expect(await handlers.findSegments(PAGE, '../p1', 0, 1, 'en', null)).toMatchObject({ status: 400 })
  expect(await handlers.findSegments(PAGE, 'gone', 0, 1, 'en', null)).toEqual({
    status: 404,
    json: { code: 'no-video' },
  })
  expect(await handlers.run(PAGE, null, 'en', null, [], null)).toEqual({
    status: 404,
    json: { code: 'no-video' },
  })
  // An add project has no first step, so it is answered as if there were no video.
  expect(await finderOf({ hub: 'add' }).find()).toMatchObject({ status: 404 })

  const other = finderOf()
  // An answer without a list of segments is handed on as it is and not saved.
  other.answers.segments = () => ({ status: 200, json: { note: 'no list' } })
  expect(await other.find()).toEqual({ status: 200, json: { note: 'no list' } })
  // Both finders use the same folder, so this covers the failed scan and the answer without a
  // list.
  expect(finder.savedSegments('p1')).toBeNull()
  expect(answers).toEqual({})
})

test('the second step without a first one looks at the whole video; a silent one has no lines', async () => {
  const { choose, asked, report } = finderOf({ clip: 'silent.mp4' })
  // With nothing chosen the run ends before the clip is probed, so the report is stuck at 'open'.
  expect(await choose()).toEqual({ status: 422, json: { code: 'no-frames' } })
  expect(report()).toMatchObject({ state: 'failed', stuck: { step: 'open', text: 'no-frames' } })
  expect(await choose([title(1, 2)])).toMatchObject({ status: 200 })
  // The span 1-2 gets one still more on each side, at 0.5 and 2.5 s; the style itself lists only
  // those inside the span.
  const files = ['0.50.jpg', '1.00.jpg', '1.50.jpg', '2.00.jpg', '2.50.jpg']
  expect(readdirSync(join(userDataDir, 'work/p1/frames')).sort()).toEqual(files)
  expect(asked('result')[0]!.body!.result).toMatchObject({
    lines: [],
    lineStyles: {},
    styles: [{ frames: [2, 3, 4] }],
    times: { 1: 0.5, 5: 2.5 },
  })
})

test('a video is heard by the sound that can be read; one that cannot be heard still gets its effects', async () => {
  const words = [{ w: 'over', s: 1.2, e: 1.6 }]
  const heard = async (finding: ReturnType<typeof finderOf>) => {
    expect(await finding.choose([title(1, 2)])).toEqual({ status: 200, json: {} })
    return finding.asked('result')[0]!.body!.result
  }
  expect(await heard(finderOf({ clip: 'phone.mp4', words }))).toMatchObject({ lines: [{ text: 'over' }] })
  const unheard = { lines: [], styles: [{ frames: [2, 3, 4] }] }
  expect(await heard(finderOf({ clip: 'unknown.mp4', words }))).toMatchObject(unheard)
  // A model that cannot be downloaded costs a get project its lines, not its result.
  const farAway = finderOf()
  farAway.speech.ensureModel = () => Promise.reject(new Error('getaddrinfo ENOTFOUND'))
  expect(await heard(farAway)).toMatchObject(unheard)

  const adding = finderOf({ hub: 'add', clip: 'unknown.mp4' })
  expect(await adding.choose()).toEqual({ status: 422, json: { code: 'no-audio' } })
  // The path is looked up at each use, so the same finder now works on another clip.
  adding.projects.videoPathOf = () => join(clips, 'spoken.mp4')
  adding.speech.ensureModel = farAway.speech.ensureModel
  // The download failure that a get project survives ends an add project, which needs words or
  // subtitles.
  expect(await adding.choose()).toMatchObject({ status: 500, json: { code: 'local' } })
})

test('a picture needs only its kept elements', async () => {
  const { choose, asked, report } = finderOf({ clip: 'photo.PNG' })
  expect(await choose([title(0, 3)])).toMatchObject({ status: 200 })
  // No stills are taken of a picture, so `frame` is null, and the language is the one given for
  // the names.
  expect(asked('result')[0]!.body!.result).toMatchObject({
    language: 'en',
    styles: [{ id: 'S1', frame: null }],
  })
  expect(report().spans).toEqual(['result computer ok'])
})

test('an add project sends its lines for analysis, and its report then waits for the server', async () => {
  const { choose, asked, report } = finderOf({ hub: 'add', words: [{ w: 'hello', s: 0.5, e: 1 }] })
  expect(await choose()).toEqual({ status: 200, json: {} })
  // `locales` is empty because they are sent only for the system's engine, and `locale` is null
  // because this engine names none.
  expect(asked('analyze')[0]!.body).toMatchObject({
    language: 'en',
    lines: [{ text: 'hello', start: 0.5 }],
    duration: 4,
    local: { os: 'macOS 26', width: 320, engine: 'parakeet', locales: [], locale: null, words: 1 },
  })
  expect(report()).toMatchObject({ state: 'waiting', spans: ['speech computer ok', 'upload computer ok'] })
  // This clip has sound but yields no words, unlike the next one, which has no sound at all.
  expect(await finderOf({ hub: 'add' }).choose()).toEqual({ status: 422, json: { code: 'no-speech' } })
  const silent = finderOf({ hub: 'add', clip: 'silent.mp4' })
  expect(await silent.choose()).toEqual({ status: 422, json: { code: 'no-audio' } })

  // Subtitles need no speech, and count as far as the video goes.
  const srt =
    '1\n00:01 --> 00:02\nBonjour\nà tous\n\n2\n00:03 --> 00:09\nAu revoir\n\n3\n00:10 --> 00:11\nTrop tard\n'
  expect(await silent.choose([], srt)).toMatchObject({ status: 200 })
  // The second subtitle is cut from 9 s to the clip's end at 4 s, and the third begins after it
  // and is dropped.
  expect(silent.asked('analyze')[0]!.body!.lines).toMatchObject([
    { id: 'L01', start: 1, end: 2, text: 'Bonjour à tous' },
    { id: 'L02', start: 3, end: 4, text: 'Au revoir' },
  ])
  // Its one subtitle begins after the end of the clip, so no line is left to analyze.
  const late = await silent.choose([], '1\n00:10 --> 00:11\nTrop tard\n')
  expect(late).toEqual({ status: 422, json: { code: 'no-subtitles' } })
})
