// The source of the effect that the picture finder makes of one element. It stands in the member's effect folders, where
// an agent or the member goes on with it. That of several elements is in layersSource.ts.

import { FONT_FACE } from './playerPage'

/** The fitted font has to serve for every weight: the words were measured in its own letters. */
export const elementSpec = (spec: string) =>
  spec.replace(FONT_FACE, () => FONT_FACE.replace(')', ", { weight: '1 1000' })"))

/** src/Effect.tsx of a single element. */
export const ELEMENT_EFFECT = `// A piece of a picture. As long as its words are those that were found, the piece itself is shown: the part "picture"
// of template.json says where it lies. Other words are typed in the found font and laid the way the found ones lie, in
// the look of the part "words".
//
// <Drawn cue={cue} /> is the whole piece, and lettersOf(cue) tells where each of its letters is. To move letters one by
// one, draw <Drawn cue={cue} only={[letter]} /> for each in a layer of its own that you move about (letter.x, letter.y),
// and <Drawn cue={cue} only={[]} /> for none. "hide" in template.json may list polygons of the piece that don't show.
import { useLayoutEffect, useRef } from 'react'
import { Img, staticFile } from 'remotion'
import template from '../template.json'
import { type Cue, canvas, part } from './spec'

type Point = [x: number, y: number]
type Curve = [number, number, number]
/** A found line: its strip in the words' frame, the edges of its letters, and its ink in em. */
type Line = {
  text: string
  x: Point
  y: Point
  top: Curve
  bottom: Curve
  squeeze: number
  left: number
  width: number
  ascent: number
  descent: number
  cuts?: number[][]
}
type Words = { quad: Point[]; spacing: number; align: 'left' | 'center' | 'right' | 'fill'; lines: Line[] }

export type Letter = {
  char: string
  /** Counted over all lines, as the words are. */
  index: number
  line: number
  word: number
  x: number
  y: number
  width: number
  height: number
  /** Holds this letter alone. */
  outline: Point[]
}

const { words, hide = [] } = template as unknown as { words?: Words; hide?: Point[][] }

// Words are typed flat and large, then bent into their place.
const EM = 320
const MARGIN = 4
const FALLBACK = '"PingFang SC", "Hiragino Sans GB", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'
const FOREIGN = /[\\u2e80-\\u9fff\\uac00-\\ud7af\\uf900-\\ufaff]/

export const Effect = ({ cue }: { cue: Cue }) => <Drawn cue={cue} />

export function Drawn({ cue, only }: { cue: Cue; only?: Letter[] }) {
  const texts = textsOf(cue)
  if (isTyped(texts)) return <Typed texts={texts} only={only?.map(letter => letter.index)} />
  const p = part('picture')
  const picture = (
    <Img
      src={staticFile(p('file'))}
      style={{
        position: 'absolute',
        left: p('x'),
        top: p('y'),
        width: p('width'),
        height: p('height'),
        maxWidth: 'none',
        opacity: p('opacity'),
      }}
    />
  )
  // Always the same elements: the picture is not loaded again when other letters show.
  const shown = only?.length === 0 ? { visibility: 'hidden' as const } : only && { clipPath: pathOf(only.map(letter => letter.outline)) }
  return (
    <div style={{ ...WHOLE, ...shown }}>
      {hide.reduce(
        (inside, polygon) => (
          <div style={{ ...WHOLE, clipPath: pathOf([CANVAS, polygon], 'evenodd, ') }}>{inside}</div>
        ),
        picture,
      )}
    </div>
  )
}

const WHOLE = { position: 'absolute', left: 0, top: 0, width: canvas.width, height: canvas.height } as const
const CANVAS: Point[] = [[0, 0], [canvas.width, 0], [canvas.width, canvas.height], [0, canvas.height]]
const pathOf = (polygons: Point[][], rule = '') =>
  'path(' + rule + '"' + polygons.map(points => 'M' + points.map(([x, y]) => x.toFixed(2) + ',' + y.toFixed(2)).join('L') + 'Z').join('') + '")'

const textsOf = (cue: Cue): string[] =>
  (cue.lines ?? []).map((line: any) => (typeof line === 'string' ? line : (line?.text ?? '')))
const isTyped = (texts: string[]) =>
  words !== undefined && texts.join('\\n') !== words.lines.map(line => line.text).join('\\n')

/** What stands in each found line. Lines beyond them go on in the last one. */
function linesOf(texts: string[]): string[] {
  const typed = texts.join('\\n').split('\\n')
  const last = words!.lines.length - 1
  return words!.lines.map((_, index) => (index === last ? typed.slice(index).join(' ') : (typed[index] ?? '')).trim())
}

// Typed words

type Sheet = { picture: HTMLCanvasElement; x: number; y: number }
let sheets = new Map<number | 'all', Sheet | null>()
let sheetsOf = ''

function Typed({ texts, only }: { texts: string[]; only?: number[] }) {
  const ref = useRef<HTMLCanvasElement>(null)
  const p = part('words')
  const look = JSON.stringify([texts, p('font-family'), p('color'), p('color-bottom')])
  const wanted = only?.join() ?? 'all'
  useLayoutEffect(() => {
    if (sheetsOf !== look) sheets = new Map()
    sheetsOf = look
    const context = ref.current!.getContext('2d')!
    context.clearRect(0, 0, canvas.width, canvas.height)
    for (const key of only ?? (['all'] as const)) {
      if (!sheets.has(key)) sheets.set(key, drawnSheet(linesOf(texts), key))
      const sheet = sheets.get(key)
      if (sheet) context.drawImage(sheet.picture, sheet.x, sheet.y)
    }
  }, [look, wanted])
  return (
    <canvas
      ref={ref}
      width={canvas.width}
      height={canvas.height}
      style={{ ...WHOLE, maxWidth: 'none', opacity: part('picture')('opacity') }}
    />
  )
}

function flatCanvas(width: number, height: number) {
  const flat = Object.assign(document.createElement('canvas'), { width, height })
  const context = flat.getContext('2d', { willReadFrequently: true })!
  context.font = '900 ' + EM + 'px ' + JSON.stringify(part('words')('font-family')) + ', ' + FALLBACK
  context.letterSpacing = words!.spacing * EM + 'px'
  return { flat, context }
}

let ruler: CanvasRenderingContext2D | undefined
function measured(text: string) {
  ruler ??= flatCanvas(1, 1).context
  const { width, ...box } = readMetrics(ruler.measureText(text))
  return { width, ...box, ink: Math.max(1, box.left + box.right) }
}
const readMetrics = (metrics: TextMetrics) => ({
  width: metrics.width,
  left: metrics.actualBoundingBoxLeft,
  right: metrics.actualBoundingBoxRight,
  ascent: metrics.actualBoundingBoxAscent,
  descent: metrics.actualBoundingBoxDescent,
})

/** Each letter with its place in the flat text. */
function spelled(text: string) {
  let before = ''
  let isBetween = true
  return [...text].flatMap(char => {
    before += char
    const isSpace = /\\s/.test(char)
    const beginsWord = isBetween && !isSpace
    isBetween = isSpace
    return isSpace ? [] : [{ char, beginsWord, at: measured(before).width - measured(char).width }]
  })
}

/** How a text lies along the strip of a found line. */
function placed(text: string, line: Line) {
  const ink = measured(text)
  const tall = Math.max(0.01, line.ascent + line.descent) * EM
  const foreign = FOREIGN.test(text) && !FOREIGN.test(line.text)
  // Scripts have letters of different heights: those of another one become as tall as the found ones.
  const scale = foreign ? tall / Math.max(1, ink.ascent + ink.descent) : 1
  const { align } = words!
  const share = align === 'fill' ? 1 : Math.min(1.8, (ink.ink * scale) / Math.max(1, line.width * EM))
  const begin = align === 'right' ? 1 - share : align === 'center' ? (1 - share) / 2 : 0
  const { squeeze } = line
  const along = (ratio: number) => begin + ((ratio * (1 + squeeze)) / (1 + ratio * squeeze)) * share
  return { ink, tall, foreign, scale, share, begin, along }
}

const curveAt = ([c0, c1, c2]: Curve, s: number) => c0 + c1 * s + c2 * s * s

// The plane of the words: the unit square laid onto their four corners, and the way back.

type Matrix = number[]
const onto = (() => {
  if (!words) return []
  const [[ax, ay], [bx, by], [cx, cy], [dx, dy]] = words.quad
  const [sx, sy] = [ax - bx + cx - dx, ay - by + cy - dy]
  const [ux, uy, vx, vy] = [bx - cx, by - cy, dx - cx, dy - cy]
  const size = ux * vy - vx * uy || 1e-9
  const g = (sx * vy - vx * sy) / size
  const h = (ux * sy - sx * uy) / size
  return [bx - ax + g * bx, dx - ax + h * dx, ax, by - ay + g * by, dy - ay + h * dy, ay, g, h, 1]
})()
const back = (() => {
  const [a, b, c, d, e, f, g, h, i] = onto
  return [e * i - f * h, c * h - b * i, b * f - c * e, f * g - d * i, a * i - c * g, c * d - a * f, d * h - e * g, b * g - a * h, a * e - b * d]
})()
function mapped(m: Matrix, x: number, y: number): Point {
  const depth = m[6] * x + m[7] * y + m[8] || 1e-9
  return [(m[0] * x + m[1] * y + m[2]) / depth, (m[3] * x + m[4] * y + m[5]) / depth]
}
const onCanvas = ({ x, y }: Line, s: number, v: number) =>
  mapped(onto, x[0] + s * (x[1] - x[0]), y[0] + v * (y[1] - y[0]))

type Typing = { line: Line; area: [left: number, top: number, right: number, bottom: number]; flat: ImageData; up: number; way: ReturnType<typeof placed> }

/** A line typed flat, or one of its letters, and where on the canvas it will lie. */
function typedLine(text: string, line: Line, letter: { char: string; at: number } | null): Typing | null {
  const way = placed(text, line)
  const { ink, tall, share, begin, along } = way
  const up = Math.ceil(Math.max(ink.ascent, line.ascent * EM)) + MARGIN
  const down = Math.ceil(Math.max(ink.descent, line.descent * EM, 0)) + MARGIN
  const { flat, context } = flatCanvas(Math.ceil(ink.ink) + 2 * MARGIN, up + down)
  context.fillText(letter?.char ?? text, MARGIN + ink.left + (letter?.at ?? 0), up)

  let [from, to] = [begin, begin + share]
  if (letter) {
    const own = measured(letter.char)
    from = along((ink.left + letter.at - own.left) / ink.ink)
    to = along((ink.left + letter.at + own.right) / ink.ink)
  }
  const points = Array.from({ length: 25 }, (_, index) => from + ((to - from) * index) / 24).flatMap(s => {
    const [top, bottom] = [curveAt(line.top, s), curveAt(line.bottom, s)]
    return [-up / tall, 0, 1, 1 + down / tall].map(v => onCanvas(line, s, top + v * (bottom - top)))
  })
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)]
  const area: Typing['area'] = [
    Math.max(0, Math.floor(Math.min(...xs)) - 1),
    Math.max(0, Math.floor(Math.min(...ys)) - 1),
    Math.min(canvas.width, Math.ceil(Math.max(...xs)) + 1),
    Math.min(canvas.height, Math.ceil(Math.max(...ys)) + 1),
  ]
  if (!(area[2] > area[0] && area[3] > area[1])) return null
  return { line, area, flat: context.getImageData(0, 0, flat.width, flat.height), up, way }
}

function drawnSheet(lines: string[], wanted: number | 'all'): Sheet | null {
  let lettersBefore = 0
  const typings = lines.flatMap((text, index) => {
    if (!text) return []
    const line = words!.lines[index]
    if (wanted === 'all') return typedLine(text, line, null) ?? []
    const letters = spelled(text)
    const letter = letters[wanted - lettersBefore]
    lettersBefore += letters.length
    return (letter && typedLine(text, line, letter)) ?? []
  })
  if (typings.length === 0) return null
  const edge = (at: 0 | 1 | 2 | 3, pick: (...values: number[]) => number) => pick(...typings.map(({ area }) => area[at]))
  const [x, y] = [edge(0, Math.min), edge(1, Math.min)]
  const picture = document.createElement('canvas')
  picture.width = edge(2, Math.max) - x
  picture.height = edge(3, Math.max) - y
  const context = picture.getContext('2d')!
  const pixels = context.createImageData(picture.width, picture.height)
  const p = part('words')
  const colors = [colorOf(p('color')), colorOf(p('color-bottom'))]
  for (const typing of typings) bend(typing, pixels, x, y, colors)
  context.putImageData(pixels, 0, 0)
  return { picture, x, y }
}

function colorOf(color: string) {
  const { context } = flatCanvas(1, 1)
  context.fillStyle = color
  context.fillRect(0, 0, 1, 1)
  return context.getImageData(0, 0, 1, 1).data
}

/** Looks up for every pixel which place of the flat text falls on it. */
function bend({ line, area, flat, up, way }: Typing, pixels: ImageData, left: number, top: number, colors: Uint8ClampedArray[]) {
  const { ink, tall, foreign, scale, share, begin } = way
  const { squeeze } = line
  const inkTop = up - (foreign ? ink.ascent : line.ascent * EM)
  const [stripX, stripWidth] = [line.x[0], line.x[1] - line.x[0] || 1e-9]
  const [stripY, stripHeight] = [line.y[0], line.y[1] - line.y[0] || 1e-9]
  const [t0, t1, t2] = line.top
  const [b0, b1, b2] = line.bottom
  const [m0, m1, m2, m3, m4, m5, m6, m7, m8] = back
  const { width, height, data } = flat
  const [upper, lower] = colors
  const { data: drawn } = pixels
  for (let y = area[1]; y < area[3]; y++) {
    for (let x = area[0]; x < area[2]; x++) {
      let sum = 0
      let depth = 0
      for (let sample = 0; sample < 4; sample++) {
        // Two opposite corners tell of most pixels that they are all letter or none.
        if (sample === 2 && (sum < 0.01 || sum > 509.9)) {
          sum *= 2
          depth *= 2
          break
        }
        const px = x + (sample === 0 || sample === 2 ? 0.25 : 0.75)
        const py = y + (sample === 0 || sample === 3 ? 0.25 : 0.75)
        const w = m6 * px + m7 * py + m8 || 1e-9
        const s = ((m0 * px + m1 * py + m2) / w - stripX) / stripWidth
        const ratio = (s - begin) / share
        if (!(ratio >= -0.02 && ratio <= 1.02)) continue
        const over = t0 + t1 * s + t2 * s * s
        const under = b0 + b1 * s + b2 * s * s
        const d = (((m3 * px + m4 * py + m5) / w - stripY) / stripHeight - over) / Math.max(1e-6, under - over)
        depth += d / 4
        const fx = MARGIN + (ratio / (1 + squeeze - squeeze * ratio)) * ink.ink - 0.5
        const fy = inkTop + (d * tall) / scale - 0.5
        const ix = Math.floor(fx)
        const iy = Math.floor(fy)
        if (!(ix >= 0 && iy >= 0 && ix < width - 1 && iy < height - 1)) continue
        const at = (iy * width + ix) * 4 + 3
        const rx = fx - ix
        const ry = fy - iy
        sum +=
          (data[at] * (1 - rx) + data[at + 4] * rx) * (1 - ry) +
          (data[at + width * 4] * (1 - rx) + data[at + width * 4 + 4] * rx) * ry
      }
      if (sum < 1) continue
      const to = ((y - top) * pixels.width + x - left) * 4
      const t = Math.min(1, Math.max(0, depth))
      for (let channel = 0; channel < 3; channel++)
        drawn[to + channel] = Math.round(upper[channel] + (lower[channel] - upper[channel]) * t)
      drawn[to + 3] = Math.max(drawn[to + 3], Math.round(sum / 4))
    }
  }
}

/** Where each letter is, of the found words or of those that were typed instead. */
export function lettersOf(cue: Cue): Letter[] {
  if (!words) return []
  const texts = textsOf(cue)
  const typed = isTyped(texts)
  const lines = typed ? linesOf(texts) : words.lines.map(line => line.text.trim())
  const letters: Letter[] = []
  let word = -1
  for (const [index, text] of lines.entries()) {
    if (!text) continue
    const line = words.lines[index]
    const { ink, along } = placed(text, line)
    const places = spelled(text).map(({ char, beginsWord, at }) => {
      const own = measured(char)
      if (beginsWord) word++
      const start = ink.left + at
      return { char, word, from: along((start - own.left) / ink.ink), to: along((start + own.right) / ink.ink) }
    })
    const gaps = places.slice(1).map(({ from }, gap) => (places[gap].to + from) / 2)
    const cuts = !typed && line.cuts?.length === gaps.length ? line.cuts : []
    const above = index === 0 ? -0.8 : 0
    const below = index === words.lines.length - 1 ? 1.8 : 1
    const wide = line.x[1] - line.x[0] || 1
    const sideAt = (edge: number, cut?: number[]): Point[] => {
      if (!cut?.length) return [onCanvas(line, edge, above), onCanvas(line, edge, below)]
      const along = cut.map((s, m) => onCanvas(line, s, m / Math.max(1, cut.length - 1)))
      return [onCanvas(line, cut[0], above), ...along, onCanvas(line, cut[cut.length - 1], below)]
    }
    for (const [j, { char, word, from, to }] of places.entries()) {
      const [isFirst, isLast] = [j === 0, j === places.length - 1]
      const left = isFirst ? Math.min(from, 0) - 0.1 / wide : gaps[j - 1]
      const right = isLast ? Math.max(to, 1) + 0.1 / wide : gaps[j]
      const [s0, s1] = [isFirst ? from : left, isLast ? to : right]
      const s = (s0 + s1) / 2
      const [top, bottom] = [curveAt(line.top, s), curveAt(line.bottom, s)]
      const [x, y] = onCanvas(line, s, (top + bottom) / 2)
      letters.push({
        char,
        index: letters.length,
        line: index,
        word,
        x,
        y,
        width: distance(onCanvas(line, s0, 0.5), onCanvas(line, s1, 0.5)),
        height: distance(onCanvas(line, s, top), onCanvas(line, s, bottom)),
        outline: [...sideAt(right, isLast ? undefined : cuts[j]), ...sideAt(left, isFirst ? undefined : cuts[j - 1]).reverse()],
      })
    }
  }
  return letters
}

const distance = ([ax, ay]: Point, [bx, by]: Point) => Math.hypot(ax - bx, ay - by)
`
