import type { FaceAsk, FaceFit } from '../../../../in-page/letters/fitFaces'
import { askLetterPage } from '../letterPage'
import type { FontToTry } from '../pictures/elementFolder'
import { cutsOf } from './letterCuts'
import { type LetterLine, type LetterTarget, linesOf, TALL, WIDE } from './letterLines'
import { unbent } from './unbent'

const PAGE_MS = 120_000
/** New fonts are tried for so long: what is found then is still compared closely. */
const BUDGET_MS = 80_000

type LineWithCuts = Omit<FaceFit['lines'][0], 'gaps'> & { cuts: number[][] }
export type LetterFits = {
  id: string
  fits: (Omit<FaceFit, 'lines'> & { lines: LineWithCuts[] })[]
  lines: Pick<LetterLine, 'text' | 'x' | 'y'>[]
}

type Target = { id: string; lines: LetterLine[] }

/** The fonts that draw each element's words best. Elements whose lines cannot be told apart are left out. */
export async function fitLetters(elements: LetterTarget[], fonts: FontToTry[]): Promise<LetterFits[]> {
  const targets = elements.flatMap(element => {
    const lines = linesOf(element)
    const straight = lines && unbent(element)
    return lines ? [{ id: element.id, lines, straight: straight && linesOf(straight) }] : []
  })
  if (targets.length === 0 || fonts.length === 0) return []
  const found = await runPage(
    targets.map(({ id, lines, straight }) => ({ id, lines: straight ?? lines })),
    fonts,
  )
  for (const face of found ?? []) {
    const target = targets.find(({ id }) => id === face.id)!
    if (target.straight)
      face.fits = await laidOnArc(
        target,
        face.fits.map(({ font }) => font),
        fonts,
      )
  }
  return (found ?? []).map(({ id, fits }) => {
    const { lines } = targets.find(target => target.id === id)!
    return {
      id,
      fits: fits.map(fit => ({
        ...fit,
        lines: fit.lines.map(({ gaps, ...line }, index) => ({
          ...line,
          cuts: cutsOf(lines[index]!.fine, gaps),
        })),
      })),
      lines: lines.map(({ text, x, y }) => ({ text, x, y })),
    }
  })
}

/** Lays the fonts that draw the straightened words onto the arc on which these stand, the likeliest first. */
async function laidOnArc(target: Target, likely: number[], fonts: FontToTry[]): Promise<FaceFit[]> {
  if (likely.length === 0) return []
  const found = await runPage(
    [target],
    likely.map(font => fonts[font]!),
  )
  const fits = found?.[0]?.fits ?? []
  return fits.sort((a, b) => a.font - b.font).map(fit => ({ ...fit, font: likely[fit.font]! }))
}

/** Null when the page gives no answer: the words then stay a picture. */
async function runPage(targets: Target[], fonts: FontToTry[]) {
  const ask: FaceAsk = {
    elements: targets.map(({ id, lines }) => ({
      id,
      lines: lines.map(({ text, aspect, bits }) => ({
        text,
        aspect,
        bits: Buffer.from(bits).toString('base64'),
      })),
    })),
    fonts: fonts.map(font => ('local' in font ? { local: font.local } : {})),
    wide: WIDE,
    tall: TALL,
    budgetMs: BUDGET_MS,
  }
  const files = fonts.flatMap((font, index) => ('file' in font ? [[`/font/${index}`, font.file]] : []))
  return askLetterPage('fitFaces', ask, Object.fromEntries(files), PAGE_MS)
}
