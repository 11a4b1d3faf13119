// Letters of a line as a video shows them.

import { fromBase64 } from './fromBase64'

export type GlyphTarget = {
  text: string
  x: number
  y: number
  w: number
  h: number
  /**
   * How much of each pixel the letters cover, a byte each, in base64. It goes `room` pixels beyond the box on each side,
   * where only the soft rims of letters are.
   */
  mask: string
  /** The line that this is one way to read. */
  group: number
}

/** In their own size or smaller. */
export type TargetLetters = Omit<GlyphTarget, 'mask'> & {
  /** How many letters they are. */
  count: number
  cover: Uint8Array
  room: number
}

const COARSE_PX = 40

export const targetLetters = ({ mask, ...target }: GlyphTarget, room: number): TargetLetters => ({
  ...target,
  count: [...target.text].length,
  cover: fromBase64(mask),
  room,
})

/** The same letters at a height at which most fonts are told apart, for a look at all of them. */
export function smaller(seen: TargetLetters): TargetLetters {
  const scale = COARSE_PX / seen.h
  if (scale > 0.7) return seen
  const { room } = seen
  const [w, h] = [Math.max(1, Math.round(seen.w * scale)), COARSE_PX]
  const row = w + 2 * room
  const cover = new Uint8Array(row * (h + 2 * room))
  for (let y = 0; y < h; y++) {
    const rows = spanOf(y, h, seen.h)
    for (let x = 0; x < w; x++) cover[(y + room) * row + x + room] = meanOf(seen, spanOf(x, w, seen.w), rows)
  }
  return { ...seen, w, h, cover }
}

type Span = [from: number, to: number]

/** The pixels of a larger picture that one of a smaller picture stands for. */
const spanOf = (at: number, small: number, large: number): Span => [
  Math.floor((at * large) / small),
  Math.ceil(((at + 1) * large) / small),
]

function meanOf({ cover, w, room }: TargetLetters, [left, right]: Span, [top, bottom]: Span): number {
  let sum = 0
  for (let y = top; y < bottom; y++) {
    for (let x = left; x < right; x++) sum += cover[(y + room) * (w + 2 * room) + x + room]!
  }
  return sum / ((bottom - top) * (right - left))
}
