// Finds the font, size and place of one line.

import { drawn, type Fit, isHere, isKernable, type Place, printOf, scoreOf } from './drawnWords'
import { ALL_SPACES, best, fitNear, respaced, startsFor } from './findPlace'
import { between, inkOf, inkUnder, paintOf } from './ink'
import type { Face, LetterAsk, LetterLine, PageFrame } from './letterAsk'
import { withBlanks, withMarks, withSpacedMarks } from './misread'
import { compareEdges, compareTo, type Patch, PLAIN, patchOf } from './patch'

/** `lead`: by how much the letters are less like those of any other family. */
export type FoundLine = { line: LetterLine; fit: Fit; patch: Patch; lead: number }

/** Upright letters are by far the more usual ones. */
const leaningDoubt = 0.03
const looseDoubt = 0.005
const blankLead = 0.02
const spaceLead = 0.03
/** In em, as the next ones. */
const leastGap = 0.025
/** Letters in one colour mostly fit better than that. */
const poorScore = 0.8
/** Letters that stand as their font has them mostly fit better than that. */
const plainScore = 0.85
/** Of all faces, those that are looked at more closely. */
const likely = 16
/** By so much a start may seem worse than another that leads to a worse place. */
const roughly = 0.12
/** Rounds after which letters lie where they are to a small part of a pixel. */
const exactly = 24
const spacings = [0.05, 0.12, 0.22]
const worth = ({ face, score }: Fit) =>
  score - (face.italic ? leaningDoubt : 0) - (face.isKerned ? 0 : looseDoubt)
const near = (best: Fit, gap: number) => (fit: Fit) => worth(fit) > worth(best) - gap
const byWorth = (a: Fit, b: Fit) => worth(b) - worth(a)

export function fitLine(frame: PageFrame, asRead: LetterLine, faces: readonly Face[]): FoundLine {
  const small = patchOf(frame, asRead, 26)
  let ink = inkOf(asRead, small, faces.length === 1)
  compareTo(small, () => ink)
  const texts = [asRead.text, ...(asRead.other ? [asRead.other] : [])].flatMap(withSpacedMarks)
  const fitTexts = () => {
    const tried = texts
      .map(text => ({ ...asRead, text, ink }))
      .map(line => ({ line, begun: startFaces(line, faces, small) }))
    const most = Math.max(...tried.map(({ begun }) => worth(begun[0]!)))
    return tried
      .filter(({ begun }) => worth(begun[0]!) > most - roughly)
      .map(({ line, begun }) => ({ line, fits: closer(line, begun) }))
      .reduce((one, other) => (worth(other.fits[0]!) > worth(one.fits[0]!) + blankLead ? other : one))
  }
  const closer = ({ text }: LetterLine, begun: Fit[]) =>
    fitFew(begun, ({ face, place }) => fitNear(text, face, place, small, 4))
  let read = fitTexts()
  let paint = PLAIN
  if (read.fits[0]!.score < poorScore) ({ ink, paint } = paintOf({ ...asRead, ink }, texts, small))
  compareTo(small, () => ink, paint)
  if (paint !== PLAIN) read = fitTexts()
  let fits = withSpace(read.line.text, read.fits, small)
  const line = withBlanks(read.line, fits, small)
  const { text } = line
  if (text !== read.line.text) fits = withSpace(text, closer(line, startFaces(line, faces, small)), small)
  // The first guess of the ink may be a mixture with what lies around the letters.
  const inkAt = (fit: Fit, patch: Patch) => (paint.second ? () => ink : between(inkUnder(line, fit, patch)))
  const compareUnder = (fit: Fit, patch: Patch) => {
    const scoreWith = (inkOf: (row: number) => number[]) => {
      compareTo(patch, inkOf, paint)
      return scoreOf(text, fit.face, fit.place, patch)
    }
    // Under thin letters that are a little aside lies their outline.
    const under = inkAt(fit, patch)
    if (scoreWith(under) < scoreWith(() => ink)) return () => ink
    compareTo(patch, under, paint)
    return under
  }
  compareUnder(fits[0]!, small)
  fits = fits
    .slice(0, likely)
    .filter(near(fits[0]!, roughly))
    .flatMap(fit =>
      isKernable(text, fit.face) ? [fit, { ...fit, face: { ...fit.face, isKerned: false } }] : [fit],
    )
    .map(({ face, place }) => fitNear(text, face, place, small, 5, ALL_SPACES))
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
  const begun = { ...fits[0]!, place: enlarged(fits[0]!.place) }
  const inkIn = compareUnder(begun, large)
  compareEdges(large, inkIn, paint, drawn(text, begun.face, begun.place, large.width, large.height))
  const fitLarge = ({ face, place }: Pick<Fit, 'face' | 'place'>, rounds: number) =>
    fitNear(text, face, place, large, rounds, ALL_SPACES)
  const nearest = fits.filter(near(fits[0]!, roughly)).slice(0, 7)
  // How far other families are behind tells how sure this one is.
  const otherFamily = fits.find(({ face }) => face.family !== fits[0]!.face.family)
  if (otherFamily && !nearest.includes(otherFamily)) nearest.push(otherFamily)
  const rough = nearest.map(({ face, place }) => fitLarge({ face, place: enlarged(place) }, 3)).sort(byWorth)
  // Small letters tell their family, but not always how heavy they are.
  const { face, place } = rough[0]!
  const kin = faces
    .map(other => ({ ...other, isKerned: face.isKerned }))
    .filter(other => other.family === face.family && !isSame(other, face))
    .map(other => fitLarge({ face: other, place }, 3))
  const sorted = [...rough, ...kin].sort(byWorth)
  const [fit] = sorted
    .slice(0, 3)
    .filter(near(sorted[0]!, roughly))
    .map(one => fitLarge(one, 14))
    .sort(byWorth)
  const others = rough.filter(other => other.face.family !== fit!.face.family)
  const lead = fit!.score - Math.max(0, ...others.map(({ score }) => score))
  return { ...withMarks(line, unspaced(text, fit!, large), large), lead }
}

/** Where none of the fonts is installed, the page still has some that draws the text. */
const anyFont: LetterAsk['fonts'] = [{ family: 'sans-serif' }]

/** The faces that the page can draw the text in. */
export function facesFor({ fonts, weights, known }: LetterAsk, text: string): Face[] {
  if (known) return [known]
  const here = fonts.filter(font => isHere(font, text))
  const all = (here.length > 0 ? here : anyFont).flatMap(({ family, data, isFace }) => {
    const upright = (data || isFace ? [400] : weights).map(weight => ({
      family,
      weight,
      italic: false,
      isKerned: true,
    }))
    // A face that leans has a name of its own, and the heaviest ones never do.
    const leaning = isFace ? [] : upright.filter(({ weight }) => weight < 900)
    return [...upright, ...leaning.map(face => ({ ...face, italic: true }))]
  })
  // One font may answer to many names and weights.
  return [...new Map(all.toReversed().map(face => [printOf(text, face), face])).values()].reverse()
}

/** Each face at the likeliest of the places where it could begin. */
function startFaces({ text, ...line }: LetterLine, faces: readonly Face[], patch: Patch): Fit[] {
  const fits = faces.map(face =>
    best(
      startsFor(text, face, patch, { text, ...line }).map(
        (place): Fit => ({ face, place, score: scoreOf(text, face, place, patch) }),
      ),
    ),
  )
  return fits.sort(byWorth)
}

/** Fits the likeliest ones more closely, and leaves the others as they are. */
const fitFew = (sorted: readonly Fit[], fit: (from: Fit) => Fit): Fit[] =>
  [...sorted.slice(0, likely).map(fit), ...sorted.slice(likely)].sort(byWorth)

/** The same faces once more with more space between their letters, unless they fit without. */
function withSpace(text: string, fits: Fit[], patch: Patch): Fit[] {
  if (fits[0]!.score > plainScore) return fits
  const spaced = fits.flatMap(fit =>
    spacings.map((spacing): Fit => {
      const place = respaced(text, fit, { spacing, gap: 0 })
      return { ...fit, place, score: scoreOf(text, fit.face, place, patch) }
    }),
  )
  const closer = fitFew(spaced.sort(byWorth), ({ face, place }) =>
    fitNear(text, face, place, patch, 4, ALL_SPACES),
  )
  return [...fits, ...closer].sort(byWorth)
}

/**
 * Letters with a dark outline seem smaller than they are, with a little more space between them. People mostly leave the
 * space as the font has it.
 */
function unspaced(text: string, spaced: Fit, patch: Patch): Fit {
  const start = respaced(text, spaced, { spacing: 0, gap: 0 })
  const plain = fitNear(text, spaced.face, start, patch, exactly)
  if (plain.score < spaced.score - spaceLead)
    return fitNear(text, spaced.face, spaced.place, patch, exactly, ALL_SPACES)
  const gapped = fitNear(text, spaced.face, plain.place, patch, exactly, ['gap'])
  // Programs that letter videos set words in several colours one by one.
  const isApart = Math.abs(gapped.place.gap) > leastGap && gapped.score > plain.score + 0.001
  return isApart ? gapped : plain
}

const isSame = (one: Face, other: Face) =>
  one.family === other.family && one.weight === other.weight && one.italic === other.italic
