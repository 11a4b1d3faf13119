// The comparison video of an earlier extraction: where it covers the time, it shows instead of anything drawn.
import { useEffect, useState } from 'react'
import { asString, isNumber, isRecord } from '../../../../../shared/narrow'
import type { ResultLine } from '../../../../../shared/server/finder'
import { pathTo } from '../../../../../shared/server/pathTo'
import { api } from '../../state/api'
import { bridge } from '../../state/bridge'
import { onForgotten } from '../../state/member'

export type Extraction = { id: string; status: string; build: number; updatedAt: number }
type Stretch = { start: number; end: number }
/** Its stretches follow each other and never touch. */
export type MadeVideo = { video: string; spans: Stretch[] }

/**
 * Entries that are no records, lack a number or do not end after they start are dropped. Sorting
 * by start comes first, since the merge below compares each stretch with the last one kept.
 */
export function spansOf(cues: unknown[]): Stretch[] {
  const spans = cues
    .flatMap(cue => {
      const { start, end } = isRecord(cue) ? cue : {}
      return isNumber(start) && isNumber(end) && end > start ? [{ start, end }] : []
    })
    .sort((a, b) => a.start - b.start)
  const merged: Stretch[] = []
  for (const span of spans) {
    const last = merged.at(-1)
    // Touching counts as overlapping, so 0–2 and 2–3 become 0–3. The larger end is kept because a
    // stretch can lie inside the one before: 0–5 then 1–2 stays 0–5.
    if (last && span.start <= last.end) last.end = Math.max(last.end, span.end)
    else merged.push(span)
  }
  return merged
}

export const madeAt = (made: MadeVideo | null, time: number) =>
  made?.spans.some(({ start, end }) => time >= start && time < end) ?? false

/** At least half of the line lies inside. */
export function madeCovers(made: MadeVideo, { start, end }: Pick<ResultLine, 'start' | 'end'>): boolean {
  // A line without length has no share to measure: 0 >= 0 would count it as covered anywhere, so
  // its start decides.
  if (end <= start) return madeAt(made, start)
  const inside = made.spans.reduce(
    (sum, span) => sum + Math.max(0, Math.min(end, span.end) - Math.max(start, span.start)),
    0,
  )
  return 2 * inside >= end - start
}

type Seen = { extraction: Extraction | null; made: MadeVideo | null }
const NOTHING: Seen = { extraction: null, made: null }
/**
 * Kept outside the hook, so a screen that opens again starts with the last result instead of
 * nothing.
 */
const remembered = new Map<string, Seen>()
onForgotten(() => remembered.clear())

export async function madeOf(projectId: string, run: Extraction): Promise<MadeVideo | null> {
  const { id, build, updatedAt } = run
  const video = `ry://extract/${id}/compare.mov?v=${updatedAt}`
  // The address holds the id and `updatedAt`, so an equal one means the same state of the same
  // run, and its stretches need not be read again.
  const known = remembered.get(projectId)?.made
  if (known?.video === video) return known
  const local = await bridge()
    .extractVideo(id, build)
    .catch(() => null)
  if (!local) return null
  const content = pathTo('/api/projects/:id/extractions/:extraction/builds/:build/content.json', {
    id: projectId,
    extraction: id,
    build,
  })
  // The server is asked when the bridge gives no cues; an empty list from the bridge stands. If
  // that request fails too, the answer is null.
  const cues = local.cues ?? (await api('GET', content).catch(() => null))?.cues
  return Array.isArray(cues) ? { video, spans: spansOf(cues) } : null
}

function asExtraction(value: unknown): Extraction | null {
  if (!isRecord(value) || typeof value.id !== 'string') return null
  const { id, status, build, updatedAt } = value
  return { id, status: asString(status), build: Number(build), updatedAt: Number(updatedAt) }
}

/** Asked for once each time a screen opens, beginning with what was seen the last time. */
export function useExtraction(projectId: string): Seen {
  const [seen, setSeen] = useState(() => remembered.get(projectId) ?? NOTHING)
  useEffect(() => {
    let live = true
    async function load() {
      const answer = await api('GET', pathTo('/api/projects/:id/extractions/latest', { id: projectId }))
      const extraction = asExtraction(answer.extraction)
      // The new status shows at once, beside the earlier video, while `madeOf` is still waiting.
      if (live) setSeen(now => ({ ...now, extraction }))
      const made = extraction?.status === 'done' ? await madeOf(projectId, extraction) : null
      // After a change of project or an unmount, a late answer is neither shown nor remembered.
      if (!live) return
      remembered.set(projectId, { extraction, made })
      setSeen({ extraction, made })
    }
    load().catch(() => {}) // what was seen stays
    return () => {
      live = false
    }
  }, [projectId])
  return seen
}
