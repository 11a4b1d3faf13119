// The colour of the letters.

import { drawn, type Fit } from './drawnWords'
import { ALL_SPACES, best, fitNear, startsFor } from './findPlace'
import type { Face, LetterLine } from './letterAsk'
import { compareTo, type Paint, type Patch, PLAIN } from './patch'

/** What was taken for the ink may be the outline: the colour that is shaped most like words wins. */
export function inkOf(line: LetterLine, patch: Patch, isKnown: boolean): number[] {
  const tried = (isKnown ? [line.ink] : [line.ink, ...commonIn(patch, 4)]).map(ink => ({
    ink,
    score: scoreWith(line, patch, ink),
  }))
  // The finder looked at more than one moment.
  tried[0]!.score += 0.16
  return tried.reduce((one, other) => (other.score > one.score ? other : one)).ink
}

/**
 * How the line is painted when its one colour is not shaped like the words: some of them may have another, or what lies
 * behind them has the same.
 */
export function paintOf(
  line: LetterLine,
  texts: readonly string[],
  patch: Patch,
): { ink: number[]; paint: Paint } {
  const scored = (ink: number[], paint: Paint) => ({
    ink,
    paint,
    score: Math.max(...texts.map(text => scoreWith({ ...line, text }, patch, ink, paint))),
  })
  const likest = (paints: ReturnType<typeof scored>[]) =>
    paints.reduce((one, other) => (other.score > one.score ? other : one))
  // A single word may have the second colour.
  const common = commonIn(patch, 8).filter(other =>
    other.some((value, channel) => Math.abs(value - line.ink[channel]!) > LEAST_APART),
  )
  const plain = scored(line.ink, PLAIN)
  plain.score += OTHER_LEAD
  const outlined = [line.ink, ...common.slice(0, 3)].map(ink => scored(ink, { ...PLAIN, isOutlined: true }))
  const one = likest([plain, ...outlined])
  if (common.length === 0) return one
  const two = likest(common.map(second => scored(line.ink, { second, isOutlined: true })))
  const other = likest([two, scored(line.ink, { ...two.paint, isOutlined: false })])
  return other.score > one.score + SECOND_LEAD ? other : one
}

/** The colours that most of the line's middle has. */
function commonIn(patch: Patch, count: number): number[][] {
  const bins = new Map<number, number[]>()
  const [top, bottom] = [Math.floor(patch.height * 0.3), Math.ceil(patch.height * 0.7)]
  for (let at = top * patch.width; at < bottom * patch.width; at++) {
    const [red, green, blue] = [patch.rgb[at * 3]!, patch.rgb[at * 3 + 1]!, patch.rgb[at * 3 + 2]!]
    const key = ((red >> 5) << 6) | ((green >> 5) << 3) | (blue >> 5)
    const bin = bins.get(key) ?? [0, 0, 0, 0]
    bins.set(key, [bin[0]! + 1, bin[1]! + red, bin[2]! + green, bin[3]! + blue])
  }
  return [...bins.values()]
    .sort((a, b) => b[0]! - a[0]!)
    .slice(0, count)
    .map(([pixels, ...sums]) => sums.map(sum => sum / pixels!))
}

const plain: Face = { family: 'Arial', weight: 700, italic: false, isKerned: true }

/** How much like the words the pixels of that colour are shaped. */
function scoreWith(line: LetterLine, patch: Patch, ink: number[], paint = PLAIN): number {
  compareTo(patch, () => ink, paint)
  const fits = startsFor(line.text, plain, patch, line).map(place =>
    fitNear(line.text, plain, place, patch, 3, ALL_SPACES),
  )
  return best(fits).score
}

const LEAST_APART = 90
const OTHER_LEAD = 0.1
/** The edges of letters have the mixture of their colour and the outline's, and belong to the letters in part. */
const SECOND_LEAD = 0.06

/**
 * The colour of the letters in the upper and the lower half of where they now seem to be. Unless they fit, what lies
 * there is as much of the picture as of the letters.
 */
export function inkUnder({ text, ink }: LetterLine, { face, place, score }: Fit, patch: Patch): number[][] {
  if (score < LEAST_FIT) return [ink, ink]
  const letters = drawn(text, face, place, patch.width, patch.height)
  const halves: number[][][] = [
    [[], [], []],
    [[], [], []],
  ]
  for (let at = 0; at < patch.width * patch.height; at++) {
    if (letters[at * 4 + 3]! < 250) continue
    const half = halves[Math.floor(at / patch.width) < place.y ? 0 : 1]!
    for (let channel = 0; channel < 3; channel++) half[channel]!.push(patch.rgb[at * 3 + channel]!)
  }
  return halves.map(half =>
    half.map(values => values.sort((a, b) => a - b)[values.length >> 1] ?? ink[half.indexOf(values)]!),
  )
}

const LEAST_FIT = 0.6

export const between =
  ([upper, lower]: number[][]) =>
  (row: number) =>
    upper!.map(
      (value, channel) => value + (lower![channel]! - value) * Math.min(1, Math.max(0, row * 2 - 0.5)),
    )
