import { toast } from 'sonner'
import type { Project } from '../../../bridge/contract'
import { bridge } from '../bridge'
import { makeTasksOf } from '../tasks/estimate'
import { exportsNow, isActive } from '../tasks/exports'
import { useFailureOf, useStrings } from '../words/useStrings'
import { stopProject } from './finderCalls'
import { dropAfterExport } from './places'
import { getProjects } from './store'

/** Ends the making of the project's effects: what is asked for, what waits and what runs. */
export async function stopMakes(id: string) {
  dropAfterExport(id)
  const tasks = [...makeTasksOf(exportsNow(), id).values()].filter(isActive)
  await Promise.all(tasks.map(task => bridge().exportCancel(task.id)))
}

/** Stops whatever works on the project now, on this computer or on the server. */
export async function stopWork(project: Project) {
  const { projects, local } = getProjects()
  const isRunning = projects.some(({ id, status }) => id === project.id && status === 'running')
  if (local[project.id]?.step || isRunning) await stopProject(project)
  else await stopMakes(project.id)
}

/** For a stop button; a refused stop is told. */
export function useStopWork(project: Project) {
  const t = useStrings()
  const failureOf = useFailureOf()
  return () => void stopWork(project).catch(error => toast.error(failureOf(error, t.failures.offline)))
}
