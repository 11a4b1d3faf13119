import { fromBase64 } from './fromBase64'

export type SeenLine = {
  text: string
  /** How wide the line is on the picture for its height. */
  aspect: number
  /** Its ink on a grid of `wide` × `tall`, row by row, a byte each, in base64. */
  bits: string
}
/** A line's ink by columns: the rows from top to bottom, and how many there are above each row. */
export type LineInk = {
  text: string
  aspect: number
  wide: number
  tall: number
  total: number
  tops: Int16Array
  bottoms: Int16Array
  above: Uint8Array
  /** Its rows as bits, in words of 32. */
  words: Uint32Array
  counts: Uint8Array
}

/** Words for a column: enough for 96 rows. */
export const COLUMN_WORDS = 3

export function lineInk({ text, aspect, bits }: SeenLine, wide: number, tall: number): LineInk {
  const ink = fromBase64(bits)
  const line = {
    text,
    aspect,
    wide,
    tall,
    total: 0,
    tops: new Int16Array(wide).fill(-1),
    bottoms: new Int16Array(wide).fill(-1),
    above: new Uint8Array(wide * (tall + 1)),
    words: new Uint32Array(wide * COLUMN_WORDS),
    counts: new Uint8Array(wide),
  }
  for (let x = 0; x < wide; x++) {
    let count = 0
    for (let y = 0; y < tall; y++) {
      if (ink[y * wide + x]) {
        if (count === 0) line.tops[x] = y
        line.bottoms[x] = y + 1
        line.words[x * COLUMN_WORDS + (y >> 5)]! |= 1 << (y & 31)
        count++
      }
      line.above[x * (tall + 1) + y + 1] = count
    }
    line.counts[x] = count
    line.total += count
  }
  return line
}
