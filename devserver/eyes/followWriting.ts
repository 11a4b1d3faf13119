// Reads the writing in a video's stills where it rests, and follows it to its first and last one. Reading takes a while,
// so it looks where something stands out that was not there before, and goes on for as long as that finds any.

import { colourName, inkOf, type Rgb } from './colours'
import { follow, movesWithScene, readStrokes, type Strokes, type Track } from './followLetters'
import { type Box, boxOf, overlap, type Point, type Quad, quadOf, type Raster, readRaster } from './raster'
import { findWriting, readLine } from './readLines'

/** One text that shows from its first to its last still. */
export type Written = { first: number; last: number; box: Box; text: string; ink: Rgb; plate?: Rgb }

const readPx = 768
/** Of the shorter side: upright videos have room for little more. */
const leastHeight = 0.03
const evenLooks = 6
const mostLooks = 150
/** After so many in a row that found nothing, the rest holds nothing either. */
const mostVain = 6
const sureScore = 0.97

type Reading = Pick<Written, 'text' | 'ink' | 'plate'> & { score: number }
type Seen = Written & { track: Track }
type Colours = Pick<Written, 'ink' | 'plate'>

export async function followWriting(
  paths: string[],
  { stepSeconds, care, signal }: { stepSeconds: number; care: number; signal?: AbortSignal },
): Promise<Written[]> {
  const strokes: Strokes[] = []
  for (let index = 0; index < paths.length; index += 8) {
    signal?.throwIfAborted()
    strokes.push(...(await Promise.all(paths.slice(index, index + 8).map(readStrokes))))
  }
  // Apart by seconds, the next still tells nothing about this one.
  const isDense = stepSeconds < 1
  const found: Seen[] = []
  const looked = new Set<number>()
  /** Texts that were first found when only a part of them was there. */
  const typed: Seen[] = []

  /** Writing on things that were filmed. */
  const filmed: Pick<Seen, 'box' | 'track'>[] = []

  /** What of the places is under no writing that was found. */
  const unknownOf = (places: Box[], index: number) => {
    const known = [...found, ...filmed].map(one => boxAt(one, index, strokes))
    return places.filter(place => !known.some(box => overlap(box, place) > 0.3))
  }

  /** `expected`: where letters may stand that are too few to be noticed. */
  async function look(
    index: number,
    band: Band,
    { isRest = false, expected = [] as Box[] } = {},
  ): Promise<void> {
    looked.add(index)
    signal?.throwIfAborted()
    // The networks hold this thread for a tenth of a second each: others get their turn in between.
    await new Promise(setImmediate)
    const picture = await readRaster(paths[index]!, readPx)
    for (const corners of [...(await findInBand(picture, band)), ...expected.map(quadOf)]) {
      const box = boxOf(corners)
      const { widthPx, heightPx } = picture
      const isSmall = box.height * heightPx < leastHeight * Math.min(widthPx, heightPx)
      if (filmed.some(one => overlap(boxAt(one, index, strokes), box) > 0.6)) continue
      const known = found.find(one => overlap(boxAt(one, index, strokes), box) > 0.6)
      const begun = known && { text: known.text, box: boxAt(known, index, strokes) }
      if (isSmall || (begun && box.width < begun.box.width * GROWN)) continue
      const read = withoutDot(await readLine(picture, corners))
      const isNext = expected.length > 0 && isDigit(read.text)
      if (!(isNext || isText(read, box.height)) || (begun && !isBeginning(begun, { ...read, box }))) continue
      const track = follow(strokes, index, box, isDense ? 1 : 0)
      if (wanders(track) || movesWithScene(strokes, track, box)) {
        filmed.push({ box, track })
        continue
      }
      const rest = restOf(track)
      // What countdowns show stands still, unlike a pattern on a passing car.
      if (isDense && rest === null && isDigit(read.text)) continue
      // Words and place are those of the moment when it rests.
      if (!isRest && rest !== null && isElsewhere(track, index, rest)) {
        const there = boxAt({ box, track }, rest, strokes)
        const before = found.length
        await look(rest, roomyBand(there.y, there.y + there.height), { isRest: true })
        if (found.length > before) continue
      }
      const { text } = await readBest({ ...read, ...inkOf(picture, box) }, corners, track)
      const { ink, plate } = await usualColours(box, track, inkOf(picture, box))
      const { first, last } = track
      const whole: Seen = { first, last, box, text, ink, ...(plate && { plate }), track }
      if (known) {
        // Its words may have been found one by one.
        const pieces = found.filter(one => overlap(boxAt(one, index, strokes), box) > 0.6)
        whole.first = Math.min(first, ...pieces.map(piece => piece.first))
        for (const piece of pieces) found.splice(found.indexOf(piece), 1)
        typed.push(whole)
      }
      found.push(whole)
    }
  }

  /** While it comes, and where something passes behind it, a text may seem to have other colours. */
  async function usualColours(box: Box, { first, last, places }: Track, found: Colours): Promise<Colours> {
    const seen: Colours[] = []
    for (const part of [0.5, 0.35, 0.65]) {
      const index = Math.round(first + (last - first) * part)
      const place = places.get(index)
      if (!place) continue
      const [x, y] = [box.x + place.right / strokes[0]!.widthPx, box.y + place.down / strokes[0]!.heightPx]
      seen.push(inkOf(await readRaster(paths[index]!, readPx), { ...box, x, y }))
    }
    seen.push(found)
    const alike = ({ ink }: Colours) => seen.filter(one => colourName(one.ink) === colourName(ink)).length
    return seen.reduce((best, one) => (alike(one) > alike(best) ? one : best))
  }

  /** Where something passes behind the letters, other stills may show them better. */
  async function readBest(read: Reading, corners: Quad, { first, last, places }: Track): Promise<Reading> {
    let best = read
    for (const part of [0.75, 0.25, 0.5]) {
      if (best.score > sureScore) break
      const index = Math.round(first + (last - first) * part)
      const place = places.get(index)
      if (!place) continue
      const picture = await readRaster(paths[index]!, readPx)
      const [right, down] = [place.right / strokes[0]!.widthPx, place.down / strokes[0]!.heightPx]
      const moved = corners.map(([x, y]): Point => [x + right, y + down]) as unknown as Quad
      const again = await readLine(picture, moved)
      const isWhole = !best.text.startsWith(again.text) || again.text === best.text
      if (again.score > best.score && isWhole) best = { ...again, ...inkOf(picture, boxOf(moved)) }
    }
    return best
  }

  const news = strokes.map((_, index) => ({ index, ...letterLike(strokes, index, isDense) }))
  let vain = 0
  for (const { index, places } of news.sort((a, b) => b.likeness - a.likeness)) {
    if (vain >= mostVain * care || looked.size >= mostLooks * care) break
    if (looked.has(index)) continue
    const bands = bandsOf(unknownOf(places, index))
    if (bands.length === 0) continue
    const before = found.length
    for (const band of bands) await look(index, band)
    vain = found.length > before ? 0 : vain + 1
  }
  // What comes slowly is never new.
  const step = Math.max(2, paths.length / (evenLooks * care))
  for (let at = step / 2; at < paths.length; at += step) {
    const index = Math.floor(at)
    if (!looked.has(index)) await look(index, { top: 0, bottom: 1 })
  }
  // Where one digit shows, others come before and after it. This goes on through those that it finds.
  for (const { text, first, last, box } of found) {
    if (!isDigit(text)) continue
    const band = roomyBand(box.y, box.y + box.height)
    for (const index of [first - COUNT_STEP, last + COUNT_STEP]) {
      if (paths[index]) await look(index, band, { expected: [box] })
    }
  }
  const wholeOf = (one: Seen) =>
    found.find(other => one.first < other.last && one.last >= other.first - 2 && isBeginning(one, other))
  for (const one of [...found]) {
    const whole = wholeOf(one)
    if (!whole) continue
    whole.first = Math.min(whole.first, one.first)
    typed.push(whole)
  }
  for (const { last, box } of typed.filter(one => found.includes(one))) {
    // The last letters may be too few to stand out.
    await look(Math.max(0, last - 1), roomyBand(box.y, box.y + box.height))
  }
  return found.filter(one => !wholeOf(one)).map(({ track: _, ...written }) => written)
}

type Placed = { text: string; box: Box }
/** Whether one is the beginning of the other, which is being typed. */
function isBeginning(one: Placed, whole: Placed): boolean {
  const [begun, all] = [one, whole].map(({ text }) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, ''))
  const at = all!.indexOf(begun!)
  const isThere = Math.abs(one.box.x - whole.box.x) < whole.box.height && overlap(one.box, whole.box) > 0.6
  return isThere && begun!.length < all!.length && at >= 0 && at < 3
}
const GROWN = 1.05

/** Patterns of all kinds pass for one letter, and some for three. But a single large digit counts down. */
function isText({ text, score }: { text: string; score: number }, height: number): boolean {
  const letters = text.replace(/[^\p{L}\p{N}]/gu, '').length
  const isCount = isDigit(text) && height > COUNT_HEIGHT
  return letters > 3 || ((letters > 1 || isCount) && score > 0.9)
}
const COUNT_HEIGHT = 0.12
/** How many stills away the next digit rests. */
const COUNT_STEP = 3
const isDigit = (text: string) => /^\d$/.test(text)
/** The corner of a single digit's outline is read as one. */
const withoutDot = <T extends { text: string }>(read: T): T => ({
  ...read,
  text: read.text.replace(/^(\d)\.$/, '$1'),
})

/** A stretch of a still from edge to edge, in fractions of its height. */
type Band = { top: number; bottom: number }

const roomyBand = (top: number, bottom: number): Band => ({
  top: Math.max(0, top - 0.1),
  bottom: Math.min(1, bottom + 0.1),
})

function bandsOf(places: Box[]): Band[] {
  const bands: Band[] = []
  for (const { y, height } of places.toSorted((a, b) => a.y - b.y)) {
    const band = roomyBand(y, y + height)
    const above = bands.at(-1)
    if (above && band.top < above.bottom) above.bottom = band.bottom
    else bands.push(band)
  }
  return bands
}

async function findInBand({ rgb, widthPx, heightPx }: Raster, band: Band): Promise<Quad[]> {
  const [top, bottom] = [Math.floor(band.top * heightPx), Math.ceil(band.bottom * heightPx)]
  const part = { widthPx, heightPx: bottom - top, rgb: rgb.subarray(top * widthPx * 3, bottom * widthPx * 3) }
  const inWhole = ([x, y]: Point): Point => [x, (top + y * part.heightPx) / heightPx]
  return (await findWriting(part)).map(([a, b, c, d]) => [inWhole(a), inWhole(b), inWhole(c), inWhole(d)])
}

/** Where the writing stands in that still; nowhere when it does not show. */
function boxAt({ box, track }: Pick<Seen, 'box' | 'track'>, index: number, [still]: Strokes[]): Box {
  const place = track.places.get(index)
  if (!place) return { x: -1, y: -1, width: 0, height: 0 }
  return { ...box, x: box.x + place.right / still!.widthPx, y: box.y + place.down / still!.heightPx }
}

/** Titles rest, or go one way; what is printed on a thing goes wherever it is carried. */
function wanders({ places }: Track): boolean {
  const all = [...places].sort(([a], [b]) => a - b).map(([, place]) => place)
  const rests = all.some(({ right, down }, index) => {
    const before = all[index - 1]
    return before && Math.hypot(right - before.right, down - before.down) < 2
  })
  const reach = (values: number[]) => Math.max(...values) - Math.min(...values)
  const isSlanting = reach(all.map(({ right }) => right)) > 8 && reach(all.map(({ down }) => down)) > 8
  return all.length > 3 && !rests && isSlanting
}

/** The middle of the longest time in which it stands still. */
function restOf({ first, last, places }: Track): number | null {
  let best = { from: first, to: first }
  let from = first
  for (let index = first + 1; index <= last; index++) {
    if (isElsewhere({ places }, from, index)) from = index
    if (index - from > best.to - best.from) best = { from, to: index }
  }
  return best.to > best.from ? Math.round((best.from + best.to) / 2) : null
}

function isElsewhere({ places }: Pick<Track, 'places'>, from: number, to: number): boolean {
  const [a, b] = [places.get(from), places.get(to)]
  return Boolean(a && b && Math.hypot(a.right - b.right, a.down - b.down) > 8)
}

const cellPx = 16
const strokePx = 14
const standsOut = 15
/** In a row of a cell. */
const leastStrokes = 1.2

/**
 * The places of a still where light and dark change as often as in a line of letters, and did not before. What goes at
 * once does not count, if the next still can tell.
 */
function letterLike(
  strokes: Strokes[],
  index: number,
  isDense: boolean,
): { likeness: number; places: Box[] } {
  const { widthPx, heightPx, values } = strokes[index]!
  const before = strokes[index - (isDense ? 2 : 1)]?.values
  const after = isDense ? strokes[index + 1]?.values : undefined
  const columns = Math.ceil(widthPx / cellPx)
  const places: Box[] = []
  let likeness = 0
  for (let top = 0; top < heightPx; top += cellPx) {
    const cells = Array.from({ length: columns }, () => ({ strokes: 0, all: 0, changed: 0, leaving: 0 }))
    for (let y = top; y < Math.min(heightPx, top + cellPx); y++) {
      let last = { x: 0, side: 0 }
      for (let x = 0; x < widthPx; x++) {
        const at = y * widthPx + x
        const value = values[at]!
        const cell = cells[Math.floor(x / cellPx)]!
        cell.all += Math.abs(value)
        cell.changed += Math.abs(value - (before?.[at] ?? 0))
        if (after) cell.leaving += Math.abs(value - after[at]!)
        if (Math.abs(value) <= standsOut) continue
        const side = Math.sign(value)
        if (side === -last.side && x - last.x < strokePx) cell.strokes++
        last = { x, side }
      }
    }
    const fresh = cells.map(({ strokes, all, changed, leaving }) =>
      changed > 0.6 * all && leaving < 0.4 * all ? strokes / cellPx : 0,
    )
    for (let column = 0; column + 1 < columns; column++) {
      const both = Math.min(fresh[column]!, fresh[column + 1]!)
      if (both < leastStrokes) continue
      likeness = Math.max(likeness, both)
      const [x, width] = [(column * cellPx) / widthPx, (2 * cellPx) / widthPx]
      places.push({ x, y: top / heightPx, width, height: cellPx / heightPx })
    }
  }
  return { likeness, places }
}
