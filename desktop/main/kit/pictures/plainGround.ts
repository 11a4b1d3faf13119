// The search for letters is made for photos, where much looks like ink, and so it leaves out what it doubts: a thin stem,
// a dot, a letter that reaches beyond the words' corners. On a plain ground there is nothing to doubt. There the words
// are never less than what their paint covers.

import type { Area } from '../video/colorAreas'
import { above } from './areas'
import { distance } from './distances'
import { NEAR } from './paint'
import type { Cover } from './paintCover'

/** In pixels from the letters: nearer, the ground mixes with them. */
const MIXED = 1.5
const BETWEEN = 5
/** How much may be off the ground's colours. Between the letters lie those that were left out. */
const MOST_BETWEEN = 0.15
const MOST_AROUND = 0.03

/** What lies around some words, in maps over their area. */
export type Ground = {
  area: Area
  /** How far each pixel is off the colours that flow behind the words. */
  off: Float32Array
  /** Where no other element is in the way. */
  seen: Uint8Array
  /** What lies well beyond the words' corners. */
  around: Uint8Array
}

/** A label that just holds its words is no plain ground, though it may lie on one. */
export function isPlain({ area, off, seen, around }: Ground, letters: Float32Array): boolean {
  const far = distance(above(letters, 0.2), area.w, area.h)
  const isEven = (isAsked: (at: number) => boolean, most: number) => {
    let [all, uneven] = [0, 0]
    for (let at = 0; at < off.length; at++) {
      if (!seen[at] || far[at]! <= MIXED || !isAsked(at)) continue
      all++
      if (off[at]! > NEAR) uneven++
    }
    return uneven <= most * all
  }
  return isEven(at => around[at]! > 0, MOST_AROUND) && isEven(at => far[at]! <= BETWEEN, MOST_BETWEEN)
}

/** The letters with all that the paint covers besides. */
export function withPainted(letters: Float32Array, { alpha, paint }: Cover, ground: Ground): Float32Array {
  return letters.map((own, at) => {
    if (paint || alpha[at]! <= own) return Math.max(own, alpha[at]!)
    return ground.seen[at] ? Math.max(own, Math.min(alpha[at]!, inkedPart(ground, at))) : own
  })
}

/** Without one paint a stroke's border counts as covered, though it is half ground. The strongest beside it tells how much. */
function inkedPart({ area: { w, h }, off }: Ground, at: number): number {
  const [x, y] = [at % w, Math.floor(at / w)]
  const beside: number[] = []
  for (let row = Math.max(0, y - 1); row <= Math.min(h - 1, y + 1); row++) {
    for (let column = Math.max(0, x - 1); column <= Math.min(w - 1, x + 1); column++)
      beside.push(off[row * w + column]!)
  }
  return Math.min(...beside) > NEAR ? 1 : off[at]! / Math.max(NEAR, ...beside)
}
