// Everything long that a member starts from a screen runs as a task of this queue. It knows nothing of media:
// what a kind of task does comes in as a runner.

import { randomUUID } from 'node:crypto'
import { messageOf } from '../../../shared/narrow'
import { HOWTO, isHowtoTask, projectOfTarget } from '../../../shared/projectIds'
import type { NamesLanguage } from '../../bridge/account'
import type { Push } from '../../bridge/contract'
import type { ExportKind, ExportTask } from '../../bridge/exports'
import type { Shell, ShellWindow } from '../../shell/shell'
import { CANCELLED } from '../base/cancelling'
import { report } from '../base/report'
import { createExportList, endedFields, hasEnded, placeOf, reportState, type TaskEnd } from './exportList'
import { noticeWords } from './exportWords'
import type { ExportFacts } from './records'
import { type MakeWay, type RunningTask, room } from './room'
import type { SpanEnd, TaskReports, TaskSpan } from './taskReports'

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

export type ExportStart = {
  runners: Record<ExportKind, Runner>
  lang: () => NamesLanguage
  makeWay: () => MakeWay
}
export type ExportQueueDeps = {
  userDataDir: string
  reports: Pick<TaskReports, 'memberNow' | 'openTask' | 'setTaskState' | 'taskSpan'>
  recordExport: (who: string | null | undefined, facts: ExportFacts) => void
  push: Push
  notify: Shell['notify']
  windows: { all: () => Pick<ShellWindow, 'comeForward'>[]; focused: () => unknown }
}

const QUIT_WAIT_MS = 3000

/** A stopped export is gone; a make keeps what it has, and goes on from there. */
const keepsStopped = (kind: ExportKind) => kind === 'effect-make'
const cancelledAnswer: RunnerAnswer = { ok: false, error: CANCELLED }
const SPAN_ENDS: Record<TaskEnd['state'], SpanEnd> = { done: 'ok', failed: 'failed', stopped: 'stopped' }

type Run = RunningTask & { stop: AbortController; ended: Promise<void> }

export function createExportQueue(deps: ExportQueueDeps) {
  const { reports, recordExport, notify, windows } = deps
  const list = createExportList(deps.userDataDir, deps.push)
  const running = new Map<string, Run>()
  const callers = new Map<string, (answer: RunnerAnswer) => void>()
  let start: ExportStart | null = null
  let quitting = false

  function pump() {
    while (start && !quitting) {
      const way = start.makeWay()
      const isNext = ({ state, kind }: ExportTask) =>
        state === 'queued' && room(kind, [...running.values()], way)
      const next = list.all().find(isNext)
      if (!next) return
      begin(next, start, way)
    }
  }

  function begin(task: ExportTask, { runners, lang }: ExportStart, way: MakeWay) {
    const { id, kind } = task
    const run: Run = { kind, stop: new AbortController(), ended: Promise.resolve() }
    if (kind === 'effect-make') run.way = way
    running.set(id, run)
    list.change(id, { state: 'running', startedAt: Date.now(), progress: 0, part: null })

    const span = reports.taskSpan(task.taskId, kind, placeOf(task), task.taskPart)
    span.log(task.name)
    list.save()
    run.ended = work(runners[kind], task, contextOf(task, run, span))
      .catch((error): RunnerAnswer => {
        if (!run.stop.signal.aborted) report('Running a task', error)
        return { ok: false, error: messageOf(error) }
      })
      .then(answer => end(task, run, span, answer, lang))
  }

  async function work(runner: Runner | undefined, task: ExportTask, context: RunnerContext) {
    const args = list.kept.take(task.id)
    if (!runner) throw new Error(`nothing runs ${task.kind}`)
    return await runner(args, context)
  }

  function contextOf(task: ExportTask, run: Run, span: TaskSpan): RunnerContext {
    const { id, taskId, taskPart, own, member } = task
    // A runner's late word must not reach the task once it has ended or runs anew.
    const update = (patch: Partial<ExportTask>, show: () => void) => {
      if (running.get(id) !== run) return
      list.change(id, patch)
      show()
    }
    return {
      task: id,
      span,
      taskId,
      taskPart,
      signal: run.stop.signal,
      ...progressOf(patch => update(patch, list.tell)),
      made: (effect, path) => update({ effect, path }, list.save),
      exported(facts) {
        if (!own) recordExport(member, facts)
      },
    }
  }

  function end(task: ExportTask, run: Run, span: TaskSpan, answer: RunnerAnswer, lang: ExportStart['lang']) {
    // A run that the quit ended stays "running" in the file, which the next start reads as interrupted.
    if (quitting && !answer.ok) return
    running.delete(task.id)
    const isStopped = run.stop.signal.aborted && !quitting
    const ended: TaskEnd = isStopped
      ? { state: 'stopped' }
      : answer.ok
        ? { ...answer, state: 'done' }
        : { ...answer, state: 'failed' }
    span.end(SPAN_ENDS[ended.state], ended.state === 'failed' ? ended.error : undefined)
    if (ended.state === 'done') list.kept.drop(task.id)

    const isGone = isStopped && !keepsStopped(task.kind)
    if (isGone) list.remove([task])
    else list.change(task.id, endedFields(ended, task.count))
    list.save()
    if (isGone) reports.setTaskState(task.taskId, 'stopped')
    else tellReport(task.taskId)
    if (!isStopped) showNotice(task, answer.ok, lang())
    answerCaller(task.id, isStopped ? cancelledAnswer : answer)
    pump()
  }

  function tellReport(taskId: string | null) {
    const { state, stuck } = reportState(list.sharing(taskId))
    reports.setTaskState(taskId, state, stuck)
  }

  function answerCaller(id: string, answer: RunnerAnswer) {
    callers.get(id)?.(answer)
    callers.delete(id)
  }

  function showNotice(task: ExportTask, ok: boolean, lang: NamesLanguage) {
    if (isHowtoTask(task) || windows.focused()) return
    const onClick = () => windows.all()[0]?.comeForward()
    notify({ ...noticeWords(list.find(task.id) ?? task, ok, lang), onClick })
  }

  function queue(task: Omit<ExportTask, keyof ReturnType<typeof queuedFields>>) {
    list.append({ ...task, ...queuedFields(reports.memberNow()) })
    list.save()
    tellReport(task.taskId)
    pump()
  }

  function enqueueExport(meta: ExportMeta, args: unknown[]): { id: string; done: Promise<RunnerAnswer> } {
    const { kind, target, name, count = 1, taskPart = null, local, own } = meta
    const id = randomUUID()
    const done = new Promise<RunnerAnswer>(resolve => callers.set(id, resolve))
    const projectId = own ? HOWTO : projectOfTarget(target)
    queue({
      id,
      kind,
      target,
      name,
      count,
      path: null,
      bytes: null,
      retry: list.kept.put(id, args),
      taskId: meta.taskId ?? reports.openTask({ kind, projectId, title: name }),
      taskPart,
      ...(local && { local }),
      ...(own && { own }),
      step: null,
    })
    return { id, done }
  }

  function cancelExport(id: string) {
    const task = list.find(id)
    running.get(id)?.stop.abort()
    if (task?.state !== 'queued') return
    list.remove([task])
    list.save()
    if (list.sharing(task.taskId).length > 0) tellReport(task.taskId)
    else reports.setTaskState(task.taskId, 'stopped')
    answerCaller(id, cancelledAnswer)
  }

  function retryExport(id: string): boolean {
    const task = list.find(id)
    if (!task || !hasEnded(task) || task.state === 'done' || !list.kept.has(id)) return false
    queue(task)
    return true
  }

  /** Ends and removes the tasks of a project that is deleted, also those that could have been tried again. */
  async function dropProject(id: string) {
    const isIts = ({ target, state }: ExportTask) => projectOfTarget(target) === id && state !== 'done'
    const tasks = list.all().filter(isIts)
    if (tasks.length === 0) return
    const runs = tasks.flatMap(task => running.get(task.id) ?? [])
    for (const task of tasks) cancelExport(task.id)
    await Promise.all(runs.map(run => run.ended))
    list.remove(list.all().filter(isIts))
    list.save()
  }

  function clearExports() {
    list.remove(list.all().filter(hasEnded))
    list.save()
  }

  /** Hands over what is only there once the subjects above are; no task of an earlier run starts by itself. */
  function startExports(given: ExportStart) {
    start = given
    list.save()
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
    listExports: () => [...list.all()],
    cancelExport,
    retryExport,
    dropProject,
    clearExports,
    quitExports,
  }
}
export type ExportQueue = ReturnType<typeof createExportQueue>

const queuedFields = (member: string | null) => ({
  state: 'queued' as const,
  progress: 0,
  part: null,
  createdAt: Date.now(),
  startedAt: null,
  endedAt: null,
  error: null,
  skipped: [],
  member,
})

/** Windows hear of progress a thousand times at most, however often a runner tells of it. */
function progressOf(show: (patch: Partial<ExportTask>) => void) {
  let lastThousandth = -1
  return {
    progress(fraction: number) {
      const thousandth = Math.floor(fraction * 1000)
      if (Number.isNaN(thousandth) || thousandth === lastThousandth) return
      lastThousandth = thousandth
      show({ progress: Math.min(1, Math.max(0, fraction)) })
    },
    part(at: number, of: number) {
      lastThousandth = -1
      show({ part: { at, of }, progress: 0 })
    },
    step: (name: string) => show({ step: name }),
  }
}
