// Stickers and other shapes laid over a video, from small stills at an even step: they come at once, keep still and
// go at once. People and light do not, and what a sticker uncovers when it goes was there before.

import { connected } from '../../shared/pieces'
import { colourGap, type Rgb } from './colours'
import { type Box, overlap, pixelGap, type Raster } from './raster'

export type Shape = { first: number; last: number; box: Box; ink: Rgb }
type Writing = Omit<Shape, 'ink'> & { plate?: Rgb }

const cellPx = 8
const steadyGap = 16
const changedGap = 42
const movedGap = 24
const aroundPx = 10
const mostMoving = 0.26
const leastFilled = 0.3
const leastSharp = 0.5
const leastStill = 0.2
/** Shares of the picture. */
const smallest = 0.004
const largest = 0.3
const mostShapes = 6
/** For each still. */
const mostOften = 0.1

/** Writing, with whatever it stands on, is no shape. */
export function findShapes(
  stills: Raster[],
  writing: Writing[] = [],
  /** Apart by seconds, nothing tells what sways from what walked in. */
  { isDense = true } = {},
): Shape[] {
  const found: (Shape & { at: number; marks: number[]; isLaidOver: boolean })[] = []
  for (let at = 1; at + 2 < stills.length; at++) {
    for (const { box, marks, ink } of appearing(stills, at, isDense)) {
      const looksLike = (from: number, index: number) => {
        const still = stills[index]
        return still ? shareKept(stills[from]!, still, marks) : 0
      }
      if (found.some(one => one.first <= at && at <= one.last && overlap(one.box, box) > 0.4)) continue
      let last = at + 2
      while (looksLike(at, last + 1) > 0.7 || looksLike(at, last + 2) > 0.7) last++
      const goesAtOnce = last + 2 >= stills.length || looksLike(at, last + 2) < 0.4
      const again = found.some(one => overlap(one.box, box) > 0.7 && looksLike(at, one.at) > 0.7)
      const wasThere =
        !again && stills.slice(0, Math.max(0, at - 2)).some((_, index) => looksLike(at, index) > 0.6)
      const meanwhile = writing.filter(text => text.first <= last && at <= text.last)
      const isWriting =
        meanwhile.reduce((sum, text) => sum + overlap(text.box, box), 0) > 0.5 ||
        meanwhile.some(text => isEndOfPlate({ box, ink }, text))
      const isLaidOver = restsThroughout(stills.slice(at, last + 1), marks) && !passesEdge(box, last - at)
      if (goesAtOnce && !wasThere && !isWriting)
        found.push({ first: at, last, box, ink, at, marks, isLaidOver })
    }
  }
  // Where shapes come and go all the time, they are the film itself.
  if (found.length > Math.max(5, stills.length * mostOften)) return []
  const size = ({ box, first, last }: Shape) => box.width * box.height * (last - first)
  return found
    .filter(({ isLaidOver }) => isLaidOver)
    .sort((a, b) => size(b) - size(a))
    .slice(0, mostShapes)
    .map(({ first, last, box, ink }) => ({ first, last, box, ink }))
}

/** Plates may reach far beyond their writing, and come in from one side. */
function isEndOfPlate({ box, ink }: Pick<Shape, 'box' | 'ink'>, { box: text, plate }: Writing): boolean {
  const row = { ...box, x: text.x, width: text.width }
  return Boolean(plate && colourGap(plate, ink) < changedGap && overlap(row, text) > 0.8)
}

/** Whoever stands and waits moves a little all the time. */
function restsThroughout(stills: Raster[], marks: number[]): boolean {
  const resting = stills.filter(still => shareKept(stills[0]!, still, marks, movedGap) > 0.8)
  return resting.length > 0.75 * stills.length
}

/** What reaches into the picture for a moment, like a finger. */
function passesEdge({ x, y, width, height }: Box, stillCount: number): boolean {
  const isAtEdge = Math.min(x, y, 1 - x - width, 1 - y - height) < 0.005
  return isAtEdge && stillCount < 8
}

/** How much of what stands at the marks in one still stands there in the other, too. */
function shareKept(from: Raster, to: Raster, marks: number[], gap = changedGap): number {
  if (marks.length === 0 || from.rgb.length !== to.rgb.length) return 0
  let kept = 0
  for (const at of marks) if (pixelGap(from.rgb, at, to.rgb) < gap) kept++
  return kept / marks.length
}

/** Outside the picture nothing is like anything. */
type Blob = { box: Box; marks: number[]; ink: Rgb }

/** Connected places that differ from two stills before and then keep still. */
function appearing(stills: Raster[], at: number, isDense: boolean): Blob[] {
  const { rgb, widthPx, heightPx } = stills[at]!
  const before = stills[Math.max(0, at - 2)]!.rgb
  const [next, afterNext] = [stills[at + 1]!.rgb, stills[at + 2]!.rgb]
  const [columns, rows] = [Math.ceil(widthPx / cellPx), Math.ceil(heightPx / cellPx)]
  const emptyCells = () => Array.from({ length: columns * rows }, (): number[] => [])
  const [cells, newCells] = [emptyCells(), emptyCells()]
  let changed = 0
  for (let y = 0; y < heightPx; y++) {
    for (let x = 0; x < widthPx; x++) {
      const pixel = (y * widthPx + x) * 3
      if (pixelGap(rgb, pixel, before) < changedGap) continue
      changed++
      const cell = Math.floor(y / cellPx) * columns + Math.floor(x / cellPx)
      newCells[cell]!.push(pixel)
      if (pixelGap(rgb, pixel, next) > steadyGap || pixelGap(rgb, pixel, afterNext) > steadyGap) continue
      cells[cell]!.push(pixel)
    }
  }
  // After a cut everything is new.
  if (changed > widthPx * heightPx * 0.6) return []

  const isFull = (cell: number[]) => cell.length > cellPx * cellPx * 0.3
  /** `marks`: the pixels that keep still. `pixels`: all of the shape. */
  const blobOf = (marks: number[], pixels: number[]): Blob | null => {
    const share = pixels.length / (widthPx * heightPx)
    // What somebody uncovers by walking on had a rim only before.
    const rim = sharpRim(stills[at]!, pixels)
    const isNew = rim > 1.5 * sharpRim(stills[Math.max(0, at - 2)]!, pixels)
    if (share > largest || rim < leastSharp || !isNew) return null
    const box = boxOfMarks(pixels, stills[at]!)
    const isFilled = pixels.length > leastFilled * box.width * widthPx * box.height * heightPx
    if (!isFilled || movesAround(stills[at]!, before, box, pixels)) return null
    return { box, marks, ink: mainColour(rgb, marks) }
  }
  /** One still ago, nothing of it was there: whoever walks was on the way. */
  const comesAtOnce = (pixels: number[]) =>
    shareKept(stills[at - 1]!, stills[Math.max(0, at - 2)]!, pixels) > 0.97
  const wholes = connected(newCells.length, columns, cell => isFull(newCells[cell]!))
  const blobs: Blob[] = []
  for (const group of connected(cells.length, columns, cell => isFull(cells[cell]!))) {
    const share = group.length / cells.length
    if (share < smallest || share > largest) continue
    const marks = group.flatMap(cell => cells[cell]!)
    // Of what sways, only the middle keeps still.
    const whole = wholes.find(cellsOfIt => cellsOfIt.includes(group[0]!))!.flatMap(cell => newCells[cell]!)
    const sways = isDense && marks.length > whole.length * leastStill && comesAtOnce(whole)
    const blob = blobOf(marks, marks) ?? (sways ? blobOf(marks, whole) : null)
    if (blob) blobs.push(blob)
  }
  return blobs
}

/** A thing that somebody holds still for a moment comes with a hand, and parts of it were there before. */
function movesAround({ rgb, widthPx, heightPx }: Raster, before: Uint8Array, box: Box, marks: number[]) {
  const inside = new Set(marks)
  const [left, right] = [box.x * widthPx - aroundPx, (box.x + box.width) * widthPx + aroundPx]
  const [top, bottom] = [box.y * heightPx - aroundPx, (box.y + box.height) * heightPx + aroundPx]
  let [around, changed] = [0, 0]
  for (let y = Math.max(0, Math.floor(top)); y < Math.min(heightPx, bottom); y++) {
    for (let x = Math.max(0, Math.floor(left)); x < Math.min(widthPx, right); x++) {
      const at = (y * widthPx + x) * 3
      if (inside.has(at)) continue
      around++
      if (pixelGap(rgb, at, before) > movedGap) changed++
    }
  }
  return changed > mostMoving * around
}

/** How much of the border is sharp. That of light which moves over a wall is soft. */
function sharpRim({ rgb, widthPx }: Raster, marks: number[]): number {
  const inside = new Set(marks)
  let [rim, sharp] = [0, 0]
  for (const at of marks) {
    for (const way of [3, -3, widthPx * 3, -widthPx * 3]) {
      if (inside.has(at + way) || inside.has(at + 2 * way)) continue
      const outside = at + 2 * way
      if (outside < 0 || outside >= rgb.length) continue
      rim++
      if (pixelGap(rgb, at, rgb, outside) > 36) sharp++
    }
  }
  return sharp / Math.max(1, rim)
}

function boxOfMarks(marks: number[], { widthPx, heightPx }: Raster): Box {
  let [left, right, top, bottom] = [widthPx, 0, heightPx, 0]
  for (const at of marks) {
    const [x, y] = [(at / 3) % widthPx, Math.floor(at / 3 / widthPx)]
    left = Math.min(left, x)
    right = Math.max(right, x + 1)
    top = Math.min(top, y)
    bottom = Math.max(bottom, y + 1)
  }
  return {
    x: left / widthPx,
    y: top / heightPx,
    width: (right - left) / widthPx,
    height: (bottom - top) / heightPx,
  }
}

/** The colour that most of the shape has, not the mixture of all. */
function mainColour(rgb: Uint8Array, marks: number[]): Rgb {
  const bins = new Map<number, [number, number, number, number]>()
  for (const at of marks) {
    const key = ((rgb[at]! >> 5) << 6) | ((rgb[at + 1]! >> 5) << 3) | (rgb[at + 2]! >> 5)
    const bin = bins.get(key) ?? [0, 0, 0, 0]
    bins.set(key, [bin[0] + 1, bin[1] + rgb[at]!, bin[2] + rgb[at + 1]!, bin[3] + rgb[at + 2]!])
  }
  const [count, red, green, blue] = [...bins.values()].sort((a, b) => b[0] - a[0])[0]!
  return [red / count, green / count, blue / count]
}
