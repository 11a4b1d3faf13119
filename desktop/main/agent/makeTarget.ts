/*
 * Works out what an effect is made for: the video and its folder, the style, and the moments where
 * that style is at work. `makeTarget` looks up both paths first, so that an unknown video is
 * answered at once, and only then waits for the style. `spansOf` chooses the moments from the
 * result, the style's frames and the segments, without changing any of them.
 */
import { asList, asString, isNumber, isRecord } from '../../../shared/narrow'
import type { Span } from '../../../shared/server/finder'
import { awaitStyle } from '../projects/resultStyles'

/** What the making of an effect works on: which video, which style, which moments of it. */
export type MakeTarget = {
  video: string
  projectDir: string
  style: { id: string; title: string; kind: string }
  spans: Span[]
}
export type TargetDeps = {
  videoPathOf: (id: string) => string | null
  folderOf: (id: string) => string | null
}
type Segment = { title: string; spans: Span[] }

/**
 * Reaches this far to each side of a still: one at 0.2 gives 0 to 0.7, as nothing starts below
 * zero.
 */
const STILL_MARGIN = 0.5

export async function makeTarget(
  { videoPathOf, folderOf }: TargetDeps,
  id: string,
  styleId: string,
  signal: AbortSignal,
  segments: readonly Segment[],
): Promise<MakeTarget | { error: 'no-video' | 'no-style' }> {
  const video = videoPathOf(id)
  const projectDir = folderOf(id)
  if (!video || !projectDir) return { error: 'no-video' }
  const found = await awaitStyle(projectDir, styleId, signal)
  if (!found) return { error: 'no-style' }
  const title = asString(found.style.title)
  return {
    video,
    projectDir,
    style: { id: styleId, title, kind: asString(found.style.kind) },
    spans: spansOf(found.result, { id: styleId, title, frames: asList(found.style.frames) }, segments),
  }
}

export function spansOf(
  result: Record<string, unknown>,
  style: { id: string; title: string; frames: unknown[] },
  segments: readonly Segment[],
): Span[] {
  const lineStyles = isRecord(result.lineStyles) ? result.lineStyles : {}
  const times = isRecord(result.times) ? result.times : {}
  let near = asList(result.lines).flatMap((line): Span[] =>
    isRecord(line) && lineStyles[asString(line.id)] === style.id && isNumber(line.start) && isNumber(line.end)
      ? [{ from: line.start, to: line.end }]
      : [],
  )
  // Stills count only for a style that no line carries.
  if (near.length === 0) {
    near = style.frames.flatMap((still): Span[] => {
      const at = times[String(still)]
      return isNumber(at) ? [{ from: Math.max(0, at - STILL_MARGIN), to: at + STILL_MARGIN }] : []
    })
  }
  const named = segments.filter(segment => segment.title === style.title).flatMap(segment => segment.spans)
  // Ranges that merely touch do not overlap: 1 to 2 is not near 2 to 3.
  const isNear = (span: Span) => near.some(range => range.to > span.from && range.from < span.to)
  const found = named.length > 0 ? named : segments.flatMap(segment => segment.spans).filter(isNear)
  // Segments titled like the style win, then those that overlap its lines or stills, then these
  // ranges themselves. Spans are copied before sorting; overlapping ones are not merged.
  return (found.length > 0 ? found : near)
    .map(({ from, to }) => ({ from, to }))
    .sort((a, b) => a.from - b.from)
}
