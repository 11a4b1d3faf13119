import { createFirstStep, type FirstStepDeps } from './firstStep'
import { createSecondStep, type SecondStepDeps } from './secondStep'

export type VideoFinderDeps = FirstStepDeps & SecondStepDeps

/** Finds the effects of a video in two steps, between which the member chooses. */
export function createVideoFinder(deps: VideoFinderDeps) {
  const firstStep = createFirstStep(deps)
  return { ...firstStep, ...createSecondStep(deps, firstStep.savedSegments) }
}
export type VideoFinder = ReturnType<typeof createVideoFinder>
