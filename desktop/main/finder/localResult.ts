/*
 * Turns chosen segments, spoken lines and stills into one result object, without reading files or
 * asking a server. Styles are built first, in the order of `chosen`; `styleOver` then relies on
 * that shared order to find the style of a segment by its position.
 */
import { firstFree } from '../../../shared/firstFree'
import type { ChosenSegment, ResultLine, Span } from '../../../shared/server/finder'
import type { NamesLanguage } from '../../bridge/account'
import type { GetHubResult, ResultStyle } from '../../bridge/videoResult'

type Still = { i: number; t: number }

/** The get hub's result: a style for each chosen segment, and which of them shows over each spoken line. */
export function localResult({
  chosen,
  lines,
  stills,
  language,
}: {
  chosen: ChosenSegment[]
  lines: ResultLine[]
  stills: Still[]
  language: NamesLanguage
}): GetHubResult {
  const titles = new Set<string>()
  const styles = chosen.map(({ kind, title, spans }, at): ResultStyle => {
    const frames = stills
      .filter(({ t }) => spans.some(({ from, to }) => from <= t && t <= to))
      .map(({ i }) => i)
    // With two stills the later one is taken; with none the lookup gives undefined, hence null.
    const frame = frames[Math.floor(frames.length / 2)] ?? null
    const ownTitle = firstFree(title, one => titles.has(one))
    titles.add(ownTitle)
    return { id: `S${at + 1}`, kind, title: ownTitle, note: '', tags: [], frame, frames }
  })
  return {
    kind: 'get',
    language,
    lines,
    styles,
    lineStyles: Object.fromEntries(lines.map(line => [line.id, styleOver(line, chosen, styles)])),
    ai: '',
    times: Object.fromEntries(stills.map(({ i, t }) => [i, t])),
  }
}

function styleOver(line: ResultLine, chosen: ChosenSegment[], styles: ResultStyle[]): string | null {
  let most = 0
  let style: string | null = null
  for (const [at, { kind, spans }] of chosen.entries()) {
    if (kind === 'other') continue
    // The longest single span counts, not the sum of the segment's spans.
    const overlap = Math.max(...spans.map(span => overlapSeconds(line, span)))
    // Starting from 0, this drops touching and distant spans, whose overlap is zero or negative,
    // and keeps the earlier segment on a tie.
    if (overlap <= most) continue
    most = overlap
    style = styles[at]!.id
  }
  return style
}

const overlapSeconds = (line: ResultLine, span: Span) =>
  Math.min(line.end, span.to) - Math.max(line.start, span.from)
