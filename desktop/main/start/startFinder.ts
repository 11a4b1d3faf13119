import { systemVersion } from '../../../shared/node/platform'
import { finderHandlers } from '../finder/finderHandlers'
import type { FinderRuns } from '../finder/finderRuns'
import { createVideoFinder } from '../finder/videoFinder'
import type { Pictures } from '../pictures/createPictures'
import type { Services } from './services'
import type { Jobs } from './startJobs'
import type { Media } from './startMedia'
import type { Projects } from './startProjects'

/** The two steps that find the effects of a video. */
export function startFinder(
  { shell, client }: Services,
  { reports }: Jobs,
  projects: Projects,
  media: Media,
  runs: FinderRuns,
  pictures: Pick<Pictures, 'shownElements'>,
) {
  const finder = createVideoFinder({
    projects,
    runs,
    reports,
    shownElements: pictures.shownElements,
    speech: media.speech,
    call: client.callServer,
    upload: client.uploadServer,
    app: shell.app.version,
    os: systemVersion(),
  })
  return {
    isPicture: runs.isPicture,
    savedSegments: finder.savedSegments,
    handlers: finderHandlers(finder, runs),
  }
}
export type Finder = ReturnType<typeof startFinder>
