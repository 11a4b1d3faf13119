// Everything long that a member starts from a screen runs as a task of this queue. It knows nothing of media:
// what a kind of task does comes in as a runner.

import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { asList, isRecord, messageOf } from '../../../shared/narrow'
import type { ExportKind, ExportState, ExportTask, NamesLanguage, Push } from '../../bridge/contract'
import type { Shell, ShellWindow } from '../../shell/shell'
import { readJson, writeAtomic } from '../base/jsonFiles'
import { HOWTO, isHowtoTask, projectOfTarget } from '../base/projectIds'
import { type MakeWay, type RunningTask, room } from '../base/turns'
import { noticeWords } from './exportWords'
import type { ExportFacts } from './records'
import type { TaskPlace, TaskReports, TaskSpan } from './taskReports'

export type RunnerAnswer =
  { ok: true; path?: string; count?: number; skipped?: string[] } | { ok: false; error: string }
export type RunnerContext = {
  /** The queue task's id. */
  task: string
  span: TaskSpan
  taskId: string | null
  taskPart: number | null
  signal: AbortSignal
  progress: (fraction: number) => void
  part: (at: number, of: number) => void
  step: (name: string) => void
  /** Names the effect made so far and its folder. */
  made: (effect: string, path: string) => void
  exported: (facts: ExportFacts) => void
}
/** The arguments may come from a file of an earlier run, so that a runner checks them. */
export type Runner = (args: unknown[], context: RunnerContext) => Promise<RunnerAnswer>
export type Runners = Partial<Record<ExportKind, Runner>>

export type ExportMeta = {
  kind: ExportKind
  target: string
  name: string
  count?: number
  /** The report that the task shares, and its part in it. */
  taskId?: string | null
  taskPart?: number | null
  local?: boolean
  own?: boolean
}

export type ExportStart = { runners: Runners; lang: () => NamesLanguage; makeWay: () => MakeWay }
export type ExportQueueDeps = {
  userDataDir: string
  reports: Pick<TaskReports, 'memberNow' | 'openTask' | 'setTaskState' | 'taskSpan'>
  recordExport: (who: string | null | undefined, facts: ExportFacts) => void
  push: Push
  notify: Shell['notify']
  windows: { all: () => Pick<ShellWindow, 'comeForward'>[]; focused: () => unknown }
}

const KEEP = 200
const QUIT_WAIT_MS = 3000
const ENDED: readonly ExportState[] = ['done', 'failed', 'interrupted', 'stopped']

const hasEnded = (task: ExportTask) => ENDED.includes(task.state)
const keepsStopped = (kind: ExportKind) => kind === 'effect-make'
const placeOf = (task: ExportTask): TaskPlace =>
  task.kind === 'effect-make' && !task.local ? 'claude' : 'computer'
const cancelledAnswer: RunnerAnswer = { ok: false, error: 'cancelled' }

type Run = RunningTask & { stop: AbortController; ended: Promise<void> }

export function createExportQueue(deps: ExportQueueDeps) {
  const { userDataDir, reports, recordExport, push, notify, windows } = deps
  const listFile = join(userDataDir, 'exports.json')
  const argumentDir = join(userDataDir, 'exports')
  const argumentFile = (id: string) => join(argumentDir, `${id}.json`)

  // Tasks are replaced and never changed, so that a pushed list stays what it was.
  let tasks: readonly ExportTask[] = tasksLeft(readJson(listFile), id => existsSync(argumentFile(id)))
  let start: ExportStart | null = null
  let quitting = false
  const running = new Map<string, Run>()
  const givenArguments = new Map<string, unknown[]>()
  const callers = new Map<string, (answer: RunnerAnswer) => void>()

  const find = (id: string) => tasks.find(task => task.id === id)
  const change = (id: string, patch: Partial<ExportTask>) => {
    tasks = tasks.map(task => (task.id === id ? { ...task, ...patch } : task))
  }
  const tell = () => push('exports', [...tasks])

  const removeArguments = (id: string) => {
    givenArguments.delete(id)
    try {
      rmSync(argumentFile(id), { force: true })
    } catch {
      // A file held by another program only takes space; the task itself has to go on.
    }
  }
  const remove = (gone: readonly ExportTask[]) => {
    for (const task of gone) removeArguments(task.id)
    tasks = tasks.filter(task => !gone.includes(task))
  }

  function save() {
    const ended = tasks.filter(hasEnded)
    if (ended.length > KEEP) remove(ended.sort((a, b) => (b.endedAt ?? 0) - (a.endedAt ?? 0)).slice(KEEP))
    const stored = tasks.map(task => ({ ...task, progress: 0, part: null, step: null }))
    try {
      writeAtomic(listFile, JSON.stringify({ tasks: stored }, null, 2))
    } catch {
      // The list in memory and on the windows stays right.
    }
    tell()
  }

  function settle(taskId: string | null) {
    const sharing = tasks.filter(task => taskId && task.taskId === taskId)
    const failed = sharing.find(task => task.state === 'failed' || task.state === 'interrupted')
    if (!sharing.every(hasEnded)) reports.setTaskState(taskId, 'running')
    else if (failed) {
      reports.setTaskState(taskId, 'failed', {
        place: placeOf(failed),
        step: failed.kind,
        part: failed.taskPart,
        text: failed.error ?? failed.state,
      })
    } else reports.setTaskState(taskId, sharing.some(task => task.state === 'stopped') ? 'stopped' : 'done')
  }

  function answerCaller(id: string, answer: RunnerAnswer) {
    callers.get(id)?.(answer)
    callers.delete(id)
  }

  function pump() {
    while (start && !quitting) {
      const way = start.makeWay()
      const next = tasks.find(task => task.state === 'queued' && room(task.kind, [...running.values()], way))
      if (!next) return
      begin(next, start, way)
    }
  }

  function begin(task: ExportTask, { runners, lang }: ExportStart, way: MakeWay) {
    const stop = new AbortController()
    const run: Run = { kind: task.kind, stop, ended: Promise.resolve() }
    if (task.kind === 'effect-make') run.way = way
    running.set(task.id, run)
    change(task.id, { state: 'running', startedAt: Date.now(), progress: 0, part: null })

    const span = reports.taskSpan(task.taskId, task.kind, placeOf(task), task.taskPart)
    span.log(task.name)
    save()
    run.ended = work(runners[task.kind], task, contextOf(task, run, span))
      .catch((error): RunnerAnswer => ({ ok: false, error: messageOf(error) }))
      .then(answer => end(task, run, span, answer, lang))
  }

  async function work(runner: Runner | undefined, task: ExportTask, context: RunnerContext) {
    const args =
      givenArguments.get(task.id) ?? asList(JSON.parse(readFileSync(argumentFile(task.id), 'utf8')))
    givenArguments.delete(task.id)
    if (!runner) throw new Error(`nothing runs ${task.kind}`)
    return await runner(args, context)
  }

  function contextOf({ id, taskId, taskPart, own, member }: ExportTask, run: Run, span: TaskSpan) {
    // A runner's late word must not reach the task once it has ended or runs anew.
    const update = (patch: Partial<ExportTask>) => {
      if (running.get(id) !== run) return false
      change(id, patch)
      return true
    }
    let lastThousandth = -1
    const context: RunnerContext = {
      task: id,
      span,
      taskId,
      taskPart,
      signal: run.stop.signal,
      progress(fraction) {
        const thousandth = Math.floor(fraction * 1000)
        if (Number.isNaN(thousandth) || thousandth === lastThousandth) return
        lastThousandth = thousandth
        if (update({ progress: Math.min(1, Math.max(0, fraction)) })) tell()
      },
      part(at, of) {
        lastThousandth = -1
        if (update({ part: { at, of }, progress: 0 })) tell()
      },
      step(name) {
        if (update({ step: name })) tell()
      },
      made(effect, path) {
        if (update({ effect, path })) save()
      },
      exported(facts) {
        if (!own) recordExport(member, facts)
      },
    }
    return context
  }

  function end(task: ExportTask, run: Run, span: TaskSpan, answer: RunnerAnswer, lang: ExportStart['lang']) {
    // A run that the quit ended stays "running" in the file, which the next start reads as interrupted.
    if (quitting && !answer.ok) return
    running.delete(task.id)
    const { id, kind, taskId } = task
    const cancelled = run.stop.signal.aborted && !quitting
    const ended = { endedAt: Date.now(), part: null, step: null }
    if (cancelled) {
      span.end('stopped')
      if (keepsStopped(kind)) change(id, { ...ended, state: 'stopped', error: null })
      else remove(tasks.filter(other => other.id === id))
    } else if (answer.ok) {
      span.end('ok')
      removeArguments(id)
      const { path = null, count = task.count, skipped = [] } = answer
      const result = { path, bytes: path ? fileBytes(path) : null, count, skipped }
      change(id, { ...ended, ...result, state: 'done', progress: 1, error: null, retry: false })
    } else {
      span.end('failed', answer.error)
      change(id, { ...ended, state: 'failed', error: answer.error })
    }
    save()
    if (cancelled && !keepsStopped(kind)) reports.setTaskState(taskId, 'stopped')
    else settle(taskId)
    if (!cancelled) showNotice(task, answer.ok, lang())
    answerCaller(id, cancelled ? cancelledAnswer : answer)
    pump()
  }

  function showNotice(task: ExportTask, ok: boolean, lang: NamesLanguage) {
    if (isHowtoTask(task) || windows.focused()) return
    const onClick = () => windows.all()[0]?.comeForward()
    notify({ ...noticeWords(find(task.id) ?? task, ok, lang), onClick })
  }

  const asQueued = () => ({
    state: 'queued' as const,
    progress: 0,
    part: null,
    createdAt: Date.now(),
    startedAt: null,
    endedAt: null,
    error: null,
    skipped: [],
    member: reports.memberNow(),
  })

  function enqueueExport(meta: ExportMeta, args: unknown[]): { id: string; done: Promise<RunnerAnswer> } {
    const { kind, target, name, count = 1, taskPart = null, local, own } = meta
    const id = randomUUID()
    let retry = true
    try {
      mkdirSync(argumentDir, { recursive: true })
      writeAtomic(argumentFile(id), JSON.stringify(args))
    } catch {
      retry = false // it still runs once, from memory
    }
    const projectId = own ? HOWTO : projectOfTarget(target)
    const task: ExportTask = {
      id,
      kind,
      target,
      name,
      count,
      ...asQueued(),
      path: null,
      bytes: null,
      retry,
      taskId: meta.taskId ?? reports.openTask({ kind, projectId, title: name }),
      taskPart,
      ...(local && { local }),
      ...(own && { own }),
      step: null,
    }
    tasks = [...tasks, task]
    givenArguments.set(id, args)
    const done = new Promise<RunnerAnswer>(resolve => callers.set(id, resolve))
    save()
    settle(task.taskId)
    pump()
    return { id, done }
  }

  function cancelExport(id: string) {
    const task = find(id)
    running.get(id)?.stop.abort()
    if (task?.state !== 'queued') return
    remove([task])
    save()
    if (tasks.some(other => other.taskId === task.taskId)) settle(task.taskId)
    else reports.setTaskState(task.taskId, 'stopped')
    answerCaller(id, cancelledAnswer)
  }

  function retryExport(id: string): boolean {
    const task = find(id)
    if (!task || !hasEnded(task) || task.state === 'done' || !existsSync(argumentFile(id))) return false
    const again: ExportTask = {
      ...task,
      ...asQueued(),
    }
    tasks = [...tasks.filter(other => other !== task), again]
    save()
    settle(task.taskId)
    pump()
    return true
  }

  function clearExports() {
    remove(tasks.filter(hasEnded))
    save()
  }

  /** Hands over what is only there once the subjects above are; no task of an earlier run starts by itself. */
  function startExports(given: ExportStart) {
    start = given
    save()
    pump()
  }

  /** Ends the running work, so that it can clean up; it is "interrupted" at the next start. */
  async function quitExports() {
    quitting = true
    const runs = [...running.values()]
    for (const run of runs) run.stop.abort()
    const patience = new Promise(resolve => setTimeout(resolve, QUIT_WAIT_MS).unref())
    await Promise.race([Promise.all(runs.map(run => run.ended)), patience])
  }

  return {
    startExports,
    enqueueExport,
    listExports: () => [...tasks],
    cancelExport,
    retryExport,
    clearExports,
    quitExports,
  }
}
export type ExportQueue = ReturnType<typeof createExportQueue>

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

function fileBytes(path: string): number | null {
  const stats = statSync(path, { throwIfNoEntry: false })
  return stats?.isFile() ? stats.size : null
}
