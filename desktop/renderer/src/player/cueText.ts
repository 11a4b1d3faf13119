// The texts of a cue that can be typed over. One rule writes a typed text back so that the effect still draws and
// times it. The given cue is never changed.
import type { Cue } from '../../../../shared/effectFormat'
import { asList, isNumber, isRecord, type JsonRecord } from '../../../../shared/narrow'

export type TextField = {
  key: string
  label: 'words' | 'text' | 'line' | 'ring' | 'name' | 'title' | 'counterFrom' | 'counterTo'
  value: string
  kind: 'text' | 'number'
  /** The number of a row, from 1. */
  line?: number
}
/** What was typed, by field key. */
export type Typed = Readonly<Record<string, string>>

const RING_PHRASES = /\s{2,}/
const RING_GAP = '   '
const DECIMAL = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i
export const CJK = /[\u3400-\u9fff\u3040-\u30ff\uac00-\ud7af]/

/** A row with values of its own beside its text. */
export type RowRecord = JsonRecord & { text: string }
export const isFlowerLine = (value: unknown): value is RowRecord =>
  isRecord(value) && typeof value.text === 'string'

export const collapse = (text: string) => text.trim().replace(/\s+/g, ' ')
const pieces = (text: string) => text.trim().split(/\s+/).filter(Boolean)
const wordOf = (entry: unknown) => String(asList(entry)[0] ?? '')

export function ringOf(cue: Cue): { phrase: string; count: number } | null {
  if (typeof cue.ring !== 'string') return null
  const phrases = cue.ring.trim().split(RING_PHRASES)
  return { phrase: phrases[0]!, count: phrases.length }
}

export function textFields(cue: Cue): TextField[] {
  const { words, text, lines, name, title, counter } = cue
  const fields: TextField[] = []
  const add = (key: string, label: TextField['label'], value: string) =>
    fields.push({ key, label, value, kind: 'text' })
  if (Array.isArray(words)) add('words', 'words', words.map(wordOf).join(' '))
  if (typeof text === 'string') add('text', 'text', text)
  for (const [index, row] of asList(lines).entries()) {
    const value = isFlowerLine(row) ? row.text : row
    if (typeof value !== 'string') continue
    fields.push({ key: `line-${index}`, label: 'line', value, kind: 'text', line: index + 1 })
  }
  const ring = ringOf(cue)
  if (ring) add('ring', 'ring', ring.phrase)
  if (typeof name === 'string') add('name', 'name', name)
  if (typeof title === 'string') add('title', 'title', title)
  if (isRecord(counter)) {
    fields.push({
      key: 'counter-from',
      label: 'counterFrom',
      value: String(counter.from ?? ''),
      kind: 'number',
    })
    fields.push({ key: 'counter-to', label: 'counterTo', value: String(counter.to ?? ''), kind: 'number' })
  }
  return fields
}

export function withField(cue: Cue, key: string, typed: string): Cue {
  const text = typed.trim()
  switch (key) {
    case 'words':
      return Array.isArray(cue.words) ? { ...cue, words: timedWords(cue, cue.words, pieces(text)) } : cue
    case 'text':
    case 'name':
    case 'title':
      return { ...cue, [key]: text }
    case 'ring': {
      const ring = ringOf(cue)
      return ring ? { ...cue, ring: `${collapse(text)}${RING_GAP}`.repeat(ring.count) } : cue
    }
    case 'counter-from':
    case 'counter-to': {
      const value = DECIMAL.test(text) ? Number(text) : Number.NaN
      if (!isRecord(cue.counter) || !Number.isFinite(value)) return cue
      return { ...cue, counter: { ...cue.counter, [key.slice('counter-'.length)]: value } }
    }
  }
  const row = /^line-(\d+)$/.exec(key)?.[1]
  if (row === undefined || !Array.isArray(cue.lines)) return cue
  const lines = cue.lines.map((line: unknown, index) => {
    if (index !== Number(row)) return line
    if (typeof line === 'string') return text
    return isFlowerLine(line) ? withLineText(line, text) : line
  })
  return { ...cue, lines }
}

/** As many words as before keep their times; any other number is spread over the cue. */
function timedWords(cue: Cue, before: unknown[], words: string[]): [string, unknown][] {
  const timeOf = (entry: unknown) => asList(entry)[1]
  if (words.length === before.length) return words.map((word, index) => [word, timeOf(before[index])])
  const firstTime = timeOf(before[0])
  const first = isNumber(firstTime) ? firstTime : cue.start
  const step = (cue.end - first) / Math.max(1, words.length)
  return words.map((word, index) => [word, Math.round((first + index * step) * 100) / 100])
}

/** The row remembers the text that its layout was measured with, until that is typed again. */
export function withLineText(line: RowRecord, text: string): RowRecord {
  const { refText, words, ...rest } = line
  const measured = typeof refText === 'string' ? refText : line.text
  return {
    ...rest,
    text,
    ...(text !== measured && { refText: measured }),
    ...(Array.isArray(words) && words.length === wordCount(text) && { words }),
  }
}

export function wordCount(text: string): number {
  const trimmed = text.trim()
  if (/\s/.test(trimmed)) return pieces(trimmed).length
  return CJK.test(trimmed) ? [...trimmed].length : 1
}

export const withTyped = (saved: Cue, typed?: Typed): Cue =>
  Object.entries(typed ?? {}).reduce((cue, [key, text]) => withField(cue, key, text), saved)

export const sameCue = (a: Cue, b: Cue) => JSON.stringify(a) === JSON.stringify(b)

/** The places of an effect that a text field stands for: a row's text and the row's own values are one thing. */
export const textPlaces = ({ key, line }: TextField): string[] => [
  `text:${key}`,
  ...(line === undefined ? [] : [`cue:lines[${line - 1}]`]),
]
