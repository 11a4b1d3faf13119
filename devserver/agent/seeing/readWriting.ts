// Reads the writing of one appearance where it stands, in the full size of the video.

import { rgbOf } from '../../eyes/colours'
import { boxOf, overlap, type Point, type Quad } from '../../eyes/raster'
import { readLines } from '../../eyes/readLines'
import type { Appearance } from './appearances'
import type { Area, Film } from './film'
import type { LetterLine } from './letters/letterAsk'

const readPx = 1600
/** The finder's boxes are a little larger than the letters. */
const boxRoom = 0.2

/** `isWhole`: everything that the finder read was read again. */
export type Writing = { seconds: number; area: Area; lines: LetterLine[]; isWhole: boolean }

/** Read at a moment at which all of it is there: the finder's times may reach beyond its end. */
export async function readWriting(film: Film, appearance: Appearance): Promise<Writing> {
  const { from, to } = appearance
  let first: Writing | undefined
  for (const part of [0.62, 0.4, 0.25, 0.8]) {
    const writing = await readAt(film, appearance, from + (to - from) * part)
    if (writing.isWhole) return writing
    first ??= writing
  }
  return first!
}

async function readAt(film: Film, appearance: Appearance, seconds: number): Promise<Writing> {
  const { box, lines: known } = appearance
  const lineHeight = Math.max(...known.map(line => line.box.height)) * film.height
  // The finder sometimes sees only the part of a line that stands out.
  const band = film.inside(
    { x: 0, y: box.y * film.height, w: film.width, h: box.height * film.height },
    lineHeight,
  )
  const [picture] = await film.close([seconds], band, Math.min(1, readPx / band.w))
  const place = ([x, y]: Point): Point => [band.x + x * band.w, band.y + y * band.h]
  const read = picture ? await readLines(picture) : []
  const boxIn = ({ corners }: Row) => boxOf(corners.map(([x, y]): Point => [x / film.width, y / film.height]))
  const found = rowsOf(
    read.map(({ text, corners }) => ({ text, corners: corners.map(place) as unknown as Quad })),
    (...rows) => known.some(({ box }) => rows.every(row => overlap(boxIn(row), box) > 0.5)),
  ).flatMap(row => {
    const own = boxIn(row)
    const line = known.find(({ box }) => overlap(own, box) > 0.5 && own.height > box.height * 0.55)
    if (!line) return []
    // Letters that stand far apart are easily taken for words, but the finder saw them from further away.
    const text = loneLetters(row.text) > loneLetters(line.text) ? line.text : row.text
    const other = isNearly(line.text, text) ? line.text : undefined
    return [{ ...row, text, other, isPart: isPart(text, line.text), ink: rgbOf(line.color) }]
  })
  const isWhole = found.length >= known.length && lettersIn(found) >= lettersIn(known) * 0.8
  // The end of a word may be lost before something light, where the finder saw it.
  const isCut = found.some(({ isPart }) => isPart)
  const lines =
    isWhole && !isCut
      ? found.map(({ text, other, corners, ink }) => ({ ...lineOf(text, corners), other, ink }))
      : known.map(
          ({ text, box: own, color }): LetterLine => ({
            text,
            ink: rgbOf(color),
            x: (own.x + own.width / 2) * film.width,
            y: (own.y + own.height / 2) * film.height,
            length: own.width * film.width,
            height: own.height * film.height,
            turn: 0,
          }),
        )
  const height = Math.max(...lines.map(line => line.height))
  const reach = (line: LetterLine) => (line.length * Math.abs(Math.sin(line.turn)) + line.height) / 2
  const left = Math.min(...lines.map(line => line.x - line.length / 2))
  const top = Math.min(...lines.map(line => line.y - reach(line)))
  const around = {
    x: left,
    y: top,
    w: Math.max(...lines.map(line => line.x + line.length / 2)) - left,
    h: Math.max(...lines.map(line => line.y + reach(line))) - top,
  }
  // Plates reach far beyond their letters, and farthest beside short ones.
  const beside = height * 3
  const area = film.inside({ ...around, x: left - beside, w: around.w + 2 * beside }, height * 2)
  return { seconds, area, lines: lines.sort((a, b) => a.y - b.y), isWhole }
}

function isPart(text: string, whole: string): boolean {
  const [part, all] = [text, whole].map(one => one.replace(/\s/g, ''))
  return part !== all && all!.startsWith(part!)
}

/** Both have as many letters, but not the same; or what was read from near holds more, which may be scenery. */
function isNearly(far: string, near: string): boolean {
  const [a, b] = [far, near].map(text => text.replace(/\s/g, ''))
  return a !== b && (a!.length === b!.length || b!.includes(a!))
}

const loneLetters = (text: string) => text.split(/\s+/).filter(word => /^[a-z]$/i.test(word)).length

const lettersIn = (lines: readonly { text: string }[]) =>
  lines.reduce((count, { text }) => count + text.replace(/\s/g, '').length, 0)

type Row = { text: string; corners: Quad }

/** Words that stand far apart are found one by one, though they are one line. The finder may have seen it whole. */
function rowsOf(found: Row[], isInOneLine: (one: Row, other: Row) => boolean): Row[] {
  const rows: Row[] = []
  for (const one of found.toSorted((a, b) => a.corners[0][0] - b.corners[0][0])) {
    const height = one.corners[3][1] - one.corners[0][1]
    const row = rows.find(other => {
      const gap = one.corners[0][0] - other.corners[1][0]
      const isLevel = Math.abs(one.corners[0][1] - other.corners[1][1]) < height * 0.3
      return isLevel && (gap < height * 1.1 || isInOneLine(one, other))
    })
    if (!row) rows.push({ ...one })
    else {
      row.text = `${row.text} ${one.text}`
      row.corners = [row.corners[0], one.corners[1], one.corners[2], row.corners[3]]
    }
  }
  return rows
}

function lineOf(text: string, [a, b, c, d]: Quad): Omit<LetterLine, 'ink'> {
  const turn = Math.atan2(b[1] - a[1], b[0] - a[0])
  return {
    text: text.trim(),
    x: (a[0] + b[0] + c[0] + d[0]) / 4,
    y: (a[1] + b[1] + c[1] + d[1]) / 4,
    length: Math.hypot(b[0] - a[0], b[1] - a[1]),
    height: Math.hypot(d[0] - a[0], d[1] - a[1]) / (1 + boxRoom),
    // The reader's corners are not exact enough to tell a slight slope from none.
    turn: Math.abs(turn) < 0.035 ? 0 : turn,
  }
}
