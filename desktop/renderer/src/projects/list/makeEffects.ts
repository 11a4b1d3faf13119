// Asks the core to make effects of found styles. The making itself is a task of the export queue.
import { useEffect, useState } from 'react'
import { plainText } from '../../../../../kits/chat-view/plainText'
import type { ExportTask, QueueAnswer } from '../../../../bridge/exports'
import type { GetHubResult } from '../../../../bridge/videoResult'
import { storedAi } from '../../ai/chatAi'
import { api } from '../../state/api'
import { bridge } from '../../state/bridge'
import { onForgotten } from '../../state/member'
import { getProjects, isMade, resolveNames, setQueuing, subscribeProjects } from '../../state/projects'
import { makeTasksOf } from '../../tasks/estimate'
import { exportsNow, isActive } from '../../tasks/exports'
import { stringsFor } from '../../words/useStrings'

/** Asking again for a style that is being made, or that was stopped, makes nothing twice. */
export function makeEffect(id: string, style: string, title: string): Promise<QueueAnswer> {
  const names = resolveNames()
  const plain = plainText(title)
  const words = stringsFor(names).fx.makeMessage(plain)
  return bridge().makeEffect(id, style, plain, names, words, storedAi('extract'))
}

/** Asks for each style of the project's result, one after the other. */
export async function makeAll(id: string, signal?: AbortSignal) {
  const { result } = await api<{ result?: GetHubResult | null }>(
    'GET',
    `/api/projects/${encodeURIComponent(id)}`,
  ).catch(() => ({ result: null }))
  for (const { id: style, title } of result?.styles ?? []) {
    if (signal?.aborted) return
    const answer = await makeEffect(id, style, title)
    // Stopped while the core queued it.
    if (signal?.aborted && answer.ok) void bridge().exportCancel(answer.task)
  }
}

/** By project: the `updatedAt` that it had when its second step began. */
const waiting = new Map<string, number>()
/** The projects whose styles are being asked for. */
const asking = new Map<string, AbortController>()
let stopWatching: (() => void) | null = null
onForgotten(() => {
  waiting.clear()
  for (const pass of asking.values()) pass.abort()
})

/** Waits for the project's next result and then asks for an effect of each of its styles. */
export function makeAfterExport(id: string) {
  const project = getProjects().projects.find(project => project.id === id)
  waiting.set(id, project?.updatedAt ?? 0)
  stopWatching ??= subscribeProjects(startDue)
  setQueuing(id, true)
}

/** Ends that wait, and a pass that still asks for effects. */
export function dropAfterExport(id: string) {
  waiting.delete(id)
  asking.get(id)?.abort()
  setQueuing(id, false)
}

/** Ends the making of the project's effects: what is asked for, what waits and what runs. */
export async function stopMakes(id: string) {
  dropAfterExport(id)
  const tasks = [...makeTasksOf(exportsNow(), id).values()].filter(isActive)
  await Promise.all(tasks.map(task => bridge().exportCancel(task.id)))
}

function startDue() {
  const { projects, local } = getProjects()
  const due = projects.filter(project => {
    const updatedAt = waiting.get(project.id)
    const isNew = updatedAt !== undefined && project.updatedAt !== updatedAt
    return isNew && isMade(project) && project.status !== 'running' && !local[project.id]?.step
  })
  // All leave the list before the first pass begins: asking changes the store, which calls this again.
  for (const { id } of due) waiting.delete(id)
  for (const { id } of due) void startPass(id)
  if (waiting.size === 0) {
    stopWatching?.()
    stopWatching = null
  }
}

async function startPass(id: string) {
  const pass = new AbortController()
  asking.set(id, pass)
  try {
    await makeAll(id, pass.signal)
  } catch {
    // The core is gone; the buttons ask again.
  } finally {
    if (asking.get(id) === pass) asking.delete(id)
    if (!pass.signal.aborted && !waiting.has(id)) setQueuing(id, false)
  }
}

/** The make is under way, or ended without an effect and can be taken up again. */
export const goesOn = (task: Pick<ExportTask, 'state' | 'retry'>) =>
  isActive(task) || (task.state !== 'done' && task.retry)

/** Whether effects are made by the AI on this computer; null until that is known. */
export function useLocalMake(): boolean | null {
  const [ready, setReady] = useState<boolean | null>(null)
  useEffect(() => {
    let live = true
    const ask = () =>
      bridge()
        .localMakeReady()
        .catch(() => false)
        .then(answer => live && setReady(answer))
    void ask()
    const stop = bridge().onLocalAiChanged(() => void ask())
    return () => {
      live = false
      stop()
    }
  }, [])
  return ready
}
