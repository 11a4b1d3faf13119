// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import type { FoundSegment } from '../../../../../shared/server/finder'
import type { Project } from '../../../../../shared/server/projects'
import type { ServerAnswer } from '../../../../bridge/account'
import type { ExportTask } from '../../../../bridge/exports'
import { getState, setState } from '../../state/appState'
import { askMe, forgetMember, watchServer } from '../../state/member'
import { getProjects, patchLocal, setProjects } from '../../state/projects'
import { fakeBridge } from '../../state/testPage'
import { subscribeExports } from '../../tasks/exports'
import { stopWork } from '../list/stopWork'
import { noteOf } from './SetupPanel'
import { middleStill, searchedStills } from './SetupStage'
import { extract, find, patchSetup, readFound, setupOf, takeOver } from './setupSteps'
import { stageOf } from './useSetupView'

/**
 * Checks the steps behind the setup screen without drawing it: what a search leaves in the state,
 * how late or failed answers are treated, what stopping reaches, and which stills and notes come
 * out. Each test replaces the bridge through `core`, drives `find`, `extract`, `readFound` or
 * `takeOver`, and reads the result from `setupOf` and the project state. The video and the picture
 * differ only in id and file name, and that is enough to send them down different paths.
 */
const video = { id: 'v', hub: 'get', name: 'Trip', fileName: 'v.mp4', status: 'done' } as Project
const picture = { ...video, id: 'p', fileName: 'p.png' } as Project
const part = { from: 0, to: 10 }
const segment = (id: string, kind: FoundSegment['kind']): FoundSegment => ({
  id,
  kind,
  title: id,
  spans: [part],
})
/**
 * `at` tells one search from another: an equal value means the same result read again, a new one a
 * new search.
 */
const found = (at: number, ...segments: FoundSegment[]) => ({
  from: 0,
  to: 10,
  every: 1,
  count: 9,
  segments,
  at,
})
const ok = (json: object): ServerAnswer => ({ status: 200, json: json as ServerAnswer['json'] })
const refused: ServerAnswer = { status: 402, json: { code: 'credits', error: '积分不够' } }

type Answers = Parameters<typeof fakeBridge>[0]
/**
 * The answers of a test are spread last, so they win over the defaults, which stand for an idle
 * server and a computer with no projects of its own.
 */
const core = (answers: Answers) =>
  fakeBridge({ api: async () => ok({}), localProjects: async () => ({}), ...answers })

// The state lives in modules and outlasts a test, so it is reset here. The member is set after
// `forgetMember`, or that would take the new one away again.
beforeEach(() => {
  localStorage.clear()
  forgetMember(null)
  setState({ member: { id: 'ann', name: 'Ann' } })
  setProjects({ projects: [video, picture] })
})

test('what was found is ticked but for the others, and stays as the member left it until it is found anew', async () => {
  const first = found(1, segment('a', 'regular'), segment('b', 'other'))
  core({ segments: async () => first, findSegments: async () => ok(found(2, segment('c', 'flower'))) })
  await readFound('v')
  expect(setupOf('v').kept).toEqual({ a: true, b: false })
  patchSetup('v', { kept: { a: false, b: true } })
  // This read brings the same `at`, so it must not bring the first ticks back.
  await readFound('v')
  expect(setupOf('v').kept).toEqual({ a: false, b: true })
  // The new search replaces the ticks as a whole: 'a' and 'b' are gone rather than kept beside
  // 'c'.
  await find(video, part, null)
  expect(setupOf('v').kept).toEqual({ c: true })
})

test('a saved answer that arrives after a new one is dropped', async () => {
  // Holds the resolver of the pending read, so the test decides when the saved answer arrives.
  let answer = (_found: unknown) => {}
  core({
    segments: () => new Promise<never>(resolve => (answer = resolve as never)),
    findSegments: async () => ok(found(2)),
  })
  // The order matters: the read starts first, the search finishes, and only then does the old
  // answer come. The read itself must then also give the newer result.
  const read = readFound('v')
  await find(video, part, null)
  answer(found(1))
  expect((await read)?.at).toBe(2)
  expect(setupOf('v').found?.at).toBe(2)
})

// A made project already has a result to show, so it needs `again` to stay on the new choice; a
// new project does without. A refusal goes back to 'select' with its code, while a stop is no
// failure and leaves `again` unset.
test.each([
  {
    what: 'an answer for a made project',
    hasResult: true,
    answer: ok(found(2)),
    again: 'choose',
    failure: null,
  },
  {
    what: 'an answer for a new project',
    hasResult: false,
    answer: ok(found(2)),
    again: undefined,
    failure: null,
  },
  { what: 'a refusal', hasResult: true, answer: refused, again: 'select', failure: 'credits' },
  { what: 'a stop', hasResult: true, answer: { status: 499, json: { code: 'cancelled' } }, failure: null },
])('where the screen stands after $what', async ({ hasResult, answer, again, failure }) => {
  const project = { ...video, hasResult }
  setProjects({ projects: [project] })
  core({ segments: async () => found(1), findSegments: async () => answer })
  // Gives the project an earlier search, so that a refusal or a stop has something to fall back
  // on.
  await readFound('v')
  await find(project, part, null)
  expect(getProjects().again.v).toBe(again)
  expect(setupOf('v').failure?.code ?? null).toBe(failure)
})

test('that the server was away is no longer said once it is back', async () => {
  const stopWatching = watchServer()
  const away: ServerAnswer = { status: 0, json: { code: 'offline' } }
  core({ api: async () => away, findSegments: async () => away, run: async () => away })
  await extract(picture, [segment('a', 'regular')])
  // The two failures are kept in different places: that of the search in the setup state, that of
  // the extraction in the local state of the project. Both have to go once the server answers.
  const failures = () => [setupOf('v').failure?.code, getProjects().local.p?.failure]
  await find(video, part, null)
  expect(failures()).toEqual(['offline', 'offline'])
  // Makes the app ask the server again. The bridge still says it is away, so `offline` has to
  // become true before the next step can show the return.
  dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect(getState().offline).toBe(true))
  core({ api: async () => ok({ member: { id: 'ann', name: 'Ann' } }) })
  await askMe()
  expect(failures()).toEqual([undefined, undefined])
  stopWatching()
})

test('all elements of a picture are extracted at once; without any, nothing is, and the picture is read anew', async () => {
  const run = vi.fn(async () => ok({}))
  // This first answer has no segments, so nothing is run, and that is not a failure.
  const findElements = vi.fn<NonNullable<Answers['findElements']>>(async () => ok(found(1)))
  core({ run, findElements })
  await find(picture, part, null)
  expect([run.mock.calls.length, setupOf('p').failure]).toEqual([0, null])

  const elements = found(2, segment('E1', 'regular'), segment('E2', 'other'))
  findElements.mockResolvedValue(ok({ ...elements, elements: [] }))
  await find(picture, part, null)
  // Unlike with a video, the kind 'other' is ticked here too, because everything found in a
  // picture is extracted.
  expect(setupOf('p').kept).toEqual({ E1: true, E2: true })
  // The second search asks for a new reading, because the first one came back empty; the first was
  // content with a saved one.
  expect(findElements.mock.calls.map(([, anew]) => anew)).toEqual([false, true])
  // The titles go out in the order in which the elements were found. The match is partial, so
  // further fields of the elements are allowed.
  expect(run.mock.calls[0]).toMatchObject(['p', 'en', null, [{ title: 'E1' }, { title: 'E2' }], null])
})

test('a page that is loaded anew while a picture is searched goes on with its elements', async () => {
  const run = vi.fn(async () => ok({}))
  core({
    run,
    // Never answers, like a search whose page has gone, so the elements can only come from the
    // saved segments.
    findElements: () => new Promise(() => {}),
    segments: async () => found(1, segment('E1', 'other')),
  })
  void find(picture, part, null)
  await takeOver('p', true)
  await takeOver('p', true) // the second step's end
  void find(picture, part, null)
  await takeOver('p', false)
  await takeOver('p', true)
  // One run for all four calls of `takeOver`: neither repeating it nor a further search may
  // extract the elements again.
  expect(run).toHaveBeenCalledOnce()
})

test('stopping reaches whatever works: a step here, a run on the server, or effects being made', async () => {
  const calls: string[] = []
  // One task for each state, so the list of calls shows which of them are cancelled: 'done' is
  // left alone.
  const tasks = ['running', 'queued', 'done'].map(
    state => ({ id: state, kind: 'effect-make', target: `p#${state}`, state }) as ExportTask,
  )
  core({
    cancel: async () => void calls.push('cancel'),
    exportCancel: async id => void calls.push(id),
    exportsList: async () => tasks,
    api: async (method, path) => {
      // Only posts are written down, as reading calls go through the same function and would blur
      // the list.
      if (method === 'POST') calls.push(path)
      return ok({})
    },
  })
  subscribeExports(() => {})
  // Gives the list of exports a turn to arrive; `stopWork` would otherwise not know the tasks yet.
  await Promise.resolve()
  await stopWork(picture)
  // From here a step on this computer is under way. The exports are still listed, yet they are not
  // cancelled a second time, so each stop reaches one kind of work.
  patchLocal('p', { step: 'frames' })
  await stopWork(picture)
  setProjects({ projects: [{ ...picture, status: 'running' }] })
  await stopWork(picture)
  expect(calls).toEqual(['running', 'queued', 'cancel', '/api/projects/p/stop'])
})

// An empty search wins over `again`: with no cards to choose from, the member is sent back to
// selecting even if 'choose' was asked for.
test.each([
  { what: 'effects', segments: [segment('a', 'other')], again: undefined, stage: 'choose' },
  {
    what: 'effects, and another part is wanted',
    segments: [segment('a', 'other')],
    again: 'select',
    stage: 'select',
  },
  { what: 'nothing, even over an earlier result', segments: [], again: 'choose', stage: 'select' },
] as const)('a search that found $what leads to $stage', ({ segments, again, stage }) =>
  expect(stageOf(null, again, found(1, ...segments), false)).toBe(stage),
)

/**
 * The last piece of a still's address is its number, which is all that is compared here.
 */
const numbers = (stills: string[]) => stills.map(still => Number(new URL(still).pathname.split('/').at(-1)))
test('the stills that are searched', () => {
  const scan = (count: number) => ({ scan: { count, every: 1, from: 0 } })
  // Three stills are too few, so the strip is used. Its cells are 10 seconds long, and a part that
  // ends at exactly 10 still touches the second one.
  expect(numbers(searchedStills('v', scan(3), { from: 0, to: 10 }, 160))).toEqual([0, 1])
  expect(searchedStills('v', {}, null, 160).length).toBe(16)
  const many = numbers(searchedStills('v', scan(100), null, 160))
  expect([many.length, many.slice(0, 4)]).toEqual([36, [0, 2, 5, 8]])
})

// The second span lies far behind the scan: its middle of 94.5 would be still 185, so the last of
// the 20 is taken, number 19.
test.each([
  { span: { from: 4, to: 6 }, still: 6 },
  { span: { from: 90, to: 99 }, still: 19 },
  { span: undefined, still: 0 },
])('the card of $span shows still $still', ({ span, still }) =>
  expect(middleStill({ from: 2, every: 0.5, count: 20 }, span)).toBe(still),
)

// The part is 10 seconds long, which at one still every 0.5 makes 20. A step other than 'scan' and
// 'upload' has no note, even if it reports progress.
test.each([
  { local: { step: 'scan', scan: { count: 3, every: 0.5, from: 0 } }, note: '3 / 20' },
  { local: { step: 'scan', scan: { count: 21, every: 0.5, from: 0 } }, note: '21 / 21' },
  { local: { step: 'scan', scan: { count: 0, every: 0.5, from: 0 } }, note: undefined },
  { local: { step: 'upload', progress: 0.256 }, note: '26%' },
  { local: { step: 'looking', progress: 0.5 }, note: undefined },
])('the note beside a step reads $note', ({ local, note }) => expect(noteOf(local, part)).toBe(note))
