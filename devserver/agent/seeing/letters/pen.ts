// Draws words as the page's fonts have them, and tells how much they are like what is seen.

import type { LetterAsk } from './letterAsk'
import type { Patch } from './patch'

export type Face = { family: string; weight: number; italic: boolean }
/** Middle of the advance and of the letters' height, in patch pixels; spacing and the gap added between words in em. */
export type Place = { x: number; y: number; size: number; spacing: number; gap: number }
export type Fit = { face: Face; place: Place; score: number }

const canvas = new OffscreenCanvas(16, 16)
export const pen = canvas.getContext('2d', { willReadFrequently: true })!

export async function loadFonts(fonts: LetterAsk['fonts']): Promise<void> {
  for (const { family, data, isFace } of fonts) {
    if (!data && !isFace) continue
    const source = data
      ? Uint8Array.from(atob(data), character => character.charCodeAt(0))
      : `local("${family}")`
    const face = await new FontFace(family, source).load().catch(() => null)
    // biome-ignore lint/suspicious/noExplicitAny: fonts of a document are not among the types that Node's tests know
    if (face) (globalThis as any).document.fonts.add(face)
  }
}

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
  const key = `${face.family} ${face.weight} ${face.italic} ${spacing} ${gap}`
  if (key === shown) return
  shown = key
  pen.font = fontOf(face, EM)
  pen.letterSpacing = `${spacing * EM}px`
  pen.wordSpacing = `${gap * EM}px`
}

export function drawn(
  text: string,
  face: Face,
  place: Place,
  width: number,
  height: number,
): Uint8ClampedArray {
  if (canvas.width !== width || canvas.height !== height) {
    canvas.width = width
    canvas.height = height
    shown = ''
  }
  take(face, place.spacing, place.gap)
  const scale = place.size / EM
  const box = pen.measureText(text)
  const baseline = place.y + ((box.actualBoundingBoxAscent - box.actualBoundingBoxDescent) / 2) * scale
  pen.setTransform(1, 0, 0, 1, 0, 0)
  pen.clearRect(0, 0, width, height)
  pen.setTransform(scale, 0, 0, scale, place.x - (box.width / 2) * scale, baseline)
  pen.fillText(text, 0, 0)
  return pen.getImageData(0, 0, width, height).data
}

/** How well the drawn letters and the ink go together: 1 for the same, 0 for chance. */
export function scoreOf(text: string, face: Face, place: Place, { width, height, likeness }: Patch): number {
  const letters = drawn(text, face, place, width, height)
  let [sumA, sumB, sumAA, sumBB, sumAB] = [0, 0, 0, 0, 0]
  const count = width * height
  for (let at = 0; at < count; at++) {
    const a = letters[at * 4 + 3]! / 255
    const b = likeness[at]!
    sumA += a
    sumB += b
    sumAA += a * a
    sumBB += b * b
    sumAB += a * b
  }
  const spread = (sumAA - (sumA * sumA) / count) * (sumBB - (sumB * sumB) / count)
  return spread > 0 ? (sumAB - (sumA * sumB) / count) / Math.sqrt(spread) : 0
}
