// Looks at writing until it can be drawn again: its letters, its paint and its movement.

import type { ElementKind } from '../../shared/effectFormat'
import { hexOf, type Rgb } from '../eyes/colours'
import type { Raster } from '../eyes/raster'
import type { Appearance, SeenStyle, Span } from './appearances'
import type { SeenCue, SeenLetters, SeenLine } from './effectFiles'
import type { Area, Film } from './film'
import { type Fitted, type FittedLine, fitLetters, type LetterAsk } from './fitLetters'
import { noMove } from './fitMotion'
import { hasChinese, ownFonts, systemFamilies } from './fonts'
import { boxOf, type LetterLook, lookOfLetters, type PixelBox } from './letterLook'
import { pageCode } from './pageCode'
import { noPieces, type Order, type Piece, type Pieces } from './pieces'
import { readableIn, readWriting, type Writing } from './readWriting'
import { type Hand, RunFailure } from './runs'
import { type Highlight, seeHighlight } from './seeHighlight'
import { type SeenMotion, seeMotion, seeTimes } from './seeMotion'
import { atRest, changedPixels, type Pose, thingAt } from './trackMotion'

/**
 * All that is measured about a piece of writing. The four names left out are not measured here,
 * and `check` is added so that the result can be compared with the video.
 */
export type LetterSight = Omit<SeenLetters, 'name' | 'summary' | 'kind' | 'canvas'> & { check: Check }
/** What the original draws at a moment, in video pixels: the effect has to draw the same. */
export type Check = { seconds: number; box: Area }

/**
 * `lines` are in video pixels. `mask` has one byte for each pixel of `writing.area`, row by row,
 * and `box` is counted from the corner of that area, so both need the area to be placed in the
 * video.
 */
type Letters = { writing: Writing; lines: FittedLine[]; mask: Uint8Array; box: PixelBox }
/**
 * `x` is the left edge or the middle, depending on `align`. `y` is the middle height of all lines,
 * and `lineHeight` is a multiple of the largest letter size.
 */
type Place = { align: 'center' | 'left'; x: number; y: number; lineHeight: number }

/**
 * Counts further texts only, not the main one. Those beyond it keep the times the finder noted.
 */
const mostFitted = 12

export async function seeLetters(
  hand: Hand,
  film: Film,
  project: string,
  style: SeenStyle,
  kind: ElementKind,
): Promise<LetterSight> {
  const { appearances, color } = style
  // Seconds count only up to 3, lines by their square root: 2 s with four lines is worth 4 and
  // beats 10 s with one line, worth 3. On a tie the earlier one stays.
  const worth = ({ from, to, lines }: Appearance) => Math.min(3, to - from) * Math.sqrt(lines.length)
  const main = appearances.reduce((one, other) => (worth(other) > worth(one) ? other : one))
  const settled = await readableIn(film, main)
  const empties = emptyMoments(film, main, style)

  // Reads the words at one moment, then lets the page find the font settings that cover the same
  // pixels. It serves the main text with many fonts to try, and further texts with the one face
  // already found.
  async function fitText(one: Appearance, seconds: number, how: Omit<LetterAsk, 'lines'>): Promise<Letters> {
    const writing = await readWriting(film, one, seconds)
    const code = pageCode(fitLetters, { ...how, lines: writing.lines })
    // Half a frame is added to land in the middle of the frame, where rounding cannot slip to its
    // neighbour: at 25 frames a second, frame 50 gives 2.02 s, between 2.00 and 2.04.
    const times = [film.frameAt(seconds)].map(frame => (frame + 0.5) / film.fps)
    const { value } = await hand.tool('measure', { project, code, times, ...writing.area })
    const { lines, mask } = value as Fitted
    const covered = new Uint8Array(Buffer.from(mask, 'base64'))
    const box = boxOf(covered, writing.area.w)
    if (!box) throw new RunFailure('extract-unfinished', 'no letters were found where the finder saw them')
    return { writing, lines, mask: covered, box }
  }

  const text = main.lines.map(line => line.text).join('')
  // With Chinese in the text the own fonts are not tried, only the system families.
  const own = hasChinese(text) ? [] : ownFonts()
  const letters = await fitText(main, settled, {
    ink: [1, 3, 5].map(at => Number.parseInt(color.slice(at, at + 2), 16)),
    fonts: [
      ...own.map(({ family, data }) => ({ family, data })),
      ...systemFamilies(text).map(family => ({ family })),
    ],
    weights: [400, 700, 900],
  })
  const { writing, lines, mask } = letters
  // The widest line speaks for the whole: its font, size and spacing are reported for all lines.
  const widest = lines.reduce((one, other) => (other.width > one.width ? other : one))
  const face = { family: widest.family, weight: widest.weight, italic: widest.italic }
  const ownFont = own.find(({ family }) => family === face.family)

  // The pictures come back in the order asked for, so an index into `behind` is also one into
  // `empties`.
  const [picture, ...behind] = await film.close([settled, ...empties], writing.area)
  // The finder may have missed the first letters: only a moment without them tells what lies behind.
  const free = behind.findIndex(other => isFree(letters, picture!, other))
  // When no moment was free, `free` is -1 and both lookups give undefined: the look is then judged
  // without a background, and no motion is measured.
  const empty = empties[free]
  const look = lookOfLetters({ picture: picture!, empty: behind[free] ?? null, mask, size: widest.size })
  const drawn = grownBox(letters.box, look)
  // A word that changes colour would look like one that comes.
  const spoken = { from: main.from, to: main.to, base: look.fill[0] }
  const highlight = await seeHighlight(film, writing.area, wordPixels(letters), spoken)
  const motion =
    empty === undefined
      ? null
      : await seeMotion(film, {
          ...{ from: main.from, to: main.to, settled, empty },
          within: smallLetters(film, letters, look),
          pieces: (there, gone) => (highlight ? noPieces : piecesOf(film, letters, there, gone)),
          maySway: kind !== 'regular',
        })
  const place = placeOf(lines, film, motion?.rest ?? atRest)
  const start = motion?.start ?? main.from
  const end = motion?.end ?? main.to
  const order = motion?.order ?? null
  // With an even step, `every` says it all. Single times are only written down when there is no
  // such step.
  const ordered = order && order.every === null ? order.since : null
  // Without an order, `cueLines` counts by word, which suits the times of a highlight.
  const cues: SeenCue[] = [
    {
      start,
      end,
      lines: cueLines(lines, place, ordered ?? litFrom(highlight, start), order?.by),
    },
  ]
  // One text after another, so that a stop is noticed before the next one begins.
  for (const [index, one] of appearances.filter(other => other !== main).entries()) {
    hand.signal.throwIfAborted()
    cues.push(await seeAgain(one, index < mostFitted))
  }

  /** A further text in the same look: its words, its times, and its place when that is another. */
  async function seeAgain(one: Appearance, isClose: boolean): Promise<SeenCue> {
    const coarse = { start: one.from, end: one.to, lines: one.lines.map(line => ({ text: line.text })) }
    if (!isClose) return coarse
    const seconds = await readableIn(film, one)
    // Only the face of the main text is offered, and the ink is the fill that was measured, not
    // the colour the finder noted.
    const again = await fitText(one, seconds, {
      ink: look.fill[0].map(Math.round),
      fonts: ownFont ? [{ family: ownFont.family, data: ownFont.data }] : [],
      weights: [face.weight],
      known: face,
    })
    // The alignment of the main text is forced, so that `x` means the same edge or middle in both
    // places and they can be compared.
    const other = placeOf(again.lines, film, atRest, place.align)
    // Without an empty moment of its own, it borrows the one of the main text.
    const nothing = emptyMoments(film, one, style)[0] ?? empty
    const within = smallLetters(film, again, look)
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
    // Small differences are errors of measuring: in a film 1920 wide, up to 23 pixels count as the
    // same place.
    const isElsewhere = (a: number, b: number, whole: number) => Math.abs(a - b) > whole * 0.012
    // Sizes and places of single lines are dropped here. `x` and `y` are written only when this
    // text stands elsewhere than the main one.
    return {
      start: begin,
      end: seen?.end ?? one.to,
      lines: cueLines(again.lines, other, litFrom(lit, begin)).map(({ text: words, at }) => ({
        text: words,
        ...(at && { at }),
      })),
      ...(isElsewhere(other.x, place.x, film.width) && { x: Math.round(other.x) }),
      ...(isElsewhere(other.y, place.y, film.height) && { y: Math.round(other.y) }),
    }
  }

  const { plate, stroke, shadow } = look
  const sides = lines.flatMap(line => [line.x, line.x + line.width])
  // Counted from the corner of the area, as the box of the plate is.
  const [left, right] = [Math.min(...sides) - writing.area.x, Math.max(...sides) - writing.area.x]
  // `beside` is the mean of both margins: letters from 30 to 194 on a plate from 10 to 210 give
  // (20 + 16) / 2 = 18. `above` takes the tops of the letters to be 0.73 of the size over the
  // first baseline, and `below` starts at the last baseline.
  return {
    font: { ...face, ...(ownFont && { file: ownFont.file }) },
    size: widest.size,
    spacing: widest.spacing,
    wordSpacing: widest.wordSpacing,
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

/** Moments at which nothing is on the picture there, the nearest before and after first. */
export function emptyMoments(
  film: Film,
  { from, to }: Appearance,
  { appearances, busy }: SeenStyle,
): number[] {
  // Keeps 0.24 s away from each span, since the noted times are rough, and stays clear of the last
  // frame.
  const isFree = (seconds: number, taken: readonly Span[]) =>
    seconds >= 0 &&
    seconds < film.duration - film.stepSeconds &&
    taken.every(one => seconds < one.from - 0.24 || seconds > one.to + 0.24)
  // Tries 40 moments on each side, from 0.3 s to 4.2 s away. The eighth free one on each side
  // follows the nearest two, as a second chance further off.
  const find = (taken: readonly Span[]) => {
    const before = Array.from({ length: 40 }, (_, index) => from - 0.3 - index * 0.1)
    const after = Array.from({ length: 40 }, (_, index) => to + 0.3 + index * 0.1)
    const free = [before, after].map(moments => moments.filter(seconds => isFree(seconds, taken)))
    return [free[0]![0], free[1]![0], free[0]![7], free[1]![7]].filter(seconds => seconds !== undefined)
  }
  // Moments when something else stands in the same place are taken only if there are no others.
  // The list can still be empty.
  const undisturbed = find([...appearances, ...busy])
  return undisturbed.length > 0 ? undisturbed : find(appearances)
}

/**
 * Tells whether the letters are missing from `other`, by how many of their pixels look different
 * there. All three must cover the same area. Of 1000 covered pixels at least 851 have to change; a
 * mask without full pixels gives false.
 */
function isFree({ mask }: Letters, picture: Raster, other: Raster): boolean {
  let [covered, changes] = [0, 0]
  for (let pixel = 0; pixel < mask.length; pixel++) {
    // Edge pixels are mixed with the background and would blur the count.
    if (mask[pixel]! < 250) continue
    covered++
    const gaps = [0, 1, 2].map(channel =>
      Math.abs(picture.rgb[pixel * 3 + channel]! - other.rgb[pixel * 3 + channel]!),
    )
    if (Math.max(...gaps) > 20) changes++
  }
  return changes > covered * 0.85
}

/**
 * The box is counted from the corner of the area; the result is in the pixels of the area's own
 * surroundings, the video.
 */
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
  // The bare ink stays among the candidates, because a shadow that falls to one side must not
  // shrink the other. With ink from 18 to 102, a shadow 5 to the right and a blur of 4, the box
  // runs from 18 to 111.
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
  // Pixels touched only in part count too: at a scale of 0.25, x = 10 and w = 10 fill columns 2 to
  // 4.
  for (let row = Math.max(0, Math.floor(y * scale)); row < (y + h) * scale; row++) {
    // Columns must be cut off at the width, or they would run into the next row. Rows need no such
    // limit, as writing past the end of a typed array does nothing.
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
function smallLetters(film: Film, { writing, mask, box }: Letters, look: LetterLook): Uint8Array {
  const { area } = writing
  // A plate moves with its letters, so its whole box counts. Without one, only the letters and
  // their outline do.
  if (look.plate) return smallMask(film, area, grownBox(box, look))
  const { scale } = film
  const width = smallSide(film.width, scale)
  const height = smallSide(film.height, scale)
  const small = new Uint8Array(width * height)
  // Rounded up, so that a thin outline still gets one small pixel: 3 pixels at a scale of 0.25
  // give 1.
  const reach = Math.ceil((look.stroke?.width ?? 0) * scale)
  for (let pixel = 0; pixel < mask.length; pixel++) {
    if (mask[pixel]! < 128) continue
    const x = Math.floor((area.x + (pixel % area.w)) * scale)
    const y = Math.floor((area.y + Math.floor(pixel / area.w)) * scale)
    for (let row = Math.max(0, y - reach); row <= Math.min(height - 1, y + reach); row++) {
      // The end of `fill` is exclusive, hence the 1. Both ends are held inside the row, or the
      // outline would spill into its neighbours.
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
  scale = 1,
): number[] {
  const [cos, sin] = [Math.cos(line.turn), Math.sin(line.turn)]
  // A circle of this radius around the middle holds the part at whatever turn, so only its square
  // has to be searched.
  const reach = Math.hypot(to - from, line.size * 1.3)
  const middle = { x: line.x + ((from + to) / 2) * cos, y: line.y + ((from + to) / 2) * sin }
  const pixels: number[] = []
  const first = (place: number, side: number) => Math.max(0, Math.floor((place - reach - side) * scale))
  // The tiny addition keeps a width that was divided by the scale and multiplied again from
  // falling just below its whole number.
  const last = (place: number, side: number, length: number) =>
    Math.min(Math.floor(length * scale + 1e-6), Math.ceil((place + reach - side) * scale))
  for (let row = first(middle.y, top); row < last(middle.y, top, height); row++) {
    for (let column = first(middle.x, left); column < last(middle.x, left, width); column++) {
      // The centre of the pixel in video pixels, seen from where the baseline of the line begins.
      const [x, y] = [(column + 0.5) / scale + left - line.x, (row + 0.5) / scale + top - line.y]
      // Turned back by the turn of the line: `along` runs on the baseline, `below` is the distance
      // under it.
      const [along, below] = [x * cos + y * sin, y * cos - x * sin]
      // `to` is exclusive, so parts that touch do not share a pixel. At size 100 the strip reaches
      // from 100 above the baseline to 28 below it.
      if (along < from || along >= to || below < -line.size || below > line.size * 0.28) continue
      pixels.push(row * Math.floor(width * scale + 1e-6) + column)
    }
  }
  return pixels
}

/**
 * Cuts the writing into letters, words and lines, each as a thing that can be found again in the
 * small frames.
 */
function piecesOf(film: Film, { lines }: Letters, settled: Raster, empty: Raster): Pieces {
  const { widthPx, heightPx } = settled
  // The whole small picture in video pixels, so that the indices from `pixelsOf` fit the small
  // frames.
  const whole = { x: 0, y: 0, w: widthPx / film.scale, h: heightPx / film.scale }
  const thingIn = (line: FittedLine, part: [number, number]) => {
    const within = new Uint8Array(widthPx * heightPx)
    for (const pixel of pixelsOf(line, part, whole, film.scale)) within[pixel] = 255
    return thingAt(settled, empty, changedPixels(settled, empty, within))
  }
  let word = -1
  // Characters in the lines before this one, as if all lines were joined with nothing between
  // them.
  let before = 0
  const letters = lines.flatMap(line => {
    const starts = line.words.map(([from]) => from)
    // Letters are paired with the characters that are not spaces, in order. If 4 characters came
    // before, "Hi yo" gives the places 4, 5, 7 and 8.
    const places = [...line.text.matchAll(/\S/gu)].map(match => before + match.index)
    before += line.text.length
    return line.letters.flatMap((letter, index): Piece[] => {
      // Counted before a letter can be dropped, so that one that was not found does not shift the
      // words after it.
      if (starts.includes(letter[0])) word++
      const thing = thingIn(line, letter)
      return thing ? [{ thing, word, letter: places[index]! }] : []
    })
  })
  // Letters that were not found are left out; words and lines keep their entry, so their index
  // still tells which one it is.
  return {
    letters,
    words: lines.flatMap(line => line.words.map(own => thingIn(line, own))),
    lines: lines.map(line => thingIn(line, [0, line.width])),
  }
}

/**
 * Lines, then words, then indices into the area. Only pixels that are almost fully covered are
 * kept, as their colour is that of the ink.
 */
const wordPixels = ({ lines, mask, writing }: Letters): number[][][] =>
  lines.map(line =>
    line.words.map(word => pixelsOf(line, word, writing.area).filter(pixel => mask[pixel]! > 250)),
  )

/** Middle of a line, with the turn of the whole taken back around the middle of all. */
function uprightLines(lines: readonly FittedLine[]) {
  const turn = lines[0]!.turn
  const placed = lines.map(line => {
    const [cos, sin] = [Math.cos(line.turn), Math.sin(line.turn)]
    // From the start of the baseline to the middle of the line. Unturned, a line at 100, 300 with
    // width 200 and size 50 has its middle at 200, 282.
    const [along, up] = [line.width / 2, line.size * 0.36]
    return { ...line, midX: line.x + along * cos + up * sin, midY: line.y + along * sin - up * cos }
  })
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length
  const centre = { x: mean(placed.map(line => line.midX)), y: mean(placed.map(line => line.midY)) }
  // All middles turn back by the turn of the first line, so places and steps can be compared as if
  // the writing were upright.
  const [cos, sin] = [Math.cos(-turn), Math.sin(-turn)]
  return placed.map(line => {
    const [x, y] = [line.midX - centre.x, line.midY - centre.y]
    return { ...line, midX: centre.x + x * cos - y * sin, midY: centre.y + x * sin + y * cos }
  })
}

function placeOf(fitted: readonly FittedLine[], film: Film, rest: Pose, align?: Place['align']): Place {
  const lines = uprightLines(fitted)
  const lefts = lines.map(line => line.midX - line.width / 2)
  const middles = lines.map(line => line.midX)
  const spread = (values: number[]) => Math.max(...values) - Math.min(...values)
  const tolerance = film.width * 0.012
  // Several lines are left-aligned when their left edges agree but their middles do not; lines of
  // equal length count as centred. A single line has to be off the middle and begin in the left 30
  // %: in a film 1920 wide, one from 100 to 500 is left-aligned.
  const isLeft = align
    ? align === 'left'
    : lines.length > 1
      ? spread(lefts) < tolerance && spread(middles) > tolerance
      : Math.abs(middles[0]! - film.width / 2) > film.width * 0.05 && lefts[0]! < film.width * 0.3
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length
  const size = Math.max(...lines.map(line => line.size))
  // `index` counts from the second line, so `lines[index]` is the line before.
  const steps = lines.slice(1).map((line, index) => line.midY - lines[index]!.midY)
  // Middles at 100 and 155 with size 50 give a line height of 1.1. A single line has no step and
  // gets 1.2.
  return {
    align: isLeft ? 'left' : 'center',
    x: (isLeft ? Math.min(...lefts) : mean(middles)) + rest.x,
    y: mean(lines.map(line => line.midY)) + rest.y,
    lineHeight: steps.length > 0 ? mean(steps) / size : 1.2,
  }
}

/** Lines of one size at even steps need nothing of their own. */
function cueLines(
  fitted: readonly FittedLine[],
  place: Place,
  at: readonly number[] | null,
  by: Order['by'] = 'word',
): SeenLine[] {
  const lines = uprightLines(fitted)
  const size = Math.max(...lines.map(line => line.size))
  const isEven = lines.every(line => line.size > size * 0.95)
  // The times stand in one flat list over all lines; this is where the next line's share begins.
  let next = 0
  return lines.map((line): SeenLine => {
    const count = by === 'line' ? 1 : (by === 'letter' ? line.letters : line.words).length
    // Lines of 3 and 2 words take times 0 to 2 and 3 to 4. If the list runs out, `at` is left
    // away.
    const own = at?.slice(next, next + count).map(seconds => Math.round(seconds * 100) / 100)
    next += count
    const x = place.align === 'left' ? line.midX - line.width / 2 : line.midX
    // Size and height are written for all lines as soon as one is under 95 % of the largest, and
    // `x` only when it is off by more than 3 % of the size.
    return {
      text: line.text,
      ...(!isEven && { size: Math.round(line.size), y: Math.round(line.midY) }),
      ...(Math.abs(x - place.x) > line.size * 0.03 && { x: Math.round(x) }),
      ...(own && own.length > 0 && { at: own }),
    }
  })
}

/**
 * Seconds after the start of the cue, never negative: with a start at 2, a word lit at 2.5 gets
 * 0.5 and one at 1.9 gets 0.
 */
const litFrom = (highlight: Highlight | null, start: number) =>
  highlight?.at.flat().map(seconds => Math.max(0, seconds - start)) ?? null

/**
 * How long after its start a text counts as there, judged by the main entrance: 0.4 s of movement
 * and 0.2 s of fading give 0.14 + 0.1 = 0.24 s.
 */
const comingSeconds = (motion: SeenMotion | null) =>
  motion ? motion.enter.seconds * 0.35 + motion.enter.fadeSeconds / 2 : 0

/**
 * The opacity becomes two more hex digits: 0.5 gives 128, written 80. The padding keeps small
 * values at two digits.
 */
const seeThrough = (color: Rgb, opacity: number) =>
  opacity === 1
    ? hexOf(color)
    : `${hexOf(color)}${Math.round(opacity * 255)
        .toString(16)
        .padStart(2, '0')
        .toUpperCase()}`
