// Plates as an effect's files describe them: by the room around the letters, whatever those will say.

import { hexOf, type Rgb } from '../../../eyes/colours'
import type { Plate } from './letterLook'

/** Of the letters' size. Less is the space that letters have of their own. */
const unevenRoom = 0.25

/** Between the letters and the sides of their plate, from the first baseline to the last. */
export function roomIn(
  { box, round }: Plate,
  letters: { left: number; right: number; first: number; last: number; size: number },
) {
  const [left, right] = [letters.left - box.left, box.right - letters.right]
  const beside = (left + right) / 2
  const isEven = Math.abs(left - right) < letters.size * unevenRoom
  return {
    left: isEven ? beside : left,
    right: isEven ? beside : right,
    above: letters.first - letters.size * 0.73 - box.top,
    below: box.bottom - letters.last,
    round,
  }
}

export const seeThrough = (color: Rgb, opacity: number) =>
  opacity === 1
    ? hexOf(color)
    : `${hexOf(color)}${Math.round(opacity * 255)
        .toString(16)
        .padStart(2, '0')
        .toUpperCase()}`
