// Finds the stretches of a video that hold effects, from stills taken at an even step. Writing is read where it
// stands and followed to its first and last still; shapes laid over the picture are told by appearing at once,
// staying put and going again, which people and scenery do not do.

import { firstFree } from '../../shared/firstFree'
import type { FoundSegment } from '../../shared/server/finder'
import type { Language } from '../../shared/vocabulary'
import { colourName, colourWord, hexOf, type Rgb } from './colours'
import { followWriting } from './followWriting'
import { ideasFor } from './ideas'
import { type Box, joined, overlap, type Raster, readRaster } from './raster'
import { findShapes, type Shape } from './shapes'

export type Still = { path: string; seconds: number }
export type Range = { fromSeconds: number; toSeconds: number }

/** `from` and `to` in seconds, as the application keeps them. */
export type SeenSegment = FoundSegment & {
  ideas: string[]
  /** What else was seen, for whoever makes the effect. */
  seen: {
    box: Box
    color: string
    plate?: string
    lines: { text: string; from: number; to: number; box: Box; color: string }[]
  }
}

const smallPx = 256
const maxSegments = 8
const longestTitleSeconds = 8

type Occurrence = Shape & { text: string; plate?: Rgb }

export async function findSegments(
  stills: Still[],
  range: Range,
  { names, care = 1, signal }: { names: Language; care?: number; signal?: AbortSignal },
): Promise<SeenSegment[]> {
  if (stills.length === 0) return []
  const small: Raster[] = []
  for (let index = 0; index < stills.length; index += 8) {
    signal?.throwIfAborted()
    const some = stills.slice(index, index + 8)
    small.push(...(await Promise.all(some.map(({ path }) => readRaster(path, smallPx)))))
  }
  const paths = stills.map(({ path }) => path)
  const stepSeconds = stills[1] ? stills[1].seconds - stills[0]!.seconds : 0
  const found = joinSame(await followWriting(paths, { stepSeconds, care, signal }))
  // What was read whole while it came may have been read in pieces at rest.
  const writing = joinSame(joinRows(found))
  const shapes = findShapes(small, writing.map(withPlate), { isDense: stepSeconds < 1 })
  return describe(stylesOf(writing, { stillCount: stills.length, stepSeconds }), shapes, {
    stills,
    range,
    names,
  })
}

/** Most plates reach a little beyond their writing. */
function withPlate({ box, ...writing }: Occurrence): Occurrence {
  const room = 0.7 * box.height
  const { x, y, width, height } = box
  return { ...writing, box: { x: x - room, y: y - room, width: width + 2 * room, height: height + 2 * room } }
}

/** Letters that change colour as they are spoken, or grow, were found several times. */
function joinSame(found: Occurrence[]): Occurrence[] {
  const joinedUp: Occurrence[] = []
  for (const one of found.sort((a, b) => a.first - b.first)) {
    const same = joinedUp.find(
      other =>
        one.first <= other.last + 2 &&
        overlap(one.box, other.box) > 0.6 &&
        (one.text.startsWith(other.text) || other.text.startsWith(one.text)),
    )
    if (!same) joinedUp.push({ ...one })
    else {
      // Where it shows for longer it rests, and its colours can be seen.
      if (one.last - one.first > same.last - same.first) {
        same.ink = one.ink
        same.plate = one.plate
      }
      same.last = Math.max(same.last, one.last)
      same.box = joined(same.box, one.box)
      if (one.text.length > same.text.length) same.text = one.text
    }
  }
  return joinedUp
}

/** A box around the spoken word, or a light place behind it, parts its line for the reader. */
function joinRows(found: Occurrence[]): Occurrence[] {
  const rows: Occurrence[] = []
  for (const one of found.toSorted((a, b) => a.box.x - b.box.x)) {
    const row = rows.find(({ first, last, box }) => {
      const shared = Math.min(last, one.last) - Math.max(first, one.first) + 1
      const isTogether = shared > 0.7 * (Math.max(last, one.last) - Math.min(first, one.first) + 1)
      const height = Math.min(box.height, one.box.height)
      const isBeside =
        Math.abs(box.y + box.height / 2 - one.box.y - one.box.height / 2) < 0.25 * height &&
        Math.max(box.height, one.box.height) < 1.5 * height
      const gap = one.box.x - box.x - box.width
      return isTogether && isBeside && Math.abs(gap) < 0.8 * height
    })
    if (!row) rows.push({ ...one })
    else {
      if (one.box.width > row.box.width) Object.assign(row, { ink: one.ink, plate: one.plate })
      row.text = `${row.text} ${one.text}`
      row.first = Math.min(row.first, one.first)
      row.last = Math.max(row.last, one.last)
      row.box = joined(row.box, one.box)
    }
  }
  return rows.sort((a, b) => a.first - b.first)
}

type Scan = { stillCount: number; stepSeconds: number }
type Style = { lines: Occurrence[]; box: Box; ink: Rgb; plate?: Rgb; lineHeight: number }

/** Lines that look alike and stand alike belong to one style, whenever they come. */
function stylesOf(writing: Occurrence[], scan: Scan): Style[] {
  const styles: Style[] = []
  for (const line of writing.filter(one => !isFixture(one, writing, scan))) {
    const row = rowOf(line)
    const middle = row.y + row.height / 2
    const style = styles.find(({ box, ink, lineHeight, lines }) => {
      const size = row.height / lineHeight
      // On busy footage a caption's colour and size are read roughly, but a video has one style of captions.
      const captions = isCaption(line) && lines.every(isCaption)
      const sameLook = colourName(ink) === colourName(line.ink) && size > 0.6 && size < 1.65
      // One that takes another's place is of its kind, whatever passes behind it.
      const inTurn = lines.some(({ last }) => line.first > last && line.first <= last + 2)
      const isCentred = Math.abs(line.box.x + line.box.width / 2 - box.x - box.width / 2) < FLUSH
      // Around single letters the reader's boxes are rough.
      const sizes = isCentred ? [0.5, 2] : [0.75, 1.35]
      const sameRow =
        Math.abs(middle - box.y - box.height / 2) < row.height * 0.2 && size > sizes[0]! && size < sizes[1]!
      const asOne = lines.some(one => isSameMoment(one, line) && isFlush(one, line))
      const alike = captions || sameLook || (inTurn && sameRow) || asOne
      const together = lines.some(one => one.first <= line.last && line.first <= one.last)
      const apart = Math.max(box.y - middle, middle - (box.y + box.height))
      return alike && apart < row.height * (together ? 1.1 : 0.6)
    })
    if (!style) styles.push({ ...line, lines: [line], lineHeight: row.height })
    else {
      style.lines.push(line)
      style.box = joined(style.box, line.box)
    }
  }
  return styles.map(style => ({ ...style, ...usualLook(style.lines) }))
}

/** What comes and goes together belongs together, in whatever colours and sizes: a name over what somebody does. */
const isSameMoment = (one: Occurrence, other: Occurrence) =>
  Math.abs(one.first - other.first) <= 2 && Math.abs(one.last - other.last) <= 2

/** Set against one edge or one middle. */
function isFlush({ box }: Occurrence, { box: other }: Occurrence): boolean {
  const places = ({ x, width }: Box) => [x, x + width / 2, x + width]
  return places(box).some((place, index) => Math.abs(place - places(other)[index]!) < FLUSH)
}
const FLUSH = 0.02

/** The colours that most of the lines have. Small letters are mixed with what lies around them. */
function usualLook(lines: Occurrence[]): Pick<Style, 'ink' | 'plate'> {
  const alike = (line: Occurrence) =>
    lines.reduce((sum, { ink, box }) => sum + (colourName(ink) === colourName(line.ink) ? box.height : 0), 0)
  const { ink, plate } = lines.reduce((best, line) => (alike(line) > alike(best) ? line : best))
  return { ink, plate }
}

/** The box of the whole row: without tall letters a line of the same size is lower, and without tails it ends higher. */
function rowOf({ text, box }: Occurrence): Box {
  const above = /^[-acegm-su-z\s.,]*$/.test(text) ? 0.28 : 0
  const below = /[^\x20-\x7e]|[gjpqy,;()]/.test(text) ? 0 : 0.22
  const height = box.height / (1 - above - below)
  return { ...box, y: box.y - above * height, height }
}

/** Watermarks, clocks and frame counters are on the picture, but nobody wants them as an effect. */
function isFixture(line: Occurrence, writing: Occurrence[], { stillCount, stepSeconds }: Scan): boolean {
  if (line.box.height > 0.07) return false
  if (/^[\d\s:：.,/%-]+$/.test(line.text)) return true
  // A faint mark is read in pieces: together they last for most of the part and say much the same.
  const pieces = writing.filter(one => overlap(one.box, line.box) > 0.5)
  const letters = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '')
  const longest = pieces.map(one => letters(one.text)).sort((a, b) => b.length - a.length)[0]!
  const same = pieces.filter(one => longest.includes(letters(one.text)))
  const shown = same.reduce((sum, { first, last }) => sum + last - first + 1, 0)
  // A title may well last for all of a short part.
  return shown * stepSeconds > longestTitleSeconds && shown > stillCount * 0.6
}

function isCaption({ box }: Occurrence): boolean {
  return box.y + box.height / 2 > 0.62 && box.height < 0.12 && box.width > 0.2
}

function kindOf({ lines, lineHeight }: Style): 'regular' | 'flower' {
  const texts = new Set(lines.map(({ text }) => text)).size
  const inTurn = lines.filter(one => lines.some(({ first }) => first > one.last && first <= one.last + 2))
  // Words that come one at a time are captions, whatever their size.
  const isCountdown = lines.filter(({ text }) => /^\d$/.test(text)).length > 1
  const isSpoken = !isCountdown && texts >= 4 && inTurn.length > texts * 0.6
  return lines.every(isCaption) || isSpoken || (texts >= 3 && lineHeight < 0.1) ? 'regular' : 'flower'
}

type About = { stills: Still[]; range: Range; names: Language }

function describe(styles: Style[], shapes: Shape[], about: About): SeenSegment[] {
  const found = [
    ...styles.map(style => ({ ...style, kind: kindOf(style) })),
    ...shapes.map(shape => ({
      ...shape,
      plate: undefined,
      kind: 'other' as const,
      lines: [{ ...shape, text: '' }],
    })),
  ]
  const weight = ({ box, lines }: (typeof found)[number]) =>
    Math.sqrt(box.width * box.height) * lines.reduce((sum, { first, last }) => sum + last - first + 1, 0)
  const kept = found.sort((a, b) => weight(b) - weight(a)).slice(0, maxSegments)
  kept.sort((a, b) => firstOf(a.lines) - firstOf(b.lines) || a.box.y - b.box.y)
  const titles = new Set<string>()
  return kept.map((one, index) => {
    const colour = colourName(one.ink)
    const title = unique(titles, `${colourWord(colour, about.names)}${nouns[about.names][one.kind]}`)
    const inOrder = one.lines.toSorted((a, b) => a.first - b.first || a.box.y - b.box.y)
    const lines = inOrder.map(line => ({
      text: line.text,
      ...spanOf(line, about),
      box: line.box,
      color: hexOf(line.ink),
    }))
    return {
      id: `s${index + 1}`,
      kind: one.kind,
      title,
      spans: spansOf(lines),
      ideas: ideasFor(title, { hasWords: one.kind !== 'other', colour, names: about.names }),
      seen: {
        box: one.box,
        color: hexOf(one.ink),
        ...(one.plate && { plate: hexOf(one.plate) }),
        lines: lines.filter(({ text }) => text),
      },
    }
  })
}

const firstOf = (lines: Occurrence[]) => Math.min(...lines.map(({ first }) => first))

function spanOf({ first, last }: Occurrence, { stills, range }: About) {
  // Something seen in a still began, on average, half a step before it.
  const half = (stills[1] ? stills[1].seconds - stills[0]!.seconds : 0.5) / 2
  const from = first === 0 ? range.fromSeconds : stills[first]!.seconds - half
  const to = last === stills.length - 1 ? range.toSeconds : stills[last]!.seconds + half
  const inside = (seconds: number) =>
    Math.round(Math.min(range.toSeconds, Math.max(range.fromSeconds, seconds)) * 100) / 100
  return { from: inside(from), to: inside(to) }
}

function spansOf(lines: { from: number; to: number }[]): { from: number; to: number }[] {
  const spans: { from: number; to: number }[] = []
  for (const { from, to } of [...lines].sort((a, b) => a.from - b.from)) {
    const before = spans.at(-1)
    if (before && from - before.to < 0.6) before.to = Math.max(before.to, to)
    else spans.push({ from, to })
  }
  return spans
}

const nouns = {
  en: { regular: ' captions', flower: ' title', other: ' sticker' },
  zh: { regular: '字幕', flower: '花字', other: '贴纸' },
}

/** The application finds styles by their titles, so no two may be equal. */
export function unique(taken: Set<string>, title: string): string {
  const free = firstFree(title.slice(0, 56), one => taken.has(one))
  taken.add(free)
  return free
}
