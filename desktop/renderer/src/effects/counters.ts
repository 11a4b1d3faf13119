// A counter of an effect takes the number that a line says.

import type { Cue } from '../../../../shared/effectFormat'
import { isNumber, isRecord, type JsonRecord } from '../../../../shared/narrow'

const MAX_DIGITS = 6
/** A counter's box keeps room for at least this many digits. */
const MAX_WIDE = 3
const LEAST_COUNT = 0.1
const LEAST_SHOWN = 0.5

const roundUp = (value: number) => Math.floor(value + 0.5)
export const round = (seconds: number) => roundUp(seconds * 1000) / 1000

export type CounterNumber = {
  value: number
  before: string
  after: string
  /** As written, with the mark that follows it. */
  raw: string
}

const MARK = /^[\s,.，。、；;：:!?！？]*/

/** The number of a line that a counter can count to. A year only when there is no other. */
export function numberIn(text: string): CounterNumber | null {
  let year: CounterNumber | null = null
  for (const match of text.matchAll(/\d+(?:[.,:/]\d+)*/g)) {
    const [written] = match
    const digits = /^\d{1,3}(?:,\d{3})+$/.test(written) ? written.replaceAll(',', '') : written
    const before = text.slice(0, match.index)
    const after = text.slice(match.index + written.length)
    if (!/^\d+$/.test(digits) || digits.length > MAX_DIGITS || !standsAlone(before, after)) continue
    const [mark] = MARK.exec(after)!
    const number: CounterNumber = {
      value: Number(digits),
      before: before.trim(),
      after: after.slice(mark.length).trim(),
      raw: written + mark.trim(),
    }
    if (!/^(?:19|20)\d\d$/.test(written)) return number
    year ??= number
  }
  return year
}

/** False for prices, ranges, and numbers that are a part of a word or of a longer number. */
function standsAlone(before: string, after: string): boolean {
  if (/(?:(?=\p{L})\p{Script=Latin}|[\p{N}.\-–—~+@])$/u.test(before.slice(-2))) return false
  if (/[$€£¥￥#]$/.test(before.trimEnd().slice(-1))) return false
  if (/^\s?[$€£¥￥]/.test(after) || /^\s?[-–—~]\s?\d/.test(after)) return false
  if (/^[-–—]\p{L}/u.test(after) || /^['’]/.test(after)) return false
  const unit = /^[xkmb](?!(?=\p{L})\p{Script=Latin}|\d)/iu
  return unit.test(after) || !/^(?=\p{L})\p{Script=Latin}/u.test(after)
}

export type Counter = JsonRecord & { from: number; to: number }
export const isCounter = (value: unknown): value is Counter =>
  isRecord(value) && isNumber(value.from) && isNumber(value.to)

/** The counter for another number, and how far its box grew. */
export function counterFor(counter: Counter, value: number): { counter: Counter; shift: number } {
  const { from, to, boxW, size } = counter
  const scaled = to > 0 ? roundUp((value * from) / to) : 0
  const fitted: Counter = {
    ...counter,
    from: from > to ? value + (from - to) : Math.max(0, Math.min(scaled, value - 1)),
    to: value,
  }
  if (!isNumber(boxW) || !isNumber(size)) return { counter: fitted, shift: 0 }
  const digits = String(Math.max(fitted.from, value)).length
  const sampleDigits = String(Math.max(Math.abs(from), Math.abs(to))).length
  const wide = Math.min(digits, Math.max(sampleDigits, MAX_WIDE))
  const width = roundUp((boxW / sampleDigits) * wide)
  return {
    counter: { ...fitted, boxW: width, size: roundUp((size * wide) / digits) },
    shift: width - boxW,
  }
}

/** A counter that would show only after the cue has ended; none when it always shows. */
export const hiddenCounter = (counter: Counter, end: number): Counter | undefined =>
  isNumber(counter.at) ? { ...counter, at: end + 1, until: end + 2, hideAt: end + 3 } : undefined

type Fit = { start: number; end: number; squeeze: number; spoken?: number }

export function timed(counter: Counter, sample: Cue, { start, end, squeeze, spoken }: Fit): Counter {
  const { at, until, hideAt } = counter
  if (!isNumber(at)) return counter
  const hides = isNumber(hideAt) ? Math.max(start, end - Math.max(0, sample.end - hideAt) * squeeze) : end
  const comes = spoken ?? start + (at - start) * squeeze
  const shows = Math.max(start, Math.min(comes, hides - Math.min(LEAST_SHOWN, (hides - start) / 2)))
  const counted = isNumber(until) ? Math.max(LEAST_COUNT, (until - at) * squeeze) : LEAST_COUNT
  const ends = Math.max(shows + LEAST_COUNT, Math.min(shows + counted, hides))
  return {
    ...counter,
    at: round(shows),
    ...(until !== undefined && { until: round(ends) }),
    ...(hideAt !== undefined && { hideAt: round(hides) }),
  }
}

export type RowsAround = { first: number[]; beside: number[]; under: number[] }

/** Where the rows stand as seen from the counter. */
export function rowsAround(rows: readonly unknown[], { x, y, boxW, size }: Counter): RowsAround {
  const around: RowsAround = { first: [], beside: [], under: [] }
  for (const [index, row] of rows.entries()) {
    const place = isRecord(row) ? row : {}
    if (isNumber(x) && isNumber(boxW) && isNumber(place.x) && place.x >= x + boxW / 2)
      around.beside.push(index)
    else if (isNumber(y) && isNumber(size) && isNumber(place.y) && place.y >= y + size / 2)
      around.under.push(index)
    else around.first.push(index)
  }
  return around
}

/** Which rows take the text before the number and which the text after it. */
export function rowsFor(
  first: number[],
  last: number[],
  number: Pick<CounterNumber, 'before' | 'after'>,
): { before: number[]; after: number[] } {
  if (!number.before) return { before: [], after: last.length > 0 ? last : first }
  if (!number.after) return { before: first.length > 0 ? first : last, after: [] }
  if (first.length > 0 && last.length > 0) return { before: first, after: last }
  const all = [...first, ...last]
  return { before: all.slice(0, 1), after: all.slice(1) }
}
