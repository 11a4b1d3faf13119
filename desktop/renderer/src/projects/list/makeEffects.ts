// Asks the core to make effects of found styles. The making itself is a task of the export queue.
import { useEffect, useState } from 'react'
import { plainText } from '../../../../../kits/chat-view/plainText'
import { pathTo } from '../../../../../shared/server/pathTo'
import type { ExportTask, QueueAnswer } from '../../../../bridge/exports'
import type { GetHubResult } from '../../../../bridge/videoResult'
import { storedAi } from '../../ai/chatAi'
import { api } from '../../state/api'
import { bridge } from '../../state/bridge'
import { KEPT, keptById } from '../../state/kept'
import { onBack, onForgotten } from '../../state/member'
import { getProjects, isMade, resolveNames, setQueuing, subscribeProjects } from '../../state/projects'
import { makeTasksOf } from '../../tasks/estimate'
import { exportsNow, isActive } from '../../tasks/exports'
import { stringsFor } from '../../words/useStrings'
import { loadProjects } from './loadProjects'

/** Asking again for a style that is being made, or that was stopped, makes nothing twice. */
export function makeEffect(id: string, style: string, title: string): Promise<QueueAnswer> {
  const names = resolveNames()
  const plain = plainText(title)
  const words = stringsFor(names).fx.makeMessage(plain)
  return bridge().makeEffect(id, style, plain, names, words, storedAi('extract'))
}

/** Asks for each style of the project's result, one after the other. */
export async function makeAll(id: string, signal?: AbortSignal) {
  const { result } = await api('GET', pathTo('/api/projects/:id', { id }))
  for (const { id: style, title } of (result as GetHubResult | null | undefined)?.styles ?? []) {
    if (signal?.aborted) return
    const answer = await makeEffect(id, style, title)
    // Stopped while the core queued it.
    if (signal?.aborted && answer.ok) void bridge().exportCancel(answer.task)
  }
}

/** By project: the `updatedAt` that it had when its second step began. */
const waiting = new Map<string, number>()
/** The same until every style was asked for: the page may be loaded anew before. */
const promised = keptById(KEPT.toMake)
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
  const updatedAt = project?.updatedAt ?? 0
  promised.write(id, updatedAt)
  waitForResult(id, updatedAt)
}

function waitForResult(id: string, updatedAt: number) {
  waiting.set(id, updatedAt)
  stopWatching ??= subscribeProjects(startDue)
  setQueuing(id, true)
}

/** Keeps what an earlier page promised. The steps that run must be known by now. */
export async function resumeMakes() {
  const left = Object.entries(promised.all()).filter(([id]) => !waiting.has(id) && !asking.has(id))
  if (left.length === 0) return
  await loadProjects()
  const { projects, local } = getProjects()
  for (const [id, updatedAt] of left) {
    const project = projects.find(project => project.id === id)
    // Without a newer result the step ended together with the application.
    const isOn = project && (local[id]?.step || (isMade(project) && project.updatedAt !== updatedAt))
    if (isOn) waitForResult(id, Number(updatedAt))
    else promised.drop(id)
  }
  startDue()
}

onBack(() => void resumeMakes().catch(() => {}))

/** Ends that wait, and a pass that still asks for effects. */
export function dropAfterExport(id: string) {
  waiting.delete(id)
  promised.drop(id)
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
    if (!waiting.has(id)) promised.drop(id)
  } catch {
    // The core or the server is gone. It is tried again once they are back, and the buttons ask too.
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
