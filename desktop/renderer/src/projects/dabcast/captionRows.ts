// Where the rows of a plain caption end. The page decides it, so that film and preview cannot differ.

import { cutLetters, cutWords } from '../../../../../shared/cutText'

const CHINESE = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}，。、；：！？…）》」』”]$/u
const OPENS_CHINESE = /^[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}（《「『“]/u
const OPENING_MARK = /[（《「『“]$/u

/** What no row may tear: a word with its marks and the blank after it. */
function piecesOf(text: string): string[] {
  const pieces: string[] = []
  for (const { segment } of cutWords(text)) {
    const before = pieces.at(-1) ?? ''
    const mayBreak =
      (/\s$/.test(before) && /\S/.test(segment)) ||
      (!OPENING_MARK.test(before) &&
        (CHINESE.test(before) || /\w$/.test(before)) &&
        OPENS_CHINESE.test(segment))
    if (mayBreak || !before) pieces.push(segment)
    else pieces[pieces.length - 1] += segment
  }
  return pieces
}

/** As few rows as the width allows, all about as long. */
export function captionRows(text: string, widest: number, widthOf: (text: string) => number): string[] {
  const pieces = piecesOf(text.trim())
    .flatMap(piece =>
      widthOf(piece.trimEnd()) <= widest ? piece : Array.from(cutLetters(piece), one => one.segment),
    )
    .map(piece => ({ piece, width: widthOf(piece), bare: widthOf(piece.trimEnd()) }))
  function fill(room: number): string[] {
    const rows: string[] = []
    let used = Number.POSITIVE_INFINITY
    for (const { piece, width, bare } of pieces) {
      if (used + bare > room) {
        rows.push('')
        used = 0
      }
      rows[rows.length - 1] += piece
      used += width
    }
    return rows.map(row => row.trimEnd())
  }
  let rows = fill(widest)
  let [tooNarrow, wide] = [0, widest]
  for (let turn = 0; turn < 8; turn++) {
    const room = (tooNarrow + wide) / 2
    const tried = fill(room)
    if (tried.length > rows.length) tooNarrow = room
    else [rows, wide] = [tried, room]
  }
  return rows
}
