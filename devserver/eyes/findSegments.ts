// Finds the stretches of a video that hold effects, from stills taken at an even step. Writing is read where it
// stands and followed to its first and last still; shapes laid over the picture are told by appearing at once,
// staying put and going again, which people and scenery do not do.

import type { Language } from '../../shared/vocabulary'
import { type ColourName, colourGap, colourName, colourWord, hexOf, inkOf, type Rgb } from './colours'
import { type Box, boxOf, joined, overlap, type Raster, readRaster } from './raster'
import { findWriting, readLine } from './readText'
import { findShapes, newShare, type Shape, shareKept } from './shapes'

export type Still = { path: string; seconds: number }
export type Range = { fromSeconds: number; toSeconds: number }

/** `from` and `to` in seconds, as the application keeps them. */
export type FoundSegment = {
  id: string
  kind: 'regular' | 'flower' | 'other'
  title: string
  spans: { from: number; to: number }[]
  ideas: string[]
  /** What else was seen, for whoever makes the effect. */
  seen: {
    box: Box
    color: string
    plate?: string
    lines: { text: string; from: number; to: number; box: Box }[]
  }
}

const smallPx = 256
const searchPx = 512
const readPx = 768
const evenStills = 12
const eventfulStills = 18
const maxSegments = 8

type Occurrence = Shape & { text: string; plate?: Rgb }

export async function findSegments(
  stills: Still[],
  range: Range,
  { names, care = 1, signal }: { names: Language; care?: number; signal?: AbortSignal },
): Promise<FoundSegment[]> {
  if (stills.length === 0) return []
  const small: Raster[] = []
  for (let index = 0; index < stills.length; index += 8) {
    signal?.throwIfAborted()
    const some = stills.slice(index, index + 8)
    small.push(...(await Promise.all(some.map(({ path }) => readRaster(path, smallPx)))))
  }
  const writing = await followWriting(stills, small, { care, signal })
  const shapes = findShapes(small, writing)
  return describe(stylesOf(writing, stills.length), shapes, { stills, range, names })
}

async function followWriting(
  stills: Still[],
  small: Raster[],
  { care, signal }: { care: number; signal?: AbortSignal },
): Promise<Occurrence[]> {
  const found: Occurrence[] = []
  for (const index of worthReading(small, care)) {
    signal?.throwIfAborted()
    // The networks hold this thread for a tenth of a second each: others get their turn in between.
    await new Promise(setImmediate)
    const { path } = stills[index]!
    let picture: Raster | undefined
    for (const corners of await findWriting(await readRaster(path, searchPx))) {
      const box = boxOf(corners)
      const known = found.some(one => one.first <= index && index <= one.last && overlap(one.box, box) > 0.6)
      if (known || box.height < 0.034) continue
      picture ??= await readRaster(path, readPx)
      const text = await readLine(picture, corners)
      if ([...text].length < 2) continue
      const look = inkOf(picture, box)
      found.push({ ...follow(small, index, { box, ink: look.ink }), box, text, ...look })
    }
  }
  return joinSame(found)
}

/** Some stills all through the part, and those in which something has just come into the picture. */
function worthReading(small: Raster[], care: number): number[] {
  const chosen = new Set<number>()
  const step = Math.max(2, small.length / (evenStills * care))
  for (let index = step / 2; index < small.length; index += step) chosen.add(Math.floor(index))
  const news = small.map((_, index) => ({ index, share: newShare(small, index) }))
  const latest = news.filter(({ share }) => share > 0.002).sort((a, b) => b.share - a.share)
  const most = chosen.size + eventfulStills * care
  for (const { index } of latest) {
    const near = [0, 1, 2].some(apart => chosen.has(index + apart) || chosen.has(index - apart))
    if (!near && chosen.size < most) chosen.add(index)
  }
  return [...chosen].sort((a, b) => a - b)
}

/** The stills before and after in which the same letters stand, or bounce about, in the same place. */
function follow(
  small: Raster[],
  index: number,
  { box, ink }: { box: Box; ink: Rgb },
): { first: number; last: number } {
  const from = small[index]!
  const marks = inkIn(from, box, ink)
  const isThere = (to: Raster | undefined) => to !== undefined && bestKept(from, to, marks) > 0.6
  const reach = (way: 1 | -1) => {
    let at = index
    // One still may be lost to a flash or a cut; two say that the writing has gone.
    for (;;) {
      if (isThere(small[at + way])) at += way
      else if (isThere(small[at + 2 * way])) at += 2 * way
      else return at
    }
  }
  return { first: reach(-1), last: reach(1) }
}

const moves = [0, 2, -2, 4, -4, 7, -7]

function bestKept(from: Raster, to: Raster, marks: number[]): number {
  let best = 0
  for (const down of moves) {
    for (const right of moves) {
      best = Math.max(best, shareKept(from, to, marks, (down * from.widthPx + right) * 3))
      if (best > 0.6) return best
    }
  }
  return best
}

/** The pixels of the letters themselves: what lies around them stays when they go. */
function inkIn({ rgb, widthPx, heightPx }: Raster, box: Box, ink: Rgb): number[] {
  const marks: { at: number; gap: number }[] = []
  const [left, top] = [Math.max(0, Math.floor(box.x * widthPx)), Math.max(0, Math.floor(box.y * heightPx))]
  const right = Math.min(widthPx, Math.ceil((box.x + box.width) * widthPx))
  const bottom = Math.min(heightPx, Math.ceil((box.y + box.height) * heightPx))
  for (let y = top; y < bottom; y++) {
    for (let x = left; x < right; x++) {
      const at = (y * widthPx + x) * 3
      marks.push({ at, gap: colourGap([rgb[at]!, rgb[at + 1]!, rgb[at + 2]!], ink) })
    }
  }
  // Thin letters are blurred at this size; the best fifth of the place is theirs in any case.
  marks.sort((a, b) => a.gap - b.gap)
  return marks.filter(({ gap }, index) => gap < 50 || index < marks.length / 5).map(({ at }) => at)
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
      same.last = Math.max(same.last, one.last)
      same.box = joined(same.box, one.box)
      if (one.text.length > same.text.length) same.text = one.text
    }
  }
  return joinedUp
}

type Style = { lines: Occurrence[]; box: Box; ink: Rgb; plate?: Rgb; lineHeight: number }

/** Lines that look alike and stand alike belong to one style, whenever they come. */
function stylesOf(writing: Occurrence[], stillCount: number): Style[] {
  const styles: Style[] = []
  for (const line of writing.filter(one => !isFixture(one, writing, stillCount))) {
    const middle = line.box.y + line.box.height / 2
    const style = styles.find(({ box, ink, lineHeight, lines }) => {
      const size = line.box.height / lineHeight
      // On busy footage a caption's colour and size are read roughly, but a video has one style of captions.
      const captions = isCaption(line) && lines.every(isCaption)
      const alike = captions || (colourName(ink) === colourName(line.ink) && size > 0.7 && size < 1.45)
      const together = lines.some(one => one.first <= line.last && line.first <= one.last)
      const apart = Math.max(box.y - middle, middle - (box.y + box.height))
      return alike && apart < line.box.height * (together ? 1.1 : 0.6)
    })
    if (!style) styles.push({ ...line, lines: [line], lineHeight: line.box.height })
    else {
      style.lines.push(line)
      style.box = joined(style.box, line.box)
    }
  }
  return styles
}

/** Watermarks, clocks and frame counters are on the picture, but nobody wants them as an effect. */
function isFixture(line: Occurrence, writing: Occurrence[], stillCount: number): boolean {
  if (line.box.height > 0.07) return false
  if (/^[\d\s:：.,/%-]+$/.test(line.text)) return true
  // A faint mark is read in pieces: together they last for most of the part and say much the same.
  const pieces = writing.filter(one => overlap(one.box, line.box) > 0.5)
  const letters = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '')
  const longest = pieces.map(one => letters(one.text)).sort((a, b) => b.length - a.length)[0]!
  const same = pieces.filter(one => longest.includes(letters(one.text)))
  return same.reduce((sum, { first, last }) => sum + last - first + 1, 0) > stillCount * 0.6
}

function isCaption({ box }: Occurrence): boolean {
  return box.y + box.height / 2 > 0.62 && box.height < 0.12 && box.width > 0.2
}

function kindOf({ lines, lineHeight }: Style): 'regular' | 'flower' {
  const manyTexts = new Set(lines.map(({ text }) => text)).size >= 3
  return lines.every(isCaption) || (manyTexts && lineHeight < 0.08) ? 'regular' : 'flower'
}

type About = { stills: Still[]; range: Range; names: Language }

function describe(styles: Style[], shapes: Shape[], about: About): FoundSegment[] {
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
    const lines = one.lines.map(line => ({ text: line.text, ...spanOf(line, about), box: line.box }))
    return {
      id: `s${index + 1}`,
      kind: one.kind,
      title,
      spans: spansOf(lines),
      ideas: ideasFor(one.kind, colour, about.names),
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
  let free = title.slice(0, 56)
  for (let number = 2; taken.has(free); number++) free = `${title.slice(0, 56)} ${number}`
  taken.add(free)
  return free
}

function ideasFor(kind: FoundSegment['kind'], colour: ColourName, names: Language): string[] {
  const other: ColourName = colour === 'yellow' ? 'pink' : colour === 'white' ? 'yellow' : 'white'
  const word = colourWord(other, names)
  const ideas = {
    en: {
      regular: ['Light up each word as it is spoken', `Make the key words ${word.toLowerCase()}`],
      flower: ['Let it bounce in letter by letter', `Try it in ${word.toLowerCase()}`],
      other: ['Let it pop in and wobble once', 'Make it a little bigger'],
    },
    zh: {
      regular: ['说到哪个词，哪个词就亮起来', `把关键词改成${word}`],
      flower: ['让它一个字一个字弹出来', `换成${word}试试`],
      other: ['让它弹出来再晃一下', '把它放大一点'],
    },
  }
  return ideas[names][kind]
}
