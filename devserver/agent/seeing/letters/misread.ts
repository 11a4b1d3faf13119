// Readers of text pass over blanks and marks. The letters' own font tells what stands there.

import { inkBox } from '../../../../in-page/letters/pen'
import { drawn, EM, type Fit, middleOf, type Place, pen, take } from './drawnWords'
import { fitNear, startsFor } from './findPlace'
import type { LetterLine } from './letterAsk'
import type { Patch } from './patch'

/** Readers pass over the blanks between Chinese signs: where one lets the letters fit better, there is one. */
export function withBlanks(line: LetterLine, { face, place }: Fit, patch: Patch): LetterLine {
  if (!/[\u3040-\u30ff\u3400-\u9fff]/.test(line.text)) return line
  let best = { line, score: fitNear(line.text, face, place, patch, 3, false).score }
  for (let blanks = 0; blanks < 3; blanks++) {
    const { text } = best.line
    const tries = [...text.matchAll(/(?<=\S)(?=\S)/gu)].map(({ index }) => {
      const other = { ...line, text: `${text.slice(0, index)} ${text.slice(index)}` }
      const start = startsFor(other.text, face, patch, other)[0]!
      return { line: other, score: fitNear(other.text, face, start, patch, 3, false).score }
    })
    const better = tries.reduce((one, other) => (other.score > one.score ? other : one), best)
    if (better.score < best.score + 0.05) break
    best = better
  }
  return best.line
}

/** Readers often pass over the blanks beside "&" or "·", and never tell one blank from two. */
export const withSpacedMarks = (text: string): string[] => [
  text,
  ...['', ' ', '  ']
    .map(blank => text.trim().replace(/(?<=\S)\s*([&·•|–—+])\s*(?=\S)/gu, `${blank}$1${blank}`))
    .filter(other => other !== text),
]

/** Readers pass over the dots of "ä" and take "ß" for "B". The letters' own font tells what stands there. */
export function withMarks(line: LetterLine, fit: Fit, patch: Patch) {
  const marked: Record<string, string> = { a: 'ä', o: 'ö', u: 'ü', A: 'Ä', O: 'Ö', U: 'Ü', B: 'ß' }
  let best = { line, fit, patch }
  for (const [index, letter] of [...line.text].entries()) {
    const other = marked[letter]
    if (!other || (letter === 'B' && !/\p{Ll}/u.test(line.text[index - 1] ?? ''))) continue
    const { text } = best.line
    const changed = text.slice(0, index) + other + text.slice(index + 1)
    const place = placeLike(best.fit, text, changed)
    const before = drawn(text, fit.face, best.fit.place, patch.width, patch.height)
    const after = drawn(changed, fit.face, place, patch.width, patch.height)
    const again = fitNear(changed, fit.face, place, patch, 6, false)
    // These two are hardly told apart by their ink, but few words have a "B" in them.
    const isThere = other === 'ß' ? again.score > best.fit.score - 0.01 : hasInkOf(after, before, patch)
    if (!isThere) continue
    best = { line: { ...line, text: changed }, fit: again, patch }
  }
  return best
}

/** Where another text begins at the same place, on the same baseline. */
function placeLike({ face, place }: Fit, text: string, other: string): Place {
  take(face, place.spacing, place.gap)
  const [one, next] = [inkBox(pen, text), inkBox(pen, other)]
  const scale = place.size / EM
  return {
    ...place,
    x: place.x + ((next.advance - one.advance) / 2) * scale,
    y: place.y + (middleOf(one) - middleOf(next)) * scale,
  }
}

/** Whether what is drawn only now is seen too, and stands out from what is around it. */
function hasInkOf(
  after: Uint8ClampedArray,
  before: Uint8ClampedArray,
  { width, height, likeness }: Patch,
): boolean {
  const added: number[] = []
  for (let at = 0; at < width * height; at++)
    if (after[at * 4 + 3]! > 200 && before[at * 4 + 3]! < 50) added.push(at)
  const around = added
    .flatMap(at => [-4, 4, -4 * width, 4 * width].map(step => at + step))
    .filter(at => at >= 0 && at < width * height && after[at * 4 + 3]! === 0)
  const mean = (places: number[]) =>
    places.reduce((sum, at) => sum + likeness[at]!, 0) / Math.max(1, places.length)
  // Dots are small and soft: even true ones are seldom as clear as letters.
  return added.length > 5 && mean(added) > 0.35 && mean(around) < 0.2
}
