// Finds the font, size and place of one line.

import { type Face, type Fit, isHere, type Place, scoreOf } from './drawnWords'
import { best, fitNear, startsFor } from './findPlace'
import { between, inkOf, inkUnder, secondInk } from './ink'
import type { LetterAsk, LetterLine, PageFrame } from './letterAsk'
import { withBlanks, withMarks, withSpacedMarks } from './misread'
import { compareTo, type Patch, patchOf } from './patch'

export type FoundLine = { line: LetterLine; fit: Fit; patch: Patch }

/** Upright letters are by far the more usual ones. */
const leaningDoubt = 0.03
const blankLead = 0.02
/** Letters in one colour mostly fit better than that. */
const poorScore = 0.7
const worth = ({ face, score }: Fit) => score - (face.italic ? leaningDoubt : 0)
const byWorth = (a: Fit, b: Fit) => worth(b) - worth(a)

export function fitLine(frame: PageFrame, asRead: LetterLine, faces: readonly Face[]): FoundLine {
  const small = patchOf(frame, asRead, 26)
  const ink = inkOf(asRead, small, faces.length === 1)
  compareTo(small, () => ink)
  const texts = withSpacedMarks(asRead.text)
  const fitTexts = () =>
    texts
      .map(text => ({ ...asRead, text, ink }))
      .map(line => ({ line, fits: fitFaces(line, faces, small) }))
      .reduce((one, other) => (worth(other.fits[0]!) > worth(one.fits[0]!) + blankLead ? other : one))
  let read = fitTexts()
  const second =
    faces.length > 1 && read.fits[0]!.score < poorScore ? secondInk({ ...asRead, ink }, texts, small) : null
  compareTo(small, () => ink, second)
  if (second) read = fitTexts()
  let { fits } = read
  const line = withBlanks(read.line, fits[0]!, small)
  const { text } = line
  if (text !== read.line.text) fits = fitFaces(line, faces, small)
  // The first guess of the ink may be a mixture with what lies around the letters.
  const inkAt = (fit: Fit, patch: Patch) => (second ? () => ink : between(inkUnder(line, fit, patch)))
  compareTo(small, inkAt(fits[0]!, small), second)
  fits = fits
    .slice(0, 20)
    .map(({ face, place }) => fitNear(text, face, place, small, 9, true))
    .sort(byWorth)

  const large = patchOf(frame, line, 90)
  const grow = large.perPx / small.perPx
  const enlarged = ({ x, y, size, spacing, gap }: Place): Place => ({
    x: (x - small.width / 2) * grow + large.width / 2,
    y: (y - small.height / 2) * grow + large.height / 2,
    size: size * grow,
    spacing,
    gap,
  })
  compareTo(large, inkAt({ ...fits[0]!, place: enlarged(fits[0]!.place) }, large), second)
  const closest = fits
    .slice(0, 7)
    .map(({ face, place }) => fitNear(text, face, enlarged(place), large, 14, true))
    .sort(byWorth)
  // Small letters tell their family, but not always how heavy they are.
  const { face, place } = closest[0]!
  const kin = faces.filter(other => other.family === face.family && other !== face)
  const [fit] = [closest[0]!, ...kin.map(other => fitNear(text, other, place, large, 14, true))].sort(byWorth)
  return withMarks(line, unspaced(text, fit!, large), large)
}

/** The faces that the page can draw the text in. */
export function facesFor({ fonts, weights, known }: LetterAsk, text: string): Face[] {
  if (known) return [known]
  return fonts
    .filter(font => isHere(font, text))
    .flatMap(({ family, data, isFace }) => {
      const upright = (data || isFace ? [400] : weights).map(weight => ({ family, weight, italic: false }))
      // A face that leans has a name of its own, and the heaviest ones never do.
      const leaning = isFace ? [] : upright.filter(({ weight }) => weight < 900)
      return [...upright, ...leaning.map(face => ({ ...face, italic: true }))]
    })
}

function fitFaces(line: LetterLine, faces: readonly Face[], patch: Patch): Fit[] {
  const fits = faces.map(face => {
    const starts = startsFor(line.text, face, patch, line).map(
      (place): Fit => ({ face, place, score: scoreOf(line.text, face, place, patch) }),
    )
    return fitNear(line.text, face, best(starts).place, patch, 4, false)
  })
  // One font may answer to many names.
  return fits.sort(byWorth).filter(({ score }, index) => score !== fits[index - 1]?.score)
}

/** A little more space and a little less size look the same; people mostly leave the space as the font has it. */
function unspaced(text: string, spaced: Fit, patch: Patch): Fit {
  const plain = fitNear(text, spaced.face, { ...spaced.place, spacing: 0, gap: 0 }, patch, 10, false)
  return plain.score > spaced.score - 0.004 ? plain : spaced
}
