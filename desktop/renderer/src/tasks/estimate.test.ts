// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest'
import type { Project } from '../../../../shared/server/projects'
import type { ExportTask } from '../../../bridge/exports'
import { makeTasksOf, share, workOf } from './estimate'
import { activeExport, lastExport } from './exports'
import { notePace, usualSeconds } from './pace'

const project = (more: Partial<Project> = {}) =>
  ({ id: 'a', hub: 'get', status: 'new', fileName: 'a.mp4', ...more }) as Project
/**
 * A queued task of run T, aimed at one style of project a. createdAt is 1 unless a test gives
 * another, so ties fall to the order of the list.
 */
const make = (style: string, more: Partial<ExportTask> = {}) =>
  ({
    id: style,
    kind: 'effect-make',
    target: `a#${style}`,
    state: 'queued',
    createdAt: 1,
    startedAt: 1,
    progress: 0,
    taskId: 'T',
    ...more,
  }) as ExportTask

beforeEach(() => {
  // Without kept runs, usualSeconds falls back to its built-in values.
  localStorage.clear()
  // The furthest shares live in the module and outlast a test. A call that finds no work forgets
  // them for project a, along with its mark as being in the finder.
  workOf(project(), {}, [], false, 0)
})

// A told step fills its span by what was counted: half of scan's 0 to 0.25 is 0.125. An untold one
// follows the curve, 0.8 of its span after 6 seconds. The AI step ignores the count: 0.45 + 0.52 *
// 0.8 is about 0.865. An unknown step has an empty span and gives 0.
test.each([
  { kind: 'find', step: 'scan', counted: 0.5, seconds: 0, p: 0.125 },
  { kind: 'find', step: 'scan', counted: undefined, seconds: 6, p: 0.2 }, // not told yet: moves by itself
  { kind: 'extract', step: 'ai', counted: 1, seconds: 150, p: 0.865 },
  { kind: 'extract', step: 'unknown', counted: 1, seconds: 9, p: 0 },
] as const)('$step of $kind', ({ kind, step, counted, seconds, p }) =>
  expect(share(kind, step, counted, seconds, 150)).toBeCloseTo(p, 2),
)

test('an upload belongs to the step before it, and the estimate never goes back', () => {
  // The calls build on each other. After scan, upload at 0.1 would be 0.265 but is held at 0.4;
  // after frames the same step counts as extract. Only the call without work lets the share fall
  // back to 0.04.
  const at = (step: string, progress: number) => workOf(project(), { step, progress, since: 0 }, [], false, 0)
  expect(at('scan', 1)).toEqual({ kind: 'find', p: 0.25 })
  expect(at('upload', 1)).toEqual({ kind: 'find', p: 0.4 })
  expect(at('upload', 0.1)).toEqual({ kind: 'find', p: 0.4 })
  expect(at('frames', 1)).toEqual({ kind: 'extract', p: 0.08 })
  expect(at('upload', 1)).toEqual({ kind: 'extract', p: 0.45 })
  expect(workOf(project(), {}, [], false, 0)).toBeNull()
  expect(at('frames', 0.5)).toEqual({ kind: 'extract', p: 0.04 })
})

test('the making of the found styles counts those of this run', () => {
  const tasks = [
    make('S1', { state: 'done' }),
    make('S2', { state: 'running', progress: 0.5 }),
    make('S3', { state: 'done', taskId: 'an earlier run' }),
  ]
  // Queuing with no task yet gives a mean of 0, so the start of the making: 0.1.
  expect(workOf(project(), {}, [], true, 0)).toEqual({ kind: 'extract', p: 0.1 })
  // S3 belongs to another run and is left out. The mean of 1 and 0.5 is 0.75, and 0.1 + 0.9 * 0.75
  // = 0.775. A picture starts at 0.9 instead: 0.9 + 0.1 * 0.75 = 0.975.
  expect(workOf(project(), { task: 'T' }, tasks, false, 0)!.p).toBeCloseTo(0.775)
  const picture = project({ id: 'p', fileName: 'p.png' })
  const made = tasks.map(task => ({ ...task, target: task.target.replace('a#', 'p#') }))
  expect(workOf(picture, { task: 'T' }, made, false, 0)!.p).toBeCloseTo(0.975)
})

test('runs that were seen from start to end teach how long they take', () => {
  const run = (status: Project['status'], seconds: number) =>
    workOf(project({ hub: 'add', status }), {}, [], false, seconds * 1000)
  expect(usualSeconds('add')).toBe(90)
  run('running', 100)
  // The end is noted 20.4 seconds after the start and kept as 20, which as the only run is also
  // the median.
  run('done', 120.4)
  expect(usualSeconds('add')).toBe(20)
  notePace('add', 1)
  for (let seconds = 30; seconds < 50; seconds++) notePace('add', seconds)
  // Of 30 to 49, index 10 holds 40. Were the 20 still among them, it would be 39.
  expect(usualSeconds('add')).toBe(40) // the oldest of 21 is gone
})

test('which task stands for a style, and for a target', () => {
  const tasks = [
    make('S1', { id: 'active', state: 'running' }),
    make('S1', { id: 'newer', state: 'failed', createdAt: 9 }),
    make('S2', { id: 'old', state: 'failed', endedAt: 5 }),
    make('S2', { id: 'same time', state: 'done', endedAt: 4 }),
    make('S3', { id: 'waits' }),
    make('S3', { id: 'runs', state: 'running' }),
  ]
  const idOf = (style: string) => makeTasksOf(tasks, 'a').get(style)?.id
  // A newer failure does not displace S1's active task. S2's two were created at the same time, so
  // the later in the list wins.
  expect([idOf('S1'), idOf('S2'), makeTasksOf(tasks, 'b').size]).toEqual(['active', 'same time', 0])
  expect(activeExport(tasks, 'a#S3', ['effect-make'])?.id).toBe('runs')
  expect(activeExport(tasks, 'a#S3', ['effects'])).toBeNull()
  // Here endedAt decides, not createdAt: 5 beats 4, so the answer for S2 differs from the one
  // above.
  expect(lastExport(tasks, 'a#S2', ['effect-make'])?.id).toBe('old')
})
