import { sharpen } from './fontSettings'
import type { Sheet, Trial } from './fontTrial'
import type { TargetLetters } from './targetLetters'

type Pick = { trial: Trial; seen: TargetLetters }

const SURE = 0.8
/** Whole hundreds are what people choose. */
const WHOLE_LEAD = 0.012

/** Lines in one font mostly have one weight: gives them the one that fits all of them best. */
export function shareWeights(sheet: Sheet, picks: readonly Pick[]) {
  const sure = picks.filter(({ trial }) => trial.score > SURE)
  for (const index of new Set(sure.map(({ trial }) => trial.index))) {
    const same = sure.filter(({ trial }) => trial.index === index)
    const axis = sheet.axes[index]!.wght
    if (same.length < 2 || !axis || new Set(same.map(({ trial }) => trial.stretch)).size > 1) continue
    const weights = same
      .flatMap(({ trial: { wght } }) => [wght, Math.round(wght / 100) * 100])
      .filter(wght => wght >= axis[0] && wght <= axis[1])
    const tried = [...new Set(weights)].map(wght => inWeight(sheet, same, wght))
    const best = tried.reduce((most, one) => (one.total > most.total ? one : most))
    for (const [place, pick] of same.entries()) pick.trial = best.trials[place]!
  }
}

/** The taller a line, the more it says. */
function inWeight(sheet: Sheet, picks: readonly Pick[], wght: number) {
  const trials = picks.map(({ trial, seen }) => sharpen(sheet, trial, seen, [wght]))
  const all = picks.reduce((sum, { seen }) => sum + seen.h, 0)
  const score = trials.reduce((sum, trial, place) => sum + trial.score * picks[place]!.seen.h, 0)
  return { trials, total: score / all + (wght % 100 === 0 ? WHOLE_LEAD : 0) }
}
