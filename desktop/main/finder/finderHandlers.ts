/*
 * Turns what a page sends into checked arguments for the video finder and its runs. Ids, names and
 * the AI choice arrive untyped and are narrowed here before a call goes on. Starting a search
 * answers with a bad request when its range is unusable, while reading and clearing saved segments
 * pass over an id that is no project's.
 */
import { asString, isNumber } from '../../../shared/narrow'
import { isProjectId } from '../../../shared/projectIds'
import type { Handlers } from '../../bridge/contract'
import { aiPickOf, badRequest, chosenOf, zhOrEn } from '../base/pageArguments'
import type { FinderRuns } from './finderRuns'
import type { VideoFinder } from './videoFinder'

export function finderHandlers(finder: VideoFinder, runs: Pick<FinderRuns, 'cancel' | 'runningSteps'>) {
  return {
    run: (page, id, names, ai, chosen, subtitles) =>
      finder.run(asString(id), page, zhOrEn(names), aiPickOf(ai), chosenOf(chosen), asString(subtitles)),
    findSegments: (page, id, from, to, names, ai) =>
      isProjectId(id) && isNumber(from) && isNumber(to) && to > from
        ? finder.findSegments(id, { from, to }, page, zhOrEn(names), aiPickOf(ai))
        : badRequest(),
    // Also without the video or the picture, which may be gone.
    segments: (_page, id) => (isProjectId(id) ? finder.savedSegments(id) : null),
    clearSegments(_page, id) {
      if (isProjectId(id)) finder.clearSegments(id)
    },
    runningSteps: () => runs.runningSteps(),
    cancel: (_page, id) => runs.cancel(asString(id)),
  } satisfies Partial<Handlers>
}
