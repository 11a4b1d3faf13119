import { systemVersion } from '../../../shared/node/platform'
import { finderHandlers } from '../finder/finderHandlers'
import { createFinderRuns } from '../finder/finderRuns'
import { createVideoFinder } from '../finder/videoFinder'
import type { Frame } from './services'
import type { Jobs } from './startJobs'
import type { Media } from './startMedia'
import type { Projects } from './startProjects'

/** The two steps that find the effects of a video. */
export function startFinder({ shell, client }: Frame, { reports }: Jobs, projects: Projects, media: Media) {
  const runs = createFinderRuns({ projects, reports, call: client.callServer, push: shell.bridge.push })
  const finder = createVideoFinder({
    projects,
    runs,
    reports,
    shownElements: () => null,
    speech: media.speech,
    call: client.callServer,
    upload: client.uploadServer,
    app: shell.app.version,
    os: systemVersion(),
  })
  return {
    isPicture: runs.isPicture,
    savedSegments: finder.savedSegments,
    handlers: finderHandlers(finder, runs, async () => null),
  }
}
export type Finder = ReturnType<typeof startFinder>
