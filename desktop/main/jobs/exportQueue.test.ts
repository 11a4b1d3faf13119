/*
 * These tests run the real queue, kept arguments and handlers over a temporary folder, while
 * reports, windows, pushes and notices are fakes that collect what they are told. `queueOf` builds
 * a queue whose runner leaves its promise open, so a test decides through `works[id].finish` or a
 * cancel when a run ends. The folder is what two queues of one test share: a second `queueOf()`
 * reads the `exports.json` that the first one left, which stands for a new start of the app.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { HOWTO } from '../../../shared/projectIds'
import type { PageId } from '../../bridge/contract'
import type { ExportKind, ExportTask } from '../../bridge/exports'
import { exportHandlers } from './exportHandlers'
import {
  createExportQueue,
  type ExportMeta,
  type ExportStart,
  type RunnerAnswer,
  type RunnerContext,
} from './exportQueue'
import type { ExportFacts } from './records'
import type { MakeWay } from './room'

let userDataDir = ''
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'queue-'))
})
afterEach(() => rmSync(userDataDir, { recursive: true, force: true }))

type Work = { args: unknown[]; context: RunnerContext; finish: (answer: RunnerAnswer) => void }
/**
 * A timer fires after the pending promise callbacks, so a run that has just been aborted or has
 * thrown is through `end` by then. It is needed after a retry, which gives no new `done` to wait
 * for.
 */
const settled = () => new Promise(resolve => setTimeout(resolve, 0))

// A queue whose runs wait until the test ends them, or until they are cancelled.
function queueOf({ start = true, focused = false } = {}) {
  // Keyed by task id, so a retry replaces the entry of the earlier run.
  const works: Record<string, Work> = {}
  const pushed: ExportTask[][] = []
  const states: Record<string, string> = {}
  const stuck: Record<string, unknown> = {}
  const ends: string[] = []
  const recorded: [unknown, ExportFacts][] = []
  const notices: { title: string; body: string }[] = []
  const settings = { way: 'api' as MakeWay, lang: 'en' as const }
  // Counts only the reports that the queue opens itself; a task added with a `taskId` opens none.
  let reportCount = 0
  const queue = createExportQueue({
    userDataDir,
    reports: {
      memberNow: () => 'ann',
      openTask: () => `report${++reportCount}`,
      setTaskState: (id, state, why) => {
        states[id!] = state
        stuck[id!] = why
      },
      taskSpan: (_id, step, place, part) => ({
        log: () => {},
        // `join` turns a null part into an empty string, so a task without a part leaves two
        // spaces in a row.
        end: (state, text = '') => ends.push([step, place, part, state, text].join(' ')),
      }),
    },
    recordExport: (who, facts) => recorded.push([who, facts]),
    push: (name, payload) => name === 'exports' && pushed.push(payload as ExportTask[]),
    notify: notice => notices.push(notice),
    windows: { all: () => [], focused: () => focused },
  })
  const runner = (args: unknown[], context: RunnerContext) =>
    new Promise<RunnerAnswer>((finish, fail) => {
      // The queue calls the runner in the same turn as `add`, so the entry exists as soon as `add`
      // returns, provided there was room for the task.
      works[context.task] = { args, context, finish }
      // Without this rejection a cancelled run would never end, and its `done` would stay open.
      context.signal.addEventListener('abort', () => fail(new Error('aborted')))
    })
  const kinds: ExportKind[] = ['project-mp4', 'effect-make', 'effects']
  // Until `startExports` is called the queue has no runners, so added tasks are written to the
  // disk but stay queued.
  if (start) {
    const runners = Object.fromEntries(kinds.map(kind => [kind, runner])) as ExportStart['runners']
    queue.startExports({ runners, lang: () => settings.lang, makeWay: () => settings.way })
  }
  const add = (kind: ExportKind, more: Partial<ExportMeta> = {}) =>
    queue.enqueueExport({ kind, target: 'p1', name: 'Trip', ...more }, [kind, 1])
  const task = (id: string) => queue.listExports().find(one => one.id === id)
  return { queue, works, pushed, states, stuck, ends, recorded, notices, settings, add, task }
}
const argumentFiles = () => readdirSync(join(userDataDir, 'exports'))
const stored = (): ExportTask[] => JSON.parse(readFileSync(join(userDataDir, 'exports.json'), 'utf8')).tasks

test('one export at a time beside makes of one way', async () => {
  const { works, add, task, settings } = queueOf()
  const [one, two] = [add('project-mp4'), add('project-mp4')]
  const make = add('effect-make')
  // The way is asked for anew on each look for the next task, so the make already running keeps
  // 'api' and only the later one meets 'claude-code'.
  settings.way = 'claude-code'
  const otherWay = add('effect-make')
  const states = () => [one, two, make, otherWay].map(({ id }) => task(id)!.state)
  expect(states()).toEqual(['running', 'queued', 'running', 'queued'])
  works[one.id]!.finish({ ok: true })
  // `end` answers the caller just before it looks for the next task, but the test goes on only
  // after that whole turn, so the second export already runs.
  await one.done
  expect(states()).toEqual(['done', 'running', 'running', 'queued'])
  works[make.id]!.finish({ ok: true })
  await make.done
  expect(states()).toEqual(['done', 'running', 'done', 'running'])
})

test('a finished export shows its result, is recorded and told once', async () => {
  const { works, add, task, ends, recorded, notices, states } = queueOf()
  const path = join(userDataDir, 'out.mp4')
  // Four bytes, which is the `bytes: 4` expected below.
  writeFileSync(path, 'film')
  const { id, done } = add('project-mp4')
  expect(works[id]!.args).toEqual(['project-mp4', 1])
  // Recorded at this call and not at the end of the run, under the member that was noted when the
  // task was queued.
  works[id]!.context.exported({ format: 'mp4', effects: [], project: 'p1' })
  works[id]!.finish({ ok: true, path, skipped: ['x'] })
  expect(await done).toEqual({ ok: true, path, skipped: ['x'] })
  // The count of 1 is the default of `enqueueExport`. There is nothing to retry, as a task that is
  // done drops its arguments.
  expect(task(id)).toMatchObject({ state: 'done', progress: 1, path, bytes: 4, count: 1, retry: false })
  expect(recorded).toEqual([['ann', { format: 'mp4', effects: [], project: 'p1' }]])
  expect(notices).toMatchObject([{ title: 'Export finished', body: 'Trip' }])
  expect(ends).toEqual(['project-mp4 computer  ok '])
  expect(states).toEqual({ report1: 'done' })
  expect(argumentFiles()).toEqual([])
})

test('progress is pushed once for each thousandth, and never to the disk', () => {
  const { works, add, pushed } = queueOf()
  const { id } = add('project-mp4')
  // Queueing and starting the task have pushed already, so only what comes after them is compared.
  const before = pushed.length
  const { context } = works[id]!
  // In thousandths rounded down these are 0, 0, 1 and NaN. The first differs from the starting -1
  // and is shown, the second repeats 0, the third is new and NaN is ignored.
  for (const fraction of [0.0004, 0.0009, 0.001, Number.NaN]) context.progress(fraction)
  expect(pushed.slice(before).map(([task]) => task!.progress)).toEqual([0.0004, 0.001])
  // A new part forgets the last thousandth; otherwise the 0.001 that follows would be taken for a
  // repeat and not be shown.
  context.part(2, 3)
  context.progress(0.001)
  expect(pushed.slice(before + 2).map(([task]) => [task!.part, task!.progress])).toEqual([
    [{ at: 2, of: 3 }, 0],
    [{ at: 2, of: 3 }, 0.001],
  ])
  // Progress, part and step only tell the windows. The file still has what was saved when the run
  // began.
  expect(stored()[0]).toMatchObject({ state: 'running', progress: 0, part: null, step: null })
})

test('a stopped export goes, a stopped make stays and goes on under its id', async () => {
  const { queue, works, add, task, states, notices } = queueOf()
  const [mp4, waiting, make] = [add('project-mp4'), add('project-mp4'), add('effect-make')]
  // A queued task has no run to abort, so it is removed and answered within this call.
  queue.cancelExport(waiting.id)
  expect(await waiting.done).toEqual({ ok: false, error: 'cancelled' })
  expect(task(waiting.id)).toBeUndefined()
  // The effect and its folder are saved at once, so the make still has them after the stop and
  // hands them on to its next run.
  works[make.id]!.context.made('fx1', '/effects/fx1')
  queue.cancelExport(mp4.id)
  queue.cancelExport(make.id)
  expect(await mp4.done).toEqual({ ok: false, error: 'cancelled' })
  expect(await make.done).toEqual({ ok: false, error: 'cancelled' })
  expect(queue.listExports()).toMatchObject([{ id: make.id, state: 'stopped', error: null, effect: 'fx1' }])
  // Only the make can be tried again, so only its arguments remain.
  expect(argumentFiles()).toEqual([`${make.id}.json`])
  expect(states).toEqual({ report1: 'stopped', report2: 'stopped', report3: 'stopped' })
  expect(notices).toEqual([])

  // Taken before the retry, which puts a new context under the same id.
  const late = works[make.id]!.context
  expect(queue.retryExport(make.id)).toBe(true)
  expect(task(make.id)).toMatchObject({ state: 'running', effect: 'fx1', path: '/effects/fx1' })
  // The queue compares the run and not the id: this context belongs to the earlier run, so its 0.5
  // does not reach the new one.
  late.progress(0.5)
  expect(task(make.id)!.progress).toBe(0)
  expect(works[make.id]!.args).toEqual(['effect-make', 1]) // read back from its file
  // It is running again, and only a task that has ended can be retried.
  expect(queue.retryExport(make.id)).toBe(false)
})

test('the tasks of a deleted project end and go; the queue waits for the running one', async () => {
  const { queue, works, add } = queueOf()
  const [runs, waits, done] = [
    add('project-mp4'),
    add('project-mp4'),
    add('effect-make', { target: 'p1#S1' }),
  ]
  // Third in line among the video exports, so it can start only once both of p1 are out of the
  // way.
  const other = add('project-mp4', { target: 'p2' })
  works[done.id]!.finish({ ok: true })
  await done.done
  let isRunning = true
  // Turns false only when the run has really ended, which shows whether `dropProject` waited for
  // it.
  void runs.done.then(() => (isRunning = false))
  await queue.dropProject('p1')
  expect(isRunning).toBe(false)
  expect(await waits.done).toEqual({ ok: false, error: 'cancelled' })
  // The make stays because `dropProject` leaves out what is done. The waiting export of p1 was
  // removed before the running one ended, so the freed place went to p2.
  expect(queue.listExports().map(({ id, state }) => [id, state])).toEqual([
    [done.id, 'done'],
    [other.id, 'running'],
  ])
})

test('makes share the report of their project, and it names the one that failed', async () => {
  const { works, add, states, stuck, ends } = queueOf({ focused: true })
  const one = add('effect-make', { taskId: 'shared', taskPart: 1 })
  const two = add('effect-make', { taskId: 'shared', taskPart: 2, local: true })
  works[two.id]!.finish({ ok: false, error: 'no-style' })
  await two.done
  // One part has failed, but the report is not settled while another part still runs.
  expect(states.shared).toBe('running')
  works[one.id]!.finish({ ok: true })
  await one.done
  expect(states).toEqual({ shared: 'failed' })
  expect(stuck.shared).toEqual({ place: 'computer', step: 'effect-make', part: 2, text: 'no-style' })
  // Listed in the order in which they ended, so part 2 comes first.
  expect(ends).toEqual(['effect-make computer 2 failed no-style', 'effect-make claude 1 ok '])
})

test('a quit ends the running work, and the next start offers it again without starting it', async () => {
  const first = queueOf()
  const running = first.add('project-mp4')
  const waiting = first.add('project-mp4')
  // Aborts the run and waits for its end, for three seconds at most. The ending changes nothing in
  // the file, where the task still stands as running.
  await first.queue.quitExports()
  expect(first.works[running.id]!.context.signal.aborted).toBe(true)

  const { queue, works, task } = queueOf()
  // One was stored as running and the other as queued; both come back as interrupted.
  expect(queue.listExports()).toMatchObject([
    { id: running.id, state: 'interrupted', retry: true },
    { id: waiting.id, state: 'interrupted', retry: true },
  ])
  await settled()
  // `startExports` does look for a next task, but interrupted ones are not queued, so no runner
  // was called.
  expect(works).toEqual({})
  expect(queue.retryExport(waiting.id)).toBe(true)
  expect(task(waiting.id)).toMatchObject({ state: 'running', createdAt: expect.any(Number) })
  expect(queue.listExports().map(({ id }) => id)).toEqual([running.id, waiting.id])

  queue.cancelExport(waiting.id)
  await settled()
  // An interrupted task counts as ended, so it is cleared together with its arguments.
  queue.clearExports()
  expect(queue.listExports()).toEqual([])
  expect(argumentFiles()).toEqual([])
})

test('of the ended tasks the latest 200 stay', () => {
  // `endedAt` falls from 1000 for t0 to 796 for t204, so t200 to t204 are the oldest five and have
  // to go.
  const tasks = Array.from({ length: 205 }, (_, at) => ({
    id: `t${at}`,
    kind: 'effects',
    state: 'failed',
    endedAt: 1000 - at,
  }))
  // Keeping the arguments of this task creates the `exports` folder, which the next line writes
  // into. Its own entry in `exports.json` is overwritten after that.
  queueOf({ start: false }).add('effects')
  writeFileSync(join(userDataDir, 'exports', 't204.json'), '[]')
  writeFileSync(join(userDataDir, 'exports.json'), JSON.stringify({ tasks: [...tasks, { id: 'x' }, null] }))
  const { queue } = queueOf()
  expect(queue.listExports().map(({ id }) => id)).toEqual(tasks.slice(0, 200).map(({ id }) => id))
  expect(existsSync(join(userDataDir, 'exports', 't204.json'))).toBe(false)
  // A file cut off in the middle gives an empty list and does not keep the queue from being
  // created.
  writeFileSync(join(userDataDir, 'exports.json'), '{"tasks": [')
  expect(queueOf().queue.listExports()).toEqual([])
})

test('failures end in words: a thrown error, damaged arguments, a kind that nothing runs', async () => {
  const { queue, works, add, task, notices } = queueOf()
  const { id, done } = add('project-mp4')
  works[id]!.finish({ ok: false, error: 'disk full' })
  expect(await done).toEqual({ ok: false, error: 'disk full' })
  expect(task(id)).toMatchObject({ state: 'failed', error: 'disk full', retry: true })
  // The first run has taken the arguments out of memory, so the retry has to read this damaged
  // file.
  writeFileSync(join(userDataDir, 'exports', `${id}.json`), '[1,')
  queue.retryExport(id)
  await settled()
  expect(task(id)).toMatchObject({ state: 'failed', error: expect.stringContaining('JSON') })
  // `queueOf` registers no runner for this kind, so the run throws before any work begins.
  const unknown = add('subtitles', { target: HOWTO })
  expect(await unknown.done).toEqual({ ok: false, error: 'nothing runs subtitles' })
  // Three runs failed, but the one with the `HOWTO` target shows no notice.
  expect(notices).toHaveLength(2)
})

test('the page queues a project only when its video is here', () => {
  const { queue, works } = queueOf()
  // The lookup answers the path of a project's video, or null where there is none; only p1 has
  // one.
  const handlers = exportHandlers(queue, id => (id === 'p1' ? '/trip.mp4' : null))
  const page: PageId = 'page'
  expect(handlers.exportVideo(page, 'p2', 'mp4', [], 'en', 'Trip')).toEqual({ ok: false, error: 'no-video' })
  expect(handlers.exportVideo(page, null, 'mp4', [], 'en', 'Trip')).toEqual({ ok: false, error: 'no-video' })
  expect(handlers.exportVideo(page, 'p1', 'gif', [], 'en', 'Trip')).toEqual({
    ok: false,
    error: 'bad request',
  })
  // The name has 300 characters, and the list below shows it cut to 200.
  expect(handlers.exportVideo(page, 'p1', 'mp4', [{ id: 'c' }], 'zh', 'n'.repeat(300))).toMatchObject({
    ok: true,
  })
  expect(handlers.exportsList()).toMatchObject([
    { kind: 'project-mp4', target: 'p1', name: 'n'.repeat(200), state: 'running' },
  ])
  expect(Object.values(works)[0]!.args).toEqual(['p1', [{ id: 'c' }], 'zh'])
  // An object in place of an id is answered with false and does not throw.
  expect(handlers.exportRetry(page, { id: 'x' })).toBe(false)
})
