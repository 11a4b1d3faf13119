// Follows letters through the stills of a video: through fades and colours that change, over any footage, and while
// they slide or bounce. Only what stands out from its surroundings is compared, which is the letters themselves.

import sharp from 'sharp'
import type { Box } from './raster'
import { standingOut } from './standingOut'

/** How much lighter or darker than its surroundings each pixel is. */
export type Strokes = { widthPx: number; heightPx: number; values: Int8Array }
/** By how many pixels letters stand elsewhere than where they were first seen. */
export type Place = { right: number; down: number }
export type Track = { first: number; last: number; places: ReadonlyMap<number, Place> }

const LONGEST_PX = 512
const AROUND_PX = 8
const MOST_MARKS = 900

export async function readStrokes(file: string): Promise<Strokes> {
  const size = { fit: 'inside', withoutEnlargement: true } as const
  const { data, info } = await sharp(file)
    .resize(LONGEST_PX, LONGEST_PX, size)
    .flatten({ background: '#808080' })
    // Unlike plain lightness, it tells yellow from white and red from blue.
    .recomb([
      [0.35, 0.4, 0.25],
      [0.35, 0.4, 0.25],
      [0.35, 0.4, 0.25],
    ])
    .extractChannel(0)
    .raw()
    .toBuffer({ resolveWithObject: true })
  return {
    widthPx: info.width,
    heightPx: info.height,
    values: standingOut(data, info.width, info.height, AROUND_PX),
  }
}

type Mark = { x: number; y: number; value: number }
/** `most`: what stands out by more is no more letter for that, but often something dark behind them. */
type Print = { xs: Int16Array; ys: Int16Array; values: Int8Array; most: number }

/** The pixels of the box that stand out most, and the room beside it: "for" is not the middle of "before". */
function printOf({ widthPx, heightPx, values }: Strokes, box: Box): Print {
  const marksIn = (from: number, to: number) => {
    const marks: Mark[] = []
    const [left, right] = [
      Math.max(0, Math.floor(from * widthPx)),
      Math.min(widthPx, Math.ceil(to * widthPx)),
    ]
    const [top, bottom] = [Math.max(0, box.y * heightPx), Math.min(heightPx, (box.y + box.height) * heightPx)]
    for (let y = Math.floor(top); y < bottom; y++)
      for (let x = left; x < right; x++) marks.push({ x, y, value: values[y * widthPx + x]! })
    return marks
  }
  const letters = marksIn(box.x, box.x + box.width)
  letters.sort((a, b) => Math.abs(b.value) - Math.abs(a.value))
  const room = (0.5 * box.height * heightPx) / widthPx
  const beside = [...marksIn(box.x - room, box.x), ...marksIn(box.x + box.width, box.x + box.width + room)]
  const kept = [
    ...someOf(letters.slice(0, letters.length / 2), MOST_MARKS),
    ...someOf(beside, MOST_MARKS / 4),
  ]
  const heights = kept.map(({ value }) => Math.abs(value)).sort((a, b) => a - b)
  return {
    most: 1.5 * (heights[kept.length >> 1] ?? 0),
    xs: Int16Array.from(kept, ({ x }) => x),
    ys: Int16Array.from(kept, ({ y }) => y),
    values: Int8Array.from(kept, ({ value }) => value),
  }
}

function someOf(marks: Mark[], most: number): Mark[] {
  const every = Math.max(1, marks.length / most)
  return Array.from({ length: Math.floor(marks.length / every) }, (_, at) => marks[Math.floor(at * every)]!)
}

/** Letters that slide in are seen in part. */
const LEAST_INSIDE = 0.3

/** 1 where the same letters stand there, about 0 where others or none do. */
function likeness(print: Print, { widthPx, heightPx, values }: Strokes, { right, down }: Place): number {
  const { most } = print
  const within = (value: number) => Math.max(-most, Math.min(most, value))
  let [inside, both, own, other] = [0, 0, 0, 0]
  for (let mark = 0; mark < print.values.length; mark++) {
    const [x, y] = [print.xs[mark]! + right, print.ys[mark]! + down]
    if (x < 0 || y < 0 || x >= widthPx || y >= heightPx) continue
    const [a, b] = [within(print.values[mark]!), within(values[y * widthPx + x]!)]
    inside++
    both += a * b
    own += a * a
    other += b * b
  }
  if (inside < LEAST_INSIDE * print.values.length) return 0
  return both / Math.sqrt(own * Math.max(other, inside * FAINT ** 2))
}

/** What stands out by less is noise. */
const FAINT = 5
const SAME = 0.6
/** The further one looks, the more easily something looks alike. */
const SAME_ELSEWHERE = 0.72

function find(print: Print, still: Strokes, near: Place): Place | null {
  if (likeness(print, still, near) > SAME) return near
  let best = { place: near, score: 0 }
  const look = (right: number, down: number) => {
    const score = likeness(print, still, { right, down })
    if (score > best.score) best = { place: { right, down }, score }
  }
  for (let down = -14; down <= 14; down += 2)
    for (let right = -14; right <= 14; right += 2) look(near.right + right, near.down + down)
  const { place } = best
  for (const down of [-1, 0, 1]) for (const right of [-1, 0, 1]) look(place.right + right, place.down + down)
  if (best.score > SAME) return best.place
  // Slides go straight across or straight up and down.
  for (let right = -still.widthPx; right <= still.widthPx; right++) look(right, near.down)
  for (let down = -still.heightPx; down <= still.heightPx; down++) look(near.right, down)
  return best.score > SAME_ELSEWHERE ? best.place : null
}

/** `gaps`: how many stills in a row may miss the letters, for a flash or a cut. */
export function follow(stills: readonly Strokes[], index: number, box: Box, gaps: number): Track {
  const print = printOf(stills[index]!, box)
  const places = new Map([[index, { right: 0, down: 0 }]])
  const reach = (way: 1 | -1) => {
    let at = index
    let missed = 0
    for (let next = index + way; stills[next] && missed <= gaps; next += way) {
      const place = find(print, stills[next]!, places.get(at)!)
      if (place) {
        places.set(next, place)
        at = next
        missed = 0
      } else missed++
    }
    return at
  }
  return { first: reach(-1), last: reach(1), places }
}

const APART = 3
const MOVED_PX = 3

/**
 * Letters on a sign or a shirt move as what is around them does. So do the lines of credits, but no hand is that steady.
 * `box` is where they stand in the still to which the places refer.
 */
export function movesWithScene(stills: readonly Strokes[], { places }: Track, box: Box): boolean {
  const rights = [...places.values()].map(({ right }) => right)
  if (Math.max(...rights) - Math.min(...rights) < MOVED_PX) return false
  let [all, moved, along] = [0, 0, 0]
  for (const [index, from] of places) {
    const to = places.get(index + APART)
    if (!to || index % 2) continue
    all++
    const way = { right: to.right - from.right, down: to.down - from.down }
    if (Math.hypot(way.right, way.down) < MOVED_PX) continue
    moved++
    const around = surroundings(stills[index]!, box, from)
    const next = stills[index + APART]!
    const [gone, stayed] = [likeness(around, next, way), likeness(around, next, { right: 0, down: 0 })]
    if (gone > 0.35 && gone > stayed + 0.3) along++
  }
  return moved > 0.4 * all && along > 0.6 * moved
}

/** What is above and below the letters, and further away than most plates reach. */
function surroundings(still: Strokes, box: Box, { right, down }: Place): Print {
  const [x, y] = [box.x + right / still.widthPx, box.y + down / still.heightPx]
  const [gap, height] = [0.8 * box.height, 2 * box.height]
  const rows = [y - gap - height, y + box.height + gap].map(top =>
    printOf(still, { ...box, x, y: top, height }),
  )
  const joinedUp = (part: 'xs' | 'ys' | 'values') => rows.flatMap(row => [...row[part]])
  return {
    xs: Int16Array.from(joinedUp('xs')),
    ys: Int16Array.from(joinedUp('ys')),
    values: Int8Array.from(joinedUp('values')),
    most: Math.max(...rows.map(({ most }) => most)),
  }
}
