/*
 * Checks the texts and the merging behind the tasks page without drawing anything. Two builders
 * make a complete task and run, and each test changes only the fields it is about. The rows go
 * through taskLists, the sidebar through summaryOf, and the two number helpers are called
 * directly. The expected words come from the English table, so a change of wording there can fail
 * these tests.
 */
import { expect, test } from 'vitest'
import type { Project } from '../../../../shared/server/projects'
import type { TaskRun } from '../../../../shared/server/work'
import type { ExportTask } from '../../../bridge/exports'
import { en } from '../words/tables'
import { summaryOf } from './TasksRow'
import { taskLists } from './taskRows'
import { secondsLeft, sizeText } from './taskWords'

/**
 * A running export at 40%. The changes are spread last, so they win over the defaults.
 */
const task = (more: Partial<ExportTask>): ExportTask => ({
  id: 'e1',
  kind: 'project-mp4',
  target: 'p1',
  name: 'Film',
  count: 1,
  state: 'running',
  progress: 0.4,
  part: null,
  createdAt: 1,
  startedAt: 1,
  endedAt: null,
  path: null,
  bytes: null,
  error: null,
  skipped: [],
  retry: false,
  taskId: null,
  taskPart: null,
  ...more,
})
/**
 * Belongs to project p1 and to part 1 of its task, which is what lets a matching make in the queue
 * claim it.
 */
const run = (more: Partial<TaskRun>): TaskRun => ({
  id: 'r1',
  kind: 'make',
  state: 'running',
  title: '',
  projectId: 'p1',
  projectName: 'Trip',
  credits: 3,
  createdAt: 1,
  endedAt: null,
  taskId: 'LQ-ABC234',
  part: 1,
  ...more,
})
const project = { id: 'p1', name: 'Trip', hub: 'get', status: 'running' } as Project
/**
 * Shared by the tests that build lists, so p1 has an estimate of one half even where a row is
 * expected to ignore it.
 */
const works = new Map([['p1', { kind: 'extract' as const, p: 0.5 }]])
/**
 * The project list is empty unless given, so run names then come from the run itself.
 */
const lists = (tasks: ExportTask[], runs: TaskRun[], projects: Project[] = []) =>
  taskLists(en, { tasks, runs, projects, local: {}, works, nowMs: 0 })

test('a make and its run on the server are one row, with the credits of the run', () => {
  const make = task({ kind: 'effect-make', taskId: 'LQ-ABC234', taskPart: 1 })
  // Both runs have the same task id and differ in their part. The make takes r1 with its 3
  // credits, and r2 stays a row of its own.
  const { active } = lists([make], [run({}), run({ id: 'r2', part: 2 })])
  expect(active.map(({ id, credits }) => [id, credits])).toEqual([
    ['e1', 3],
    ['r2', 3],
  ])
  // The estimate for p1 exists, yet a make doesn't use it, hence words and no bar.
  expect(active[1]).toMatchObject({ detail: 'Claude is working', progress: null })
})

test('work on a project is told by its run, or by itself before the server lists one', () => {
  const extract = run({ kind: 'get', taskId: null })
  // The project is running too, but the run stands for it. The match covers the length of the
  // list, so a second row for the project would fail here.
  expect(lists([], [extract], [project]).active).toMatchObject([{ id: 'r1', detail: '50%', progress: 0.5 }])
  expect(lists([], [], [project]).active).toMatchObject([{ id: 'project-p1', detail: '50%' }])
})

// The finished case runs from 1 to 61,001 ms, which gives the 1 minute, and its 1.5 million bytes
// round to 2 MB. The two "busy" cases differ only in kind, to show that each kind has its own
// words for one code.
test.each<{ more: Partial<ExportTask>; detail: RegExp; actions: string[] }>([
  { more: { state: 'queued' }, detail: /^Waiting$/, actions: ['Cancel'] },
  {
    more: { state: 'done', path: '/a.mp4', bytes: 1.5e6, endedAt: 61_001 },
    detail: /took 1 min · 2 MB$/,
    actions: ['Show in Finder'],
  },
  { more: { state: 'done', skipped: ['A', 'B'], endedAt: 2 }, detail: /Not exported: A、B$/, actions: [] },
  {
    more: { state: 'failed', error: 'busy', retry: true },
    detail: /Failed: It's downloading/,
    actions: ['Try again'],
  },
  {
    more: { state: 'failed', error: "EACCES: permission denied, mkdir '/home/me/output'" },
    detail: /Failed: Its folder can't be written to/,
    actions: [],
  },
  {
    more: { kind: 'effect-make', state: 'failed', error: 'busy', retry: true },
    detail: /Failed: Claude is busy/,
    actions: ['Try again'],
  },
  { more: { state: 'interrupted' }, detail: /quit$/, actions: [] },
  {
    more: { kind: 'effect-make', state: 'stopped', effect: 'abc', retry: true },
    detail: /version so far is kept$/,
    actions: ['See it so far', 'Go on'],
  },
])('$more.state reads $detail', ({ more, detail, actions }) => {
  const { active, ended } = lists([task(more)], [])
  // One task gives one row, in whichever of the two lists its state belongs.
  const [row] = [...active, ...ended]
  expect(row!.detail).toMatch(detail)
  expect(row!.actions.map(({ label }) => label)).toEqual(actions)
})

// Covers the row at rest, with tasks that only wait, and with one running before two that wait.
test.each([
  { tasks: [], label: 'Tasks', mark: '' },
  { tasks: [task({ state: 'queued' }), task({ state: 'queued' })], label: 'Waiting', mark: '2' },
  {
    tasks: [task({}), task({ state: 'queued' }), task({ state: 'queued' })],
    label: 'Exporting 40%',
    mark: '40% +2',
  },
])('the sidebar says "$label" and "$mark"', ({ tasks, label, mark }) =>
  expect(summaryOf(en, { tasks, runs: [] })).toMatchObject({ label, mark }),
)

test('sizes and the time that is left', () => {
  expect([999, 1.5e6, 2.34e9].map(sizeText)).toEqual(['1 KB', '2 MB', '2.3 GB'])
  const left = (progress: number, seconds: number) =>
    secondsLeft(task({ progress, startedAt: 0 }), seconds * 1000)
  // The first value is null because 4 seconds are too short, not because of the 1%. Half done
  // after 60 seconds leaves 60, and 90% after 45 leaves 5. The guard before the rounding keeps
  // null from turning into 0.
  expect([left(0.01, 4), left(0.5, 60), left(0.9, 45)].map(value => value && Math.round(value))).toEqual([
    null,
    60,
    5,
  ])
})
