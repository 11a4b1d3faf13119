// The member's runs on the server: what the AI does or did, and what it cost.

import { useEffect, useMemo } from 'react'
import { isRecord } from '../../../../shared/narrow'
import type { TaskRun } from '../../../../shared/server/work'
import { refreshCredits } from '../credits/credits'
import { api } from '../state/api'
import { getState, useStore } from '../state/appState'
import { createStore } from '../state/createStore'
import { readKept, writeKept } from '../state/kept'
import { useProjects } from '../state/projects'
import { isActive, useExports } from './exports'

const POLL_MS = 3000
/** Runs that ended no later than this are cleared, for each member on this computer. */
const clearedKey = (member: string) => `lumaquill.tasks.cleared.${member}`

const store = createStore<{ member: string | null; runs: readonly TaskRun[]; clearedMs: number }>({
  member: null,
  runs: [],
  clearedMs: 0,
})

const clearedAt = (member: string) => Number(readKept(clearedKey(member))) || 0

export async function loadTaskRuns() {
  const member = getState().member?.id
  if (!member) return
  let tasks: TaskRun[]
  try {
    const answer = await api('GET', '/api/tasks')
    tasks = Array.isArray(answer.tasks) ? answer.tasks.filter(isRecord) : []
  } catch {
    return // the last list stays until the next try
  }
  if (getState().member?.id !== member) return
  const before = store.get()
  const running = new Set(tasks.filter(({ state }) => state === 'running').map(({ id }) => id))
  const hasEnded =
    before.member === member && before.runs.some(({ id, state }) => state === 'running' && !running.has(id))
  store.set({ member, runs: tasks, clearedMs: clearedAt(member) })
  if (hasEnded) void refreshCredits()
}

const NO_RUNS: readonly TaskRun[] = []

/** What runs, and what ended since the member last cleared the list. */
export function useTaskRuns(): readonly TaskRun[] {
  const member = useStore(state => state.member?.id)
  const { member: owner, runs, clearedMs } = store.use()
  return useMemo(
    () =>
      !member || owner !== member
        ? NO_RUNS
        : runs.filter(({ state, endedAt }) => state === 'running' || (endedAt ?? 0) > clearedMs),
    [member, owner, runs, clearedMs],
  )
}

/** Hides all runs that have ended. */
export function clearRuns() {
  const { member, runs } = store.get()
  if (!member || member !== getState().member?.id) return
  const clearedMs = Math.max(0, ...runs.map(({ endedAt }) => endedAt ?? 0))
  writeKept(clearedKey(member), clearedMs)
  store.set({ clearedMs })
}

/** Keeps the list up to date for as long as the window is shown. */
export function useWatchTaskRuns() {
  const member = useStore(state => state.member?.id)
  const exports = useExports()
  const { runs } = store.use()
  const working = useProjects(({ projects, local }) =>
    projects
      .filter(({ id, status }) => status === 'running' || local[id]?.step === 'looking')
      .map(({ id }) => id)
      .join(),
  )
  const makes = exports
    .filter(task => task.kind === 'effect-make' && isActive(task))
    .map(({ id, state }) => `${id}:${state}`)
    .join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: work that begins or ends here changes the server's list
  useEffect(() => void loadTaskRuns(), [member, working, makes])
  useEffect(() => {
    const load = () => void loadTaskRuns()
    addEventListener('focus', load)
    return () => removeEventListener('focus', load)
  }, [])
  const isBusy = makes !== '' || runs.some(({ state }) => state === 'running')
  useEffect(() => {
    if (!isBusy) return
    const timer = setInterval(() => void loadTaskRuns(), POLL_MS)
    return () => clearInterval(timer)
  }, [isBusy])
}
