/*
 * Draws small pictures from formulas, covers part of each with black and checks what the filling
 * puts there. Since the formula also gives the values under the black, results are compared with
 * it directly or with limits derived from it. Most tests go through `filledOver`, which runs
 * `fillHole` alone; those with letters give `backgroundOf` whole images with an alpha channel
 * instead. Pixels are four bytes each, and the tests that look at single values read only the
 * first, as all three colours are painted alike.
 */
import { expect, test } from 'vitest'
import { backgroundOf } from './backgroundOf'
import { fillHole } from './fillHole'
import { chance } from './weave'

const [w, h] = [160, 120]
type Paint = (x: number, y: number) => number

/**
 * The first fill leaves alpha at 255, and the second stops short of it. Bytes drop fractions and
 * wrap beyond 255, so a paint has to stay from 0 to 255.
 */
function pictureOf(paint: Paint): Uint8Array {
  const data = new Uint8Array(w * h * 4).fill(255)
  for (let at = 0; at < w * h; at++) data.fill(paint(at % w, Math.floor(at / w)), at * 4, at * 4 + 3)
  return data
}

/** Fills a place that holds something black, and answers the whole picture. */
function filledOver(paint: Paint, isHole: (x: number, y: number) => boolean): Uint8Array {
  const hole = Uint8Array.from({ length: w * h }, (_, at) => (isHole(at % w, Math.floor(at / w)) ? 1 : 0))
  const data = pictureOf((x, y) => (isHole(x, y) ? 0 : paint(x, y)))
  // The source is the exact complement of the hole, so the black can't serve as a colour to take
  // from. The filling happens in place, in `data`.
  fillHole(
    data,
    hole,
    hole.map(on => 1 - on),
    { w, h },
  )
  return data
}

test.each([
  { where: 'in the middle', isHole: (x: number, y: number) => Math.hypot(x - 80, y - 60) < 30, most: 2 },
  { where: 'of one pixel', isHole: (x: number, y: number) => x === 80 && y === 60, most: 2 },
  // Beyond the border nothing tells how steep it goes on.
  { where: 'at the border', isHole: (x: number, y: number) => x < 12 && y > 40 && y < 70, most: 9 },
])('a slope goes on through a hole $where', ({ isHole, most }) => {
  // Runs from 40 to about 211, so no byte wraps. At the border, a fill that stayed flat over the
  // 12 columns would miss by 12 * 0.7 = 8.4, which the limit of 9 allows.
  const slope = (x: number, y: number) => 40 + x * 0.7 + y * 0.5
  const data = filledOver(slope, isHole)
  const misses = pictureOf(slope).map((value, at) => Math.abs(value - data[at]!))
  expect(Math.max(...misses)).toBeLessThanOrEqual(most)
})

test('grain goes on through a hole, each time alike', () => {
  const random = chance(1)
  const grain = Array.from({ length: w * h }, () => 90 + random() * 80)
  const fill = () =>
    filledOver(
      (x, y) => grain[y * w + x]!,
      (x, y) => Math.hypot(x - 80, y - 60) < 22,
    )
  const data = fill()
  // The standard deviation in a square of 20 by 20. The one at (70, 50) lies wholly in the hole,
  // its furthest corner about 14 from the centre; the one at (10, 10) is untouched. A smooth fill
  // would bring their ratio close to 0.
  const spread = (left: number, top: number) => {
    const values = Array.from(
      { length: 400 },
      (_, at) => data[((top + Math.floor(at / 20)) * w + left + (at % 20)) * 4]!,
    )
    const mean = values.reduce((sum, value) => sum + value, 0) / 400
    return Math.sqrt(values.reduce((sum, value) => sum + (value - mean) ** 2, 0) / 400)
  }
  expect(spread(70, 50) / spread(10, 10)).toBeGreaterThan(0.8)
  expect(fill()).toEqual(data)
})

test('the joint between two boards goes on through a hole, whatever way they run', () => {
  for (const slope of [0, 0.2]) {
    const boards = (x: number, y: number) => {
      // Height measured across the tilted boards. With a slope of 0.2 the joint at x = 102 is at
      // 64.4, so row 64 is read.
      const line = y - slope * (x - 80)
      // Stays between 125 and 195, while the joint is 40: the limits 90 and 110 tell them apart.
      const wood = 160 + 20 * Math.sin(line * 0.9) + 15 * Math.sin(line * 0.37 + 1)
      return Math.abs(line - 60) < 2 ? 40 : wood
    }
    const data = filledOver(boards, (x, y) => Math.hypot(x - 80, y - 60) < 28)
    for (const x of [58, 70, 80, 92, 102]) {
      const joint = Math.round(60 + slope * (x - 80))
      expect(data[(joint * w + x) * 4]).toBeLessThan(90)
      expect(data[((joint + 8) * w + x) * 4]).toBeGreaterThan(110)
    }
  }
})

test('the edge of a table goes on through a hole, and does not run out', () => {
  const room = (x: number, y: number) => (y < 62 ? 200 - x * 0.4 : 70)
  const data = filledOver(room, (x, y) => Math.hypot(x - 80, y - 60) < 24)
  for (const x of [65, 80, 95]) {
    // Rows 36 to 83. At these columns the wall is 162 to 174 and the table 70, so values between
    // 95 and 130 are a blur of both.
    const column = Array.from({ length: 48 }, (_, y) => data[((y + 36) * w + x) * 4]!)
    expect(column.filter(value => value > 95 && value < 130).length).toBeLessThan(4)
  }
})

test('between two letters the background tells how it goes on', () => {
  const glow = (x: number) => 200 - Math.abs(x - 80)
  const letters = [50, 90].map(x => ({
    x,
    y: 20,
    width: 20,
    height: 80,
    data: new Uint8Array(20 * 80 * 4).fill(255),
  }))
  const isLetter = (x: number, y: number) =>
    letters.some(letter => x >= letter.x && x < letter.x + 20 && y >= 20 && y < 100)
  const data = pictureOf((x, y) => (isLetter(x, y) ? 0 : glow(x)))
  const plate = backgroundOf({ width: w, height: h, data }, letters)!
  // Columns 60 and 100 are under the letters, where 180 is expected; 80 is the peak of 200 in the
  // gap between them.
  for (const x of [60, 80, 100]) expect(Math.abs(plate.data[(60 * w + x) * 4]! - glow(x))).toBeLessThan(8)
})

test('small letters leave what is between them, and an edge goes on behind them', () => {
  const random = chance(3)
  const grain = Array.from({ length: w * h }, () => random() * 40)
  // Strips five pixels wide with gaps of eleven: column 66 is under one, column 74 is in a gap.
  const isLetter = (x: number, y: number) => x >= 16 && x < 144 && x % 16 < 5 && y >= 20 && y < 100
  const hedge = (x: number, y: number) => grain[y * w + x]! + (y < 60 ? 180 : 30)
  const data = pictureOf((x, y) => (isLetter(x, y) ? 0 : hedge(x, y)))
  // The layer is as large as the picture, so only its alpha tells where the letters are.
  const letters = { x: 0, y: 0, width: w, height: h, data: new Uint8Array(w * h * 4) }
  for (let at = 0; at < w * h; at++) if (isLetter(at % w, Math.floor(at / w))) letters.data[at * 4 + 3] = 255
  const plate = backgroundOf({ width: w, height: h, data }, [letters])!
  for (let y = 24; y < 96; y++) {
    // The edge behind the letters may shift a little, so rows 57 to 63 don't count.
    if (Math.abs(y - 60) < 4) continue
    expect(plate.data[(y * w + 74) * 4]).toBe(data[(y * w + 74) * 4])
    expect(plate.data[(y * w + 66) * 4]! > 130).toBe(y < 60)
  }
})

// A hole that is everywhere leaves the source empty, and `fillHole` returns before it writes.
test('without anything to take from, nothing changes', () => {
  expect(
    filledOver(
      () => 0,
      () => true,
    ),
  ).toEqual(pictureOf(() => 0))
  const all = { x: 0, y: 0, width: w, height: h, data: new Uint8Array(w * h * 4).fill(255) }
  expect(backgroundOf(all, [all])).toBeNull()
})
