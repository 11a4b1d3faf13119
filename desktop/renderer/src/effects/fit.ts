// Turns the sample cue of an effect into a cue for one spoken or subtitle line: its text goes into the sample's text
// fields, a counter takes the number that is said, and all times follow the line.
import type { Cue } from '../../../../shared/effectFormat'
import { asList, asString, isNumber, isRecord, type JsonRecord } from '../../../../shared/narrow'
import type { Word } from '../../../bridge/videoResult'
import { CJK, isFlowerLine, type RowRecord, type Typed, textFields, withTyped } from '../player/cueText'
import { parseCues } from '../player/pack'

export type FitLine = {
  id: string
  start: number
  end: number
  text: string
  /** As they were spoken. */
  words?: readonly Pick<Word, 'w' | 's'>[]
}

const SHORTEST_SECONDS = 0.2
const MAX_DIGITS = 6
/** A counter's box keeps room for at least this many digits. */
const MAX_WIDE = 3
const LEAST_COUNT = 0.1
const LEAST_SHOWN = 0.5
/** A pack's own cue this close to a line was made for it. */
const SAME_SPAN = 0.05

const roundUp = (value: number) => Math.floor(value + 0.5)
export const round = (seconds: number) => roundUp(seconds * 1000) / 1000

/** The first cue of each class. */
export function samplesOf(content: string | null | undefined): Map<string, Cue> {
  const samples = new Map<string, Cue>()
  for (const cue of parseCues(content)) if (!samples.has(cue.class)) samples.set(cue.class, cue)
  return samples
}

/** The pack's own cue for the line, else its sample fitted to the line. */
export function cueOfType(
  cues: readonly Cue[],
  samples: ReadonlyMap<string, Cue>,
  cls: string,
  line: FitLine,
): Cue | null {
  const isNear = (a: number, b: number) => Math.abs(a - b) <= SAME_SPAN + 1e-9
  const own = cues.find(
    cue => cue.class === cls && isNear(cue.start, line.start) && isNear(cue.end, line.end),
  )
  if (own) return own
  const sample = samples.get(cls)
  return sample ? cueForLine(sample, line) : null
}

// Words and rows

/** The words of a text and what stands between them; Chinese without spaces counts by characters. */
export function wordsOf(text: string): { words: string[]; joiner: string } {
  const trimmed = text.trim()
  if (/\s/.test(trimmed)) return { words: trimmed.split(/\s+/), joiner: ' ' }
  if (CJK.test(trimmed)) return { words: [...trimmed], joiner: '' }
  return { words: trimmed ? [trimmed] : [], joiner: ' ' }
}

// Making one takes longer than cutting thousands of lines.
let segmenter: Intl.Segmenter | undefined

/** Where a text may break into rows. */
export function breaksOf(text: string): { words: string[]; joiner: string } {
  const { words, joiner } = wordsOf(text)
  if (joiner !== '') return { words, joiner }
  segmenter ??= new Intl.Segmenter('zh', { granularity: 'word' })
  const breaks: string[] = []
  for (const { segment, isWordLike } of segmenter.segment(words.join(''))) {
    if (isWordLike || breaks.length === 0) breaks.push(segment)
    else breaks[breaks.length - 1] += segment
  }
  return { words: breaks, joiner }
}

/** Cuts a text into rows of about one length, at most `count`. */
export function rowsOf(text: string, count: number): string[] {
  const { words, joiner } = breaksOf(text)
  const rows: string[] = []
  let next = 0
  for (let left = Math.min(count, words.length); left > 0 && next < words.length; left--) {
    const rest = words.slice(next).join(joiner)
    if (left === 1) {
      rows.push(rest)
      break
    }
    const target = rest.length / left
    let row = words[next++]!
    while (words.length - next > left - 1) {
      const longer = row + joiner + words[next]!
      if (Math.abs(longer.length - target) > Math.abs(row.length - target)) break
      row = longer
      next++
    }
    rows.push(row)
  }
  return rows
}

const letters = (text: string) => [...text.replace(/\s+/g, '')]

/** When each piece was spoken; nothing when the spoken words are not exactly these pieces. */
export function pieceTimes(pieces: readonly string[], words: FitLine['words']): number[] | null {
  const spoken = (words ?? []).flatMap(({ w, s }) => letters(w).map(letter => ({ letter, time: s })))
  const lettersOfPieces = pieces.map(letters)
  if (
    spoken.length === 0 ||
    spoken.map(({ letter }) => letter).join('') !== lettersOfPieces.flat().join('')
  ) {
    return null
  }
  let position = 0
  return lettersOfPieces.map(({ length }) => {
    const { time } = spoken[Math.min(position, spoken.length - 1)]!
    position += length
    return time
  })
}

// Numbers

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

// Counters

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

// The whole cue

const NUMBER = -1

/** What is typed into the sample, and in which order its rows and the number are read. */
type Filling = { typed: Typed; reading: number[] | null }

function fillingFor(
  sample: Cue,
  text: string,
  number: CounterNumber | null,
  around: RowsAround | null,
): Filling {
  const fields = textFields(sample)
  const has = (key: string) => fields.some(field => field.key === key)
  if (has('words')) return { typed: { words: text }, reading: null }
  if (has('text')) return { typed: { text }, reading: null }
  const rows = fields.flatMap(({ line }) => (line === undefined ? [] : line - 1))
  if (rows.length === 0) {
    if (has('name')) return { typed: { name: text, ...(has('title') && { title: '' }) }, reading: null }
    return { typed: has('title') ? { title: text } : {}, reading: null }
  }

  const typed: Record<string, string> = {}
  const fill = (into: number[], words: string): number[] => {
    const texts = rowsOf(words, into.length)
    const filled = into.slice(0, texts.length)
    for (const [index, row] of filled.entries()) typed[`line-${row}`] = texts[index]!
    return filled
  }
  if (!number || !around) return { reading: fill(rows, text), typed }
  const isField = (row: number) => rows.includes(row)
  const { before, after } = rowsFor(
    around.first.filter(isField),
    [...around.beside, ...around.under].filter(isField),
    number,
  )
  const reading =
    after.length > 0 || !number.after
      ? [...fill(before, number.before), NUMBER, ...fill(after, number.after)]
      : [...fill(before, `${number.before} ${number.after}`), NUMBER]
  return { reading, typed }
}

export function cueForLine(sample: Cue, line: FitLine): Cue {
  const counter = isCounter(sample.counter) ? sample.counter : null
  const number = counter && numberIn(line.text)
  const around = counter && Array.isArray(sample.lines) ? rowsAround(sample.lines, counter) : null
  const { typed, reading } = fillingFor(sample, line.text, number, around)
  const filled = withTyped(sample, typed)

  const length = Math.max(SHORTEST_SECONDS, line.end - line.start)
  const { start } = sample
  const end = round(start + length)
  const squeeze = Math.min(1, length / Math.max(0.01, sample.end - start))
  const pulled = (time: unknown) => (isNumber(time) ? round(start + (time - start) * squeeze) : time)
  const onCue = (spoken: number) => round(Math.min(end, start + Math.max(0, spoken - line.start)))

  const cue: Cue = { ...filled, id: `${sample.id}@${line.id}`, end }
  if (isNumber(sample.exitAt)) cue.exitAt = round(Math.max(start, end - (sample.end - sample.exitAt)))
  if (Array.isArray(filled.words)) {
    const words = filled.words.map(entry => asString(asList(entry)[0]))
    const times = pieceTimes(words, line.words)
    const step = length / Math.max(1, words.length)
    cue.words = words.map((word, index) => [word, times ? onCue(times[index]!) : round(start + index * step)])
  }

  const fitted = counter && number ? counterFor(counter, number.value) : null
  const rowShift = fitted ? fitted.shift : counter && around ? shiftToCounter(sample, counter, around) : 0
  let numberTime: number | undefined
  if (Array.isArray(filled.lines)) {
    const rows: unknown[] = filled.lines
    const order = reading ?? rows.map((_, index) => index)
    const pieces = order.map(row => (row === NUMBER ? [number!.raw] : wordsOf(textOf(rows[row])).words))
    const times = pieceTimes(pieces.flat(), line.words)?.map(onCue)
    const timesOf = new Map<number, number[]>()
    let position = 0
    for (const [index, row] of order.entries()) {
      const count = pieces[index]!.length
      if (times) timesOf.set(row, times.slice(position, position + count))
      position += count
    }
    numberTime = timesOf.get(NUMBER)?.[0]

    cue.lines = rows.flatMap((row, index) => {
      // A row that found no text would still say what the sample said.
      if (reading && !reading.includes(index) && textOf(row, null) !== null) return []
      if (!isRecord(row)) return [row]
      const moves = rowShift !== 0 && around?.beside.includes(index) && isNumber(row.x)
      return [
        { ...timedRow(row, timesOf.get(index), pulled), ...(moves && { x: (row.x as number) + rowShift }) },
      ]
    })
  }

  if (fitted) cue.counter = timed(fitted.counter, sample, { start, end, squeeze, spoken: numberTime })
  else if (counter) {
    const hidden = hiddenCounter(counter, end)
    if (hidden) cue.counter = hidden
    else delete cue.counter
  }
  return cue
}

function textOf(row: unknown): string
function textOf(row: unknown, none: null): string | null
function textOf(row: unknown, none: string | null = ''): string | null {
  if (typeof row === 'string') return row
  return isFlowerLine(row) ? row.text : none
}

/** Without its number the rows beside a counter take its place. */
function shiftToCounter(sample: Cue, counter: Counter, { beside }: RowsAround): number {
  const lefts = beside.map(index => (asList(sample.lines)[index] as JsonRecord).x as number)
  return isNumber(counter.x) && lefts.length > 0 ? counter.x - Math.min(...lefts) : 0
}

function timedRow(
  row: JsonRecord,
  times: number[] | undefined,
  pulled: (time: unknown) => unknown,
): JsonRecord | RowRecord {
  const { at, words } = row
  return {
    ...row,
    ...(isNumber(at) && { at: times?.[0] ?? pulled(at) }),
    ...(Array.isArray(words) && { words: times?.length === words.length ? times : words.map(pulled) }),
  }
}
