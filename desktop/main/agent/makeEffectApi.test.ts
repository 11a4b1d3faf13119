/*
 * Tests the making of an effect from the first request to the cleanup, against a scripted server
 * and real files in a temporary folder. `openMaker` builds the maker and records its requests and
 * what it throws away; `open` also starts a make and hands back its pending answer. Most tests
 * then move a fake clock, so the numbers of seconds follow from the pauses in makeEffectApi: 5 s
 * between tries to start, 2 s between looks at a run. The last tests check folder names, spans and
 * progress on their own.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../../shared/narrow'
import type { ServerAnswer } from '../../bridge/account'
import { describedByMaker } from '../effects/library/descriptions'
import { ffmpegPath, run } from '../media/ffmpeg'
import { createMakeEffectApi, folderAt, type MakeContext } from './makeEffectApi'
import { makeProgress } from './makeProgress'
import { spansOf } from './makeTarget'

let root: string
let video: string
beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'make-'))
  video = join(root, 'v.mp4')
  // A real clip of two frames, because the maker probes the file and the first test compares the
  // size, rate and length it sends.
  await run(ffmpegPath(), ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=d=0.2:s=32x16:r=10', video])
  mkdirSync(join(root, 'Effects/Title'), { recursive: true })
  writeFileSync(join(root, 'Effects/Title/effect.json'), JSON.stringify(meta))
  writeFileSync(
    join(root, 'result.json'),
    JSON.stringify({ result: { styles: [{ id: 'S1', title: 'Title' }] } }),
  )
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(root, { recursive: true, force: true })
})

/**
 * `own` stands for a field the maker does not know: finishing must drop `unfinished` and leave
 * this one alone.
 */
const meta = { lumaquill: 1, id: '0123456789', origin: { kind: 'new' }, unfinished: true, own: 7 }
const effect = { id: meta.id, folder: 'Effects/Title' }
const ok = (json: JsonRecord): ServerAnswer => ({ status: 200, json })
/**
 * The start is accepted only with a whole number as id and a text as run.
 */
const started = ok({ message: { id: 5, run: 'a_1' } })

/**
 * A function is called at the moment of the request, so a test can make something happen in the
 * middle of it.
 */
type Answers = (ServerAnswer | (() => ServerAnswer))[]

/**
 * The default for `runGone`: the hands hear nothing, so only the 2 s pause drives the polling.
 */
const never = new Promise<void>(() => {})

function openMaker(answers: Answers, { builds = true, runGone = () => never, member = () => 'm_mei' } = {}) {
  const calls: { path: string; body: unknown }[] = []
  // Paths are only noted. The folder stays on disk, so later steps of the same test can use it
  // again.
  const trashed: string[] = []
  const maker = createMakeEffectApi({
    async call(method: string, path: string, body?: unknown) {
      calls.push({ path: `${method} ${path}`, body })
      // Answered outside the script, so a stop does not use up the answer meant for the next look
      // at the run.
      if (path.endsWith('/stop')) return ok({})
      // The last answer is never used up and repeats for as long as the maker asks.
      const next = answers.length > 1 ? answers.shift()! : answers[0]!
      return typeof next === 'function' ? next() : next
    },
    userDataDir: root,
    videoPathOf: () => video,
    folderOf: () => root,
    projectsRoot: () => root,
    trash: async path => void trashed.push(path),
    ensureBuilt: async () => ({ ok: builds, errors: [] }),
    savedSegments: () => [{ title: 'Title', spans: [{ from: 1, to: 2 }] }],
    describedByMaker,
    wakeHands: () => {},
    runGone,
    member,
    localAi: { isOn: () => false, apply: async () => {} },
  })
  return { ...maker, calls, trashed }
}

function open(answers: Answers, more = {}) {
  const { makeEffectApi, calls, trashed } = openMaker(answers, more)
  const stop = new AbortController()
  const made: string[] = []
  const context: MakeContext = {
    signal: stop.signal,
    step: () => {},
    progress: () => {},
    made: id => made.push(id),
    span: { log: () => {}, end: () => {} },
    taskId: 'LQ-ABCDEF',
    taskPart: null,
  }
  // The words are blank, so the style's title goes out as the text; the null means that no AI was
  // picked.
  const answer = makeEffectApi(['p_1', 'S1', 'en', '  ', null], context)
  return { answer, calls, trashed, stop, made }
}
const tick = async (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)

test('a make waits for its turn, shows its effect early, and links it to the style', async () => {
  const running = (phase: string) => ok({ status: 'running', phase, effect })
  const words =
    'A title.\n{"tags": ["标题"], "tagsEn": ["title"], "names": {"en": "Big title"}, "kind": "flower"}'
  const done = ok({ status: 'done', phase: 'serve', effect: { ...effect, class: 'title', words } })
  const waits = { status: 409, json: { code: 'make-waits' } }
  // Only these are faked. The rest of the event loop runs for real, which the probing of the clip
  // needs.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const { answer, calls, made, trashed } = open([
    waits,
    waits,
    started,
    running('write'),
    running('refine'),
    done,
  ])
  await vi.waitFor(() => expect(calls).toHaveLength(1))
  await tick(10)
  // Tries at 0, 5 and 10 s: two are told to wait, the third starts the run.
  expect(calls).toHaveLength(3)
  expect(calls[0]!.body).toEqual({
    text: 'Title',
    agent: 1,
    preset: 'make-effect',
    kit: 1,
    local: false,
    style: 'S1',
    names: 'en',
    video: { width: 32, height: 16, fps: 10, duration: expect.closeTo(0.2, 3) },
    spans: [{ from: 1, to: 2 }],
    task: 'LQ-ABCDEF',
  })
  // Looks at 12 and 14 s. The second finds the phase `refine`, and that is when the effect is
  // first shown, before the run is done.
  await tick(4)
  expect(made).toEqual([meta.id])
  // The look at 16 s finds the run done, and the effect is finished and linked.
  await tick(2)
  const path = join(root, 'Effects/Title')
  expect(await answer).toEqual({ ok: true, path })
  const { unfinished, ...kept } = JSON.parse(readFileSync(join(path, 'effect.json'), 'utf8'))
  expect(unfinished).toBeUndefined()
  expect(kept).toMatchObject({ own: 7, base: expect.any(String), keywords: ['标题'], kind: 'flower' })
  const { result } = JSON.parse(readFileSync(join(root, 'result.json'), 'utf8'))
  expect(result.styles[0].effect).toBe('fx:0123456789#title')
  expect(trashed).toEqual([])
})

test('a make is over as soon as the hands hear that its run is gone', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const failed = ok({ status: 'failed', phase: 'write', code: 'agent-failed' })
  // The clock is never moved here, so the answer can only come because `runGone` cuts the first
  // pause short.
  const { answer } = open([started, failed], { runGone: async () => {} })
  expect(await answer).toEqual({ ok: false, error: 'agent-failed' })
})

test('a run that the server has forgotten is told soon, but not while somebody else is signed in', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const running = ok({ status: 'running', phase: 'write', effect })
  const unknown = { status: 404, json: { code: 'not-found' } }
  // Others are busy, so the hands hear ten times a second that this run is not among those at work.
  const runGone = () => new Promise<void>(resolve => setTimeout(resolve, 100))
  const { answer, calls, trashed } = open([started, running, unknown], { runGone })
  await vi.waitFor(() => expect(calls).toHaveLength(1))
  // The first look comes after 0.1 s and finds the run. Then 15 unknown answers, 2 s apart, end it
  // after about 30 s: 17 requests with the start. The last known phase was `write`, so the folder
  // goes.
  await tick(40)
  expect(await answer).toEqual({ ok: false, error: 'lost' })
  expect(calls.length).toBeLessThan(20)
  expect(trashed).toHaveLength(1)

  // The first name is read when the following begins, then one for each 404. Sixty answers fall to
  // another member and count for nothing, though 15 in a row would otherwise end the make.
  const members = ['m_mei', ...Array<string>(60).fill('m_ada'), 'm_mei']
  const member = () => (members.length > 1 ? members.shift()! : members[0]!)
  const done = ok({ status: 'done', phase: 'serve', effect: { ...effect, class: 'title' } })
  const other = open([started, ...Array<ServerAnswer>(60).fill(unknown), done], { member })
  await vi.waitFor(() => expect(other.calls).toHaveLength(1))
  // 61 looks at 2 s each take 122 s.
  await tick(130)
  expect(await other.answer).toMatchObject({ ok: true })
})

test.each([
  { phase: 'write', builds: true, isTrashed: true },
  { phase: 'refine', builds: true, isTrashed: false }, // somebody may have seen it by now
  { phase: 'refine', builds: false, isTrashed: true },
])(
  'a make that fails in $phase, building: $builds, leaves the right things',
  async ({ phase, builds, isTrashed }) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
    // The run fails at the first look, before the effect was shown. Only the phase and the build
    // decide what happens to the folder.
    const failed = ok({ status: 'failed', phase, effect, code: 'agent-failed' })
    const { answer, calls, trashed } = open([started, failed], { builds })
    await vi.waitFor(() => expect(calls).toHaveLength(1))
    await tick(2)
    expect(await answer).toEqual({ ok: false, error: 'agent-failed' })
    expect(trashed).toEqual(isTrashed ? [join(root, 'Effects/Title')] : [])
  },
)

test('a cancel reaches the server once, also while the run is being started', async () => {
  const { answer, calls, stop } = open([
    () => {
      // The abort falls into the starting request, before anybody listens for it. The run exists
      // by then, so it must be stopped by its message id, 5, and not merely dropped.
      stop.abort()
      return started
    },
    ok({ status: 'stopped', phase: 'look' }),
  ])
  expect(await answer).toEqual({ ok: false, error: 'cancelled' })
  expect(calls.filter(({ path }) => path === 'POST /api/projects/p_1/chat/5/stop')).toHaveLength(1)
})

test('what a crash left to the agent is stopped and cleared away, or handed over when it was done', async () => {
  // Starts a make and walks away once its run is noted on disk, where a newly created maker finds
  // it.
  const crashed = async () => {
    open([started])
    await vi.waitFor(() => expect(readFileSync(join(root, 'agent-makes.json'), 'utf8')).toContain('a_1'))
  }
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  await crashed()
  const running = ok({ status: 'running', phase: 'write', effect })
  // Status 0 means no server: the first round changes nothing and keeps the note, the second finds
  // the run alive, stops it and clears its folder away.
  const next = openMaker([{ status: 0, json: {} }, running])
  await next.endLeftMakes()
  expect(next.trashed).toEqual([])
  await next.endLeftMakes()
  expect(next.calls.at(-1)!.path).toBe('POST /api/projects/p_1/chat/5/stop')
  expect(next.trashed).toEqual([join(root, 'Effects/Title')])

  await crashed()
  // In `check` the effect may have been seen already, and it builds, so it stays.
  const seen = openMaker([ok({ status: 'failed', phase: 'check', effect })])
  await seen.endLeftMakes()
  expect(seen.trashed).toEqual([])

  await crashed()
  const last = openMaker([ok({ status: 'done', phase: 'serve', effect: { ...effect, class: 'title' } })])
  // Both calls start together, but they take turns: the first delivers and empties the list, so
  // the second asks nothing.
  await Promise.all([last.endLeftMakes(), last.endLeftMakes()])
  expect(last.calls).toHaveLength(1)
  expect(readFileSync(join(root, 'result.json'), 'utf8')).toContain('fx:0123456789#title')
  expect(readFileSync(join(root, 'agent-makes.json'), 'utf8')).toBe('[]')
})

test('refusals and missing styles end a make', async () => {
  // A 402 is neither busy nor offline, so there is no second try.
  expect(await open([{ status: 402, json: { code: 'credits' } }]).answer).toEqual({
    ok: false,
    error: 'credits',
  })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Without the style the make ends before a run is started.
  writeFileSync(join(root, 'result.json'), '{}')
  const { answer } = open([started])
  await tick(40)
  expect(await answer).toEqual({ ok: false, error: 'no-style' })
})

test('the server’s folder is taken only inside the library', () => {
  // In order: a detour that would end in the right place, one level too many, a backslash, a
  // folder without an effect, and no text at all.
  for (const folder of ['Effects/../Effects/Title', 'Effects/a/b/c', 'Effects\\Title', 'Effects/None', 7]) {
    expect(folderAt(root, folder)).toBeNull()
  }
  expect(existsSync(folderAt(root, 'Effects/Title')!)).toBe(true)
})

test('spans come from equal titles, from what overlaps, or from lines and stills', () => {
  const result = {
    lines: [{ id: 'L1', start: 4, end: 5 }],
    lineStyles: { L1: 'S1' },
    times: { 3: 0.2 },
  }
  const style = { id: 'S1', title: 'A', frames: [3] }
  const other = {
    title: 'B',
    spans: [
      { from: 4.5, to: 6 },
      { from: 8, to: 9 },
    ],
  }
  // An equal title wins, although the other segment overlaps the line.
  expect(spansOf(result, style, [other, { title: 'A', spans: [{ from: 1, to: 2 }] }])).toEqual([
    { from: 1, to: 2 },
  ])
  // The line lasts from 4 to 5 s. The span from 4.5 overlaps it and is taken whole up to 6; the
  // one from 8 does not.
  expect(spansOf(result, style, [other])).toEqual([{ from: 4.5, to: 6 }])
  expect(spansOf(result, style, [])).toEqual([{ from: 4, to: 5 }])
  // With no line left, the still at 0.2 s gets half a second on both sides, cut off at 0.
  expect(spansOf({ ...result, lineStyles: {} }, style, [])).toEqual([{ from: 0, to: 0.7 }])
})

test('the bar nears the end of its step', () => {
  const at = (...args: Parameters<typeof makeProgress>) => Math.round(makeProgress(...args) * 1000) / 1000
  // The longer a step lasts, the slower the bar: from 120 to 600 s `refine` gains only 0.155 and
  // stays below 1.
  expect([at('look', 40), at('write', 90), at('refine', 120), at('refine', 600)]).toEqual([
    0.095, 0.371, 0.772, 0.927,
  ])
})
