/*
 * Checks the way from SVG paths to polygons, from polygons to the share of each pixel they cover,
 * and from a cut-out's alpha back to a frame. The shapes are small enough for the expected points
 * to be worked out by hand.
 */
import { expect, test } from 'vitest'
import type { CutImage } from './areas'
import { filled, frameOf, pointsOf } from './outlines'

const triangle = [
  [0, 0],
  [10, 0],
  [10, 10],
]

// Small letters become tokens but not commands, so their numbers are skipped. The H is no token at
// all: its 5 is left without a partner, which ends the reading.
test.each([
  { path: 'M0 0L10 0L10 10Z', polygons: [triangle] },
  { path: 'M0,0 10,0 1e1,10.0', polygons: [triangle] }, // pairs after M are lines
  { path: 'm0 0l10 0l10 10z', polygons: [] },
  { path: 'M0 0L10 0Z', polygons: [] },
  { path: 'M0 0L10 0L10 10H5Z M1 1', polygons: [triangle] }, // what follows makes no sense, what came before stays
])('$path', ({ path, polygons }) => expect(pointsOf(path)).toEqual(polygons))

test('a curve ends where it says', () => {
  const [[first, ...rest] = []] = pointsOf('M0 0C0 10 10 10 10 0Z')
  expect(first).toEqual([0, 0])
  expect(rest).toHaveLength(24)
  // The twelfth of 24 points is at t = 0.5, where both control points weigh 3/8: 10 * 6/8 = 7.5.
  expect(rest[11]![1]).toBeCloseTo(7.5)
  expect(rest.at(-1)).toEqual([10, 0])
})

test('half a pixel covered counts half', () => {
  const square = (left: number): [number, number][] => [
    [left, 1],
    [left + 2, 1],
    [left + 2, 3],
    [left, 3],
  ]
  const rowOf = (left: number) => [...filled([square(left)], { x: 0, y: 0, w: 5, h: 4 }).subarray(5, 10)]
  expect(rowOf(1)).toEqual([0, 1, 1, 0, 0])
  expect(rowOf(1.5)).toEqual([0, 0.5, 1, 0.5, 0])
})

/** A cut-out of the places marked #. */
function cutOf(scale: number, ...rows: string[]): CutImage {
  const [width, height] = [rows[0]!.length * scale, rows.length * scale]
  const data = new Uint8Array(width * height * 4)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++)
      if (rows[Math.floor(y / scale)]![Math.floor(x / scale)] === '#') data[(y * width + x) * 4 + 3] = 255
  }
  return { x: 100, y: 0, width, height, data }
}

test('a frame follows the rim of one piece, and goes around several', () => {
  const bay = cutOf(20, '###', '#..', '###')
  // The inner corner of the dent, at 20, 40 in the cut-out, moved by its x of 100.
  expect(frameOf(bay, { alongRim: true })).toContainEqual([120, 40])
  expect(frameOf(bay, { alongRim: false })).toHaveLength(4)
  const apart = cutOf(20, '#..', '...', '..#')
  // The walk goes round the first piece only, 20 of 60 pixels wide, so the hull is taken instead.
  const frame = frameOf(apart, { alongRim: true })
  expect(frame).toHaveLength(6)
  expect(frame).toContainEqual([160, 60])
  expect(frameOf(cutOf(1, '.'), { alongRim: true })).toHaveLength(4)
})
