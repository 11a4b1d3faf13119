// How far the work on a project has come, as one number that never goes back while the work lasts. Steps on this
// computer tell their progress; the server's AI tells none, so its share is guessed from how long it usually takes.
import type { Project } from '../../../../shared/server/projects'
import type { ExportTask } from '../../../bridge/exports'
import type { ProjectLocal } from '../state/projects'
import { isPicture } from '../state/projects'
import { isActive } from './exports'
import { curve, notePace, type PaceKind, usualSeconds } from './pace'

export type Work = { kind: 'find' | 'extract' | 'add'; p: number }

/** The share of the whole work that each step covers. No step reaches the end before the work has. */
const SPANS: Record<PaceKind, Record<string, readonly [from: number, to: number]>> = {
  find: { scan: [0, 0.25], upload: [0.25, 0.4], looking: [0.4, 0.97] },
  extract: {
    frames: [0, 0.08],
    audio: [0.08, 0.1],
    model: [0.1, 0.18],
    transcribe: [0.1, 0.22],
    upload: [0.22, 0.45],
    ai: [0.45, 0.97],
  },
  add: {
    audio: [0, 0.08],
    model: [0.08, 0.25],
    transcribe: [0.08, 0.35],
    upload: [0.35, 0.4],
    ai: [0.4, 0.97],
  },
  picture: {
    scan: [0, 0.06],
    upload: [0.06, 0.1],
    looking: [0.1, 0.52],
    cut: [0.52, 0.58],
    complete: [0.58, 0.9],
  },
}
/** Where a picture's elements are found; making them fills the rest. */
const PICTURE_FOUND = 0.9
const MAKING_FROM = 0.1
const FIND_STEPS = ['scan', 'looking', 'cut', 'complete']
const THINKING_STEPS = ['ai', 'looking', 'complete']
const UNTOLD_STEP_SECONDS = 6

export function share(
  kind: PaceKind,
  step: string,
  counted: number | undefined,
  seconds: number,
  usual: number,
): number {
  const [from, to] = SPANS[kind][step] ?? [0, 0]
  const fraction = THINKING_STEPS.includes(step)
    ? curve(seconds, usual)
    : counted
      ? Math.min(1, counted)
      : curve(seconds, UNTOLD_STEP_SECONDS)
  return from + (to - from) * fraction
}

/** The task that stands for the making of each style: one under way, else the newest. */
export function makeTasksOf(tasks: ExportTask[], projectId: string): Map<string, ExportTask> {
  const made = new Map<string, ExportTask>()
  const start = `${projectId}#`
  for (const task of tasks) {
    if (task.kind !== 'effect-make' || !task.target.startsWith(start)) continue
    const style = task.target.slice(start.length)
    const other = made.get(style)
    if (!other || isActive(task) || (!isActive(other) && task.createdAt >= other.createdAt))
      made.set(style, task)
  }
  return made
}

const furthest = new Map<string, number>()

/** The highest share so far under this key. Null forgets the key. */
export function forward(key: string, p: number | null): number {
  if (p === null) {
    furthest.delete(key)
    return 0
  }
  const far = Math.max(p, furthest.get(key) ?? 0)
  furthest.set(key, far)
  return far
}

export function taskShare({ id, state, progress, startedAt }: ExportTask): number {
  if (state === 'queued') return 0
  return state === 'running' ? forward(`task:${id}:${startedAt ?? 0}`, progress) : 1
}

const runningSince = new Map<string, number>()
const finding = new Set<string>()

function noteRun({ id, hub, status }: Project, now: number) {
  const since = runningSince.get(id)
  if (status === 'running') {
    if (since === undefined) runningSince.set(id, now)
  } else if (since !== undefined) {
    notePace(hub === 'add' ? 'add' : 'extract', (now - since) / 1000)
    runningSince.delete(id)
  }
}

// Both steps of the finder upload, so an upload goes on being what the step before it was.
function noteStep(id: string, step: string | undefined) {
  if (step && FIND_STEPS.includes(step)) finding.add(id)
  else if (step !== 'upload') finding.delete(id)
}

/** Null when nothing works on the project. `tasks` needs to hold only what belongs to it. */
export function workOf(
  project: Project,
  local: ProjectLocal,
  tasks: ExportTask[],
  queuing: boolean,
  now: number,
): Work | null {
  const { id, hub, status } = project
  const key = (kind: PaceKind) => `project:${id}:${kind}`
  const picture = isPicture(project)
  noteRun(project, now)
  noteStep(id, local.step)

  if (local.step || status === 'running') {
    const kind = hub === 'add' ? 'add' : finding.has(id) ? 'find' : 'extract'
    const step = local.step ?? 'ai'
    const since = (local.step ? local.since : runningSince.get(id)) ?? now
    const shareOf = (pace: PaceKind) =>
      share(pace, step, local.progress, (now - since) / 1000, usualSeconds(pace))
    if (!picture) return { kind, p: forward(key(kind), shareOf(kind)) }
    return { kind, p: forward(key('picture'), kind === 'find' ? shareOf('picture') : PICTURE_FOUND) }
  }

  const makes = [...makeTasksOf(tasks, id).values()]
  if (queuing || makes.some(isActive)) {
    const batch = makes.filter(task => isActive(task) || (task.taskId !== null && task.taskId === local.task))
    const mean = batch.reduce((sum, task) => sum + taskShare(task), 0) / Math.max(1, batch.length)
    const [name, from]: [PaceKind, number] = picture ? ['picture', PICTURE_FOUND] : ['extract', MAKING_FROM]
    return { kind: 'extract', p: forward(key(name), from + (1 - from) * mean) }
  }

  for (const kind of ['find', 'extract', 'add', 'picture'] as const) forward(key(kind), null)
  return null
}
