/*
 * Turns the cut elements of a picture that carry text into letters: fonts that fit, where the
 * words stand, and their colours. The record of the cuts gives place and canvas size, the cut
 * files give the pixels, and fitLetters compares them with the fonts. Its answer may hold fewer
 * elements than were asked for, so results are matched to their targets by id and not by position.
 */
import { join } from 'node:path'
import type { Curve } from '../../../../in-page/letters/layLetters'
import { readJson } from '../../base/jsonFiles'
import type { CutImage } from '../pictures/areas'
import { cutFile, lettersFile } from '../pictures/composePicture'
import type {
  ElementCut,
  ElementCuts,
  ElementLetters,
  PictureCommands,
  WordLine,
  Words,
} from '../pictures/elementFolder'
import { readGrey, readRgba } from '../pictures/pictureFiles'
import { fitLetters, type LetterFits } from './fitLetters'
import { inkOfWords } from './inkOfWords'

/**
 * Needs the cuts.json of an earlier cutting in the folder, and throws without it.
 */
export const lettersOf: PictureCommands['lettersOf'] = async ({ dir, elements, fonts }) => {
  const record = readJson(join(dir, 'cuts.json')) as ElementCuts | null
  if (!record) throw new Error('the picture is not cut yet')
  const { canvas, cuts } = record
  const targets = await Promise.all(
    elements.flatMap(({ id, kind, text, of, outline }) => {
      const place = cuts[id]
      // Blank lines are dropped and the others trimmed: "A", "" and " B " become two texts. Their
      // number decides into how many lines the ink is parted.
      const texts = (text ?? '').split('\n').flatMap(line => line.trim() || [])
      if (!place || of || texts.length === 0 || outline.length !== 4) return []
      const quad = outline.map(([x, y]): [number, number] => [x * canvas.width, y * canvas.height])
      return cutLetters(dir, id, place).then(cut => ({ id, kind, texts, quad, cut }))
    }),
  )
  const found = await fitLetters(targets, fonts)
  return found.map(({ id, fits, lines }): ElementLetters => {
    const { kind, quad, cut } = targets.find(target => target.id === id)!
    const wear = cuts[id]?.wear
    const words = fits.map(
      (fit): Words => ({
        quad,
        spacing: fit.spacing,
        align: alignOf(kind === 'flower', fit, cut, canvas.width),
        lines: fit.lines.map(({ score: _, ...line }, index): WordLine => ({ ...lines[index]!, ...line })),
      }),
    )
    // The colours are read along the curves of the first fit. An element without fits gets white.
    return {
      id,
      fits: fits.map(({ font, score }) => ({ font, score })),
      words,
      ...(words[0] ? inkOfWords(cut, words[0]) : { color: '#ffffff', colorBottom: '#ffffff' }),
      ...(wear && { wear }),
    }
  })
}

/** An element's letters without what they wear: with it, heavier fonts would seem to fit them. */
async function cutLetters(
  dir: string,
  id: string,
  { x, y, width, height, wear }: ElementCut,
): Promise<CutImage> {
  const cut = await readRgba(cutFile(dir, id))
  if (wear) {
    const letters = await readGrey(lettersFile(dir, id), width, height)
    // Only the alpha is replaced, so the pixels keep their colours.
    for (let at = 0; at < letters.length; at++) cut.data[at * 4 + 3] = letters[at]!
  }
  return { ...cut, x, y }
}

/** Other words keep the side on which these stand. Word art that is bent, or goes across, is filled whole. */
function alignOf(
  isArt: boolean,
  { lines }: LetterFits['fits'][0],
  cut: CutImage,
  canvasWidth: number,
): Words['align'] {
  const middle = (cut.x + cut.width / 2) / canvasWidth
  const share = cut.width / canvasWidth
  if (isArt && (share > 0.6 || lines.some(isBent))) return 'fill'
  // On a canvas 1000 wide, words 300 wide starting at 100 have their middle at 0.25 and go left;
  // starting at 600, at 0.75, they go right. Words 600 wide starting at 400 are too broad for the
  // right and are centred.
  if (middle < 0.36) return 'left'
  return middle > 0.64 && share < 0.5 ? 'right' : 'center'
}

function isBent({ top, bottom, squeeze }: { top: Curve; bottom: Curve; squeeze: number }): boolean {
  // The height between both curves at the line's start or end; at s = 1 a curve is the sum of its
  // coefficients. Logarithms treat growing and shrinking alike: one end about 1.2 times as high as
  // the other counts as bent, whichever it is.
  const heightAt = (s: 0 | 1) => bottom[0] - top[0] + s * (bottom[1] + bottom[2] - top[1] - top[2])
  return (
    Math.abs(Math.log(heightAt(1) / heightAt(0))) > 0.18 ||
    Math.abs(top[2]) + Math.abs(bottom[2]) > 0.25 ||
    Math.abs(Math.log(1 + squeeze)) > 0.3
  )
}
