// The source of the effect that the picture finder makes of one element. It stands in the member's effect folders, where
// an agent or the member goes on with it. That of several elements is in layersSource.ts.

import { FONT_FACE } from './playerPage'

/** The fitted font has to serve for every weight: the words were measured in its own letters. */
export const elementSpec = (spec: string) =>
  spec.replace(FONT_FACE, () => FONT_FACE.replace(')', ", { weight: '1 1000' })"))

/** src/Effect.tsx of a single element. */
export const ELEMENT_EFFECT = `// A piece of a picture. As long as its words are as they were found, the piece itself is shown: the part "picture"
// of template.json says where it lies. Other words are typed in the found font and laid the way the found ones lie, in
// the look of the part "words", with the rims and the shadow of the found ones.
//
// <Drawn cue={cue} /> is the whole piece, and lettersOf(cue) tells where each of its letters is. To move letters one by
// one, draw <Drawn cue={cue} only={[letter]} /> for each in a layer of its own that you move about (letter.x, letter.y),
// and <Drawn cue={cue} only={[]} /> for none. "hide" in template.json may list polygons of the piece that don't show.
import { useId } from 'react'
import { Img, staticFile } from 'remotion'
import template from '../template.json'
import { EM, measured, outlinesOf, type Point, pathAlong, pathThrough } from './letters'
import { type Cue, canvas, part } from './spec'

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
type Words = {
  quad: Point[]
  spacing: number
  align: 'left' | 'center' | 'right' | 'fill'
  lines: Line[]
  /** The colours that were found. */
  colors?: string[]
  /** Where the picture lay when its words were found. */
  place?: { x: number; y: number; width: number; height: number }
}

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

// From the letters outwards.
const RIMS = ['rim1', 'rim2', 'rim3'].filter(name => name in template.parts)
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
  words !== undefined && (texts.join('\\n') !== words.lines.map(line => line.text).join('\\n') || isRecolored(words))
const isRecolored = ({ colors }: Words) =>
  colors !== undefined && colors.join() !== [part('words')('color'), part('words')('color-bottom')].join()

/** What stands in each found line. Lines beyond them go on in the last one. */
function linesOf(texts: string[]): string[] {
  const typed = texts.join('\\n').split('\\n')
  const last = words!.lines.length - 1
  return words!.lines.map((_, index) => (index === last ? typed.slice(index).join(' ') : (typed[index] ?? '')).trim())
}

// Typed words

/** A line, or one of its letters, on its place: a path, and what colours it from its top to its bottom. */
type Shape = { path: string; bands: Band[] }
type Band = { path: string; from: Point; to: Point }
let shapes = new Map<number | 'all', Shape[]>()
let shapesOf = ''

function Typed({ texts, only }: { texts: string[]; only?: number[] }) {
  const id = 'ink' + useId().replace(/\\W/g, '')
  const p = part('words')
  const [upper, lower] = [p('color'), p('color-bottom')]
  const key = JSON.stringify([texts, p('font-family')])
  if (shapesOf !== key) shapes = new Map()
  shapesOf = key
  const drawn = (only ?? (['all'] as const)).flatMap(wanted => {
    if (!shapes.has(wanted)) shapes.set(wanted, shapesIn(linesOf(texts), wanted))
    return shapes.get(wanted)!
  })
  return (
    <svg
      width={canvas.width}
      height={canvas.height}
      style={{
        ...WHOLE,
        maxWidth: 'none',
        overflow: 'visible',
        opacity: part('picture')('opacity'),
        transform: 'matrix(' + moved().join() + ')',
        transformOrigin: '0 0',
      }}
    >
      {worn(drawn.map(({ path }) => path).join(''))}
      {drawn.map(({ path, bands }, index) => {
        if (upper === lower) return <path key={index} d={path} fill={upper} />
        const name = id + '-' + index
        return (
          <g key={index}>
            <clipPath id={name}>
              <path d={path} />
            </clipPath>
            {bands.map(({ from, to }, band) => (
              <linearGradient key={band} id={name + '-' + band} gradientUnits="userSpaceOnUse" x1={from[0]} y1={from[1]} x2={to[0]} y2={to[1]}>
                <stop stopColor={upper} />
                <stop offset={1} stopColor={lower} />
              </linearGradient>
            ))}
            <g clipPath={'url(#' + name + ')'} shapeRendering="crispEdges">
              {bands.map((band, at) => (
                <path key={at} d={band.path} fill={'url(#' + name + '-' + at + ')'} />
              ))}
            </g>
          </g>
        )
      })}
    </svg>
  )
}

/** What the found letters wear: a shadow, and before it their rims, the innermost in front. */
function worn(path: string) {
  const rims = RIMS.map(name => part(name))
  const width = (count: number) => rims.slice(0, count).reduce((sum, rim) => sum + 2 * rim('width'), 0)
  const layer = (name: string, color: string, count: number, more?: object) => (
    <path
      key={name}
      d={path}
      fill={color}
      stroke={color}
      strokeWidth={width(count)}
      strokeLinejoin="round"
      {...more}
    />
  )
  const shadow = 'shadow' in template.parts && part('shadow')
  // Only a halo is thicker than its letters.
  const spread = shadow && 'spread' in (template.parts as any).shadow.styles ? shadow('spread') : 0
  return [
    shadow &&
      layer('shadow', shadow('color'), rims.length, {
        transform: 'translate(' + shadow('x') + ' ' + shadow('y') + ')',
        strokeWidth: width(rims.length) + 2 * spread,
        opacity: shadow('opacity'),
        style: shadow('blur') > 0 ? { filter: 'blur(' + shadow('blur') + 'px)' } : undefined,
      }),
    ...rims.map((rim, index) => layer(RIMS[index], rim('color'), index + 1)).reverse(),
  ]
}

/** Parts of a text with their places in the flat text. */
type Piece = { text: string; at: number }

/** Letters of a word may join or change beside each other. Those of East Asia don't. */
const WORDS = new RegExp(FOREIGN.source + '|[^\\\\s' + FOREIGN.source.slice(1) + '+', 'g')
const wordsIn = (text: string): Piece[] =>
  [...text.matchAll(WORDS)].map(({ 0: word, index }) => ({
    text: word,
    at: measured(text.slice(0, index + word.length)).width - measured(word).width,
  }))

/** An emoji may be several characters long, and accents may follow their letter. */
const LETTERS = /\\p{RGI_Emoji}|.\\p{M}*/gv
/** Each letter with its place in the flat text. */
function spelled(text: string) {
  let before = ''
  let isBetween = true
  return (text.match(LETTERS) ?? []).flatMap(char => {
    before += char
    const isSpace = /\\s/.test(char)
    const beginsWord = isBetween && !isSpace
    isBetween = isSpace
    return isSpace ? [] : [{ text: char, beginsWord, at: measured(before).width - measured(char).width }]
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
  /** Where a point of the flat text, counted from its start on the baseline, comes to lie. */
  const lay = (x: number, y: number): Point => {
    const s = along((x + ink.left) / ink.ink)
    const [top, bottom] = [curveAt(line.top, s), curveAt(line.bottom, s)]
    const depth = ((y + (foreign ? ink.ascent : line.ascent * EM)) * scale) / tall
    return asFound(line, s, top + depth * (bottom - top))
  }
  return { ink, along, lay }
}

const curveAt = ([c0, c1, c2]: Curve, s: number) => c0 + c1 * s + c2 * s * s

// The plane of the words: the unit square laid onto their four corners.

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
function asFound(line: Line, s: number, v: number): Point {
  const x = line.x[0] + s * (line.x[1] - line.x[0])
  const y = line.y[0] + v * (line.y[1] - line.y[0])
  const depth = onto[6] * x + onto[7] * y + onto[8] || 1e-9
  return [(onto[0] * x + onto[1] * y + onto[2]) / depth, (onto[3] * x + onto[4] * y + onto[5]) / depth]
}

/** The words go along with a picture that was moved or enlarged since they were found. */
function moved() {
  const p = part('picture')
  const { x, y, width, height } = words?.place ?? { x: p('x'), y: p('y'), width: p('width'), height: p('height') }
  const [across, down] = [p('width') / width, p('height') / height]
  return [across, 0, 0, down, p('x') - x * across, p('y') - y * down]
}
function onCanvas(line: Line, s: number, v: number): Point {
  const [x, y] = asFound(line, s, v)
  const [across, , , down, right, lower] = moved()
  return [x * across + right, y * down + lower]
}

function shapesIn(lines: string[], wanted: number | 'all'): Shape[] {
  let lettersBefore = 0
  return lines.flatMap((text, index) => {
    if (!text) return []
    const line = words!.lines[index]
    const way = placed(text, line)
    const letters = wanted === 'all' ? [] : spelled(text)
    const pieces = wanted === 'all' ? wordsIn(text) : [letters[wanted - lettersBefore] ?? []].flat()
    lettersBefore += letters.length
    if (pieces.length === 0) return []
    const outlines = pieces.flatMap(({ text, at }) =>
      outlinesOf(text).map(outline => outline.map(([x, y]) => way.lay(x + at, y))),
    )
    return { path: outlines.map(pathAlong).join(''), bands: bandsAlong(line, way.along(0), way.along(1)) }
  })
}

const BANDS = 24

/** Colours run from the top of the letters to their bottom, wherever these are. */
function bandsAlong(line: Line, start: number, end: number): Band[] {
  const at = (band: number, depth: number) => {
    const s = start + ((end - start) * band) / BANDS
    const [top, bottom] = [curveAt(line.top, s), curveAt(line.bottom, s)]
    return asFound(line, s, top + depth * (bottom - top))
  }
  return Array.from({ length: BANDS }, (_, band) => {
    const [from, to] = [at(band + 0.5, 0), at(band + 0.5, 1)]
    const [before, after] = [at(band, 0.5), at(band + 1, 0.5)]
    // Square to the line, even where its letters lean.
    const [nx, ny] = [before[1] - after[1], after[0] - before[0]]
    const long = ((to[0] - from[0]) * nx + (to[1] - from[1]) * ny) / (nx * nx + ny * ny || 1e-9)
    const [first, next] = [band === 0 ? -1 : band, band === BANDS - 1 ? BANDS + 1 : band + 1]
    return {
      path: pathThrough([at(first, -1), at(next, -1), at(next, 2), at(first, 2)]),
      from,
      to: [from[0] + nx * long, from[1] + ny * long],
    }
  })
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
    const places = spelled(text).map(({ text: char, beginsWord, at }) => {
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
