// When and where a style is on the picture, as the finder noted it.

import { asList, asString, isNumber, isRecord, type JsonRecord } from '../../../shared/narrow'
import { type Box, joined, overlap } from '../../eyes/raster'
import type { Film } from './film'

/** Boxes are fractions of the picture. */
export type Appearance = { from: number; to: number; box: Box; lines: SeenText[] }
export type SeenText = { text: string; box: Box; color: string }
export type Span = { from: number; to: number }
export type SeenStyle = {
  appearances: Appearance[]
  color: string
  /** When something else is in the same place. */
  busy: Span[]
}

/**
 * Joins the lines noted for one style into appearances. Gives null when no segment has its title,
 * when that has no usable box, or when neither lines nor spans are known.
 */
export function appearancesOf(style: JsonRecord, segments: JsonRecord[], spans: unknown): SeenStyle | null {
  const segment = segments.find(({ title }) => title === style.title)
  const seen = isRecord(segment?.seen) ? segment.seen : null
  const box = boxIn(seen?.box)
  if (!seen || !box) return null
  // An empty or missing colour counts as white, and lines without their own take this one.
  const color = asString(seen.color) || '#FFFFFF'
  const lines = asList(seen.lines).flatMap(line => {
    const place = isRecord(line) ? boxIn(line.box) : null
    return isRecord(line) && place && isNumber(line.from) && isNumber(line.to)
      ? [
          {
            text: asString(line.text),
            from: line.from,
            to: line.to,
            box: place,
            color: asString(line.color) || color,
          },
        ]
      : []
  })
  // Spans of other segments whose box overlaps this one, kept so that background moments can avoid
  // them.
  const busy = segments.flatMap(other => {
    const place = isRecord(other.seen) && other !== segment ? boxIn(other.seen.box) : null
    return place && overlap(place, box) > 0.02 ? asList(other.spans).filter(isSpan) : []
  })
  // Without lines the given spans count, then those of the segment. Each gets the whole box and no
  // text.
  if (lines.length === 0) {
    const known = asList(spans).filter(isSpan)
    const own = known.length > 0 ? known : asList(segment?.spans).filter(isSpan)
    const appearances = own.map(({ from, to }) => ({ from, to, box, lines: [] }))
    return appearances.length > 0 ? { appearances, color, busy } : null
  }

  const appearances: Appearance[] = []
  for (const { text, from, to, box: place, color: own } of withoutPieces(lines)) {
    // Lines that stand under one another at the same time are one piece of writing.
    const one = appearances.find(other => {
      const shared = Math.min(other.to, to) - Math.max(other.from, from)
      // More than half of the shorter one must be shared: 2–6 and 3–7 share 3 s and belong
      // together, 2–6 and 5–8 share only 1 s and do not.
      const isTogether = shared > 0.5 * Math.min(other.to - other.from, to - from)
      // A line in the same place as another follows it and does not stand beneath it, so it begins
      // a new appearance.
      return isTogether && other.lines.every(line => overlap(line.box, place) < 0.4)
    })
    if (!one) appearances.push({ from, to, box: place, lines: [{ text, box: place, color: own }] })
    else {
      one.from = Math.min(one.from, from)
      one.to = Math.max(one.to, to)
      one.box = joined(one.box, place)
      one.lines.push({ text, box: place, color: own })
    }
  }
  // The lines came in order of time; from here on they are read from top to bottom.
  for (const one of appearances) one.lines.sort((a, b) => a.box.y - b.box.y)
  return { appearances, color, busy }
}

type SeenLine = SeenText & { from: number; to: number }

/** What slides or is typed in was read before all of it was there. */
function withoutPieces(lines: SeenLine[]): SeenLine[] {
  // Case, spaces and signs are ignored, so "Hello, wor" is found in "Hello World".
  const letters = ({ text }: SeenLine) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '')
  // Copies, because the times of the wholes are widened below and the caller's lines must stay as
  // they are.
  const wholes = lines.map(line => ({ ...line }))
  const kept = wholes.filter(piece => {
    // The whole must be strictly longer, so two equal lines never swallow each other. It must also
    // be near in time and at about the same height.
    const whole = wholes.find(
      other =>
        letters(other).length > letters(piece).length &&
        letters(other).includes(letters(piece)) &&
        other.from - piece.to < 0.6 &&
        piece.from - other.to < 0.6 &&
        Math.abs(other.box.y - piece.box.y) < other.box.height * 0.6,
    )
    if (!whole) return true
    // The whole takes over the time of its piece: "Hel" at 1.0–1.4 and "Hello" at 1.5–4 leave
    // "Hello" at 1.0–4.
    whole.from = Math.min(whole.from, piece.from)
    whole.to = Math.max(whole.to, piece.to)
    return false
  })
  return kept.sort((a, b) => a.from - b.from)
}

const isSpan = (raw: unknown): raw is Span =>
  isRecord(raw) && isNumber(raw.from) && isNumber(raw.to) && raw.to > raw.from

function boxIn(raw: unknown): Box | null {
  if (!isRecord(raw)) return null
  const { x, y, width, height } = raw
  // All four must be numbers, but their range is not checked.
  const fits = [x, y, width, height].every(isNumber)
  return fits ? ({ x, y, width, height } as Box) : null
}

/** Late enough for everything to be there, early enough for nothing to be leaving. */
export const settledIn = ({ from, to }: Appearance) => from + (to - from) * 0.62

/** Moments at which nothing is on the picture there, the nearest before and after first. */
export function emptyMoments(
  film: Film,
  { from, to }: Appearance,
  { appearances, busy }: SeenStyle,
): number[] {
  const isFree = (seconds: number, taken: readonly Span[]) =>
    seconds >= 0 &&
    seconds < film.duration - film.stepSeconds &&
    taken.every(one => seconds < one.from - 0.24 || seconds > one.to + 0.24)
  const find = (taken: readonly Span[]) => {
    const before = Array.from({ length: 40 }, (_, index) => from - 0.3 - index * 0.1)
    const after = Array.from({ length: 40 }, (_, index) => to + 0.3 + index * 0.1)
    const free = [before, after].map(moments => moments.filter(seconds => isFree(seconds, taken)))
    // For a text from 10 to 12 with nothing else around, this gives 9.7, 12.3, 9.0 and 13.0. A
    // side with too few free moments simply adds fewer.
    return [free[0]![0], free[1]![0], free[0]![7], free[1]![7]].filter(seconds => seconds !== undefined)
  }
  const undisturbed = find([...appearances, ...busy])
  return undisturbed.length > 0 ? undisturbed : find(appearances)
}
