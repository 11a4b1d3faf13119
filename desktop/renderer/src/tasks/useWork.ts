// The work on every project, worked out once for the whole page however many places show it.

import { useSyncExternalStore } from 'react'
import { projectOfTarget } from '../../../../shared/projectIds'
import type { ExportTask } from '../../../bridge/exports'
import { getProjects, subscribeProjects } from '../state/projects'
import { type Work, workOf } from './estimate'
import { exportsNow, isActive, subscribeExports } from './exports'

const TICK_MS = 250

type Works = ReadonlyMap<string, Work>
let works: Works = new Map()
/**
 * The project state and export list that the works were last made from, compared by identity.
 */
let workedOutFrom: unknown[] = []
let timer: ReturnType<typeof setInterval> | null = null
let stopFollowing: (() => void)[] = []
const listeners = new Set<() => void>()

/**
 * Calls workOf, which remembers runs and furthest shares as it goes, so this is more than a plain
 * read. Tasks are grouped by project first, as workOf expects only a project's own.
 */
function estimate(): Works {
  const { projects, local, queuing } = getProjects()
  const tasksOf = new Map<string, ExportTask[]>()
  for (const task of exportsNow()) {
    if (task.kind !== 'effect-make') continue
    const id = projectOfTarget(task.target)
    if (!id) continue
    const tasks = tasksOf.get(id)
    if (tasks) tasks.push(task)
    else tasksOf.set(id, [task])
  }
  const now = Date.now()
  const next = new Map<string, Work>()
  for (const project of projects) {
    const { id } = project
    const work = workOf(project, local[id] ?? {}, tasksOf.get(id) ?? [], id in queuing, now)
    if (!work) continue
    const before = works.get(id)
    // An unchanged work keeps its old object, so a component that reads one project does not
    // render again because another one moved.
    next.set(id, before?.kind === work.kind && before.p === work.p ? before : work)
  }
  const isSame = next.size === works.size && [...next].every(([id, work]) => works.get(id) === work)
  return isSame ? works : next
}

/**
 * React calls this on render and needs the same map back while nothing changed; a fresh one each
 * time would make it render without end.
 */
function worksNow(): Works {
  const from = [getProjects(), exportsNow()]
  if (from.some((value, index) => value !== workedOutFrom[index])) {
    workedOutFrom = from
    works = estimate()
  }
  return works
}

const tell = () => {
  // Goes over a copy, since a listener may subscribe or unsubscribe while it is being told.
  for (const listener of [...listeners]) listener()
}

function follow() {
  const before = works
  if (worksNow() !== before) tell()
  // The clock runs only while there is work to move; ??= keeps a second timer from starting beside
  // the first.
  const busy = works.size > 0 || exportsNow().some(task => task.kind === 'effect-make' && isActive(task))
  if (busy) timer ??= setInterval(tick, TICK_MS)
  else stopTimer()
}

function tick() {
  const before = works
  // Passes by the check in worksNow: guessed shares grow with time alone, while projects and
  // exports stay the same.
  works = estimate()
  if (works !== before) tell()
}

function stopTimer() {
  if (timer !== null) clearInterval(timer)
  timer = null
}

function subscribe(listener: () => void) {
  listeners.add(listener)
  // The first listener starts following both stores and the last one to leave stops that and the
  // timer, however many components are mounted between.
  if (listeners.size === 1) {
    stopFollowing = [subscribeProjects(follow), subscribeExports(follow)]
    // Catches up at once with what changed while nobody listened, and starts the timer if work is
    // already under way.
    follow()
  }
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    for (const stop of stopFollowing) stop()
    stopTimer()
  }
}

/** By project id; a project without work is not in it. */
export const useWork = (): Works => useSyncExternalStore(subscribe, worksNow)
export const useWorkOf = (id: string): Work | null =>
  useSyncExternalStore(subscribe, () => worksNow().get(id) ?? null)
