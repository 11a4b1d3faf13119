// A small sign is hardly larger than its words, so that its ground or its frame may be taken for letters. But no letter
// has all the others within it.

import { where } from './areas'
import { enclosed, pieces } from './components'
import type { WordsPlace } from './inks'

/** Of the words' columns. What covers less is a part of them. */
export const MOST_COLUMNS = 0.65

type Inked = { letters: Uint8Array }

/** What has the colour of a frame may be the words, but what has that of the ground is not: it comes apart from them. */
export function withoutSigns<Some extends Inked>(
  inked: readonly Some[],
  place: WordsPlace,
): { words: Some[]; ground: Uint8Array | null } {
  const unframed = inked.map(one => {
    const frame = outerPieces(one.letters, place)
    const others = where(one.letters, (on, at) => on > 0 && !frame[at])
    return holds(frame, others, place) ? { ...one, letters: others } : one
  })
  const isGround = unframed.map(({ letters }) => {
    const widest = widestPiece(letters, place)
    return unframed.some(other => other.letters !== letters && holds(widest, other.letters, place))
  })
  return {
    words: unframed.filter((_, index) => !isGround[index]),
    ground: unframed.find((_, index) => isGround[index])?.letters ?? null,
  }
}

/** All that is not within another piece. Around words with two rims, each word may have a frame of its own. */
function outerPieces(letters: Uint8Array, { area: { w, h } }: WordsPlace): Uint8Array {
  const held = enclosed(letters, w, h)
  const { label, sizes } = pieces(letters, w, h)
  const isOuter = new Uint8Array(sizes.length)
  const isOutside = (at: number) => !letters[at] && !held[at]
  for (let at = 0; at < label.length; at++) {
    const [x, y] = [at % w, Math.floor(at / w)]
    const isAtBorder = x === 0 || y === 0 || x === w - 1 || y === h - 1
    if (isAtBorder || isOutside(at - 1) || isOutside(at + 1) || isOutside(at - w) || isOutside(at + w))
      isOuter[label[at]!] = 1
  }
  return where(letters, (on, at) => on > 0 && isOuter[label[at]!]! > 0)
}

function widestPiece(letters: Uint8Array, { area: { w, h } }: WordsPlace): Uint8Array {
  const { label, sizes } = pieces(letters, w, h)
  const left = sizes.map(() => w)
  const right = sizes.map(() => 0)
  for (let at = 0; at < label.length; at++) {
    const piece = label[at]!
    left[piece] = Math.min(left[piece]!, at % w)
    right[piece] = Math.max(right[piece]!, at % w)
  }
  let widest = 1
  for (let piece = 2; piece < sizes.length; piece++)
    if (right[piece]! - left[piece]! > right[widest]! - left[widest]!) widest = piece
  return where(letters, (_, at) => label[at] === widest)
}

/** Whether letters of nearly all the words' width lie within the piece. An O or a B holds less. */
function holds(piece: Uint8Array, letters: Uint8Array, place: WordsPlace): boolean {
  const { w, h } = place.area
  const held = enclosed(piece, w, h)
  const within = where(letters, (on, at) => on > 0 && held[at]! > 0)
  return (
    count(within) > 0.5 * count(letters) &&
    columnsOf(within, place) > MOST_COLUMNS &&
    pieces(within, w, h).sizes.length > 2
  )
}

/** How many of the words' columns have ink. */
export function columnsOf(letters: Uint8Array, { area, beside }: WordsPlace): number {
  const isWordy = new Uint8Array(area.w)
  const isInked = new Uint8Array(area.w)
  for (let at = 0; at < beside.length; at++) {
    if (beside[at] !== 0) continue
    isWordy[at % area.w] = 1
    if (letters[at]) isInked[at % area.w] = 1
  }
  return count(isInked) / Math.max(1, count(isWordy))
}

export const count = (on: Uint8Array) => on.reduce((sum, value) => sum + value, 0)
