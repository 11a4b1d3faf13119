// Finds the fonts that draw a picture's words, bent and squeezed as they are there.

import { type FlatLetters, flatLetters, ROWS } from './flatLetters'
import { alongLine, type Lay, layLetters } from './layLetters'
import { type LineInk, lineInk, type SeenLine } from './lineInk'
import { familyAt, installedFont, loadInTime } from './loadFonts'
import { createPen, inkBox, type Pen } from './pen'
import { slippedOverlap } from './slippedOverlap'

export type FaceAsk = {
  elements: {
    id: string
    lines: SeenLine[]
  }[]
  /** An installed font's PostScript name; without one the page has the font at `/font/<place in the list>`. */
  fonts: { local?: string }[]
  wide: number
  tall: number
  /** No new font is tried after that. */
  budgetMs: number
}

export type LineFit = Lay & {
  /** The ink as the font draws it, in em. */
  left: number
  width: number
  ascent: number
  descent: number
  /** Between each two letters, along the line: the middle, and how far a cut may lie off it. */
  gaps: [middle: number, reach: number][]
}
export type FaceFit = {
  /** The font's place in the list. */
  font: number
  /** In em. */
  spacing: number
  total: number
  score: number
  lines: LineFit[]
}

const EM = 200
const COARSE = [-0.5, -0.3, -0.15, 0, 0.2, 0.45, 0.8, 1.3]
const FINE = [-0.12, -0.06, -0.03, 0, 0.03, 0.06, 0.12]
/** At the end of this range the letters would turn round. */
const LEAST_SQUEEZE = -0.95
const SPACINGS = [0, -0.04, 0.04, 0.09]
const REFINED = 40
const SPACED = 20
const ANSWERED = 12

type Measured = Omit<FaceFit, 'lines'> & { lines: Omit<LineFit, 'gaps'>[] }
type Sheet = {
  pen: Pen
  wide: number
  /** What was drawn before. */
  flats: Map<string, FlatLetters | null>
}

export async function fitFaces({
  elements,
  fonts,
  wide,
  tall,
  budgetMs,
}: FaceAsk): Promise<{ id: string; fits: FaceFit[] }[]> {
  const sheet: Sheet = { pen: createPen(wide, ROWS), wide, flats: new Map() }
  const found = elements.map(({ id, lines }) => ({
    id,
    lines: lines.map(line => lineInk(line, wide, tall)),
    coarse: [] as Measured[],
  }))
  const sources = fonts.map(({ local }, index) => (local ? installedFont(local) : `url(/font/${index})`))
  for await (const font of loadInTime(sources, budgetMs)) {
    for (const { lines, coarse } of found) {
      const measured = measure(sheet, lines, font, 0)
      if (measured) coarse.push(measured)
    }
  }
  return found.map(({ id, lines, coarse }) => ({
    id,
    fits: refined(sheet, lines, coarse).map(fit => ({
      ...fit,
      lines: fit.lines.map((line, index) => ({
        ...line,
        gaps: gapsOf(sheet, lines[index]!.text, fit, line.squeeze),
      })),
    })),
  }))
}

const better = (a: Measured, b: Measured) => b.total - a.total

/** Looks closely at the fonts that did best, also with more or less space between their letters. */
function refined(sheet: Sheet, lines: readonly LineInk[], coarse: Measured[]): Measured[] {
  const likely = coarse.sort(better).slice(0, REFINED)
  return likely
    .flatMap((near, place) => {
      const spacings = place < SPACED ? SPACINGS : [0]
      const all = spacings.map(spacing => measure(sheet, lines, near.font, spacing, near))
      return all
        .filter(measured => measured !== null)
        .sort(better)
        .slice(0, 1)
    })
    .sort(better)
    .slice(0, ANSWERED)
}

/** Lays all lines in one font; closely where it is known how they lie about. */
function measure(
  sheet: Sheet,
  lines: readonly LineInk[],
  font: number,
  spacing: number,
  near?: Measured,
): Measured | null {
  const fits: Measured['lines'] = []
  let total = 0
  for (const [index, line] of lines.entries()) {
    const letters = flat(sheet, font, line.text, spacing)
    const lay = letters && bestLay(line, letters, near?.lines[index])
    if (!lay) return null
    const { left, width, ascent, height } = letters.box
    const value = near ? 0.35 * lay.score + 0.65 * slippedOverlap(line, letters, lay) : lay.score
    total += value - Math.min(0.25, 0.07 * Math.abs(Math.log2((line.aspect * height) / width)))
    const em = { left: left / EM, width: width / EM, ascent: ascent / EM, descent: (height - ascent) / EM }
    fits.push({ ...lay, ...em })
  }
  const score = fits.reduce((sum, fit) => sum + fit.score, 0) / fits.length
  return { font, spacing, total: total / lines.length, score, lines: fits }
}

function bestLay(line: LineInk, letters: FlatLetters, near?: Lay): Lay | null {
  let best: Lay | null = null
  for (const squeeze of near ? FINE.map(step => near.squeeze + step) : COARSE) {
    const found = squeeze > LEAST_SQUEEZE ? layLetters(line, letters, squeeze) : null
    if (found && (!best || found.score > best.score)) best = found
  }
  return best
}

function flat({ pen, wide, flats }: Sheet, font: number, text: string, spacing: number): FlatLetters | null {
  const key = `${font} ${spacing} ${text}`
  let letters = flats.get(key)
  if (letters === undefined) {
    take(pen, font, spacing)
    letters = flatLetters(pen, text, wide)
    flats.set(key, letters)
  }
  return letters
}

function take(pen: Pen, font: number, spacing: number) {
  pen.font = `400 ${EM}px ${familyAt(font)}`
  pen.letterSpacing = `${spacing * EM}px`
}

function gapsOf({ pen }: Sheet, text: string, { font, spacing }: Measured, squeeze: number): LineFit['gaps'] {
  take(pen, font, spacing)
  const whole = inkBox(pen, text)
  const spans: [number, number][] = []
  let before = ''
  for (const character of text) {
    const start = inkBox(pen, before).advance + whole.left
    before += character
    if (!character.trim()) continue
    const { left, width } = inkBox(pen, character)
    const ends = [start - left, start - left + width]
    spans.push(ends.map(end => alongLine(end / whole.width, squeeze)) as [number, number])
  }
  return spans.slice(1).map(([from, to], index) => {
    const [start, end] = spans[index]!
    return [(end + from) / 2, 0.4 * Math.min(end - start, to - from)]
  })
}
