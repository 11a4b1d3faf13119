// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import type { Project } from '../../../../../shared/server/projects'
import type { ServerAnswer } from '../../../../bridge/account'
import type { LocalProject, LocalProjectFacts } from '../../../../bridge/projects'
import { getState, setState } from '../../state/appState'
import { KEPT, writeKept } from '../../state/kept'
import { forgetMember } from '../../state/member'
import { keepPart, lightOven, ovenLit, readPart } from '../../state/projectMarks'
import { getProjects, seen, setProjects, subscribeProjects } from '../../state/projects'
import { fakeBridge } from '../../state/testPage'
import { readResult } from '../result/readResult'
import { importVideos } from './drops'
import { findSegments, removeProject, runProject, stopProject, watchSteps } from './finderCalls'
import { loadLocal, loadProjects, poll } from './loadProjects'

/**
 * A project as the server lists it. The id also serves as the name and as the stem of the file
 * name, so an expected row needs only its differences spelled out.
 */
const row = (id: string, more: Partial<Project> = {}): Project => ({
  id,
  hub: 'get',
  name: id,
  folder: '',
  fileName: `${id}.mp4`,
  duration: 10,
  status: 'new',
  error: null,
  endReason: null,
  hasResult: false,
  updatedAt: 1,
  ...more,
})
/**
 * What this computer knows of a project: by default its folder and its video are both there, and
 * no import is waiting.
 */
const here = (more: Partial<LocalProject> = {}): LocalProject => ({
  fileName: 'a.mp4',
  exists: true,
  bytes: 5,
  folder: true,
  dir: '/projects/a',
  size: null,
  task: null,
  own: null,
  pending: null,
  ...more,
})
/**
 * An import that the server has not listed yet. Its `createdAt` of 7 turns up as `updatedAt` in
 * the joined list.
 */
const pending = {
  hub: 'get',
  name: 'new',
  folder: '',
  fileName: 'new.mp4',
  duration: 4,
  createdAt: 7,
} as const

const answered = (json: ServerAnswer['json'], status = 200): ServerAnswer => ({ status, json })
/**
 * Status 0 stands for a server that could not be reached, as opposed to one that refused.
 */
const offline = answered({}, 0)
const listed = (...projects: Project[]) => answered({ projects })
const ids = () => getProjects().projects.map(({ id }) => id)

type Answers = Parameters<typeof fakeBridge>[0]
/** A core that has the given folders, with a server that lists the given projects. */
function core(facts: LocalProjectFacts, list: ServerAnswer, more: Answers = {}) {
  // Notes each call as method and path, so a test can show that the server was left alone. A test
  // that passes its own `api` replaces this one, and the array then stays empty.
  const paths: string[] = []
  fakeBridge({
    localProjects: async () => facts,
    api: async (method, path) => {
      paths.push(`${method} ${path}`)
      return path === '/api/projects' ? list : answered({})
    },
    ...more,
  })
  return paths
}

/**
 * A promise that the test settles by hand, to fix the order in which answers arrive. The promise
 * constructor runs its callback at once, so `answer` is set before it is returned.
 */
function held<Value>() {
  let answer!: (value: Value) => void
  const promise = new Promise<Value>(resolve => {
    answer = resolve
  })
  return { promise, answer }
}

beforeEach(() => {
  localStorage.clear()
  forgetMember(null)
  // The list kept for offline use is tied to a member, so the tests need a known one. No project
  // is open, so a run that ends counts as unseen.
  setState({ member: { id: 'ann', name: 'Ann' }, tab: 'mine', project: '' })
})

test('the list joins the server, waiting imports and what only this computer knows', async () => {
  const own = row('tutorial', { name: 'own' })
  const facts = {
    a: here(),
    away: here({ folder: false }),
    new: here({ dir: 'C:\\projects\\new', pending }),
    tutorial: here({ own }),
  }
  // Two of the server's four rows must drop out: `away` has no folder here, and `unknown` is not
  // among the local facts at all.
  core(facts, listed(row('tutorial'), row('a', { name: 'before' }), row('away'), row('unknown')))
  await loadProjects()
  // The name of a comes from its folder `/projects/a`, not from the server's `before`. The import
  // is added from its pending facts, and the project's own row replaces the one the server has for
  // `tutorial`.
  expect(getProjects().projects).toEqual([row('a'), row('new', { duration: 4, updatedAt: 7 }), own])
  expect(getProjects().local.new).toMatchObject({ here: true, pending: true })
})

// A list that was kept for ben must not be shown to ann. She then sees just the waiting import,
// which comes from the local facts and needs no kept list.
test.each([
  { member: 'ann', shown: ['a', 'new'] },
  { member: 'ben', shown: ['new'] },
])('without the server the list kept for $member serves ann', async ({ member, shown }) => {
  writeKept(KEPT.projects, { member, projects: [row('a'), row('away')] })
  core({ a: here(), away: here({ folder: false }), new: here({ pending }) }, offline)
  await loadProjects()
  expect(ids()).toEqual(shown)
})

test('a video that goes shows without news for the list', async () => {
  core({ a: here() }, listed(row('a')))
  await loadProjects()
  // The server would now answer with an empty list. If `loadLocal` asked it, the path would be
  // noted here and a would be at risk of leaving the list.
  const paths = core({ a: here({ exists: false }) }, listed())
  await loadLocal()
  expect([getProjects().local.a?.here, ids(), paths]).toEqual([false, ['a'], []])
})

test('an older answer that comes last changes nothing', async () => {
  const answers = [held<ServerAnswer>(), held<ServerAnswer>()]
  let asked = 0
  // Hands out the held answers in the order of the requests, so index 0 belongs to the older load.
  core({ a: here() }, offline, { api: () => answers[asked++]!.promise })
  // The project starts as running, because it is the change from running to done that marks it as
  // unseen.
  setProjects({ projects: [row('a', { status: 'running' })] })
  const loads = [loadProjects(), loadProjects()]
  // Both requests must be out before one is answered, or the loads would not overlap.
  await vi.waitFor(() => expect(asked).toBe(2))

  answers[1]!.answer(listed(row('a', { status: 'done' })))
  await loads[1]
  expect(getProjects().unseen).toEqual({ a: true })
  // Clears the mark, so that a late answer which brought it back would be noticed.
  seen('a')
  // The older request reports a state that has been overtaken. Applying it would turn the project
  // from done back to running.
  answers[0]!.answer(listed(row('a', { status: 'running' })))
  await loads[0]
  expect(getProjects().projects[0]!.status).toBe('done')
  expect(getProjects().unseen).toEqual({})
})

test('a load that began before an import does not take the new project away', async () => {
  const older = held<ServerAnswer>()
  let facts: LocalProjectFacts = {}
  let loads = 0
  core({}, offline, {
    localProjects: async () => facts,
    // The first request is held until the test answers it, and later ones stay open for good. The
    // new project can therefore not come from a newer server answer.
    api: () => (loads++ === 0 ? older.promise : new Promise(() => {})),
    importVideos: async () => ({ added: [{ id: 'new' }], skipped: [] }),
  })
  const load = loadProjects()
  // The first load has to be under way before the facts change, otherwise it would not be the
  // older one.
  await vi.waitFor(() => expect(loads).toBe(1))
  facts = { new: here({ pending }) }
  await importVideos('get', ['/new.mp4'])
  // The old load ends with an empty server list and began without the import. Its view must not
  // replace what the import has added since.
  older.answer(listed())
  await load
  expect(ids()).toEqual(['new'])
})

test('a load redraws only what it changed', async () => {
  core({ a: here(), b: here() }, listed(row('a'), row('b')))
  await loadProjects()
  const before = getProjects()
  // Every row and fact is built anew here, so a has equal content in different objects. Only b
  // differs, by its task and its status.
  core({ a: here(), b: here({ task: 'LQ-1' }) }, listed(row('a'), row('b', { status: 'done' })))
  await loadProjects()
  const now = getProjects()
  expect([now.projects[0], now.local.a]).toEqual([before.projects[0], before.local.a])
  // Identity matters as well as equality: a changed reference would redraw a component that shows
  // a, although nothing about it is new.
  expect(now.projects[0]).toBe(before.projects[0])
  expect(now.local.a).toBe(before.local.a)
  expect(now.projects[1]!.status).toBe('done')
})

test('a run that ended is new to the member unless its page is in view', async () => {
  const visibility = vi.spyOn(document, 'visibilityState', 'get')
  for (const [state, unseen] of [
    ['visible', {}],
    ['hidden', { a: true }],
  ] as const) {
    // The project's page is open in both rounds. Just the visibility of the document differs, and
    // a hidden page does not count as seen.
    visibility.mockReturnValue(state)
    // Puts the project back to running, since the round before left it done and no end would be
    // noticed.
    setProjects({ projects: [row('a', { status: 'running' })] })
    setState({ tab: 'project', project: 'a' })
    core({ a: here() }, listed(row('a', { status: 'done' })))
    await loadProjects()
    expect(getProjects().unseen).toEqual(unseen)
  }
  // The spy sits on the shared document and would change what later tests take for a visible page.
  visibility.mockRestore()
})

// The code comes from the answer, or is the HTTP status where the answer has none, so a bare 502
// gives `502`. A rejected call counts as `local`. The failure is the error's text if there is one,
// otherwise the code. A cancelled run leaves neither a failure nor an unseen mark.
test.each<{ answer: () => Promise<ServerAnswer>; code: string; failure?: string; unseen: boolean }>([
  {
    answer: async () => answered({ code: 'running' }, 409),
    code: 'running',
    failure: 'running',
    unseen: true,
  },
  { answer: async () => answered({ code: 'cancelled' }, 499), code: 'cancelled', unseen: false },
  {
    answer: async () => answered({ code: 'local', error: 'No room' }, 500),
    code: 'local',
    failure: 'No room',
    unseen: true,
  },
  { answer: async () => answered({}, 502), code: '502', failure: '502', unseen: true },
  { answer: () => Promise.reject(new Error('Gone')), code: 'local', failure: 'Gone', unseen: true },
])('a second step that ends with $code', async ({ answer, code, failure, unseen }) => {
  core({ a: here() }, listed(row('a')), { run: answer })
  const seenByWaiter: (string | undefined)[] = []
  const stepNow = () => getProjects().local.a?.step
  // Reads the step at the very moment of the refusal, which is the only way to see that the
  // callback runs before the step is cleared.
  const onRefused = () => seenByWaiter.push(stepNow())
  expect(await runProject('a', { chosen: [], doc: '', onRefused })).toBe(code)
  // Whoever waits for the result lets go while the project still shows its step.
  expect(seenByWaiter).toEqual(['frames'])
  expect([stepNow(), getProjects().local.a?.failure]).toEqual([undefined, failure])
  // Asks for the key itself, so an entry that was left behind with another value would count as
  // unseen too.
  expect('a' in getProjects().unseen).toBe(unseen)
})

test('stopping lets go of the result before the project shows at rest, and asks no server', async () => {
  // The run stays unanswered while it is stopped, so the project has to come to rest without
  // waiting for the core's reply.
  const run = held<ServerAnswer>()
  const cancel = vi.fn(async () => {})
  const paths = core({ a: here() }, listed(row('a')), { run: () => run.promise, cancel })
  const order: string[] = []
  const ended = runProject('a', { chosen: [], doc: '', onRefused: () => order.push('let go') })
  // Notes a change of the store only when the project has no step at that moment.
  subscribeProjects(() => getProjects().local.a?.step ?? order.push('at rest'))
  await stopProject(row('a'))
  expect(order).toEqual(['let go', 'at rest'])
  // The cancelled run now answers after all. Its waiter was already let go by the stop and must
  // not be called a second time.
  run.answer(answered({ code: 'cancelled' }, 499))
  await ended
  // Later changes of the store may add more rest entries, so just the calls of the waiter are
  // counted.
  expect(order.filter(entry => entry === 'let go')).toEqual(['let go'])
  expect(cancel).toHaveBeenCalledWith('a')
  // The step runs on this computer, so `cancel` goes to the core and no stop request may reach the
  // server.
  expect(paths.filter(path => path.includes('stop'))).toEqual([])
})

test('a first step shows its scan and leaves nothing behind, also when the core is lost', async () => {
  // A placeholder until `watchSteps` registers its listener. After that the test can send progress
  // as the core would.
  let tell = (_message: Parameters<Parameters<NonNullable<Answers['onProgress']>>[0]>[0]) => {}
  const find = held<ServerAnswer>()
  core({ a: here() }, listed(row('a')), {
    onProgress: listener => {
      tell = listener
      return () => {}
    },
    findSegments: () => find.promise,
  })
  watchSteps(() => {})
  const answer = findSegments('a', 2, 8, null)
  // The scan shows at once, before a frame was counted, and starts at the given 2 seconds.
  expect(getProjects().local.a).toMatchObject({ step: 'scan', scan: { count: 0, from: 2 } })
  tell({ id: 'a', step: 'scan', progress: 0.5, count: 6, every: 0.5, from: 2 })
  expect(getProjects().local.a).toMatchObject({ progress: 0.5, scan: { count: 6, every: 0.5, from: 2 } })
  // Resolving a promise with a rejected one makes it reject, which plays the loss of the core
  // during the call.
  find.answer(Promise.reject(new Error('Gone')) as never)
  // The caller gets an ordinary answer with status 500 and not an exception, so one path can
  // handle both kinds of failure.
  expect(await answer).toEqual(answered({ code: 'local', error: 'Gone' }, 500))
  const { step, progress, scan } = getProjects().local.a!
  expect([step, progress, scan]).toEqual([undefined, undefined, undefined])
})

test('a project that is gone while it is open gives way to the start page of its tool', async () => {
  // The ending `.png` makes a a picture, and that decides which start page opens once it is gone.
  core({ a: here(), b: here() }, listed(row('a', { fileName: 'a.png' }), row('b')))
  await loadProjects()
  setState({ tab: 'project', project: 'a' })
  // Set before the load that misses the project, so that the delay it starts runs on the fake
  // clock.
  vi.useFakeTimers()
  core({ b: here() }, listed(row('b')))
  await loadProjects()
  // Its folder may just be getting another name.
  expect([getState().tab, ids()]).toEqual(['project', ['a', 'b']])
  // With the time for a rename over, a is still missing. It now leaves the list, and its open page
  // gives way to `pic`.
  await vi.advanceTimersByTimeAsync(1600)
  expect([getState().tab, ids()]).toEqual(['pic', ['b']])
  vi.useRealTimers()
})

test('a new page shows the projects before the server answers', async () => {
  core({ a: here() }, listed(row('a')))
  await loadProjects()
  // Plays a fresh page by emptying the store, while what the first load has kept for later stays
  // in place.
  setProjects({ loaded: false, projects: [] })
  const server = held<ServerAnswer>()
  core({ a: here() }, offline, { api: () => server.promise })
  const loading = loadProjects()
  await vi.waitFor(() => expect(ids()).toEqual(['a']))
  // Projects that come from the kept list do not count as loaded, which is so only once the server
  // has answered.
  expect(getProjects().loaded).toBe(false)
  server.answer(listed(row('a'), row('b')))
  await loading
  expect(getProjects().loaded).toBe(true)
})

test('projects whose disk is away are not said to be gone', async () => {
  for (const isAway of [true, false]) {
    core({ a: here({ folder: false, exists: false }) }, listed(row('a')), { isRootAway: async () => isAway })
    await loadProjects()
    // The list is empty in both rounds. The `away` flag alone tells a missing disk from deleted
    // projects.
    expect([ids(), getProjects().away]).toEqual([[], isAway])
  }
})

test('a page that was loaded during a step shows it, and the result when it ends', async () => {
  let end = async (_step: { id: string }) => {}
  // The fake core returns this same object each time, so replacing its `json` further down changes
  // the next answer.
  const list = answered({ projects: [row('a')] })
  core({ a: here() }, list, {
    // The step began before this page existed, so no progress event announces it and it has to be
    // asked for.
    runningSteps: async () => [{ id: 'a', step: 'audio', progress: 0.5 }],
    onStepEnded: listener => {
      end = listener as typeof end
      return () => {}
    },
  })
  // Registers the listener for ended steps. Without it `end` would stay the placeholder and do
  // nothing.
  watchSteps(() => {})
  await loadProjects()
  expect(getProjects().local.a).toMatchObject({ step: 'audio', progress: 0.5 })
  list.json = { projects: [row('a', { hasResult: true, updatedAt: 2 })] }
  // Waiting for the listener includes the reload that brings the result, so the store can be
  // checked right after.
  await end({ id: 'a' })
  expect(getProjects()).toMatchObject({ projects: [{ hasResult: true }], unseen: { a: true } })
  expect(getProjects().local.a!.step).toBeUndefined()
})

test('the first document is written once the result is there, and only where nothing is written', async () => {
  // A document of mere white space counts as empty and is filled. `Mine` is left alone, and null
  // is not taken for an empty document, so nothing is written over it.
  for (const { written, saved } of [
    { written: ' \n', saved: [['a', '# Text']] },
    { written: 'Mine', saved: [] },
    { written: null, saved: [] },
  ]) {
    const saveProjectDoc = vi.fn(async () => true)
    core({ a: here() }, listed(row('a', { hasResult: true })), {
      run: async () => answered({}),
      projectDoc: async () => written,
      saveProjectDoc,
    })
    expect(await runProject('a', { chosen: [], doc: '# Text' })).toBeNull()
    await loadProjects()
    expect(saveProjectDoc.mock.calls).toEqual(saved)
  }
})

test('a refused delete leaves everything in its place', async () => {
  const forget = vi.fn(async () => answered({ code: 'busy' }, 409))
  core({ a: here() }, listed(row('a')), { forget })
  // Two marks that belong to the project on this computer. They may go only after the server has
  // agreed to the delete.
  keepPart('a', { from: 1, to: 2 })
  lightOven('a')
  await expect(removeProject(row('a'))).rejects.toMatchObject({ code: 'busy' })
  expect([readPart('a'), ovenLit('a')]).toEqual([{ from: 1, to: 2 }, true])

  // The same project is deleted again, now with consent, and both marks go with it.
  forget.mockResolvedValue(answered({}))
  await removeProject(row('a'))
  expect([readPart('a'), ovenLit('a')]).toEqual([undefined, false])
})

test('a result is shown once for each answer, at once when it is known, and never after the screen has gone', async () => {
  // The state of 5 is newer than the folder's copy, which was taken at 4, so that copy must not be
  // shown for it.
  const project = row('a', { updatedAt: 5 })
  const result = { kind: 'get', styles: [] }
  const syncedResult = vi.fn(async () => ({ at: 4, result, choices: null }))
  const server = held<ServerAnswer>()
  core({}, offline, { syncedResult, api: () => server.promise })
  const shown: unknown[] = []
  readResult(project, answer => shown.push(answer))
  const stop = readResult(project, () => shown.push('after the end'))
  // Stopped before an answer arrives: its callback would add `after the end` to the list if it
  // were still called.
  stop()
  // Waits until the folder's copy was delivered, since the next check would otherwise hold simply
  // because nothing had arrived yet.
  await syncedResult.mock.results[0]!.value
  expect(shown).toEqual([]) // the copy in the folder is of an earlier state
  server.answer(answered({ result }))
  await vi.waitFor(() => expect(shown).toEqual([{ result, choices: null }]))

  readResult(project, answer => shown.push(answer))
  // The third reader is served within the call itself, from the answer that is already known.
  expect(shown.length).toBe(2)
  await new Promise(done => setTimeout(done))
  // A turn later nothing was shown twice. The folder was read for the first two readers and not
  // for the third.
  expect([shown.length, syncedResult.mock.calls.length]).toEqual([2, 2])
})

test('one poll runs while the server works, and ends by itself', async () => {
  // The clock must be fake before the first load, because that load finds a running project and
  // may already set a timer.
  vi.useFakeTimers()
  let status: Project['status'] = 'running'
  const paths: string[] = []
  core({ a: here() }, offline, {
    api: async (_method, path) => {
      paths.push(path)
      return listed(row('a', { status }))
    },
  })
  const loads = () => paths.filter(path => path === '/api/projects').length
  await loadProjects()
  poll()
  await vi.advanceTimersByTimeAsync(4000)
  // One load at the start and one every 2 seconds make three after 4 seconds. A second poll beside
  // the first would give more.
  expect(loads()).toBe(3)
  status = 'done'
  await vi.advanceTimersByTimeAsync(2000)
  // The load at 6 seconds finds the run done. The credits are asked for once at that point, not
  // with each load.
  expect(paths.filter(path => path === '/api/credits').length).toBe(1)
  await vi.advanceTimersByTimeAsync(10_000)
  // Ten more seconds add no load, so the poll has stopped and was not merely slowed.
  expect(loads()).toBe(4)
  vi.useRealTimers()
})
