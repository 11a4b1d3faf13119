// Timed words become caption lines that read well: one thought a line, none too long, and broken where a reader
// would pause rather than after "the" or inside a Chinese word.

import { cutWords } from '../../../shared/cutText'
import { parseSrt } from '../../../shared/subtitles'
import type { NamesLanguage } from '../../bridge/account'

/** A spoken word with its start and end in seconds. */
export type Word = { w: string; s: number; e: number }
export type CaptionLine = { id: string; start: number; end: number; text: string; words: Word[] }

const lineId = (index: number) => `L${String(index + 1).padStart(2, '0')}`

const PAUSE = 0.6
const BREATH = 0.4
const MAX_WORDS = 12
const MAX_CHARS = 18
const CLAUSE_CHARS = 8
const END = /[.!?。！？…]$/
const CLAUSE = /[，、；：,;:]$/

const listed = (words: string) => new Set(words.split(' '))
const EN_LEANS = listed(
  "a an the of to in on at for with from by about into onto over under after before between through than and but or nor so if as that not no never i my your his her its our their this these those very more most is are was were am be been don't doesn't didn't can't cannot won't isn't aren't wasn't weren't i'm you're we're they're it's",
)
const ZH_LEANS = listed(
  '不 没 没有 别 不要 不是 不会 不能 不用 很 最 太 更 非常 特别 都 也 就 才 还 又 再 把 被 在 和 跟 与 及 或 或者 给 对 从 向 往 让 比 这 那 这个 那个 这些 那些 这种 那种 每 每个 各 一个 一种 一些 第 的',
)
const ZH_TRAILS = listed('了 吗 呢 吧 啊 呀 哦 啦 嘛 么 的 地 得 着 过 们')
const NUMBER = /^[$€£¥]?[0-9零一二三四五六七八九十百千万亿两几.,]+%?$/
const TRAILING_MARKS = /[\p{P}\p{S}]+$/u

/** What a break costs that is possible but hurts, and one inside a Chinese word. */
const DEAR = 5
const FORBIDDEN = 10

export const languageOf = (text: string): NamesLanguage =>
  /[\u3400-\u9FFF\u3040-\u30FF\uAC00-\uD7AF]/.test(text) ? 'zh' : 'en'

/** The gap that ends a line. Some recognisers write no marks: then only a breath tells that a sentence has ended. */
export const pauseIn = (words: readonly Word[]) =>
  words.some(({ w }) => END.test(w) || CLAUSE.test(w)) ? PAUSE : BREATH

export function linesOf(
  words: readonly Word[],
  language: NamesLanguage,
  pauseSeconds = PAUSE,
): CaptionLine[] {
  const rules = language === 'zh' ? chinese : english
  return stretchesOf(words, language, pauseSeconds)
    .flatMap(stretch => rowsOf(stretch, rules))
    .map(row => ({ row, text: textOf(row, rules).trim() }))
    .filter(({ text }) => text !== '')
    .map(({ row, text }, index) => ({
      id: lineId(index),
      start: row[0]!.s,
      end: row.at(-1)!.e,
      text,
      words: row.map(word => ({ ...word })),
    }))
}

/** The lines of an SRT file, as far as the video goes. */
export const linesOfSubtitles = (srt: string, videoSeconds: number): CaptionLine[] =>
  parseSrt(srt)
    .filter(({ start }) => start < videoSeconds)
    .map(({ start, end, text }, index) => ({
      id: lineId(index),
      start,
      end: Math.min(end, videoSeconds),
      text: text.replaceAll('\n', ' '),
      words: [],
    }))

function stretchesOf(words: readonly Word[], language: NamesLanguage, pauseSeconds: number): Word[][] {
  const stretches: Word[][] = []
  let stretch: Word[] = []
  let chars = 0
  const close = () => {
    if (stretch.length > 0) stretches.push(stretch)
    stretch = []
    chars = 0
  }
  words.forEach((word, index) => {
    // Times are sums of fractions, so that a gap of 0.6 s may come out as 0.6000000000000001.
    if (index > 0 && word.s - words[index - 1]!.e > pauseSeconds + 1e-6) close()
    stretch.push(word)
    chars += word.w.length
    const clauseEnds = language === 'zh' && chars >= CLAUSE_CHARS && CLAUSE.test(word.w)
    if (END.test(word.w) || clauseEnds) close()
  })
  close()
  return stretches
}

type Rules = {
  max: number
  separator: string
  sizeOf: (word: Word) => number
  /** The cost of breaks in a row that begins with `words[from]`, by the index of the word after the break. */
  costs: (words: Word[], from: number) => (at: number) => number
}

const textOf = (words: Word[], { separator }: Rules) => words.map(word => word.w).join(separator)

function rowsOf(words: Word[], rules: Rules): Word[][] {
  const { max, sizeOf } = rules
  const rows: Word[][] = []
  let from = 0
  let rest = words.reduce((size, word) => size + sizeOf(word), 0)
  while (rest > max && from < words.length - 1) {
    const to = breakOf(words, from, rest, rules)
    const row = words.slice(from, to)
    rows.push(row)
    rest -= row.reduce((size, word) => size + sizeOf(word), 0)
    from = to
  }
  rows.push(words.slice(from))
  return rows
}

/** The index of the first word that no longer belongs to the row. */
function breakOf(words: Word[], from: number, rest: number, { max, sizeOf, costs }: Rules): number {
  const count = Math.ceil(rest / max)
  const target = rest / count
  const costAt = costs(words, from)
  let best = { at: 0, score: Number.POSITIVE_INFINITY }
  let longest = from + 1
  let size = 0
  for (let at = from + 1; at < words.length; at++) {
    size += sizeOf(words[at - 1]!)
    if (size > max) break
    longest = at
    if (rest - size > max * (count - 1)) continue
    const score = (Math.abs(size - target) / max) * 4 + costAt(at)
    if (score < best.score) best = { at, score }
  }
  return best.at || longest
}

function markCost(before: string): number | null {
  if (CLAUSE.test(before)) return -1.5
  return END.test(before) ? 0 : null
}

const english: Rules = {
  max: MAX_WORDS,
  separator: ' ',
  sizeOf: () => 1,
  costs: words => at => {
    const after = words[at]!.w
    const marked = markCost(words[at - 1]!.w)
    if (marked !== null) return marked
    const before = words[at - 1]!.w.replace(TRAILING_MARKS, '')
    const leans = EN_LEANS.has(before.toLowerCase()) || NUMBER.test(before)
    const insideName = /^\p{Lu}/u.test(before) && /^\p{Lu}/u.test(after) && before !== 'I'
    return (leans ? DEAR : 0) + (insideName ? DEAR : 0)
  },
}

const chinese: Rules = {
  max: MAX_CHARS,
  separator: '',
  sizeOf: word => word.w.length,
  costs(words, from) {
    // Enough for the longest row and the word after it: cutting the whole rest for every row takes ages on a
    // speaker who never pauses.
    let text = ''
    const offsets = [0]
    for (let index = from; index < words.length && text.length < MAX_CHARS * 3; index++) {
      text += words[index]!.w
      offsets.push(text.length)
    }
    const starting = new Map<number, string>()
    const ending = new Map<number, string>()
    for (const { segment, index } of cutWords(text)) {
      starting.set(index, segment)
      ending.set(index + segment.length, segment)
    }
    return at => {
      const marked = markCost(words[at - 1]!.w)
      if (marked !== null) return marked
      const offset = offsets[at - from]!
      const before = ending.get(offset)
      if (before === undefined) return FORBIDDEN
      const leans = ZH_LEANS.has(before) || NUMBER.test(before)
      return (leans ? DEAR : 0) + (ZH_TRAILS.has(starting.get(offset) ?? '') ? DEAR : 0)
    }
  },
}

const LEAST_WORD_SECONDS = 0.08

/** Words from the tokens of the local model: a token that begins with a blank begins a word. */
export function wordsFromTokens(
  tokens: readonly string[],
  timestamps: ArrayLike<number> = [],
  durations: ArrayLike<number> = [],
  offset = 0,
): Word[] {
  const words: Word[] = []
  tokens.forEach((token, index) => {
    const start = offset + (timestamps[index] ?? 0)
    const end = start + (durations[index] || LEAST_WORD_SECONDS) // the model gives some tokens no length
    const text = token.trimStart()
    if (!text) return
    const last = words.at(-1)
    if (last && text === token) {
      last.w += text
      last.e = Math.max(last.e, end)
    } else words.push({ w: text, s: start, e: end })
  })
  return words
}

/** Words from the pieces of the system's speech program, which tells marks apart from words. */
export function wordsFromPieces(pieces: readonly Word[]): Word[] {
  const words: Word[] = []
  for (const { w, s, e } of pieces) {
    const text = w.replace(/\s+/g, '')
    if (!text) continue
    const last = words.at(-1)
    if (last && /^[\p{P}\p{S}]+$/u.test(text)) {
      last.w += text
      last.e = Math.max(last.e, e)
    } else words.push({ w: text, s, e: e > s ? e : s + LEAST_WORD_SECONDS })
  }
  return words
}
