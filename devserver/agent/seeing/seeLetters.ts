// Looks at writing until it can be drawn again: its letters, its paint and its movement.

import type { ElementKind } from '../../../shared/effectFormat'
import { colourGap, hexOf, type Rgb } from '../../eyes/colours'
import { pixelGap, type Raster } from '../../eyes/raster'
import { type Hand, RunFailure } from '../runs'
import { hasChinese, ownFonts, systemFamilies } from '../writing/fonts'
import { cueLines, placeOf, uprightLines } from '../writing/placeLines'
import type { SeenCue, SeenLetters, SeenLine } from '../writing/seenToFiles'
import { type Appearance, emptyMoments, type SeenStyle } from './appearances'
import type { Film } from './film'
import type { Fitted, FittedLine, LetterAsk } from './letters/letterAsk'
import { letterCode } from './letters/letterCode'
import { boxOf, fillOf, lookOfLetters, medianColour, type Plate } from './letters/letterLook'
import {
  type Letters,
  piecesOf,
  smallLetters,
  upright,
  withRim,
  wordPixels,
  wordsWithRoom,
} from './letters/letterMasks'
import { roomIn, seeThrough } from './letters/plateFile'
import { type Highlight, seeHighlight, seeWordBox, type WordBox, watch } from './letters/seeHighlight'
import { noMove } from './motion/fitMotion'
import { noPieces } from './motion/pieces'
import { seeArrivals } from './motion/seeArrivals'
import { motionLooks, seeMotion } from './motion/seeMotion'
import { seeSteady, steadyLooks } from './motion/seeSteady'
import { atRest } from './motion/trackMotion'
import { readWriting, type Writing } from './readWriting'

export type LetterSight = Omit<SeenLetters, 'name' | 'summary' | 'kind' | 'canvas'> & {
  /** When it was looked at closely. */
  settled: number
}
/** A font of this computer that the measuring kit brought into the effect, under the name of its file. */
export type StudiedFont = { family: string; file: string }

const mostFitted = 12
const seenAtOnce = 3
const otherInk = 44
/** Between two texts of one style, which were looked at over other pictures. */
const clearlyOtherInk = 90
/** Letters fit their own font better than that. */
const knownFont = 0.85
/** Over a restless picture they do not, but then they fit all others far worse. */
const clearLead = 0.1
const leastFound = 0.4
const longestFade = 0.6
const mostShared = 0.1

export async function seeLetters(
  hand: Hand,
  film: Film,
  project: string,
  style: SeenStyle,
  kind: ElementKind,
  studiedFonts: () => Promise<StudiedFont[]>,
): Promise<LetterSight> {
  const { appearances } = style
  const worth = ({ from, to, lines }: Appearance) => Math.min(3, to - from) * Math.sqrt(lines.length)
  const told = appearances.reduce((one, other) => (worth(other) > worth(one) ? other : one))
  let main = told
  let empties = emptyMoments(film, main, style)

  async function fitText(
    writing: Writing,
    how: Omit<LetterAsk, 'lines'>,
    /** Done while the letters are measured, and never before that: both read the video. */
    meanwhile: () => void = () => {},
  ): Promise<Letters> {
    const code = await letterCode({ ...how, lines: writing.lines })
    const times = [film.frameAt(writing.seconds)].map(frame => (frame + 0.5) / film.fps)
    const measured = hand.tool('measure', { project, code, times, ...writing.area })
    meanwhile()
    const { value } = await measured
    const { lines, mask } = value as Fitted
    const covered = new Uint8Array(Buffer.from(mask, 'base64'))
    const box = boxOf(covered, writing.area.w)
    if (!box) throw new RunFailure('extract-unfinished', 'no letters were found where the finder saw them')
    return { writing, lines, mask: covered, box }
  }

  const text = main.lines.map(line => line.text).join('')
  const own = hasChinese(text) ? [] : ownFonts()
  const read = await readWriting(film, main)
  const settled = read.seconds
  /** What is looked at next comes while the letters are measured. It is told when it is waited for. */
  function lookForEnds({ area, seconds }: Writing, { from, to }: Appearance) {
    for (const times of [[seconds], ...steadyLooks(film, { settled: seconds, from, to })])
      film.close(times, area).catch(() => {})
  }
  function lookAhead() {
    film.close([settled, ...empties], read.area).catch(() => {})
    lookForEnds(read, main)
    const looks = [
      film.small([settled, ...empties.slice(0, 1)].map(film.frameAt)),
      film.small(motionLooks(film, { ...main, maySway: kind !== 'regular' })),
      ...(/\s/.test(text.trim()) || main.lines.length > 1
        ? [watch(film, read.area, main.from, main.to)]
        : []),
    ]
    for (const look of looks) look.catch(() => {})
  }
  const fonts = [
    ...own.map(({ family, data }) => ({ family, data })),
    ...systemFamilies(text).map(family => ({ family })),
  ]
  let letters = await fitText(read, { fonts, weights: [400, 700, 900] }, lookAhead)
  let others: StudiedFont[] = []
  // The study looks through all fonts of the computer, which takes as long as everything else.
  if (letters.lines.some(({ score, lead }) => score < knownFont && lead < clearLead)) {
    others = await studiedFonts()
    // The application's own were compared already, and need not be installed.
    const asked = others
      .filter(({ family }) => !own.some(one => one.family === family))
      .map(({ family }) => ({ family, isFace: true }))
    const studied = asked.length > 0 ? await fitText(read, { fonts: asked, weights: [400] }) : letters
    if (meanScore(studied) > meanScore(letters)) letters = studied
  }
  const { writing, lines, mask } = letters
  const widest = lines.reduce((one, other) => (other.width > one.width ? other : one))
  const { family, weight, italic, isKerned } = widest
  const face = { family, weight, italic, isKerned }
  const ownFont = own.find(({ family }) => family === face.family)
  const fileOf = (font: string) => [...others, ...own].find(({ family }) => family === font)?.file
  const file = fileOf(face.family)

  if (empties.length === 0) {
    // Over a picture that hardly moves the finder may miss where faint letters end.
    const words = wordPixels(letters).flat()
    const shown = await seeSteady(film, { area: writing.area, settled, words, from: main.from, to: main.to })
    if (shown) {
      const [from, to] = [
        Math.max(0, shown.start - longestFade),
        Math.min(film.duration, shown.end + longestFade),
      ]
      main = { ...told, from, to }
      empties = emptyMoments(film, main, {
        ...style,
        appearances: appearances.map(one => (one === told ? main : one)),
      })
    }
  }
  const [picture, ...behind] = await film.close([settled, ...empties], writing.area)
  // The finder may have missed the first letters: only a moment without them tells what lies behind.
  const free = behind.findIndex(other => isFree(letters, picture!, other))
  const empty = empties[free]
  const standing = uprightLines(lines)
  const { centre: middle } = standing[0]!
  const centre = { x: middle.x - writing.area.x, y: middle.y - writing.area.y }
  const turned = (raster: Raster) => upright(raster, mask, centre, lines[0]!.turn)
  const look = lookOfLetters({
    ...turned(picture!),
    empty: behind[free] ? turned(behind[free]).picture : null,
    size: widest.size,
  })
  if (look.plate && isCut(look.plate)) look.plate = (await wholePlate()) ?? look.plate
  const pixels = wordPixels(letters)
  const inks = pixels.map(words => medianColour(picture!, words.flat()))
  const mainInk = inks[lines.indexOf(widest)]!
  const isMixed = inks.some(ink => colourGap(ink, mainInk) > otherInk)
  if (isMixed) look.fill = [mainInk, mainInk]
  function isCut({ box }: Plate) {
    const { w } = writing.area
    return w < film.width && (box.left <= 0 || box.right >= w)
  }
  /** A bar may reach much further than the names on it. */
  async function wholePlate(): Promise<Plate | null> {
    const { area } = writing
    const wide = { ...area, x: 0, w: film.width }
    const whole = new Uint8Array(wide.w * wide.h)
    for (let y = 0; y < area.h; y++)
      whole.set(mask.subarray(y * area.w, (y + 1) * area.w), y * wide.w + area.x)
    const frames = await film.close(empty === undefined ? [settled] : [settled, empty], wide)
    const [seen, bare] = frames.map(frame =>
      upright(frame, whole, { x: middle.x, y: centre.y }, lines[0]!.turn),
    )
    const { plate } = lookOfLetters({ ...seen!, empty: bare?.picture ?? null, size: widest.size })
    const { left, right } = plate?.box ?? { left: 0, right: 0 }
    return plate && { ...plate, box: { ...plate.box, left: left - area.x, right: right - area.x } }
  }
  /** Lines that stand in the same order again have the same looks again. */
  const withOwnLooks = (cued: SeenLine[]): SeenLine[] =>
    cued.length !== lines.length
      ? cued
      : cued.map((line, index) => ({
          ...line,
          ...(colourGap(inks[index]!, mainInk) > otherInk && { color: hexOf(inks[index]!) }),
          ...(!isSameFace(lines[index]!, widest) && { font: fontOf(lines[index]!) }),
        }))
  function fontOf({ family, weight, italic }: FittedLine) {
    const own = fileOf(family)
    return { family, weight, italic, ...(own && { file: own }) }
  }
  // A word that changes colour would look like one that comes.
  const spoken = { from: main.from, to: main.to, base: look.fill[0] }
  const resting = steadyOf(main, letters)
  resting.catch(() => {}) // told when it is waited for
  const highlight = isMixed ? null : await seeHighlight(film, writing.area, pixels, spoken)
  if (highlight) {
    // What was looked at may have been lit.
    const plain = pixels
      .flat()
      .filter(word => colourGap(medianColour(picture!, word), highlight.base) < otherInk)
    const { base } = highlight
    look.fill = plain.length > 0 ? fillOf(picture!, plain.flat(), widest.size) : [base, base]
  }
  const wordInks = pixels.map((words, index) =>
    highlight ? null : inksOf(words, inks[index]!, own => medianColour(picture!, own)),
  )
  // Upper and lower halves may hold more of one word than of another.
  if (wordInks.some(Boolean)) look.fill = [mainInk, mainInk]
  const outline = (look.stroke?.width ?? 0) + 2
  const boxed = { size: widest.size, stroke: look.stroke?.width ?? 0 }
  const wordBox = highlight
    ? null
    : await seeWordBox(film, writing.area, wordsWithRoom(letters, outline), {
        from: main.from,
        to: main.to,
        ...boxed,
      })
  const steady = highlight ? null : await resting
  const rimPx = look.stroke ? Math.round(look.stroke.width / 2 + 0.5) : 0
  const motion =
    empty === undefined
      ? null
      : await seeMotion(film, {
          from: main.from,
          to: main.to,
          settled,
          empty,
          steady,
          within: smallLetters(film, letters, look),
          pieces: (there, gone) => (highlight ? noPieces : piecesOf(film, letters, there, gone)),
          ...(!highlight && { arrivals: moments => seeArrivals(film, letters, rimPx, moments) }),
          maySway: kind !== 'regular' && !steady?.isCalm,
        })
  const rest = motion?.rest ?? atRest
  // It may still grow when it is looked at.
  const grown = enlarged(lines, rest.scale)
  const place = placeOf(grown, film, rest)
  const start = motion?.start ?? steady?.start ?? main.from
  const end = motion?.end ?? steady?.end ?? main.to
  // Further texts come and go as the first one does.
  const comingSeconds = steady ? Math.max(0, steady.start - start) : 0
  const goingSeconds = steady ? Math.max(0, end - steady.end) : 0
  const order = motion?.order ?? null
  const ordered = order && order.every === null ? order.since : null
  const cues: SeenCue[] = [
    {
      start,
      end,
      lines: withOwnLooks(
        cueLines(grown, place, ordered ?? litFrom(highlight ?? wordBox, start), order?.by),
      ).map((line, index) => ({
        ...line,
        // What comes word by word is drawn in one colour.
        ...(wordInks[index] && !order && !wordBox && { inks: wordInks[index] }),
      })),
    },
  ]
  const further = appearances.filter(other => other !== told)
  /** Those that only further texts have. */
  const otherInks: Rgb[] = []
  for (let first = 0; first < further.length; first += seenAtOnce) {
    hand.signal.throwIfAborted()
    const some = further.slice(first, first + seenAtOnce)
    cues.push(...(await Promise.all(some.map((one, index) => seeAgain(one, first + index < mostFitted)))))
  }

  function steadyOf({ from, to }: Appearance, seen: Letters, isLit = false) {
    const { area, seconds } = seen.writing
    const reach = look.stroke ? look.stroke.width / 2 + 0.5 : look.plate ? seen.lines[0]!.size * 0.12 : 0
    const words = wordPixels(seen).flat()
    const grown =
      reach > 0 ? words.map(pixels => withRim(pixels, seen.mask, area.w, Math.round(reach))) : words
    // While letters change their colour, only what surrounds them stays as it is.
    const steady = isLit ? grown.map((pixels, index) => pixels.slice(words[index]!.length)) : grown
    return seeSteady(film, { area, settled: seconds, words: steady, from, to })
  }

  /** A further text in the same look: its words, its times, and its place when that is another. */
  async function seeAgain(one: Appearance, isClose: boolean): Promise<SeenCue> {
    const coarse = { start: one.from, end: one.to, lines: one.lines.map(line => ({ text: line.text })) }
    if (!isClose) return coarse
    const read = await readWriting(film, one)
    const isInOtherInk = (ink: readonly number[], index: number) =>
      !highlight && !isMixed && colourGap(ink as Rgb, inks[index] ?? mainInk) > clearlyOtherInk
    const inked = read.lines.map((line, index) => {
      const known = read.lines.length === inks.length ? inks[index]! : look.fill[0]
      return { ...line, ink: isInOtherInk(line.ink, index) ? line.ink : known.map(Math.round) }
    })
    const again = await fitText(
      { ...read, lines: inked },
      {
        fonts: [{ family: face.family, data: ownFont?.data, isFace: file !== undefined }],
        weights: [face.weight],
        known: face,
      },
      () => lookForEnds(read, one),
    )
    // Over some pictures they are not found: the finder knows at least when they show.
    if (again.lines.some(({ score }) => score < leastFound)) return coarse
    const other = placeOf(again.lines, film, atRest, place.align)
    const seen = await steadyOf(one, again, highlight !== null)
    const begin = seen ? Math.max(0, seen.start - comingSeconds) : one.from
    const finish = seen ? seen.end + goingSeconds : one.to
    const shown = { from: begin, to: finish }
    const { area } = again.writing
    const lit = highlight
      ? await seeHighlight(film, area, wordPixels(again), { ...shown, base: highlight.base })
      : wordBox && (await seeWordBox(film, area, wordsWithRoom(again, outline), { ...shown, ...boxed }))
    const [shownAs] = await film.close([again.writing.seconds], area)
    const colours = wordPixels(again).map(words => medianColour(shownAs!, words.flat()))
    const isElsewhere = (a: number, b: number, whole: number) => Math.abs(a - b) > whole * 0.012
    const isLower = isElsewhere(other.y, place.y, film.height)
    const first = again.lines.length === lines.length ? cues[0]!.lines : []
    /** Sizes and places are those of the first text. */
    const placedAlike = ({ size: _size, x: _x, y: _y, ...line }: SeenLine, index: number): SeenLine => {
      const { size, y } = first[index] ?? {}
      const own = isInOtherInk(colours[index]!, index) && { color: hexOf(oneOf(otherInks, colours[index]!)) }
      return { ...line, ...(size && { size }), ...(y && !isLower && { y }), ...own }
    }
    return {
      start: begin,
      end: finish,
      lines: withOwnLooks(cueLines(again.lines, other, litFrom(lit, begin))).map(placedAlike),
      ...(isElsewhere(other.x, place.x, film.width) && { x: Math.round(other.x) }),
      ...(isLower && { y: Math.round(other.y) }),
    }
  }

  const { fill, plate, stroke, shadow } = look
  const sides = standing.flatMap(line => [line.midX - line.width / 2, line.midX + line.width / 2])
  const baselines = standing.map(line => line.midY + line.size * 0.36)
  const [left, right] = [Math.min(...sides) - writing.area.x, Math.max(...sides) - writing.area.x]
  function roomInBox({ plate: box, word }: WordBox) {
    const words = lines.flatMap(line => line.words.map(([from, to]) => ({ line, from, to })))
    const { line, from, to } = words[word]!
    const [x, baseline] = [line.x - writing.area.x, line.y - writing.area.y]
    return roomIn(box, {
      left: x + from,
      right: x + to,
      size: line.size,
      first: baseline,
      last: baseline,
    })
  }
  return {
    font: { family, weight, italic, ...(file && { file }) },
    isKerned,
    size: widest.size * rest.scale,
    spacing: widest.spacing,
    wordSpacing: widest.wordSpacing,
    colors: [hexOf(fill[0]), hexOf(fill[1])],
    edge: stroke && { color: hexOf(stroke.color), width: stroke.width * rest.scale },
    shadow: shadow && { ...shadow, color: `rgba(0, 0, 0, ${shadow.opacity})` },
    plate: plate && {
      color: seeThrough(plate.color, plate.opacity),
      ...roomIn(plate, {
        left,
        right,
        size: lines[0]!.size,
        first: baselines[0]! - writing.area.y,
        last: baselines.at(-1)! - writing.area.y,
      }),
    },
    highlight: highlight && { color: highlight.color, stays: highlight.stays },
    wordBox: wordBox && {
      color: seeThrough(wordBox.plate.color, wordBox.plate.opacity),
      ...roomInBox(wordBox),
    },
    by: order?.by ?? 'all',
    every: order?.every ?? 0,
    ...place,
    turn: lines[0]!.turn + (motion?.rest.turn ?? 0),
    width: Math.max(film.width * 0.92, ...lines.map(line => line.width + 2)),
    enter: motion?.enter ?? noMove,
    leave: motion?.leave ?? noMove,
    idle: motion?.idle ?? null,
    cues: inTurn(cues),
    settled,
  }
}

/** The colour of each word of a line; null when they are all alike. */
function inksOf(words: number[][], main: Rgb, inkOf: (pixels: number[]) => Rgb): string[] | null {
  const known = [main]
  const inks = words.map(pixels => hexOf(pixels.length > 20 ? oneOf(known, inkOf(pixels)) : main))
  return known.length > 1 ? inks : null
}

/** The known colour that is meant by this one, which is known from now on if there is none. */
function oneOf(known: Rgb[], ink: Rgb): Rgb {
  const same = known.find(other => colourGap(ink, other) <= otherInk)
  if (!same) known.push(ink)
  return same ?? ink
}

/** Measured to a frame or two, one text may seem to come before the last one has gone. */
function inTurn(cues: SeenCue[]): SeenCue[] {
  cues.sort((a, b) => a.start - b.start)
  for (const [index, cue] of cues.entries()) {
    const before = cues[index - 1]
    if (before && cue.start < before.end && before.end - cue.start < mostShared) cue.start = before.end
  }
  return cues
}

/** Around the middle of them all. */
function enlarged(lines: FittedLine[], by: number): FittedLine[] {
  const { centre } = uprightLines(lines)[0]!
  const larger = (parts: [number, number][]) =>
    parts.map(([from, to]): [number, number] => [from * by, to * by])
  return lines.map(line => ({
    ...line,
    x: centre.x + (line.x - centre.x) * by,
    y: centre.y + (line.y - centre.y) * by,
    size: line.size * by,
    width: line.width * by,
    words: larger(line.words),
    letters: larger(line.letters),
  }))
}

function isFree({ mask }: Letters, picture: Raster, other: Raster): boolean {
  let [covered, changes] = [0, 0]
  for (let pixel = 0; pixel < mask.length; pixel++) {
    if (mask[pixel]! < 250) continue
    covered++
    if (pixelGap(picture.rgb, pixel * 3, other.rgb) > 20) changes++
  }
  return changes > covered * 0.85
}

const meanScore = ({ lines }: Letters) => lines.reduce((sum, { score }) => sum + score, 0) / lines.length

const isSameFace = (one: FittedLine, other: FittedLine) =>
  one.family === other.family && one.weight === other.weight && one.italic === other.italic

const litFrom = (highlight: Pick<Highlight, 'at'> | null, start: number) =>
  highlight?.at.flat().map(seconds => Math.max(0, seconds - start)) ?? null
