// The second source of the effects that elementSource.ts is the first of.

/** src/letters.ts of a single element. */
export const LETTERS = `// The letters of the found font, typed flat and large: how much room they take, and their outlines.
import template from '../template.json'
import { part } from './spec'

export type Point = [x: number, y: number]

export const EM = 320
const MARGIN = 4
const FALLBACK = '"PingFang SC", "Hiragino Sans GB", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'

const spacing = (template as { words?: { spacing: number } }).words?.spacing ?? 0
let paper: CanvasRenderingContext2D | undefined
/** Writes in the font of the words where nobody sees it. */
function pen(width = 1, height = 1) {
  paper ??= document.createElement('canvas').getContext('2d', { willReadFrequently: true })!
  if (paper.canvas.width < width) paper.canvas.width = width
  if (paper.canvas.height < height) paper.canvas.height = height
  paper.font = '900 ' + EM + 'px ' + JSON.stringify(part('words')('font-family')) + ', ' + FALLBACK
  paper.letterSpacing = spacing * EM + 'px'
  return paper
}

export function measured(text: string) {
  const metrics = pen().measureText(text)
  const [left, right] = [metrics.actualBoundingBoxLeft, metrics.actualBoundingBoxRight]
  const [ascent, descent] = [metrics.actualBoundingBoxAscent, metrics.actualBoundingBoxDescent]
  return { width: metrics.width, left, right, ascent, descent, ink: Math.max(1, left + right) }
}

const traces = new Map<string, Point[][]>()

/** The rims of letters, counted from where their text begins on the baseline. */
export function outlinesOf(text: string): Point[][] {
  const key = part('words')('font-family') + ' ' + text
  const known = traces.get(key)
  if (known) return known
  const { left, right, ascent, descent } = measured(text)
  const [x, y] = [Math.ceil(left) + MARGIN, Math.ceil(ascent) + MARGIN]
  const [width, height] = [x + Math.ceil(right) + MARGIN, y + Math.ceil(descent) + MARGIN]
  const context = pen(width, height)
  context.clearRect(0, 0, width, height)
  context.fillText(text, x, y)
  const outlines = traced(context.getImageData(0, 0, width, height), -x, -y)
  if (traces.size > 200) traces.clear()
  traces.set(key, outlines)
  return outlines
}

/** Goes around all that is drawn in black. A rim runs where the ink would cover half a pixel. */
function traced({ data, width }: ImageData, left: number, top: number): Point[][] {
  const pixels = new Uint32Array(data.buffer)
  const isInk = (at: number) => pixels[at] > 0x7fffffff
  const isDone = new Uint8Array(pixels.length)
  const around = [-1, -width, 1, width]
  const outlines: Point[][] = []
  for (let start = 0; start < pixels.length; start++) {
    if (!isInk(start) || isInk(start - 1) || isDone[start]) continue
    const outline: Point[] = []
    let at = start
    // The side on which the pixel has no inked neighbour.
    let side = 0
    do {
      const inner = data[at * 4 + 3]
      const off = (inner - 127.5) / (inner - (data[(at + around[side]) * 4 + 3] ?? 0))
      const x = at % width
      const y = (at - x) / width
      outline.push([
        left + x + 0.5 + (side === 0 ? -off : side === 2 ? off : 0),
        top + y + 0.5 + (side === 1 ? -off : side === 3 ? off : 0),
      ])
      const next = (side + 1) % 4
      const beyond = at + around[side] + around[next]
      if (isInk(beyond)) {
        at = beyond
        side = (side + 3) % 4
      } else if (isInk(at + around[next])) at += around[next]
      else side = next
      if (side === 0) isDone[at] = 1
    } while (at !== start || side !== 0)
    outlines.push(outline)
  }
  return outlines
}

const MOST_OFF = 0.05
const LONGEST = 24

/** Points on a straight way are left out. */
export function pathAlong(outline: Point[]): string {
  const isStraight = (from: number, to: number) => {
    const [x, y] = outline[from]
    const [dx, dy] = [outline[to][0] - x, outline[to][1] - y]
    const most = MOST_OFF * Math.hypot(dx, dy)
    for (let at = from + 1; at < to; at++)
      if (Math.abs((outline[at][0] - x) * dy - (outline[at][1] - y) * dx) > most) return false
    return true
  }
  const kept = [outline[0]]
  for (let from = 0; from < outline.length - 1; ) {
    let to = from + 1
    while (to < outline.length - 1 && to - from < LONGEST && isStraight(from, to + 1)) to++
    kept.push(outline[to])
    from = to
  }
  return pathThrough(kept)
}

export const pathThrough = (points: Point[]) =>
  'M' + points.map(([x, y]) => Math.round(x * 100) / 100 + ',' + Math.round(y * 100) / 100).join('L') + 'Z'
`
