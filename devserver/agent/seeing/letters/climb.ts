// Finds the place and size at which drawn words are most like the seen ones.

import type { LetterLine } from './letterAsk'
import type { Patch } from './patch'
import { EM, type Face, type Fit, type Place, pen, scoreOf, take } from './pen'

/**
 * Tries each measure one step up, then one step down, and keeps a step as soon as it scores
 * higher. The answer is therefore never worse than the start, but it can be a peak that is only
 * the best nearby.
 */
export function climb(
  text: string,
  face: Face,
  start: Place,
  patch: Patch,
  rounds: number,
  withSpacing: boolean,
): Fit {
  let place = start
  let score = scoreOf(text, face, place, patch)
  // Steps are measured by the size at the start and do not follow the size as it changes.
  const steps = {
    x: start.size * 0.08,
    y: start.size * 0.08,
    size: start.size * 0.05,
    spacing: 0.02,
    gap: 0.06,
  }
  const names: (keyof Place)[] = ['size', 'x', 'y']
  if (withSpacing) names.push('spacing')
  // Without a space in the text, trying gaps would cost drawings and change nothing.
  if (withSpacing && text.includes(' ')) names.push('gap')
  for (let round = 0; round < rounds; round++) {
    let isBetter = false
    for (const name of names) {
      for (const way of [1, -1]) {
        const next = { ...place, [name]: place[name] + way * steps[name] }
        const nextScore = scoreOf(text, face, next, patch)
        // An equal score is no gain, so the search does not wander over level ground.
        if (nextScore <= score) continue
        place = next
        score = nextScore
        isBetter = true
        break
      }
    }
    if (isBetter) continue
    // Steps get finer only after a round without any gain, so a far start uses up rounds before it
    // gets precise.
    for (const name of names) steps[name] /= 2
  }
  return { face, place, score }
}

/** Sizes at which the words are as wide as the ink, as far as that can be told. */
export function startsFor(text: string, face: Face, patch: Patch, line: LetterLine): Place[] {
  take(face, 0, 0)
  const box = pen.measureText(text)
  const { width, height, likeness, perPx } = patch
  const columns = new Float32Array(width)
  // Counts the pixels in each column that are likely ink; thinly filled columns at both ends are
  // then cut off as noise.
  for (let at = 0; at < likeness.length; at++) columns[at % width]! += likeness[at]! > 0.6 ? 1 : 0
  const least = Math.max(1, height * 0.04)
  let [left, right] = [0, width - 1]
  while (left < right && columns[left]! < least) left++
  while (right > left && columns[right]! < least) right--
  const inkWidth = box.actualBoundingBoxRight + box.actualBoundingBoxLeft
  const middle = { y: height / 2, spacing: 0, gap: 0 }
  // Width grows with size: ink that measures 250 at EM and should be 50 wide needs a fifth of EM.
  const bySize = (wanted: number, x: number): Place => ({ ...middle, x, size: (wanted / inkWidth) * EM })
  // Letters that stand far apart are as high as others: their size is told by that.
  const rows = new Float32Array(height)
  for (let at = 0; at < likeness.length; at++) rows[Math.floor(at / width)]! += likeness[at]! > 0.6 ? 1 : 0
  const most = Math.max(...rows)
  const [top, bottom] = [
    rows.findIndex(row => row > most * 0.15),
    rows.findLastIndex(row => row > most * 0.15),
  ]
  const high = ((bottom + 1 - top) / (box.actualBoundingBoxAscent + box.actualBoundingBoxDescent)) * EM
  // Space to add after each letter, as a part of the size. Ink 300 wide at size 50 is 6 sizes
  // long; if the font needs 4 for 11 letters, the other 2 spread over 10 spaces make 0.2.
  const apart = ((right + 1 - left) / high - inkWidth / EM) / Math.max(1, text.length - 1)
  const spaced = { ...middle, x: (left + right + 1) / 2 + (apart * high) / 2, size: high, spacing: apart }
  return [
    ...(apart > 0.12 ? [spaced] : []),
    bySize(right + 1 - left, (left + right + 1) / 2),
    ...[0.84, 0.92, 1].map(part => bySize(line.length * perPx * part, width / 2)),
  ]
}

/**
 * Of equal scores the first wins. An empty list throws, as there is nothing to begin with.
 */
export const best = (fits: Fit[]) => fits.reduce((one, other) => (other.score > one.score ? other : one))
