// Takes a picture apart into what was laid on it: lines of writing, and shapes that stand on a plain ground.

import type { PictureElement } from '../../shared/server/finder'
import type { Language } from '../../shared/vocabulary'
import { colourGap, colourName, colourWord, inkOf, type Rgb } from './colours'
import { unique } from './findSegments'
import { ideasFor } from './ideas'
import { knownPicture, pointsOf } from './knownPictures'
import {
  type Box,
  boxOf,
  joined,
  overlap,
  type Point,
  type Quad,
  quadAround,
  quadOf,
  type Raster,
  readRaster,
} from './raster'
import { readLines } from './readLines'
import { rimOf } from './rimOf'

/** A line as the application's own reader found it, in fractions of the picture. */
export type WordLine = { text: string; x: number; y: number; w: number; h: number }

const readPx = 1280
const shapePx = 256
const mostElements = 24
/** Of the ground: how much differs from what is beside it. */
const mostRough = 0.3

type Found = { text: string | null; box: Box; outline: readonly Point[]; ink: Rgb; lineHeight: number }

export async function takeApart(
  path: string,
  { words, names }: { words: WordLine[]; names: Language },
): Promise<PictureElement[]> {
  const known = await knownPicture(path)
  if (known) {
    return known.elements.map(({ id, kind, title, text, solid, box, outline }) => ({
      id,
      kind,
      title: title[names],
      text,
      solid,
      box,
      outline: pointsOf(outline),
      ideas: ideasFor(title[names], { hasWords: kind !== 'other', colour: 'blue', names }),
    }))
  }
  const picture = await readRaster(path, readPx)
  const lines = words.length > 0 ? words.map(fromWord) : await readLines(picture)
  const writing = blocksOf(rowsOf(lines.map(line => ({ ...line, ...lookOf(picture, boxOf(line.corners)) }))))
  const shapes = shapesOn(await readRaster(path, shapePx)).filter(
    // Letters on a plain ground are shapes as well, but they are listed already.
    shape => !writing.some(({ box }) => overlap(box, shape.box) > 0.5 && area(box) > area(shape.box) * 0.5),
  )
  const titles = new Set<string>()
  // Back to front: shapes carry the writing that stands on them.
  return [...shapes.sort((a, b) => area(b.box) - area(a.box)), ...writing]
    .slice(0, mostElements)
    .map((found, index) => {
      const colour = colourName(found.ink)
      const isPlain = found.lineHeight < 0.06 && ['white', 'black', 'grey'].includes(colour)
      const kind = found.text === null ? 'other' : isPlain ? 'regular' : 'flower'
      const shown = found.text?.replaceAll('\n', ' ').slice(0, 40)
      const noun = names === 'zh' ? '图形' : ' shape'
      const title = unique(titles, shown ?? `${colourWord(colour, names)}${noun}`)
      return {
        id: `E${index + 1}`,
        kind,
        title,
        text: found.text,
        solid: found.text === null,
        box: found.box,
        outline: [...found.outline],
        ideas: ideasFor(title, { hasWords: found.text !== null, colour, names }),
      }
    })
}

const area = ({ width, height }: Box) => width * height

function fromWord({ text, x, y, w, h }: WordLine) {
  return { text, corners: quadOf({ x, y, width: w, height: h }) }
}

function lookOf(picture: Raster, box: Box) {
  return { box, ...inkOf(picture, box) }
}

type Line = { text: string; corners: Quad; box: Box; ink: Rgb }

type Written = Found & { text: string; outline: Quad }

/** Words far apart are found one by one, though they stand in one row. */
function rowsOf(lines: Line[]): Line[] {
  const rows: Line[] = []
  for (const line of [...lines].sort((a, b) => a.box.x - b.box.x)) {
    const row = rows.find(({ box, ink }) => {
      const gap = line.box.x - (box.x + box.width)
      const isLevel = Math.abs(box.y + box.height / 2 - line.box.y - line.box.height / 2) < box.height * 0.25
      return isLevel && gap < box.height * 0.7 && gap > -box.height && colourGap(ink, line.ink) < 60
    })
    if (!row) rows.push({ ...line })
    else {
      row.text += ` ${line.text}`
      row.box = joined(row.box, line.box)
      row.corners = quadAround(row.corners, line.corners)
    }
  }
  return rows
}

/** Lines under one another in one look are one piece of writing. */
function blocksOf(lines: Line[]): Written[] {
  const blocks: Written[] = []
  for (const line of [...lines].sort((a, b) => a.box.y - b.box.y)) {
    const block = blocks.find(({ box, ink, lineHeight }) => {
      const gap = line.box.y - (box.y + box.height)
      const size = line.box.height / lineHeight
      const beside = Math.min(box.x + box.width, line.box.x + line.box.width) - Math.max(box.x, line.box.x)
      const isUnder = gap < lineHeight * 0.5 && gap > -lineHeight * 0.5
      const isAlike = colourGap(ink, line.ink) < 60 && size > 0.8 && size < 1.25
      return isUnder && isAlike && beside > Math.min(box.width, line.box.width) * 0.6
    })
    if (!block) blocks.push({ ...line, outline: line.corners, lineHeight: line.box.height })
    else {
      block.text += `\n${line.text}`
      block.outline = quadAround(block.outline, line.corners)
      block.box = boxOf(block.outline)
    }
  }
  return blocks
}

/** What the ground does not reach when it is poured in from the border. On photographs that is nothing. */
function shapesOn({ rgb, widthPx, heightPx }: Raster): (Found & { text: null })[] {
  const colourAt = (pixel: number): Rgb => [rgb[pixel * 3]!, rgb[pixel * 3 + 1]!, rgb[pixel * 3 + 2]!]
  const count = widthPx * heightPx
  const neighbours = (pixel: number) => {
    const x = pixel % widthPx
    return [
      pixel - widthPx,
      pixel + widthPx,
      x > 0 ? pixel - 1 : -1,
      x < widthPx - 1 ? pixel + 1 : -1,
    ].filter(next => next >= 0 && next < count)
  }
  const ground = new Uint8Array(count)
  const queue: number[] = []
  for (let pixel = 0; pixel < count; pixel++) {
    const [x, y] = [pixel % widthPx, Math.floor(pixel / widthPx)]
    if (x > 0 && y > 0 && x < widthPx - 1 && y < heightPx - 1) continue
    ground[pixel] = 1
    queue.push(pixel)
  }
  for (const pixel of queue) {
    for (const next of neighbours(pixel)) {
      if (ground[next] || colourGap(colourAt(pixel), colourAt(next)) > 9) continue
      ground[next] = 1
      queue.push(next)
    }
  }
  // On streets and meadows the pouring only stops at windows and flowers.
  const rough = queue.filter(pixel => colourGap(colourAt(pixel), colourAt(Math.max(0, pixel - 1))) > 3)
  if (queue.length < count * 0.35 || rough.length > queue.length * mostRough) return []

  const found: (Found & { text: null })[] = []
  for (let start = 0; start < count; start++) {
    if (ground[start]) continue
    const shape = [start]
    ground[start] = 1
    for (const pixel of shape) {
      for (const next of neighbours(pixel)) {
        if (ground[next]) continue
        ground[next] = 1
        shape.push(next)
      }
    }
    if (shape.length < count * 0.004) continue
    const outline = rimOf(shape, widthPx).map(([x, y]): Point => [x / widthPx, y / heightPx])
    const box = boxOf(outline)
    found.push({ text: null, box, outline, ink: middleColour(shape.map(colourAt)), lineHeight: box.height })
  }
  return found
}

function middleColour(colours: Rgb[]): Rgb {
  const middle = (index: 0 | 1 | 2) =>
    colours.map(colour => colour[index]).sort((a, b) => a - b)[colours.length >> 1]!
  return [middle(0), middle(1), middle(2)]
}

/** The smallest polygon without dents around the points. */
function hullOf(points: Point[]): Point[] {
  const sorted = [...points].sort((a, b) => a[0] - b[0] || a[1] - b[1])
  const turn = (a: Point, b: Point, c: Point) => (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0])
  const half = (list: Point[]) => {
    const chain: Point[] = []
    for (const point of list) {
      while (chain.length > 1 && turn(chain.at(-2)!, chain.at(-1)!, point) <= 0) chain.pop()
      chain.push(point)
    }
    return chain.slice(0, -1)
  }
  return [...half(sorted), ...half(sorted.reverse())]
}

/**
 * The missing parts of a shape that something lies over, from its cut-out alone on a plain ground: plates, badges and
 * most stickers have no dents, so what lacks lies within the polygon around what is left. Path in the picture's pixels.
 */
export async function completed(cutOutPath: string): Promise<string[]> {
  const { rgb, widthPx, heightPx } = await readRaster(cutOutPath, 1400)
  const ground: Rgb = [rgb[0]!, rgb[1]!, rgb[2]!]
  const rows: Point[] = []
  let pixels = 0
  for (let y = 0; y < heightPx; y++) {
    let [left, right] = [-1, -1]
    for (let x = 0; x < widthPx; x++) {
      const at = (y * widthPx + x) * 3
      if (colourGap([rgb[at]!, rgb[at + 1]!, rgb[at + 2]!], ground) < 40) continue
      if (left < 0) left = x
      right = x
      pixels++
    }
    if (left >= 0) rows.push([left, y], [right + 1, y], [left, y + 1], [right + 1, y + 1])
  }
  const hull = hullOf(rows)
  const size = Math.abs(
    hull.reduce((sum, [x, y], index) => {
      const [nextX, nextY] = hull[(index + 1) % hull.length]!
      return sum + x * nextY - nextX * y
    }, 0) / 2,
  )
  if (hull.length < 3 || pixels < size * 0.45) return []
  return [`M${hull.map(([x, y]) => `${x},${y}`).join(' L')}Z`]
}
