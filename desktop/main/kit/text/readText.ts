// Reads which words an effect shows, and finds the font of each line.

import type { FontAsk, FontPick } from '../../../../in-page/letters/fitFonts'
import { largestFont } from '../../media/fontFile'
import { askLetterPage } from '../letterPage'
import { type OcrLine, recognize } from '../osHosts'
import type { Area } from '../video/colorAreas'
import { ascending } from '../video/frameLists'
import type { MotionRegion } from '../video/motion'
import type { RgbFrame } from '../video/readFrames'
import type { KitVideoInfo } from '../video/videoInfo'
import { candidates, type FontCandidate } from './fontCandidates'
import { fullyShown } from './fullyShown'
import { type GlyphShape, glyphs, ROOM, roomyBox } from './glyphShapes'

export type ReadTextLine = Area & {
  text: string
  frame: number
  color: string
  score: number
  font: FittedFont | null
}
export type FittedFont = {
  candidate: FontCandidate
  wght: number
  wdth: number
  /** In pixels. */
  size: number
  /** In em. */
  spacing: number
  /** In pixels. */
  baseline: number
  /** The middle of the line, in pixels. */
  center: number
  others: { name: string; score: number }[]
}
export type TextReading = {
  /** By frame, then from the top. */
  lines: ReadTextLine[]
  fonts: FontCandidate[]
}

export type ReadFrame = {
  frame: number
  /** The frame as a picture. */
  file: string
  buf: RgbFrame
  /** Nothing changes near it. */
  calm: boolean
}
type Reading = {
  frames: ReadFrame[]
  /** Shows the video without the effect. */
  before: number | null
  info: KitVideoInfo
  region: MotionRegion | null
}

/** The score from which a line keeps its font. Small letters say less. */
const SURE = 0.86
const SURE_SMALL = 0.8
const SMALL_PX = 60
const LIKELY = 0.7
const MOST_LINES = 8
const LEAST_CONFIDENCE = 0.5
const LEAST_CHARACTERS = 3
const LEAST_HEIGHT = 0.015
/** A text whose heights differ by less is one line seen twice. */
const SAME_HEIGHT = 1.15
/** As a part of the frame. */
const SAME_PLACE = 0.01
/** What none of so many fonts comes near to was hardly a text. */
const ENOUGH_FONTS = 10

type SeenLine = { text: string; frame: number; shapes: GlyphShape[] }
type Sighting = { line: OcrLine; frame: number; calm: boolean; shapes: GlyphShape[] }

/** Null where no texts can be read. `reader` is the system's, but where texts are known. */
export async function readText(
  reading: Reading,
  reader: typeof recognize = recognize,
): Promise<TextReading | null> {
  const read = await reader(reading.frames.map(({ file }) => file))
  if (!read) return null
  const moving = seenLines(reading, read)
  // In a film somebody may move more than the title does: then it is told by not having been there before.
  const lines =
    moving.length > 0 || reading.before === null ? moving : seenLines({ ...reading, region: null }, read)
  if (lines.length === 0) return { lines: [], fonts: [] }

  const fonts = await candidates()
  const picks = fonts.length > 0 ? await runPage(lines, fonts) : null
  const isJudged = ({ text }: ReadTextLine) =>
    picks !== null && fonts.filter(({ has }) => hasAll(text, has)).length >= ENOUGH_FONTS
  const found = lines
    .map((line, index) => fitted(line, picks?.[index] ?? null, fonts, lines))
    .filter(line => line.font || line.score > LIKELY || !isJudged(line))
    .sort((a, b) => a.frame - b.frame || a.y - b.y)
  return { lines: found, fonts: [...new Set(found.flatMap(({ font }) => font?.candidate ?? []))] }
}

export const isText = ({ text, confidence }: OcrLine) =>
  confidence >= LEAST_CONFIDENCE && text.replace(/\s/g, '').length >= LEAST_CHARACTERS

/** Each text once, in the frame that shows it best. */
function seenLines({ frames, before, info, region }: Reading, read: OcrLine[][]): SeenLine[] {
  const ofVideo = new Set(read[frames.findIndex(({ frame }) => frame === before)]?.map(({ text }) => text))
  const all = frames.flatMap(({ frame, buf, calm }, index) => {
    if (frame === before) return []
    return read[index]!.flatMap((line): Sighting[] => {
      if (!isText(line) || ofVideo.has(line.text) || !isInside(line, region, info)) return []
      const shapes = glyphs(buf, info, line).filter(({ h }) => h >= LEAST_HEIGHT * info.height)
      return shapes.length > 0 ? [{ line, frame, calm, shapes }] : []
    })
  })
  const sightings = all.filter(one => !isFading(one, all, { frames, info }))
  const seen: Sighting[] = []
  for (const one of sightings.sort((a, b) => restOf(b, sightings) - restOf(a, sightings))) {
    // What grows or comes in small is the same text as where it rests.
    const isKnown = seen.some(
      other => other.line.text === one.line.text && (!one.calm || hasHeightOf(one.line, other.line)),
    )
    if (!isKnown) seen.push(one)
  }
  return seen
    .sort((a, b) => Number(b.calm) - Number(a.calm) || b.shapes[0]!.h - a.shapes[0]!.h)
    .slice(0, MOST_LINES)
    .map(({ line: { text }, frame, shapes }) => ({ text, frame, shapes }))
}

function isFading(
  { line, frame }: Sighting,
  all: Sighting[],
  { frames, info }: Pick<Reading, 'frames' | 'info'>,
) {
  // The reader's box around pale letters is a little another.
  const there = all.filter(
    ({ line: other }) =>
      other.text === line.text &&
      Math.max(Math.abs(other.x - line.x), Math.abs(other.y - line.y)) < line.h / 4,
  )
  const pictureOf = (wanted: number) => frames.find(one => one.frame === wanted)!.buf
  const place = { width: info.width, area: roomyBox(info, line) }
  return !fullyShown(ascending([frame, ...there.map(other => other.frame)]), pictureOf, place).includes(frame)
}

const hasHeightOf = (line: OcrLine, other: OcrLine) =>
  Math.max(other.h / line.h, line.h / other.h) < SAME_HEIGHT

/** Over a film something moves in every frame; a text rests where most frames show it. */
function restOf({ line, calm }: Sighting, sightings: Sighting[]): number {
  const there = sightings.filter(
    ({ line: other }) =>
      other.text === line.text &&
      Math.max(Math.abs(other.x - line.x), Math.abs(other.y - line.y)) < SAME_PLACE &&
      hasHeightOf(other, line),
  )
  return there.length + (calm ? sightings.length : 0)
}

function isInside(line: OcrLine, region: MotionRegion | null, { width, height }: KitVideoInfo): boolean {
  if (!region) return true
  const [x, y] = [(line.x + line.w / 2) * width, (line.y + line.h / 2) * height]
  return x >= region.x && x <= region.x + region.w && y >= region.y && y <= region.y + region.h
}

function fitted(
  line: SeenLine,
  pick: FontPick | null,
  fonts: FontCandidate[],
  lines: SeenLine[],
): ReadTextLine {
  const { text, frame, shapes } = line
  const before = lines.slice(0, lines.indexOf(line)).reduce((sum, other) => sum + other.shapes.length, 0)
  const { mask: _, ...shape } = shapes[pick ? pick.target - before : 0]!
  const found = { text, frame, ...shape, score: pick?.score ?? 0 }
  if (!pick || pick.score < (shape.h < SMALL_PX ? SURE_SMALL : SURE)) return { ...found, font: null }
  const { wght, wdth, size, baseline, center } = pick
  const others = pick.others.map(({ index, score }) => ({ name: fonts[index]!.name, score }))
  const font = {
    wght,
    wdth,
    size,
    baseline,
    center,
    others,
    candidate: fonts[pick.index]!,
    spacing: pick.spacing / size,
  }
  return { ...found, font }
}

const PAGE_MS = 60_000
const BUDGET_MS = 40_000

/** The best font of each line, or null when the page gives no answer. */
async function runPage(lines: SeenLine[], fonts: FontCandidate[]): Promise<(FontPick | null)[] | null> {
  const ask: FontAsk = {
    targets: lines.flatMap(({ text, shapes }, group) =>
      shapes.map(({ color: _, ...shape }) => ({ text, ...shape, group })),
    ),
    fonts: fonts.map(({ axes, has, bytes, name, face }, index) => ({
      source: face === undefined ? `url(/font/${index})` : `local(${JSON.stringify(name)})`,
      axes,
      lacks: lines.flatMap(({ text }, group) =>
        hasAll(text, has) && bytes <= largestFont(text) ? [] : group,
      ),
    })),
    room: ROOM,
    budgetMs: BUDGET_MS,
  }
  const files = Object.fromEntries(fonts.map(({ file }, index) => [`/font/${index}`, file]))
  return askLetterPage('fitFonts', ask, files, PAGE_MS)
}

const hasAll = (text: string, has: (codePoint: number) => boolean) =>
  [...text].every(character => /\s/.test(character) || has(character.codePointAt(0)!))

/** The line's font as a value of the CSS property font-variation-settings; empty for a font that cannot be varied. */
export function variation({ font }: ReadTextLine): string {
  if (!font) return ''
  const { axes } = font.candidate
  const sizes = axes.opsz
  const values = {
    opsz: sizes && Math.round(Math.min(sizes[1], Math.max(sizes[0], font.size))),
    wght: axes.wght && font.wght,
    wdth: axes.wdth && font.wdth,
  }
  return Object.entries(values)
    .filter(([, value]) => value !== undefined)
    .map(([axis, value]) => `"${axis}" ${value}`)
    .join(', ')
}
