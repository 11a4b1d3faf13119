// Which words of a guide the member follows, and how far they are. A mark is the place of such a word in the text.
import { type GoLink, type Guide, type GuideLine, linksOf, type PointLink } from './guideMarkdown'

/** A word that leads somewhere; `index` is its place among the line's pieces. */
export type StepTarget = { index: number; label: string; link: GoLink | PointLink }
export type IsDone = (key: string) => boolean

export const stepTargets = (line: GuideLine): StepTarget[] =>
  linksOf(line).flatMap(({ link, ...rest }) =>
    link.kind === 'go' || link.kind === 'point' ? [{ ...rest, link }] : [],
  )

export const markKey = (line: number, index: number) => `${line}:${index}`

export const stepLines = ({ sections }: Guide): GuideLine[] =>
  sections
    .filter(({ kind }) => kind === 'steps')
    .flatMap(({ lines }) => lines)
    .filter(line => stepTargets(line).length > 0)

export function lineDone(line: GuideLine, isDone: IsDone): boolean {
  const targets = stepTargets(line)
  return targets.length > 0 && targets.every(({ index }) => isDone(markKey(line.line, index)))
}

/** Null for a guide without steps. */
export function guideProgress(guide: Guide, isDone: IsDone): { done: number; total: number } | null {
  const steps = stepLines(guide)
  if (steps.length === 0) return null
  return { done: steps.filter(line => lineDone(line, isDone)).length, total: steps.length }
}

/** The place of the first word before this one that the member still has to press; null when there is none. */
export function firstUndoneBefore(
  targets: readonly StepTarget[],
  position: number,
  line: number,
  isDone: IsDone,
): number | null {
  const found = targets
    .slice(0, position)
    .findIndex(({ index, link }) => !isDone(markKey(line, index)) && !isOptional(link))
  return found < 0 ? null : found
}

const isOptional = (link: GoLink | PointLink) => link.kind === 'point' && link.optional === true
