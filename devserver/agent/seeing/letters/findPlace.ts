// Finds the place and size at which drawn words are most like the seen ones.

import { climb } from '../../../../in-page/letters/climb'
import { inkBox } from '../../../../in-page/letters/pen'
import { EM, type Fit, type Place, pen, scoreOf, take } from './drawnWords'
import type { Face, LetterLine } from './letterAsk'
import type { Patch } from './patch'

export const ALL_SPACES = ['spacing', 'gap'] as const

export function fitNear(
  text: string,
  face: Face,
  start: Place,
  patch: Patch,
  rounds: number,
  spaces: readonly ('spacing' | 'gap')[] = [],
): Fit {
  const steps: Partial<Place> = {
    size: start.size * 0.05,
    x: start.size * 0.08,
    y: start.size * 0.08,
    ...(spaces.includes('spacing') && { spacing: 0.02 }),
    ...(spaces.includes('gap') && text.includes(' ') && { gap: 0.06 }),
  }
  /** On its way it comes back to many a place, and drawing is dear. */
  const known = new Map<string, number>()
  function fitAt(place: Place): Fit {
    const key = [place.x, place.y, place.size, place.spacing * 100, place.gap * 100]
      .map(value => Math.round(value * 1e4))
      .join()
    const score = known.get(key) ?? scoreOf(text, face, place, patch)
    known.set(key, score)
    return { face, place, score }
  }
  const moved = (from: Fit, measure: keyof Place, by: number): Place => {
    const place = { ...from.place, [measure]: from.place[measure] + by }
    // More space alone would make the line longer than it is seen to be.
    return measure === 'spacing' || measure === 'gap' ? respaced(text, from, place) : place
  }
  return climb(
    fitAt(start),
    Array.from({ length: rounds }, (_, halvings) => scaled(steps, 0.5 ** halvings)),
    (from, measure, by) => {
      const next = fitAt(moved(from, measure, by))
      return next.score > from.score ? next : null
    },
    rounds,
  )
}

const scaled = (steps: Partial<Place>, factor: number) =>
  Object.fromEntries(Object.entries(steps).map(([measure, step]) => [measure, step * factor])) as Place

/** Sizes at which the words are as wide as the ink, as far as that can be told. */
export function startsFor(text: string, face: Face, patch: Patch, line: LetterLine): Place[] {
  take(face, 0, 0)
  const box = inkBox(pen, text)
  const { width, height, likeness, perPx } = patch
  const columns = new Float32Array(width)
  for (let at = 0; at < likeness.length; at++) columns[at % width]! += likeness[at]! > 0.6 ? 1 : 0
  const least = Math.max(1, height * 0.04)
  let [left, right] = [0, width - 1]
  while (left < right && columns[left]! < least) left++
  while (right > left && columns[right]! < least) right--
  const middle = { y: height / 2, spacing: 0, gap: 0 }
  const bySize = (wanted: number, x: number): Place => ({ ...middle, x, size: (wanted / box.width) * EM })
  // Letters that stand far apart are as high as others: their size is told by that.
  const rows = new Float32Array(height)
  for (let at = 0; at < likeness.length; at++) rows[Math.floor(at / width)]! += likeness[at]! > 0.6 ? 1 : 0
  const most = Math.max(...rows)
  const [top, bottom] = [
    rows.findIndex(row => row > most * 0.15),
    rows.findLastIndex(row => row > most * 0.15),
  ]
  const high = ((bottom + 1 - top) / box.height) * EM
  const apart = ((right + 1 - left) / high - box.width / EM) / Math.max(1, text.length - 1)
  const spaced = { ...middle, x: (left + right + 1) / 2 + (apart * high) / 2, size: high, spacing: apart }
  return [
    ...(apart > 0.12 ? [spaced] : []),
    bySize(right + 1 - left, (left + right + 1) / 2),
    ...[0.84, 0.92, 1].map(part => bySize(line.length * perPx * part, width / 2)),
  ]
}

/**
 * The same words over the same length with other space between their letters or words: with more of it the letters are
 * smaller.
 */
export function respaced(
  text: string,
  { face, place }: Fit,
  { spacing, gap }: Pick<Place, 'spacing' | 'gap'>,
): Place {
  const widthWith = (one: number, other: number) => {
    take(face, one, other)
    return inkBox(pen, text).width
  }
  const size = (place.size * widthWith(place.spacing, place.gap)) / widthWith(spacing, gap)
  // The last letter has its space too.
  return { ...place, size, spacing, gap, x: place.x + (spacing * size - place.spacing * place.size) / 2 }
}

export const best = (fits: Fit[]) => fits.reduce((one, other) => (other.score > one.score ? other : one))
