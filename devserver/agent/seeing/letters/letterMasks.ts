// Which pixels belong to letters: in a region of a frame in full size, and in the small frames that show how they move.

import type { Raster } from '../../../eyes/raster'
import type { Area, Film } from '../film'
import type { Pieces } from '../motion/pieces'
import { changedPixels, thingAt } from '../motion/trackMotion'
import type { Writing } from '../readWriting'
import type { FittedLine } from './letterAsk'
import type { LetterLook, PixelBox } from './letterLook'

export type Letters = { writing: Writing; lines: FittedLine[]; mask: Uint8Array; box: PixelBox }

export const areaOf = ({ x, y }: Area, { left, top, right, bottom }: PixelBox): Area => ({
  x: x + left,
  y: y + top,
  w: right - left,
  h: bottom - top,
})

/** The letters with what is painted around them. */
function grownBox(box: PixelBox, { stroke, plate, shadow }: LetterLook): PixelBox {
  const edge = stroke?.width ?? 0
  const shade = shadow ?? { x: 0, y: 0, blur: 0 }
  const ink = {
    left: box.left - edge,
    top: box.top - edge,
    right: box.right + edge,
    bottom: box.bottom + edge,
  }
  return {
    left: Math.min(ink.left, ink.left + shade.x - shade.blur, plate?.box.left ?? ink.left),
    top: Math.min(ink.top, ink.top + shade.y - shade.blur, plate?.box.top ?? ink.top),
    right: Math.max(ink.right, ink.right + shade.x + shade.blur, plate?.box.right ?? ink.right),
    bottom: Math.max(ink.bottom, ink.bottom + shade.y + shade.blur, plate?.box.bottom ?? ink.bottom),
  }
}

/** A part of the region as it lies in the small frames. */
export function smallMask(film: Film, area: Area, box: PixelBox): Uint8Array {
  const { scale } = film
  const width = smallSide(film.width, scale)
  const mask = new Uint8Array(width * smallSide(film.height, scale))
  const { x, y, w, h } = areaOf(area, box)
  for (let row = Math.max(0, Math.floor(y * scale)); row < (y + h) * scale; row++) {
    for (
      let column = Math.max(0, Math.floor(x * scale));
      column < Math.min(width, (x + w) * scale);
      column++
    ) {
      mask[row * width + column] = 255
    }
  }
  return mask
}

/** Where the letters lie in the small frames, with their outline or their plate. */
export function smallLetters(film: Film, { writing, mask, box }: Letters, look: LetterLook): Uint8Array {
  const { area } = writing
  if (look.plate) return smallMask(film, area, grownBox(box, look))
  const { scale } = film
  const width = smallSide(film.width, scale)
  const height = smallSide(film.height, scale)
  const small = new Uint8Array(width * height)
  const reach = Math.ceil((look.stroke?.width ?? 0) * scale)
  for (let pixel = 0; pixel < mask.length; pixel++) {
    if (mask[pixel]! < 128) continue
    const x = Math.floor((area.x + (pixel % area.w)) * scale)
    const y = Math.floor((area.y + Math.floor(pixel / area.w)) * scale)
    for (let row = Math.max(0, y - reach); row <= Math.min(height - 1, y + reach); row++) {
      small.fill(255, row * width + Math.max(0, x - reach), row * width + Math.min(width, x + reach + 1))
    }
  }
  return small
}
// The computer makes both sides of a scaled picture even.
const smallSide = (side: number, scale: number) =>
  scale === 1 ? side : Math.max(2, Math.floor((side * scale) / 2) * 2)

/** Walks over the pixels of a part of a line, which may be turned. `scale` is that of the pixels. */
function pixelsOf(
  line: FittedLine,
  [from, to]: [number, number],
  { x: left, y: top, w: width, h: height }: Area,
  { scale = 1, above = 1, below: under = 0.28 } = {},
): number[] {
  const [cos, sin] = [Math.cos(line.turn), Math.sin(line.turn)]
  const reach = Math.hypot(to - from, line.size * 1.3)
  const middle = { x: line.x + ((from + to) / 2) * cos, y: line.y + ((from + to) / 2) * sin }
  const pixels: number[] = []
  const first = (place: number, side: number) => Math.max(0, Math.floor((place - reach - side) * scale))
  const last = (place: number, side: number, length: number) =>
    Math.min(Math.floor(length * scale + 1e-6), Math.ceil((place + reach - side) * scale))
  for (let row = first(middle.y, top); row < last(middle.y, top, height); row++) {
    for (let column = first(middle.x, left); column < last(middle.x, left, width); column++) {
      const [x, y] = [(column + 0.5) / scale + left - line.x, (row + 0.5) / scale + top - line.y]
      const [along, below] = [x * cos + y * sin, y * cos - x * sin]
      if (along < from || along >= to || below < -line.size * above || below > line.size * under) continue
      pixels.push(row * Math.floor(width * scale + 1e-6) + column)
    }
  }
  return pixels
}

export function piecesOf(film: Film, { lines }: Letters, settled: Raster, empty: Raster): Pieces {
  const { widthPx, heightPx } = settled
  const whole = { x: 0, y: 0, w: widthPx / film.scale, h: heightPx / film.scale }
  const thingIn = (line: FittedLine, part: [number, number]) => {
    const within = new Uint8Array(widthPx * heightPx)
    for (const pixel of pixelsOf(line, part, whole, { scale: film.scale })) within[pixel] = 255
    return thingAt(settled, empty, changedPixels(settled, empty, within))
  }
  return {
    letters: lines.flatMap(line => line.letters.flatMap(letter => thingIn(line, letter) ?? [])),
    words: lines.flatMap(line => line.words.map(own => thingIn(line, own))),
    lines: lines.map(line => thingIn(line, [0, line.width])),
  }
}

/** The pixels of each letter, with the number of its word and its place in the whole text. */
export function letterPixels({ lines, mask, writing }: Letters) {
  let word = -1
  let before = 0
  return lines.flatMap(line => {
    const starts = line.words.map(([from]) => from)
    const places = [...line.text.matchAll(/\S/gu)].map(match => before + match.index)
    before += line.text.length
    return line.letters.map((letter, index) => {
      if (starts.includes(letter[0])) word++
      const pixels = pixelsOf(line, letter, writing.area).filter(pixel => mask[pixel]! > 200)
      return { word, letter: places[index]!, pixels }
    })
  })
}

export const wordPixels = ({ lines, mask, writing }: Letters): number[][][] =>
  lines.map(line =>
    line.words.map(word => pixelsOf(line, word, writing.area).filter(pixel => mask[pixel]! > 250)),
  )

/** For each word its letters, and what can be seen between and around them, beyond an outline of that width. */
export function wordsWithRoom({ lines, mask, writing }: Letters, outline: number) {
  const { area } = writing
  const reach = Math.ceil(outline)
  const away = [0, reach, -reach, reach * area.w, -reach * area.w]
  return lines.map(line =>
    line.words.map(([from, to]) => {
      const room = line.size * 0.05
      const near = pixelsOf(line, [from - room, to + room], area, { above: 0.72, below: 0 })
      return {
        letters: pixelsOf(line, [from, to], area).filter(pixel => mask[pixel]! > 100),
        around: near.filter(pixel => away.every(step => !mask[pixel + step])),
      }
    }),
  )
}

/** Some of the outline or the plate around letters tells them from a wall in their own colour. */
export function withRim(pixels: readonly number[], mask: Uint8Array, width: number, reach: number): number[] {
  const near = pixels.flatMap(pixel => [
    pixel - reach,
    pixel + reach,
    pixel - reach * width,
    pixel + reach * width,
  ])
  return [...pixels, ...new Set(near.filter(pixel => mask[pixel] === 0))]
}

/** The region turned back around a place in it, so that leaning writing stands upright there. */
export function upright(
  { rgb, widthPx, heightPx }: Raster,
  mask: Uint8Array,
  centre: { x: number; y: number },
  turn: number,
): { picture: Raster; mask: Uint8Array } {
  if (turn === 0) return { picture: { rgb, widthPx, heightPx }, mask }
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
  const turned = { picture: Buffer.alloc(rgb.length), mask: new Uint8Array(mask.length) }
  const within = (place: number, length: number) => Math.min(length - 1, Math.max(0, Math.floor(place)))
  for (let y = 0; y < heightPx; y++) {
    for (let x = 0; x < widthPx; x++) {
      const [across, down] = [x + 0.5 - centre.x, y + 0.5 - centre.y]
      const column = within(centre.x + across * cos - down * sin, widthPx)
      const from = within(centre.y + across * sin + down * cos, heightPx) * widthPx + column
      const to = y * widthPx + x
      rgb.copy(turned.picture, to * 3, from * 3, from * 3 + 3)
      turned.mask[to] = mask[from]!
    }
  }
  return { picture: { rgb: turned.picture, widthPx, heightPx }, mask: turned.mask }
}
