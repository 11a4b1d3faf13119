// Looks at writing until it can be drawn again: its letters, its paint and its movement.

import { hexOf, type Rgb } from '../eyes/colours'
import type { Raster } from '../eyes/raster'
import type { Appearance, SeenStyle } from './appearances'
import type { SeenCue, SeenLetters, SeenLine } from './effectFiles'
import type { Area, Film } from './film'
import { type Fitted, type FittedLine, fitLetters, type LetterAsk } from './fitLetters'
import { noMove } from './fitMotion'
import { hasChinese, ownFonts, systemFamilies } from './fonts'
import { boxOf, type LetterLook, lookOfLetters, type PixelBox } from './letterLook'
import { pageCode } from './pageCode'
import type { Piece } from './pieces'
import { readWriting, type Writing } from './readWriting'
import { type Hand, RunFailure } from './runs'
import { type Highlight, seeHighlight } from './seeHighlight'
import { type SeenMotion, seeMotion, seeTimes } from './seeMotion'
import { atRest, changedPixels, type Pose, thingAt } from './trackMotion'

export type LetterSight = Omit<SeenLetters, 'name' | 'summary' | 'kind' | 'canvas'> & { check: Check }
/** What the original draws at a moment, in video pixels: the effect has to draw the same. */
export type Check = { seconds: number; box: Area }

type Letters = { writing: Writing; lines: FittedLine[]; mask: Uint8Array; box: PixelBox }
type Place = { align: 'center' | 'left'; x: number; y: number; lineHeight: number }

const mostFitted = 12

export async function seeLetters(
  hand: Hand,
  film: Film,
  project: string,
  { appearances, color }: SeenStyle,
): Promise<LetterSight> {
  const worth = ({ from, to, lines }: Appearance) => Math.min(3, to - from) * Math.sqrt(lines.length)
  const main = appearances.reduce((one, other) => (worth(other) > worth(one) ? other : one))
  const settled = settledIn(main)
  const empties = emptyMoments(film, main, appearances)

  async function fit(one: Appearance, seconds: number, how: Omit<LetterAsk, 'lines'>): Promise<Letters> {
    const writing = await readWriting(film, one, seconds)
    const code = pageCode(fitLetters, { ...how, lines: writing.lines })
    const times = [film.frameAt(seconds)].map(frame => (frame + 0.5) / film.fps)
    const { value } = await hand.tool('measure', { project, code, times, ...writing.area })
    const { lines, mask } = value as Fitted
    const covered = new Uint8Array(Buffer.from(mask, 'base64'))
    const box = boxOf(covered, writing.area.w)
    if (!box) throw new RunFailure('agent-failed', 'no letters were found where the finder saw them')
    return { writing, lines, mask: covered, box }
  }

  const text = main.lines.map(line => line.text).join('')
  const own = hasChinese(text) ? [] : ownFonts()
  const letters = await fit(main, settled, {
    ink: [1, 3, 5].map(at => Number.parseInt(color.slice(at, at + 2), 16)),
    fonts: [
      ...own.map(({ family, data }) => ({ family, data })),
      ...systemFamilies(text).map(family => ({ family })),
    ],
    weights: [400, 700, 900],
  })
  const { writing, lines, mask } = letters
  const widest = lines.reduce((one, other) => (other.width > one.width ? other : one))
  const face = { family: widest.family, weight: widest.weight, italic: widest.italic }
  const ownFont = own.find(({ family }) => family === face.family)

  const [picture, empty] = await film.close([settled, ...empties.slice(0, 1)], writing.area)
  const look = lookOfLetters({ picture: picture!, empty: empty ?? null, mask, size: widest.size })
  const drawn = grownBox(letters.box, look)
  const motion =
    empties[0] === undefined
      ? null
      : await seeMotion(film, {
          ...{ from: main.from, to: main.to, settled, empty: empties[0] },
          within: smallMask(film, writing.area, drawn),
          pieces: (there, gone) => piecesOf(film, letters, there, gone),
          maySway: true,
        })
  const place = placeOf(lines, film, motion?.rest ?? atRest)
  const start = motion?.start ?? main.from
  const end = motion?.end ?? main.to
  const order = motion?.order ?? null
  const highlight = order
    ? null
    : await seeHighlight(film, writing.area, wordPixels(letters), {
        from: start,
        to: end,
        base: look.fill[0],
      })

  const ordered = order && order.every === null ? order.since : null
  const cues: SeenCue[] = [
    {
      start,
      end,
      lines: cueLines(lines, place, ordered ?? litFrom(highlight, start), order?.by === 'letter'),
    },
  ]
  for (const [index, one] of appearances.filter(other => other !== main).entries()) {
    hand.signal.throwIfAborted()
    cues.push(await seeAgain(one, index < mostFitted))
  }

  /** A further text in the same look: its words, its times, and its place when that is another. */
  async function seeAgain(one: Appearance, isClose: boolean): Promise<SeenCue> {
    const coarse = { start: one.from, end: one.to, lines: one.lines.map(line => ({ text: line.text })) }
    if (!isClose) return coarse
    const seconds = settledIn(one)
    const again = await fit(one, seconds, {
      ink: look.fill[0].map(Math.round),
      fonts: ownFont ? [{ family: ownFont.family, data: ownFont.data }] : [],
      weights: [face.weight],
      known: face,
    })
    const other = placeOf(again.lines, film, atRest, place.align)
    const nothing = emptyMoments(film, one, appearances)[0]
    const within = smallMask(film, again.writing.area, grownBox(again.box, look))
    const seen =
      nothing === undefined
        ? null
        : await seeTimes(film, { from: one.from, to: one.to, settled: seconds, empty: nothing, within })
    // It counts as there from the middle of its way on.
    const begin = seen ? Math.max(0, seen.start - comingSeconds(motion)) : one.from
    const lit = highlight
      ? await seeHighlight(film, again.writing.area, wordPixels(again), {
          ...{ from: begin, to: seen?.end ?? one.to, base: look.fill[0] },
        })
      : null
    const isElsewhere = (a: number, b: number, whole: number) => Math.abs(a - b) > whole * 0.012
    return {
      start: begin,
      end: seen?.end ?? one.to,
      lines: cueLines(again.lines, other, litFrom(lit, begin), false).map(({ text: words, at }) => ({
        text: words,
        ...(at && { at }),
      })),
      ...(isElsewhere(other.x, place.x, film.width) && { x: Math.round(other.x) }),
      ...(isElsewhere(other.y, place.y, film.height) && { y: Math.round(other.y) }),
    }
  }

  const { plate, stroke, shadow } = look
  const sides = lines.flatMap(line => [line.x, line.x + line.width])
  const [left, right] = [Math.min(...sides) - writing.area.x, Math.max(...sides) - writing.area.x]
  return {
    font: { ...face, ...(ownFont && { file: ownFont.file }) },
    size: widest.size,
    spacing: widest.spacing,
    colors: [hexOf(look.fill[0]), hexOf(look.fill[1])],
    edge: stroke && { color: hexOf(stroke.color), width: stroke.width },
    shadow: shadow && { ...shadow, color: `rgba(0, 0, 0, ${shadow.opacity})` },
    plate: plate && {
      color: seeThrough(plate.color, plate.opacity),
      beside: (left - plate.box.left + plate.box.right - right) / 2,
      above: lines[0]!.y - lines[0]!.size * 0.73 - writing.area.y - plate.box.top,
      below: plate.box.bottom - (lines.at(-1)!.y - writing.area.y),
      round: plate.round,
    },
    highlight: highlight && { color: highlight.color, stays: highlight.stays },
    by: order?.by ?? 'all',
    every: order?.every ?? 0,
    ...place,
    turn: writing.lines[0]!.turn + (motion?.rest.turn ?? 0),
    width: Math.max(film.width * 0.92, ...lines.map(line => line.width + 2)),
    enter: motion?.enter ?? noMove,
    leave: motion?.leave ?? noMove,
    idle: motion?.idle ?? null,
    cues: cues.sort((a, b) => a.start - b.start),
    check: { seconds: settled, box: areaOf(writing.area, drawn) },
  }
}

/** Late enough for everything to be there, early enough for nothing to be leaving. */
export const settledIn = ({ from, to }: Appearance) => from + (to - from) * 0.62

/** The nearest moments at which nothing of the style is on the picture. */
export function emptyMoments(film: Film, { from, to }: Appearance, all: readonly Appearance[]): number[] {
  const isFree = (seconds: number) =>
    seconds >= 0 &&
    seconds < film.duration - film.stepSeconds &&
    all.every(one => seconds < one.from - 0.24 || seconds > one.to + 0.24)
  const steps = Array.from({ length: 40 }, (_, index) => 0.3 + index * 0.1)
  const before = steps.map(step => from - step).find(isFree)
  const after = steps.map(step => to + step).find(isFree)
  return [before, after].filter(seconds => seconds !== undefined)
}

export const areaOf = ({ x, y }: Area, { left, top, right, bottom }: PixelBox): Area => ({
  x: x + left,
  y: y + top,
  w: right - left,
  h: bottom - top,
})

/** The letters with what is painted around them. */
function grownBox(box: PixelBox, { stroke, plate }: LetterLook): PixelBox {
  const edge = stroke?.width ?? 0
  return {
    left: Math.min(box.left - edge, plate?.box.left ?? box.left),
    top: Math.min(box.top - edge, plate?.box.top ?? box.top),
    right: Math.max(box.right + edge, plate?.box.right ?? box.right),
    bottom: Math.max(box.bottom + edge, plate?.box.bottom ?? box.bottom),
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
// The computer makes both sides of a scaled picture even.
const smallSide = (side: number, scale: number) =>
  scale === 1 ? side : Math.max(2, Math.floor((side * scale) / 2) * 2)

function piecesOf(film: Film, { lines }: Letters, settled: Raster, empty: Raster): Piece[] {
  const { scale } = film
  let word = -1
  return lines.flatMap(line => {
    const starts = line.words.map(([from]) => from)
    return line.letters.flatMap(([from, to]): Piece[] => {
      if (starts.includes(from)) word++
      const within = new Uint8Array(settled.widthPx * settled.heightPx)
      for (let y = Math.floor((line.y - line.size) * scale); y < (line.y + line.size * 0.25) * scale; y++) {
        for (let x = Math.floor((line.x + from) * scale); x < (line.x + to) * scale; x++) {
          if (x >= 0 && y >= 0 && x < settled.widthPx) within[y * settled.widthPx + x] = 255
        }
      }
      const thing = thingAt(settled, empty, changedPixels(settled, empty, within))
      return thing ? [{ thing, word }] : []
    })
  })
}

function wordPixels({ lines, mask, writing }: Letters): number[][][] {
  const { area } = writing
  return lines.map(line =>
    line.words.map(([from, to]) => {
      const pixels: number[] = []
      const [top, bottom] = [line.y - line.size - area.y, line.y + line.size * 0.3 - area.y]
      const [left, right] = [line.x + from - area.x, line.x + to - area.x]
      for (let y = Math.max(0, Math.floor(top)); y < Math.min(area.h, bottom); y++) {
        for (let x = Math.max(0, Math.floor(left)); x < Math.min(area.w, right); x++) {
          if (mask[y * area.w + x]! > 250) pixels.push(y * area.w + x)
        }
      }
      return pixels
    }),
  )
}

function placeOf(lines: readonly FittedLine[], film: Film, rest: Pose, align?: Place['align']): Place {
  const lefts = lines.map(line => line.x)
  const middles = lines.map(line => line.x + line.width / 2)
  const spread = (values: number[]) => Math.max(...values) - Math.min(...values)
  const tolerance = film.width * 0.012
  const isLeft = align
    ? align === 'left'
    : lines.length > 1
      ? spread(lefts) < tolerance && spread(middles) > tolerance
      : Math.abs(middles[0]! - film.width / 2) > film.width * 0.05 && lefts[0]! < film.width * 0.3
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length
  const size = Math.max(...lines.map(line => line.size))
  const steps = lines.slice(1).map((line, index) => line.y - lines[index]!.y)
  return {
    align: isLeft ? 'left' : 'center',
    x: (isLeft ? Math.min(...lefts) : mean(middles)) + rest.x,
    y: mean(lines.map(line => line.y - line.size * 0.36)) + rest.y,
    lineHeight: steps.length > 0 ? mean(steps) / size : 1.2,
  }
}

/** Lines of one size at even steps need nothing of their own. */
function cueLines(
  lines: readonly FittedLine[],
  place: Place,
  at: readonly number[] | null,
  byLetter: boolean,
): SeenLine[] {
  const size = Math.max(...lines.map(line => line.size))
  const isEven = lines.every(line => line.size > size * 0.95)
  let next = 0
  return lines.map((line): SeenLine => {
    const count = (byLetter ? line.letters : line.words).length
    const own = at?.slice(next, next + count).map(seconds => Math.round(seconds * 100) / 100)
    next += count
    const x = place.align === 'left' ? line.x : line.x + line.width / 2
    return {
      text: line.text,
      ...(!isEven && { size: Math.round(line.size), y: Math.round(line.y - line.size * 0.36) }),
      ...(!isEven && Math.abs(x - place.x) > 4 && { x: Math.round(x) }),
      ...(own && own.length > 0 && { at: own }),
    }
  })
}

const litFrom = (highlight: Highlight | null, start: number) =>
  highlight?.at.flat().map(seconds => Math.max(0, seconds - start)) ?? null

const comingSeconds = (motion: SeenMotion | null) =>
  motion ? motion.enter.seconds * 0.35 + motion.enter.fadeSeconds / 2 : 0

const seeThrough = (color: Rgb, opacity: number) =>
  opacity === 1
    ? hexOf(color)
    : `${hexOf(color)}${Math.round(opacity * 255)
        .toString(16)
        .padStart(2, '0')
        .toUpperCase()}`
