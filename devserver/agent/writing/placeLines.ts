// Turns lines as they lie in a video into the place of an effect's text and the lines of its cue.

import type { Film } from '../seeing/film'
import type { FittedLine } from '../seeing/letters/letterAsk'
import type { Order } from '../seeing/motion/pieces'
import type { Pose } from '../seeing/motion/trackMotion'
import { rounded, type SeenLine } from './seenToFiles'

/**
 * `lineHeight` is a multiple of the largest line's size, not a number of pixels.
 */
type Place = { align: 'center' | 'left'; x: number; y: number; lineHeight: number }

/** Middle of a line, with the turn of the whole taken back around the middle of all. */
export function uprightLines(lines: readonly FittedLine[]) {
  // The first line's turn stands for the whole, though each line's middle is found with its own
  // turn.
  const turn = lines[0]!.turn
  const placed = lines.map(line => {
    const [cos, sin] = [Math.cos(line.turn), Math.sin(line.turn)]
    // From the left end of the baseline, the middle lies half the width along and 0.36 of the size
    // up, the same share by which the effect sets baselines lower. A level line at 100, 200 with
    // width 200 and size 50 has its middle at 200, 182.
    const [along, up] = [line.width / 2, line.size * 0.36]
    return { ...line, midX: line.x + along * cos + up * sin, midY: line.y + along * sin - up * cos }
  })
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length
  const centre = { x: mean(placed.map(line => line.midX)), y: mean(placed.map(line => line.midY)) }
  const [cos, sin] = [Math.cos(-turn), Math.sin(-turn)]
  return placed.map(line => {
    const [x, y] = [line.midX - centre.x, line.midY - centre.y]
    return { ...line, centre, midX: centre.x + x * cos - y * sin, midY: centre.y + x * sin + y * cos }
  })
}

export function placeOf(
  fitted: readonly FittedLine[],
  film: Film,
  rest: Pose,
  align?: Place['align'],
): Place {
  const lines = uprightLines(fitted)
  const lefts = lines.map(line => line.midX - line.width / 2)
  const middles = lines.map(line => line.midX)
  const spread = (values: number[]) => Math.max(...values) - Math.min(...values)
  const tolerance = film.width * 0.012
  // Several lines are left-aligned if their left ends agree and their middles do not. A single
  // line has to be off the middle and begin far left: in a film 1000 wide, by more than 50 and
  // before 300.
  const isLeft = align
    ? align === 'left'
    : lines.length > 1
      ? spread(lefts) < tolerance && spread(middles) > tolerance
      : Math.abs(middles[0]! - film.width / 2) > film.width * 0.05 && lefts[0]! < film.width * 0.3
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length
  const size = Math.max(...lines.map(line => line.size))
  // `index` counts from the second line, so `lines[index]` is the line above. Steps of 72 at size
  // 60 give a line height of 1.2.
  const steps = lines.slice(1).map((line, index) => line.midY - lines[index]!.midY)
  return {
    align: isLeft ? 'left' : 'center',
    x: (isLeft ? Math.min(...lefts) : mean(middles)) + rest.x,
    y: mean(lines.map(line => line.midY)) + rest.y,
    lineHeight: steps.length > 0 ? mean(steps) / size : 1.2,
  }
}

/** Lines of one size at even steps need nothing of their own. */
export function cueLines(
  fitted: readonly FittedLine[],
  place: Place,
  at: readonly number[] | null,
  by: Order['by'] = 'word',
): SeenLine[] {
  const lines = uprightLines(fitted)
  const size = Math.max(...lines.map(line => line.size))
  // Sizes within 5 % of the largest count as one. Otherwise each line gets its own size and
  // height, since the common step no longer fits.
  const isEven = lines.every(line => line.size > size * 0.95)
  let next = 0
  return lines.map((line): SeenLine => {
    // `at` is one list for all lines, and `next` remembers how far it is used up. With lines of 3
    // and 2 words, the first takes moments 0 to 2 and the second 3 and 4. The count has to follow
    // the same kind of piece as the list.
    const count = by === 'line' ? 1 : (by === 'letter' ? line.letters : line.words).length
    const own = at?.slice(next, next + count).map(seconds => Math.round(seconds * 100) / 100)
    next += count
    const x = place.align === 'left' ? line.midX - line.width / 2 : line.midX
    // A line gets its own x only if it is off by more than 3 % of its size: at size 50, by more
    // than 1.5 pixels.
    return {
      text: line.text,
      ...(!isEven && { size: rounded(line.size), y: rounded(line.midY) }),
      ...(Math.abs(x - place.x) > line.size * 0.03 && { x: rounded(x) }),
      ...(own && own.length > 0 && { at: own }),
    }
  })
}
