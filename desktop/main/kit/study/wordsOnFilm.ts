// Over a film something moves all the time, and what moves is not the effect. There its words tell where it is: around
// them that stands still which was not there without them.

import type { OcrLine } from '../osHosts'
import { fullyShown } from '../text/fullyShown'
import { roomyBox } from '../text/glyphShapes'
import { isText } from '../text/readText'
import { type Area, distance, type Rgb } from '../video/colorAreas'
import { eachPixel, type FlatColor, flatColors } from '../video/flatColors'
import type { RgbFrame, Size } from '../video/readFrames'
import { merged, type PaletteColor, SAME, type StudyFrames, TOLERANCE } from './palette'
import type { RecognizedFrames } from './textSection'

type Film = Size & Pick<StudyFrames, 'pictures' | 'before' | 'after'>
/** Where a text stays in the same place, and in which frames. */
type RestingText = { area: Area; frames: number[] }
type Still = { area: Area; pixels: number[]; frames: readonly number[] }

/** In frames: so long even a film stands still. */
const AT_ONCE = 2
/** Letters at the edge may be missed in some frames. */
const SAME_BOX = 0.6
/** As a part of what stands still. */
const LEAST_COLOR = 0.05

/** Null where no words stand still, or nothing shows the film without them. */
export function wordsOnFilm(
  film: Film,
  recognized: RecognizedFrames,
): { region: Area; palette: PaletteColor[] } | null {
  const stills = restingTexts(film, recognized).flatMap(text => stillAround(film, text) ?? [])
  if (stills.length === 0) return null
  const colors = stills.flatMap(still => {
    const shown = still.frames.map(frame => colorsOf(film.pictures.get(frame)!, still))
    return still.frames.map((frame, index) => ({ frame, colors: lasting(shown[index]!, shown) }))
  })
  return {
    region: around(stills.map(({ area }) => area)),
    palette: merged(colors).map(color => ({ ...color, video: false })),
  }
}

/** Over a film a text may be read differently in each frame, or its letters be hard to tell from what is behind them. */
function restingTexts({ before, ...size }: Film, { frames, read }: RecognizedFrames): RestingText[] {
  const found: { line: OcrLine; frames: number[] }[] = []
  for (const [index, { frame }] of frames.entries()) {
    for (const line of read[index]!.filter(isText)) {
      const same = found.find(other => overlap(other.line, line) > SAME_BOX)
      if (same) same.frames.push(frame)
      else found.push({ line, frames: [frame] })
    }
  }
  return found
    .filter(
      one =>
        one.frames.at(-1)! - one.frames[0]! > AT_ONCE && (before === null || !one.frames.includes(before)),
    )
    .map(({ line, frames: seen }) => ({ area: roomyBox(size, line), frames: seen }))
}

/** How much of both boxes together lies in both. */
function overlap(one: Area, other: Area): number {
  const across = Math.min(one.x + one.w, other.x + other.w) - Math.max(one.x, other.x)
  const down = Math.min(one.y + one.h, other.y + other.h) - Math.max(one.y, other.y)
  const both = Math.max(0, across) * Math.max(0, down)
  return both / (one.w * one.h + other.w * other.h - both)
}

/** The text with its plate, its outlines, and the words beside it that could not be read. */
function stillAround(film: Film, { area: text, frames: read }: RestingText): Still | null {
  const { width, height, pictures, before, after } = film
  const without = [before, after].flatMap(frame => (frame === null ? [] : pictures.get(frame)!))
  if (without.length === 0) return null
  const frames = fullyShown(read, frame => pictures.get(frame)!, { width, area: text })
  const [first, ...others] = frames.map(frame => pictures.get(frame)!) as [RgbFrame, ...RgbFrame[]]
  const found: number[] = []
  const inColumn = new Uint16Array(width)
  eachPixel(width, { ...text, x: 0, w: width }, at => {
    if (!others.every(picture => isSame(picture, first, at))) return
    if (without.some(picture => isSame(picture, first, at))) return
    found.push(at)
    inColumn[(at / 3) % width]!++
  })
  /** The last column on that side before a gap as wide as the line is high. */
  const reach = (from: number, way: 1 | -1) => {
    let end = from
    for (let x = from; x >= 0 && x < width && Math.abs(x - end) <= text.h; x += way) {
      if (inColumn[x]! > 0.1 * text.h) end = x
    }
    return end
  }
  const [left, right] = [reach(text.x, -1), reach(text.x + text.w - 1, 1)]
  const pixels = found.filter(at => (at / 3) % width >= left && (at / 3) % width <= right)
  if (pixels.length === 0) return null
  const unmixed = pixels.filter(at => !isMixed(first, at, 3) && !isMixed(first, at, 3 * width))
  const [x, y] = [even(Math.max(0, left - text.h)), even(Math.max(0, text.y - text.h))]
  const w = even(Math.min(width, right + text.h) - x)
  const area = { x, y, w, h: even(Math.min(height, text.y + 2 * text.h) - y) }
  return { area, pixels: unmixed.length > 0 ? unmixed : pixels, frames }
}

const even = (value: number) => 2 * Math.floor(value / 2)

const isSame = (one: RgbFrame, other: RgbFrame, at: number) =>
  Math.abs(one[at]! - other[at]!) <= TOLERANCE &&
  Math.abs(one[at + 1]! - other[at + 1]!) <= TOLERANCE &&
  Math.abs(one[at + 2]! - other[at + 2]!) <= TOLERANCE

function colorsOf(picture: RgbFrame, { area, pixels }: Still) {
  const row = new Uint8Array(pixels.length * 3)
  for (const [place, at] of pixels.entries()) row.set(picture.subarray(at, at + 3), place * 3)
  const part = pixels.length / (area.w * area.h)
  return flatColors(row, pixels.length, { x: 0, y: 0, w: pixels.length, h: 1 })
    .filter(({ share }) => share > LEAST_COLOR)
    .map(color => ({ ...color, share: color.share * part }))
}

/** Whether the pixel lies on an edge: between two others, and of a colour between theirs. */
function isMixed(picture: RgbFrame, at: number, step: number): boolean {
  const rgb = (from: number): Rgb => [picture[from]!, picture[from + 1]!, picture[from + 2]!]
  const [one, own, other] = [rgb(at - step), rgb(at), rgb(at + step)]
  const [toOne, toOther] = [distance(own, one), distance(own, other)]
  return Math.min(toOne, toOther) > TOLERANCE && toOne + toOther < 1.1 * distance(one, other)
}

/** Those of the colours that most frames show. What passes behind a text may rest for a while, too. */
const lasting = (colors: FlatColor[], shown: readonly FlatColor[][]) =>
  colors.filter(({ rgb }) => {
    const showing = shown.filter(others => others.some(other => distance(other.rgb, rgb) < SAME))
    return showing.length > shown.length / 2
  })

function around(areas: readonly Area[]): Area {
  const x = Math.min(...areas.map(area => area.x))
  const y = Math.min(...areas.map(area => area.y))
  return {
    x,
    y,
    w: Math.max(...areas.map(area => area.x + area.w)) - x,
    h: Math.max(...areas.map(area => area.y + area.h)) - y,
  }
}
