import { type InkBox, inkBox, type Pen, pixelsOf } from './pen'

/** A font's drawing of a text, filling a grid of so many columns × ROWS. Each column holds runs of ink, as pairs of rows. */
export type FlatLetters = {
  runs: Uint8Array[]
  /** The ink as the font draws it, in pixels of the pen. */
  box: InkBox
}

export const ROWS = 64

/** In the font that the pen has. Null for a text without ink. */
export function flatLetters(pen: Pen, text: string, wide: number): FlatLetters | null {
  const box = inkBox(pen, text)
  const { left, ascent, width, height } = box
  if (!(width > 1 && height > 1)) return null
  const [scaleX, scaleY] = [wide / width, ROWS / height]
  const data = pixelsOf(pen, text, { x: left * scaleX, y: ascent * scaleY, scaleX, scaleY }, wide, ROWS)
  return { runs: Array.from({ length: wide }, (_, x) => runsIn(data, x, wide)), box }
}

function runsIn(data: Uint8ClampedArray, x: number, wide: number): Uint8Array {
  const rows: number[] = []
  let isInk = false
  for (let y = 0; y <= ROWS; y++) {
    const next = y < ROWS && data[(y * wide + x) * 4 + 3]! > 127
    if (next !== isInk) rows.push(y)
    isInk = next
  }
  return Uint8Array.from(rows)
}
