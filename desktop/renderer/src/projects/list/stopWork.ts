import { toast } from 'sonner'
import type { Project } from '../../../../../shared/server/projects'
import { getProjects } from '../../state/projects'
import { useFailureOf, useStrings } from '../../words/useStrings'
import { stopProject } from './finderCalls'
import { stopMakes } from './makeEffects'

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
