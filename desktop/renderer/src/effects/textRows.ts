// Cuts a text into words and rows, and finds when each was spoken.

import { cutWords } from '../../../../shared/cutText'
import type { Word } from '../../../../shared/server/finder'
import { CJK } from '../player/cueText'

export type SpokenWord = Pick<Word, 'w' | 's'>

/** The words of a text and what stands between them; Chinese without spaces counts by characters. */
export function wordsOf(text: string): { words: string[]; joiner: string } {
  const trimmed = text.trim()
  if (/\s/.test(trimmed)) return { words: trimmed.split(/\s+/), joiner: ' ' }
  if (CJK.test(trimmed)) return { words: [...trimmed], joiner: '' }
  return { words: trimmed ? [trimmed] : [], joiner: ' ' }
}

/** Where a text may break into rows. */
function breaksOf(text: string): { words: string[]; joiner: string } {
  const { words, joiner } = wordsOf(text)
  if (joiner !== '') return { words, joiner }
  const breaks: string[] = []
  for (const { segment, isWordLike } of cutWords(words.join(''))) {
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
export function pieceTimes(
  pieces: readonly string[],
  words: readonly SpokenWord[] | undefined,
): number[] | null {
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
