import { createFinderRuns } from '../finder/finderRuns'
import type { Services } from './services'
import type { Jobs } from './startJobs'
import type { Projects } from './startProjects'

/** What the finders of videos and pictures share: a project has one run at a time, whichever finder it is of. */
export function startFinderRuns({ shell, client }: Services, { reports }: Jobs, projects: Projects) {
  const runs = createFinderRuns({ projects, reports, call: client.callServer, push: shell.bridge.push })
  projects.beforeForgetting(runs.stop)
  return runs
}
