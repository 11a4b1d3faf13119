import type { FoundElements } from '../../bridge/found'
import type { Hub } from '../../bridge/projects'
import type { CallServer, UploadServer } from '../base/serverCall'
import type { TaskReports } from '../jobs/taskReports'
import type { createSpeech } from '../media/speech'
import type { FinderRuns } from './finderRuns'
import { createFirstStep } from './firstStep'
import { createSecondStep } from './secondStep'

export type VideoFinderDeps = {
  projects: {
    videoPathOf: (id: string) => string | null
    hubOf: (id: string) => Hub | null
    workDir: (id: string) => string
    nameOfProject: (id: string) => string
    taskOfProject: (id: string) => string | null
  }
  runs: FinderRuns
  reports: Pick<TaskReports, 'openTask' | 'taskOf' | 'taskSpan'>
  /** What the picture finder last found in a picture project. */
  shownElements: (id: string) => FoundElements | null
  speech: Pick<ReturnType<typeof createSpeech>, 'systemSpeech' | 'recognize' | 'ensureModel' | 'transcribe'>
  call: CallServer
  upload: UploadServer
  app: string
  /** The system's name and version, such as "macOS 26.1". */
  os: string
}

/** Finds the effects of a video in two steps, between which the member chooses. */
export function createVideoFinder(deps: VideoFinderDeps) {
  const firstStep = createFirstStep(deps)
  return { ...firstStep, ...createSecondStep(deps, firstStep.savedSegments) }
}
export type VideoFinder = ReturnType<typeof createFirstStep> & ReturnType<typeof createSecondStep>
