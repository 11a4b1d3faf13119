// Readers of text pass over blanks and marks. The letters' own font tells what stands there.

import { inkBox, pixelsOf } from '../../../../in-page/letters/pen'
import { drawn, EM, type Fit, middleOf, type Place, pen, scoreOf, take } from './drawnWords'
import { best, fitNear, startsFor } from './findPlace'
import type { LetterLine } from './letterAsk'
import type { Patch } from './patch'

/**
 * Readers pass over the blanks between Chinese signs, and some between words: where one lets the letters fit better,
 * there is one.
 */
export function withBlanks(line: LetterLine, fits: readonly Fit[], patch: Patch): LetterLine {
  const { face, place, score } = fits[0]!
  // Without the blank, the letters may be more like those of a font that is none of theirs.
  const faces = [...new Set(fits.map(fit => fit.face))].slice(0, FACES)
  if (!/[\u3040-\u30ff\u3400-\u9fff]/.test(line.text) && score > WHOLE_FIT) return line
  let found = { line, score: fitNear(line.text, face, place, patch, 3).score }
  for (let blanks = 0; blanks < 3; blanks++) {
    const { text } = found.line
    const tries = [...text.matchAll(/(?<=\S)(?=\S)/gu)].map(({ index }) => {
      const line = { ...found.line, text: `${text.slice(0, index)} ${text.slice(index)}` }
      const starts = faces.map((face): Fit => {
        const place = startsFor(line.text, face, patch, line)[0]!
        return { face, place, score: scoreOf(line.text, face, place, patch) }
      })
      const scoreFrom = ({ face, place }: Fit) => fitNear(line.text, face, place, patch, 3).score
      return { line, starts, scoreFrom, score: scoreFrom(best(starts)) }
    })
    if (tries.length === 0) break
    const { line, starts, scoreFrom } = tries.reduce((one, other) => (other.score > one.score ? other : one))
    // The face that begins best is not always the one that the letters are in.
    const better = { line, score: Math.max(...starts.map(scoreFrom)) }
    if (better.score < found.score + 0.05) break
    found = better
  }
  return found.line
}

/** Words that were read whole mostly fit better than that. */
const WHOLE_FIT = 0.87
const FACES = 8

/** Readers often pass over the blanks beside "&" or "·", never tell one blank from two, and take "–" for "-". */
export const withSpacedMarks = (text: string): string[] => [
  text,
  ...(text.includes(' - ') ? [text.replaceAll(' - ', ' – ')] : []),
  ...['', ' ', '  ']
    .map(blank => text.trim().replace(/(?<=\S)\s*([&·•|–—+])\s*(?=\S)/gu, `${blank}$1${blank}`))
    .filter(other => other !== text),
]

/** What readers take for a plain letter. */
const marked: Record<string, string> = {
  ...{ a: 'äàáâåã', e: 'éèêë', o: 'öóòôõ', u: 'üúùû', c: 'ç', n: 'ñ' },
  ...{ A: 'ÄÀÁÂÅÃ', E: 'ÉÈÊË', O: 'ÖÓÒÔÕ', U: 'ÜÚÙÛ', C: 'Ç', N: 'Ñ' },
}

/** Readers pass over the dots of "ä" and take "ß" for "B". The letters' own font tells what stands there. */
export function withMarks(line: LetterLine, fit: Fit, patch: Patch) {
  let best = { line, fit, patch }
  for (const [index, letter] of [...line.text].entries()) {
    const { text } = best.line
    const isInWord = /\p{Ll}/u.test(text[index - 1] ?? '')
    const other = letter === 'B' && isInWord ? 'ß' : markedAs(text, index, best.fit, patch)
    if (!other) continue
    const changed = text.slice(0, index) + other + text.slice(index + 1)
    const again = fitNear(changed, fit.face, placeLike(best.fit, text, changed), patch, 6)
    // These two are hardly told apart by their ink, but few words have a "B" in them.
    if (other === 'ß' && again.score <= best.fit.score - 0.01) continue
    best = { line: { ...line, text: changed }, fit: again, patch }
  }
  return best
}

/** The letter with the mark that is seen above or below it. */
function markedAs(text: string, index: number, { face, place }: Fit, patch: Patch): string | null {
  const letter = text[index]!
  const others = marked[letter]
  if (!others) return null
  const { width, height, likeness } = patch
  const whole = drawn(text, face, place, width, height)
  const scale = place.size / EM
  const box = inkBox(pen, text)
  const at = {
    x: place.x + (inkBox(pen, text.slice(0, index)).advance - box.advance / 2) * scale,
    y: place.y + middleOf(box) * scale,
    scaleX: scale,
    scaleY: scale,
  }
  // Drawn alone: beside a marked letter, others may stand closer or further away.
  const plain = pixelsOf(pen, letter, at, width, height)
  const marks = [...others].map(other => {
    const pixels = pixelsOf(pen, other, at, width, height)
    const added: number[] = []
    for (let pixel = 0; pixel < width * height; pixel++)
      if (pixels[pixel * 4 + 3]! > 200 && plain[pixel * 4 + 3]! < 50) added.push(pixel)
    return { other, added }
  })
  const mean = (pixels: readonly number[]) =>
    pixels.reduce((sum, pixel) => sum + likeness[pixel]!, 0) / Math.max(1, pixels.length)
  const places = new Set(marks.flatMap(({ added }) => added))
  const seen = marks.map(({ other, added }) => {
    const own = new Set(added)
    const around = added
      .flatMap(pixel => [-4, 4, -4 * width, 4 * width].map(step => pixel + step))
      .filter(pixel => pixel >= 0 && pixel < width * height && !own.has(pixel) && !whole[pixel * 4 + 3])
    const [ink, beside] = [mean(added), mean(around)]
    // Dots are small and soft: even true ones are seldom as clear as letters.
    // What lies behind may be nearly as light as the letters.
    const isThere = added.length > 5 && ink > 0.35 && (beside < 0.2 || ink - beside > 0.3)
    return { other, lead: isThere ? ink - mean([...places].filter(pixel => !own.has(pixel))) : 0 }
  })
  const best = seen.reduce((one, next) => (next.lead > one.lead ? next : one))
  return best.lead > 0 ? best.other : null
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
