// Which style and line of a result are current: what the member picked, else what deserves a first look.
import type { FoundSegment, ResultLine, Span } from '../../../../../shared/server/finder'
import type { ExportTask } from '../../../../bridge/exports'
import type { GetHubResult } from '../../../../bridge/videoResult'
import { isEffectLink } from '../../effects/styleLibrary'
import type { ResultModel, StyleView } from './resultModel'

export type Picked =
  | { kind: 'style'; id: string }
  /** `style` is that of the line, which outlives it when the line gives way to an effect's own cues. */
  | { kind: 'line'; id: string; style: string | null }

export type Current = {
  view: StyleView | null
  line: ResultLine | null
  /** The style is current by itself, not for a line of it. */
  isLone: boolean
}

export function currentOf(
  result: GetHubResult,
  model: ResultModel,
  picked: Picked | null,
  isRunning: (view: StyleView) => boolean,
): Current {
  const { styles, byLine } = model
  const styleOf = (id: string | null) => styles.find(({ style }) => style.id === id)
  const lone =
    (picked?.kind === 'style' && styleOf(picked.id)) ||
    (!picked && styles.find(view => !view.linked && isRunning(view)))
  if (lone) return { view: lone, line: null, isLone: true }

  const pickedLine =
    picked?.kind === 'line'
      ? (result.lines.find(({ id }) => id === picked.id) ?? styleOf(picked.style)?.lines[0])
      : undefined
  const line = pickedLine ?? firstLine(result, model)
  return { view: (line && byLine.get(line.id)) ?? null, line, isLone: false }
}

function firstLine({ lines }: GetHubResult, { styles }: ResultModel): ResultLine | null {
  const withLines = styles.filter(view => view.lines.length > 0)
  const style = withLines.find(({ style }) => style.kind === 'flower') ?? withLines[0]
  return style?.lines[0] ?? lines[0] ?? null
}

/** Where a style shows in the video: as it was found, unless its own lines know it better. */
export function styleSpans(view: StyleView, segments: FoundSegment[], drawn: boolean): Span[] {
  const segment = segments.find(({ title }) => title === view.style.title)
  if (segment && !view.linked && !drawn) return segment.spans
  return view.lines.map(({ start, end }) => ({ from: start, to: end }))
}

export const madeCount = (result: GetHubResult, tasks: ReadonlyMap<string, ExportTask>) =>
  result.styles.filter(({ id, effect }) => isEffectLink(effect) || tasks.get(id)?.state === 'done').length
