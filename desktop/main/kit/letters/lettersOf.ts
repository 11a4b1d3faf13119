import { join } from 'node:path'
import { readJson } from '../../base/jsonFiles'
import type { CutImage } from '../pictures/areas'
import { cutFile } from '../pictures/composePicture'
import { distance } from '../pictures/distances'
import type {
  Curve,
  ElementCuts,
  ElementLetters,
  PictureCommands,
  WordLine,
  Words,
} from '../pictures/elementFolder'
import { median } from '../pictures/paint'
import { readRgba } from '../pictures/pictureFiles'
import { rgbHex } from '../video/colorAreas'
import { fitLetters, type LetterFits } from './fitLetters'

export const lettersOf: PictureCommands['lettersOf'] = async ({ dir, elements, fonts }) => {
  const record = readJson(join(dir, 'cuts.json')) as ElementCuts | null
  if (!record) throw new Error('the picture is not cut yet')
  const { canvas, cuts } = record
  const targets = await Promise.all(
    elements.flatMap(({ id, kind, text, of, outline }) => {
      const place = cuts[id]
      const texts = (text ?? '').split('\n').flatMap(line => line.trim() || [])
      if (!place || of || texts.length === 0 || outline.length !== 4) return []
      const quad = outline.map(([x, y]): [number, number] => [x * canvas.width, y * canvas.height])
      return readRgba(cutFile(dir, id)).then(cut => ({
        ...{ id, kind, texts, quad },
        cut: { ...cut, x: place.x, y: place.y },
      }))
    }),
  )
  const found = await fitLetters(targets, fonts)
  return found.map(({ id, fits, lines }): ElementLetters => {
    const { kind, quad, cut } = targets.find(target => target.id === id)!
    const top = paintOf(cut, 0, 0.4)
    const bottom = paintOf(cut, 0.6, 1)
    return {
      id,
      fits: fits.map(({ font, score }) => ({ font, score })),
      words: fits.map(fit => ({
        quad,
        spacing: fit.spacing,
        align: alignOf(kind === 'flower', fit, cut, canvas.width),
        lines: fit.lines.map(({ score: _, ...line }, index): WordLine => ({ ...lines[index]!, ...line })),
      })),
      color: top ?? bottom ?? '#ffffff',
      colorBottom: bottom ?? top ?? '#ffffff',
    }
  })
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
  if (middle < 0.36) return 'left'
  return middle > 0.64 && share < 0.5 ? 'right' : 'center'
}

function isBent({ top, bottom, squeeze }: { top: Curve; bottom: Curve; squeeze: number }): boolean {
  const heightAt = (s: 0 | 1) => bottom[0] - top[0] + s * (bottom[1] + bottom[2] - top[1] - top[2])
  return (
    Math.abs(Math.log(heightAt(1) / heightAt(0))) > 0.18 ||
    Math.abs(top[2]) + Math.abs(bottom[2]) > 0.25 ||
    Math.abs(Math.log(1 + squeeze)) > 0.3
  )
}

const SAMPLES = 60_000

/** The colour in the middle of the strokes between two heights, or null without any: their rim may have another. */
function paintOf({ width, height, data }: CutImage, from: number, to: number): string | null {
  const step = Math.max(1, Math.floor(Math.sqrt((width * height) / SAMPLES)))
  const off = new Uint8Array(width * height)
  for (let at = 0; at < off.length; at++) if (data[at * 4 + 3]! <= 240) off[at] = 1
  const depths = distance(off, width, height)
  const found: number[] = []
  for (let y = Math.floor(from * height); y < to * height; y += step)
    for (let x = 0; x < width; x += step) if (!off[y * width + x]) found.push(y * width + x)
  found.sort((a, b) => depths[b]! - depths[a]!)
  const inner = found.slice(0, Math.ceil(found.length / 4))
  const channels = [0, 1, 2].map(channel => inner.map(at => data[at * 4 + channel]!))
  return channels[0]!.length > 0 ? rgbHex(channels.map(median)).toLowerCase() : null
}
