// Turns the sample cue of an effect into a cue for one spoken or subtitle line: its text goes into the sample's text
// fields, a counter takes the number that is said, and all times follow the line.
import type { Cue } from '../../../../shared/effectFormat'
import { asList, asString, isNumber, isRecord, type JsonRecord } from '../../../../shared/narrow'
import { isFlowerLine, type RowRecord, type Typed, textFields, withTyped } from '../player/cueText'
import { parseCues } from '../player/pack'
import {
  type Counter,
  type CounterNumber,
  counterFor,
  hiddenCounter,
  isCounter,
  numberIn,
  type RowsAround,
  round,
  rowsAround,
  rowsFor,
  timed,
} from './counters'
import { pieceTimes, rowsOf, type SpokenWord, wordsOf } from './textRows'

/**
 * Times are in seconds, and the spoken words run on the same clock as the line, not on that of the
 * sample.
 */
export type FitLine = {
  id: string
  start: number
  end: number
  text: string
  /** As they were spoken. */
  words?: readonly SpokenWord[]
}

/**
 * Keeps the fitted cue's end after its start, even for a line of no or negative length.
 */
const SHORTEST_SECONDS = 0.2
/** A pack's own cue this close to a line was made for it. */
const SAME_SPAN = 0.05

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
  // The tiny extra lets a difference of exactly 0.05 pass, since 10.05 - 10 comes out slightly
  // larger in floating point.
  const isNear = (a: number, b: number) => Math.abs(a - b) <= SAME_SPAN + 1e-9
  const own = cues.find(
    cue => cue.class === cls && isNear(cue.start, line.start) && isNear(cue.end, line.end),
  )
  if (own) return own
  const sample = samples.get(cls)
  return sample ? cueForLine(sample, line) : null
}

/**
 * Stands for the counter in the reading order. Real rows count from 0, so it cannot clash with
 * one.
 */
const NUMBER = -1

/** What is typed into the sample, and in which order its rows and the number are read. */
type Filling = { typed: Typed; reading: number[] | null }

/**
 * Places are tried in a fixed order: words, text, rows, name, title. A null reading means that no
 * rows were chosen, and then cueForLine neither drops a row nor changes the order they are listed
 * in.
 */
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
  // The fields count rows from 1, while the reading and the typed keys count from 0.
  const rows = fields.flatMap(({ line }) => (line === undefined ? [] : line - 1))
  if (rows.length === 0) {
    // Emptied because the sample's title would otherwise stand beside the new name.
    if (has('name')) return { typed: { name: text, ...(has('title') && { title: '' }) }, reading: null }
    return { typed: has('title') ? { title: text } : {}, reading: null }
  }

  const typed: Record<string, string> = {}
  // Returns only the rows that got text. With three rows and two texts the third is left out of
  // the reading, by which cueForLine knows to drop it.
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
  // Words after the number need a row after it. Where none is left they join the words in front,
  // so that no text is lost.
  const reading =
    after.length > 0 || !number.after
      ? [...fill(before, number.before), NUMBER, ...fill(after, number.after)]
      : [...fill(before, `${number.before} ${number.after}`), NUMBER]
  return { reading, typed }
}

/**
 * Text goes in first, because the word and row times depend on the pieces it was split into. The
 * result keeps the sample's start, so a moment of the line becomes its distance from line.start
 * added to that start.
 */
export function cueForLine(sample: Cue, line: FitLine): Cue {
  const counter = isCounter(sample.counter) ? sample.counter : null
  const number = counter && numberIn(line.text)
  const around = counter && Array.isArray(sample.lines) ? rowsAround(sample.lines, counter) : null
  const { typed, reading } = fillingFor(sample, line.text, number, around)
  const filled = withTyped(sample, typed)

  const length = Math.max(SHORTEST_SECONDS, line.end - line.start)
  const { start } = sample
  const end = round(start + length)
  // Times are only ever pulled together, not stretched: 2 s on a 4 s sample give 0.5, 12 s give 1.
  // The 0.01 guards against dividing by a span of zero.
  const squeeze = Math.min(1, length / Math.max(0.01, sample.end - start))
  const pulled = (time: unknown) => (isNumber(time) ? round(start + (time - start) * squeeze) : time)
  // Words spoken before the line begins or after it ends are held at the cue's edges.
  const onCue = (spoken: number) => round(Math.min(end, start + Math.max(0, spoken - line.start)))

  const cue: Cue = { ...filled, id: `${sample.id}@${line.id}`, end }
  // Keeps its distance from the end instead of being squeezed, so the exit has its full time
  // unless the cue is too short for it.
  if (isNumber(sample.exitAt)) cue.exitAt = round(Math.max(start, end - (sample.end - sample.exitAt)))
  if (Array.isArray(filled.words)) {
    const words = filled.words.map(entry => asString(asList(entry)[0]))
    const times = pieceTimes(words, line.words)
    const step = length / Math.max(1, words.length)
    cue.words = words.map((word, index) => [word, times ? onCue(times[index]!) : round(start + index * step)])
  }

  const fitted = counter && number ? counterFor(counter, number.value) : null
  // With a number, the rows beside it follow the change in the counter's width; without one they
  // move to where the counter stood.
  const rowShift = fitted ? fitted.shift : counter && around ? shiftToCounter(sample, counter, around) : 0
  let numberTime: number | undefined
  if (Array.isArray(filled.lines)) {
    const rows: unknown[] = filled.lines
    const order = reading ?? rows.map((_, index) => index)
    // The number can be relied on here, since the marker enters a reading only when one was found.
    const pieces = order.map(row => (row === NUMBER ? [number!.raw] : wordsOf(textOf(rows[row])).words))
    // All pieces are matched in one go, in reading order, and the loop below hands each row its
    // share back. A row of two words after a row of three takes times 3 and 4.
    const times = pieceTimes(pieces.flat(), line.words)?.map(onCue)
    const timesOf = new Map<number, number[]>()
    let position = 0
    for (const [index, row] of order.entries()) {
      const count = pieces[index]!.length
      if (times) timesOf.set(row, times.slice(position, position + count))
      position += count
    }
    // Undefined when the words could not be matched; the counter is then timed without a spoken
    // moment.
    numberTime = timesOf.get(NUMBER)?.[0]

    cue.lines = rows.flatMap((row, index) => {
      // A row that found no text would still say what the sample said.
      if (reading && !reading.includes(index) && textOf(row, null) !== null) return []
      // A row that is bare text has neither times nor a position to change.
      if (!isRecord(row)) return [row]
      const moves = rowShift !== 0 && around?.beside.includes(index) && isNumber(row.x)
      return [
        { ...timedRow(row, timesOf.get(index), pulled), ...(moves && { x: (row.x as number) + rowShift }) },
      ]
    })
  }

  if (fitted) cue.counter = timed(fitted.counter, sample, { start, end, squeeze, spoken: numberTime })
  else if (counter) {
    // No number was said, so the sample's own must not show. A counter that cannot be hidden by
    // its times is removed.
    const hidden = hiddenCounter(counter, end)
    if (hidden) cue.counter = hidden
    else delete cue.counter
  }
  return cue
}

function textOf(row: unknown): string
function textOf(row: unknown, none: null): string | null
/**
 * Passing null lets a caller tell a row that holds no text from one whose text is empty.
 */
function textOf(row: unknown, none: string | null = ''): string | null {
  if (typeof row === 'string') return row
  return isFlowerLine(row) ? row.text : none
}

/** Without its number the rows beside a counter take its place. */
function shiftToCounter(sample: Cue, counter: Counter, { beside }: RowsAround): number {
  // The leftmost row lands on the counter's x and the others keep their distance to it: x 600
  // beside a counter at 100 gives -500.
  const lefts = beside.map(index => (asList(sample.lines)[index] as JsonRecord).x as number)
  return isNumber(counter.x) && lefts.length > 0 ? counter.x - Math.min(...lefts) : 0
}

/**
 * Only times the row already has are replaced. Word times are taken over when their count matches;
 * otherwise the sample's own are squeezed, so the list never changes its length.
 */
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
