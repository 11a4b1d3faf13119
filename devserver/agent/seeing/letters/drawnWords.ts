// Draws words as the page's fonts have them, and tells how much they are like what is seen.

import { fromBase64 } from '../../../../in-page/letters/fromBase64'
import { installedFont, loadFont } from '../../../../in-page/letters/loadFonts'
import {
  createPen,
  EXACT,
  type InkBox,
  inkBox,
  NEARLY_LEVEL,
  pixelsOf,
} from '../../../../in-page/letters/pen'
import type { Face, LetterAsk } from './letterAsk'
import type { Patch } from './patch'

/** Middle of the advance and of the letters' height, in patch pixels; spacing and the gap added between words in em. */
export type Place = { x: number; y: number; size: number; spacing: number; gap: number }
export type Fit = { face: Face; place: Place; score: number }

export const pen = createPen(16, 16)

export const loadFonts = (fonts: LetterAsk['fonts']) =>
  Promise.all(
    fonts.map(({ family, data, isFace }) => {
      if (data) return loadFont(family, fromBase64(data))
      return isFace && loadFont(family, installedFont(family))
    }),
  )

export const fontOf = ({ family, weight, italic }: Face, size: number, other = 'sans-serif') =>
  `${italic ? 'italic ' : ''}${weight} ${size}px "${family}", ${other}`

export function isHere({ family, data }: LetterAsk['fonts'][number], text: string): boolean {
  if (data) return true
  const widthWith = (font: string) => {
    pen.font = font
    return pen.measureText(`${text}mwiIL0`).width
  }
  return ['monospace', 'serif'].some(
    other => Math.abs(widthWith(`60px "${family}", ${other}`) - widthWith(`60px ${other}`)) > 0.01,
  )
}

// The size comes by scaling: a font of another size would have to be looked up and measured anew.
export const EM = 100
let shown = ''
export function take(face: Face, spacing: number, gap: number) {
  const key = `${face.family} ${face.weight} ${face.italic} ${face.isKerned} ${spacing} ${gap}`
  if (key === shown) return
  shown = key
  pen.textRendering = EXACT
  pen.font = fontOf(face, EM)
  pen.fontKerning = face.isKerned ? 'auto' : 'none'
  pen.letterSpacing = `${spacing * EM}px`
  pen.wordSpacing = `${gap * EM}px`
}

/** How far the middle of the letters' height lies above their baseline, in pixels of the pen. */
export const middleOf = ({ ascent, height }: InkBox) => ascent - height / 2

export function drawn(
  text: string,
  face: Face,
  place: Place,
  width: number,
  height: number,
): Uint8ClampedArray {
  return pixelsOf(pen, text, put(text, face, place, width, height), width, height)
}

/** Readies the pen for the text. Answers where that begins, and the part of the patch in which it has ink. */
function put(text: string, face: Face, place: Place, width: number, height: number) {
  const { canvas } = pen
  if (canvas.width !== width || canvas.height !== height) {
    canvas.width = width
    canvas.height = height
    shown = ''
  }
  take(face, place.spacing, place.gap)
  const scale = place.size / EM
  const box = inkBox(pen, text)
  const x = place.x - (box.advance / 2) * scale
  const y = place.y + middleOf(box) * scale
  const left = Math.min(width - 1, Math.max(0, Math.floor(x - box.left * scale) - 1))
  const top = Math.min(height - 1, Math.max(0, Math.floor(y - box.ascent * scale) - 1))
  const right = Math.min(width, Math.ceil(x + (box.width - box.left) * scale) + 1)
  const bottom = Math.min(height, Math.ceil(y + (box.height - box.ascent) * scale) + 1)
  const part = { left, top, width: Math.max(1, right - left), height: Math.max(1, bottom - top) }
  const fall = NEARLY_LEVEL
  return { x, y: y - (box.advance / 2) * fall, scaleX: scale, scaleY: scale, fall, part }
}

/** How well the drawn letters and the ink go together: 1 for the same, 0 for chance. */
export function scoreOf(text: string, face: Face, place: Place, patch: Patch): number {
  const { width, height, likeness } = patch
  const placed = put(text, face, place, width, height)
  // Where nothing is drawn, only the ink's own sums count, and those are known.
  const { part } = placed
  const letters = pixelsOf(pen, text, placed, width, height, part)
  let [sumA, sumAA, sumAB] = [0, 0, 0]
  for (let row = 0, at = 3; row < part.height; row++) {
    let pixel = (part.top + row) * width + part.left
    for (const end = pixel + part.width; pixel < end; pixel++, at += 4) {
      const a = letters[at]!
      if (a === 0) continue
      sumA += a
      sumAA += a * a
      sumAB += a * likeness[pixel]!
    }
  }
  sumA /= 255
  sumAA /= 255 * 255
  sumAB /= 255
  const count = width * height
  const spread = (sumAA - (sumA * sumA) / count) * (patch.squares - (patch.sum * patch.sum) / count)
  return spread > 0 ? (sumAB - (sumA * patch.sum) / count) / Math.sqrt(spread) : 0
}

/** Whether the font has letters of the text stand closer than their widths say. */
export function isKernable(text: string, face: Face): boolean {
  if (!face.isKerned) return false
  const [kerned, loose] = [true, false].map(isKerned => {
    take({ ...face, isKerned }, 0, 0)
    return pen.measureText(text).width
  })
  return Math.abs(kerned! - loose!) > 1
}

/** Equal for faces that draw the text alike. */
export function printOf(text: string, face: Face): string {
  const [width, height] = [240, 24]
  const size = Math.min(20, (width * 1.8) / text.length)
  const place = { x: width / 2, y: height / 2, size, spacing: 0, gap: 0 }
  const pixels = drawn(text, face, place, width, height)
  let print = ''
  for (let at = 3; at < pixels.length; at += 4) print += String.fromCharCode(pixels[at]!)
  return print
}
