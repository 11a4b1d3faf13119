// The page's copy of the core's export queue.
import { useSyncExternalStore } from 'react'
import type { ExportKind, ExportTask } from '../../../bridge/exports'
import { bridge } from '../state/bridge'
import { createStore } from '../state/createStore'

const store = createStore({ tasks: [] as ExportTask[] })
let following = false

/** The core is asked once; from then on every change is pushed, in order with its answers. */
function follow() {
  if (following) return
  following = true
  const keep = (tasks: ExportTask[]) => store.set({ tasks })
  bridge().onExports(keep)
  bridge()
    .exportsList()
    .then(keep)
    .catch(() => {})
}

export function subscribeExports(listener: () => void) {
  follow()
  return store.subscribe(listener)
}
export const exportsNow = () => store.get().tasks

export const isActive = ({ state }: Pick<ExportTask, 'state'>) => state === 'queued' || state === 'running'

const of = (tasks: ExportTask[], target: string, kinds: readonly ExportKind[]) =>
  tasks.filter(task => task.target === target && kinds.includes(task.kind))

/** The running task of a target, else the one that waits first. */
export function activeExport(tasks: ExportTask[], target: string, kinds: readonly ExportKind[]) {
  const active = of(tasks, target, kinds).filter(isActive)
  return active.find(({ state }) => state === 'running') ?? active[0] ?? null
}

/** The task of a target that ended last. */
export const lastExport = (tasks: ExportTask[], target: string, kinds: readonly ExportKind[]) =>
  of(tasks, target, kinds)
    .filter(task => !isActive(task))
    .reduce<ExportTask | null>(
      (last, task) => (last && (last.endedAt ?? 0) >= (task.endedAt ?? 0) ? last : task),
      null,
    )

export const useExports = (): ExportTask[] => useSyncExternalStore(subscribeExports, exportsNow)
export const useActiveExport = (target: string, kinds: readonly ExportKind[]) =>
  activeExport(useExports(), target, kinds)
export const useLastExport = (target: string, kinds: readonly ExportKind[]) =>
  lastExport(useExports(), target, kinds)
