// The tasks that the member sees, kept over a quit: what the list holds and how a task ends. Who runs when is the
// queue's business.

import { statSync } from 'node:fs'
import { join } from 'node:path'
import { asList, isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import type { Push } from '../../bridge/contract'
import type { ExportState, ExportTask } from '../../bridge/exports'
import { readJson } from '../base/jsonFiles'
import { report } from '../base/report'
import { createKeptArguments } from './keptArguments'
import type { TaskPlace, TaskState, TaskStuck } from './taskReports'

const KEEP = 200
const ENDED: readonly ExportState[] = ['done', 'failed', 'interrupted', 'stopped']

export const hasEnded = (task: ExportTask) => ENDED.includes(task.state)
export const placeOf = (task: ExportTask): TaskPlace =>
  task.kind === 'effect-make' && !task.local ? 'claude' : 'computer'

export function createExportList(userDataDir: string, push: Push) {
  const file = join(userDataDir, 'exports.json')
  const kept = createKeptArguments(join(userDataDir, 'exports'))
  // Tasks are replaced and never changed, so that a pushed list stays what it was.
  let tasks: readonly ExportTask[] = tasksLeft(readJson(file), kept.has)

  const tell = () => push('exports', [...tasks])

  function remove(gone: readonly ExportTask[]) {
    const ids = new Set(gone.map(task => task.id))
    for (const id of ids) kept.drop(id)
    tasks = tasks.filter(task => !ids.has(task.id))
  }

  return {
    kept,
    all: () => tasks,
    find: (id: string) => tasks.find(task => task.id === id),
    /** The tasks of one report. */
    sharing: (taskId: string | null) => tasks.filter(task => taskId && task.taskId === taskId),
    /** Puts a task at the end, where a new one belongs. */
    append(task: ExportTask) {
      tasks = [...tasks.filter(other => other.id !== task.id), task]
    },
    change(id: string, patch: Partial<ExportTask>) {
      tasks = tasks.map(task => (task.id === id ? { ...task, ...patch } : task))
    },
    remove,
    tell,
    save() {
      const ended = tasks.filter(hasEnded)
      if (ended.length > KEEP) remove(ended.sort((a, b) => (b.endedAt ?? 0) - (a.endedAt ?? 0)).slice(KEEP))
      const stored = tasks.map(task => ({ ...task, progress: 0, part: null, step: null }))
      try {
        writeAtomic(file, JSON.stringify({ tasks: stored }, null, 2))
      } catch (error) {
        report('Saving the list of exports', error) // in memory and on the windows it stays right
      }
      tell()
    },
  }
}

/** The tasks of the run before. What was under way then is offered again, and never starts by itself. */
function tasksLeft(stored: unknown, hasArguments: (id: string) => boolean): ExportTask[] {
  return asList(isRecord(stored) ? stored.tasks : null).flatMap(entry => {
    if (!isRecord(entry) || typeof entry.kind !== 'string') return []
    if (typeof entry.id !== 'string' || !/^[\w-]+$/.test(entry.id)) return []
    const task = { ...entry, progress: 0, part: null, step: null } as unknown as ExportTask
    const retry = task.state !== 'done' && hasArguments(task.id)
    if (hasEnded(task)) return [{ ...task, retry }]
    return [{ ...task, retry, state: 'interrupted' as const, endedAt: task.endedAt ?? Date.now() }]
  })
}

export type TaskEnd =
  | { state: 'done'; path?: string; count?: number; skipped?: string[] }
  | { state: 'failed'; error: string }
  | { state: 'stopped' }

/** What a task's row says once it has ended. */
export function endedFields(end: TaskEnd, count: number): Partial<ExportTask> {
  const ended = { state: end.state, endedAt: Date.now(), part: null, step: null, error: null }
  switch (end.state) {
    case 'stopped':
      return ended
    case 'failed':
      return { ...ended, error: end.error }
    case 'done': {
      const { path = null, skipped = [] } = end
      const result = { path, bytes: path ? fileBytes(path) : null, count: end.count ?? count, skipped }
      return { ...ended, ...result, progress: 1, retry: false }
    }
  }
}

function fileBytes(path: string): number | null {
  const stats = statSync(path, { throwIfNoEntry: false })
  return stats?.isFile() ? stats.size : null
}

/** What the report that these tasks share has to say: one that failed speaks for all. */
export function reportState(sharing: readonly ExportTask[]): { state: TaskState; stuck?: TaskStuck } {
  if (!sharing.every(hasEnded)) return { state: 'running' }
  const failed = sharing.find(task => task.state === 'failed' || task.state === 'interrupted')
  if (!failed) return { state: sharing.some(task => task.state === 'stopped') ? 'stopped' : 'done' }
  const text = failed.error ?? failed.state
  return {
    state: 'failed',
    stuck: { place: placeOf(failed), step: failed.kind, part: failed.taskPart, text },
  }
}
