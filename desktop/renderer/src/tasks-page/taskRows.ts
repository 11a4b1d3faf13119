// The lines of the tasks page: the queue on this computer, the work on projects, and the runs on the server, each told
// once.

import { plainText } from '../../../../kits/chat-view/plainText'
import type { Project } from '../../../../shared/server/projects'
import type { TaskRun } from '../../../../shared/server/work'
import type { ExportTask } from '../../../bridge/exports'
import { openOutside } from '../components/openOutside'
import { showPack } from '../gallery/store'
import { percent } from '../lib/percent'
import { dateShort } from '../lib/times'
import { stopProject } from '../projects/list/finderCalls'
import { openProject, setState } from '../state/appState'
import { bridge } from '../state/bridge'
import type { ProjectLocal } from '../state/projects'
import { taskShare, type Work } from '../tasks/estimate'
import { isActive } from '../tasks/exports'
import type { Strings } from '../words/tables'
import { lengthText, nameOf, secondsLeft, sizeText, skippedText, taskErrorText } from './taskWords'

/**
 * The id marks the button for the UI and is its key in the row, so it has to differ within one
 * row. What run returns is awaited by the page, which shows a failure as a toast.
 */
export type TaskAction = { id: string; label: string; run: () => unknown }
/**
 * One shape for three sources: queueRow, runRow and projectRow each fill it, so the page draws
 * them alike without knowing where a row came from.
 */
export type TaskListRow = {
  id: string
  name: string
  kind: string
  state: 'running' | 'queued' | 'done' | 'stopped' | 'failed'
  detail: string
  credits: number
  /** Only while a bar shows. */
  progress: number | null
  /** What ended last stands first. */
  at: number
  actions: TaskAction[]
  taskId: string | null
  part: number | null
}

/**
 * Drops what is false, null or empty, so callers can write a condition before a part and no stray
 * dot is left.
 */
const joined = (parts: (string | false | null | undefined)[]) => parts.filter(Boolean).join(' · ')
/**
 * A task that ended before it started to run has no start time and shows the date alone. From 1 to
 * 61,001 ms is 61 seconds, which reads as 1 minute.
 */
const endText = (t: Strings, startedMs: number | null, endedMs: number) => [
  dateShort(endedMs),
  startedMs !== null && t.tasks.took(lengthText(t, (endedMs - startedMs) / 1000)),
]

/** The server's side of a make in the queue. */
export const runsOf = ({ kind, taskId, taskPart }: ExportTask, runs: readonly TaskRun[]) =>
  kind === 'effect-make' && taskId !== null
    ? runs.filter(
        run => run.kind === 'make' && run.taskId === taskId && (run.part ?? null) === (taskPart ?? null),
      )
    : []

function queueRow(t: Strings, task: ExportTask, nowMs: number, credits: number): TaskListRow {
  const { id, kind, state, createdAt, endedAt, taskId, taskPart } = task
  // An interrupted task takes the look of a failed one, as rows have no such state. Its detail and
  // actions are made from the task itself, so they still tell the two apart.
  const shown = state === 'interrupted' ? 'failed' : state
  return {
    id,
    name: nameOf(t, task),
    kind: t.exports.kinds[kind],
    state: shown,
    detail: queueDetail(t, task, nowMs),
    credits,
    progress: state === 'running' ? taskShare(task) : null,
    at: isActive(task) ? createdAt : (endedAt ?? createdAt),
    actions: queueActions(t, task),
    taskId,
    part: taskPart,
  }
}

/**
 * A finished task without an end time is dated by its creation.
 */
function queueDetail(t: Strings, task: ExportTask, nowMs: number): string {
  const { state, kind, part, startedAt, createdAt, bytes, effect } = task
  const endedMs = task.endedAt ?? createdAt
  switch (state) {
    case 'queued':
      return t.exports.queued
    case 'running': {
      // Makes get no time left, only their share and part.
      const left = kind === 'effect-make' ? null : secondsLeft(task, nowMs)
      return joined([
        `${percent(taskShare(task))}%`,
        part && t.exports.part(part.at, part.of),
        left !== null && t.exports.left(lengthText(t, left)),
      ])
    }
    case 'done':
      return joined([
        ...endText(t, startedAt, endedMs),
        bytes !== null && sizeText(bytes),
        skippedText(t, task),
      ])
    case 'interrupted':
      return joined([dateShort(endedMs), t.exports.interrupted])
    case 'stopped':
      return joined([dateShort(endedMs), effect ? t.exports.stoppedWith : t.tasks.stopped])
    case 'failed':
      return joined([dateShort(endedMs), t.exports.failed(taskErrorText(t, task))])
  }
}

function queueActions(t: Strings, { id, state, effect, path, retry }: ExportTask): TaskAction[] {
  // Gives a list, empty without an effect, so that it can be spread before the other actions.
  const open = (label: string): TaskAction[] =>
    effect ? [{ id: 'export-task-open', label, run: () => showPack(effect) }] : []
  const stop = (label: string) => ({ id: 'export-task-stop', label, run: () => bridge().exportCancel(id) })
  switch (state) {
    case 'queued':
      return [stop(t.exports.cancel)]
    case 'running':
      return [...open(t.exports.openSoFar), stop(t.exports.stop)]
    case 'done':
      // An effect goes before a file: with both, the row opens the effect. With neither, a
      // finished task has no button.
      if (effect) return open(t.exports.openEffect)
      return path
        ? [{ id: 'export-task-show', label: t.showInFinder, run: () => openOutside(bridge().showFile(path)) }]
        : []
    case 'failed':
    case 'interrupted':
    case 'stopped': {
      // The same call serves both labels: a stopped task goes on, a failed or interrupted one is
      // tried again. It is offered only where the task allows a retry.
      const label = state === 'stopped' ? t.exports.goOn : t.exports.retry
      const again = { id: 'export-task-retry', label, run: () => bridge().exportRetry(id) }
      return [...open(t.exports.openSoFar), ...(retry ? [again] : [])]
    }
  }
}

function runRow(t: Strings, run: TaskRun, project: Project | undefined, work: Work | undefined): TaskListRow {
  const { id, kind, state, title, projectName, credits, createdAt, endedAt, taskId, part } = run
  const isRunning = state === 'running'
  // Estimates are kept by project, and a make doesn't take its project's: it says in words that
  // the AI is working and shows no bar.
  const estimate = isRunning && kind !== 'make' ? work : undefined
  const endedMs = endedAt ?? createdAt
  // Functions, so that only the text of the run's own state is put together.
  const details = {
    running: () => (estimate ? `${percent(estimate.p)}%` : t.tasks.aiWorking),
    done: () => joined(endText(t, createdAt, endedMs)),
    stopped: () => joined([dateShort(endedMs), t.tasks.stopped]),
    failed: () => joined([dateShort(endedMs), t.tasks.failed]),
  }
  // The name falls back step by step: the run's title as plain text, the project's present name,
  // the name stored with the run, and last the words for a project that is gone.
  return {
    id,
    name: plainText(title) || project?.name || projectName || t.tasks.projectGone,
    kind: t.tasks.kinds[kind],
    state,
    detail: details[state](),
    credits,
    progress: estimate?.p ?? null,
    at: isRunning ? createdAt : endedMs,
    actions: projectActions(t, project, isRunning, kind),
    taskId,
    part,
  }
}

/** Work on a project that no run of the server stands for yet. */
function projectRow(t: Strings, project: Project, local: ProjectLocal, work: Work | undefined): TaskListRow {
  // The prefix keeps this id apart from the ids of runs and tasks. The time can be 0 because
  // active rows aren't sorted by it, and the credits are 0 because they are counted on runs.
  return {
    id: `project-${project.id}`,
    name: project.name,
    kind: t.tasks.kinds[work?.kind === 'find' ? 'segments' : project.hub],
    state: 'running',
    detail: work ? `${percent(work.p)}%` : '',
    credits: 0,
    progress: work?.p ?? null,
    at: 0,
    actions: projectActions(t, project, true, project.hub),
    taskId: local.task ?? null,
    part: null,
  }
}

function projectActions(
  t: Strings,
  project: Project | undefined,
  isRunning: boolean,
  kind: TaskRun['kind'],
): TaskAction[] {
  // Without its project a run has nothing to open or stop, so the row has no buttons.
  if (!project) return []
  const open = () => openProject(project.id)
  if (!isRunning) return [{ id: 'task-open-project', label: t.chatOpenProject, run: open }]
  // Running work other than a make is stopped for the project as a whole, not by run. A make leads
  // to the chat instead.
  if (kind !== 'make') return [{ id: 'task-stop', label: t.exports.stop, run: () => stopProject(project) }]
  const openChat = () => {
    open()
    setState({ chatOpen: true })
  }
  return [{ id: 'task-open-chat', label: t.tasks.openChat, run: openChat }]
}

export type TaskSources = {
  tasks: readonly ExportTask[]
  runs: readonly TaskRun[]
  projects: readonly Project[]
  local: Readonly<Record<string, ProjectLocal>>
  works: ReadonlyMap<string, Work>
  nowMs: number
}

/**
 * Builds the rows from the queue first, then the runs that no queue row stands for, then the
 * projects that no such run stands for. The order matters, as each step leaves out what the one
 * before has told.
 */
export function taskLists(t: Strings, { tasks, runs, projects, local, works, nowMs }: TaskSources) {
  const byId = new Map(projects.map(project => [project.id, project]))
  // Runs that a queue row already stands for. Their credits are added up in that row, so showing
  // them again would count the cost twice in the page's sum.
  const told = new Set<string>()
  const queue = tasks.map(task => {
    const own = runsOf(task, runs)
    for (const { id } of own) told.add(id)
    return queueRow(
      t,
      task,
      nowMs,
      own.reduce((sum, { credits }) => sum + credits, 0),
    )
  })
  const alone = runs.filter(({ id }) => !told.has(id))
  const runRows = alone.map(run =>
    runRow(t, run, byId.get(run.projectId ?? ''), works.get(run.projectId ?? '')),
  )
  // Only running work other than makes stands for its project. A make doesn't say what else the
  // project is doing, so it must not take away the project's own row.
  const onServer = new Set(
    alone
      .filter(({ state, kind }) => state === 'running' && kind !== 'make')
      .map(({ projectId }) => projectId),
  )
  // A project counts as at work when this computer has a step for it or the server calls it
  // running; either is enough.
  const here = projects
    .filter(({ id, status }) => (local[id]?.step || status === 'running') && !onServer.has(id))
    .map(project => projectRow(t, project, local[project.id] ?? {}, works.get(project.id)))
  const of = (rows: readonly TaskListRow[], state: TaskListRow['state']) =>
    rows.filter(row => row.state === state)
  const isEnded = ({ state }: TaskListRow) => state !== 'running' && state !== 'queued'
  // Running work comes first and waiting tasks last, each group in the order of its source. The
  // ended rows are sorted in the new array that filter makes, so the lists above stay as they are;
  // rows with the same time keep queue before runs.
  return {
    active: [...of(queue, 'running'), ...here, ...of(runRows, 'running'), ...of(queue, 'queued')],
    ended: [...queue, ...runRows].filter(isEnded).sort((left, right) => right.at - left.at),
  }
}
