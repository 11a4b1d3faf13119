/*
 * Checks the finding of letters as a whole and its geometry in parts. The first test draws a
 * sample picture, reads and cuts it in a temporary folder, and only then asks for fonts, since the
 * letters are taken from the files the cutting leaves there. The other tests build small pictures
 * or ink grids by hand, so that the expected places follow from the numbers in them.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { repoDir } from '../../../../tools/build'
import { openSamples } from '../../../../tools/samplePictures'
import type { CutImage } from '../pictures/areas'
import { cutPicture } from '../pictures/cutPicture'
import type { Outline } from '../pictures/elementFolder'
import { readPicture } from '../pictures/readPicture'
import { at, mapOf } from '../pictures/squareMap'
import { cutsOf } from './letterCuts'
import { FINE, linesOf, TALL } from './letterLines'
import { lettersOf } from './lettersOf'
import { unbent } from './unbent'

let home: string
let samples: Awaited<ReturnType<typeof openSamples>>
beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'letters-'))
  samples = await openSamples()
})
// The samples are closed before the folder into which they were drawn is removed.
afterAll(async () => {
  await samples.close()
  rmSync(home, { recursive: true, force: true })
})

test('words on an arc, on a slope and seen from the side have their fonts found', async () => {
  const { file, elements } = await samples.draw('bent', home, 0.5)
  const dir = join(home, 'elements')
  await readPicture({ file, dir, longest: 100 })
  await cutPicture({ dir, elements, alone: true })
  const damaged = join(home, 'damaged.ttf')
  writeFileSync(damaged, 'no font')
  const names = [
    'Poppins-SemiBold',
    'Baloo2-ExtraBold',
    'Anton-Regular',
    'DMSerifDisplay-Regular',
    'Poppins-ExtraBold',
  ]
  const files = names.map(name => ({ file: join(repoDir, 'shared/fonts', `${name}.ttf`) }))
  // Two fonts that cannot be used stand in front: the search must get past them, and their places
  // still count. This is why 2 is taken off the font's index below.
  const fonts = [{ file: damaged }, { local: 'No "Such" Font' }, ...files]

  // E9 repeats E1 but has an `of`, so it must be missing from the answer.
  const found = await lettersOf({
    dir,
    elements: [...elements, { ...elements[0]!, id: 'E9', of: ['E1'] }],
    fonts,
  })
  expect(found.map(({ id, fits }) => [id, names[fits[0]!.font - 2]])).toEqual([
    ['E1', 'Anton-Regular'],
    ['E2', 'DMSerifDisplay-Regular'],
    ['E3', 'Poppins-ExtraBold'],
  ])
  const [arc, slope] = found
  expect(arc).toMatchObject({ color: '#c2372e', colorBottom: '#c2372e' })
  expect(arc!.words[0]).toMatchObject({ align: 'fill', lines: [{ text: 'SUMMER CAMP' }] })
  // Eight letters have seven gaps, with one cut for each.
  expect(slope!.words[0]!.lines[0]!.cuts).toHaveLength('Lakeside'.length - 1)
  expect(await lettersOf({ dir, elements, fonts: [] })).toEqual([])
})

test('lines are told apart where nothing touches', () => {
  const quad: Outline = [
    [0, 0],
    [100, 0],
    [100, 100],
    [0, 100],
  ]
  const cutOf = (...rows: [from: number, to: number][]): CutImage => {
    const data = new Uint8Array(100 * 100 * 4)
    for (const [from, to] of rows) data.fill(255, from * 400, to * 400)
    return { x: 0, y: 0, width: 100, height: 100, data }
  }
  const target = { id: 'E1', texts: ['a', 'b'], quad }
  // The gaps are 20 and 3 rows high. Two texts need one cut, so the wider gap wins and its middle,
  // row 50, parts the lines at 0.5.
  const lines = linesOf({ ...target, cut: cutOf([0, 40], [60, 70], [73, 100]) })
  expect(lines?.map(({ y }) => y.map(value => Math.round(value * 10)))).toEqual([
    [0, 5],
    [5, 10],
  ])
  // Without an empty row there is nowhere to cut. In the next case the corners lie on one
  // diagonal, so the square cannot be mapped back.
  expect(linesOf({ ...target, cut: cutOf([0, 100]) })).toBeNull()
  expect(linesOf({ ...target, quad: quad.map(([x]) => [x, x]), cut: cutOf([0, 40], [60, 100]) })).toBeNull()
})

test.each([
  ['an arch', -1],
  ['a smile', 1],
])('words on %s stand in a row again, heads up', (_, side) => {
  const [width, height] = [300, 200]
  const data = new Uint8Array(width * height * 4)
  for (let at = 0; at < width * height; at++) {
    // The circle's centre lies at row 190 for the arch and at row 10 for the smile. Turning y by
    // the side puts angle 0 at the middle of the words in both.
    const [x, y] = [(at % width) - 150, side * (Math.floor(at / width) - (side < 0 ? 190 : 10))]
    const [away, angle] = [Math.hypot(x, y), Math.atan2(x, y)]
    // Feet all along, and no heads in the middle.
    const isFoot = side < 0 ? away < 160 : away > 160
    if (away > 140 && away < 180 && Math.abs(angle) < 0.8 && (isFoot || Math.abs(angle) > 0.05))
      data[at * 4 + 3] = 255
  }
  const quad: Outline = [
    [0, 0],
    [width, 0],
    [width, height],
    [0, height],
  ]
  const { cut } = unbent({ id: 'E1', texts: ['L'], quad, cut: { x: 0, y: 0, width, height, data } })!
  // The ring runs from radius 140 to 180, so it is 40 high; 1.6 radians along its middle radius of
  // 160 make it 256 wide. Negative digits widen the tolerance to about 5 and 16 pixels.
  expect(cut.height).toBeCloseTo(40, -1)
  expect(cut.width).toBeCloseTo(1.6 * 160, -1.5)
  const alphaAt = (x: number, y: number) =>
    cut.data[(Math.round(y * cut.height) * cut.width + Math.round(x * cut.width)) * 4 + 3]
  // The hole among the heads must show up at the upper middle. Were the row upside down, it would
  // be at the lower middle instead.
  expect([alphaAt(0.1, 0.2), alphaAt(0.5, 0.2), alphaAt(0.5, 0.8), alphaAt(0.9, 0.8)]).toEqual([
    255, 0, 255, 255,
  ])
})

test('a cut goes around the foot of a letter', () => {
  const fine = new Uint8Array(FINE * TALL)
  // The left letter reaches under the right one.
  for (let row = 0; row < TALL; row++) {
    // The free columns are 460 to 479 in the upper half and 500 to 519 in the lower one. They
    // share no column, so a straight cut would always cross ink.
    const end = row < 48 ? 460 : 500
    fine.fill(1, row * FINE, row * FINE + end)
    fine.fill(1, row * FINE + end + 20, (row + 1) * FINE)
  }
  const [way] = cutsOf(fine, [[0.5, 0.05]])
  expect(way).toHaveLength(25)
  // Place 3 is row 12 and place 21 is row 83, both well away from the bend at row 48.
  expect(Math.abs(way![3]! * FINE - 470)).toBeLessThan(10)
  expect(Math.abs(way![21]! * FINE - 510)).toBeLessThan(10)
})

test('a square seen from the side keeps its corners', () => {
  const quad: Outline = [
    [10, 20],
    [90, 5],
    [80, 70],
    [0, 60],
  ]
  const map = mapOf(quad)!
  // The unit square is walked clockwise from its first corner, in the order of the quad.
  const corners = [at(map, 0, 0), at(map, 1, 0), at(map, 1, 1), at(map, 0, 1)]
  for (const [index, [x, y]] of corners.entries()) {
    expect(x).toBeCloseTo(quad[index]![0])
    expect(y).toBeCloseTo(quad[index]![1])
  }
})
