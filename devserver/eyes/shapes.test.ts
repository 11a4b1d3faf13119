/*
 * Draws small pictures from SVG and runs the shape finder and the colour reader on them. For
 * findShapes, twenty stills stand for a video, and each case maps the number of a still to what is
 * drawn on the plain ground. The letter colours need one picture each.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { colourName, inkOf } from './colours'
import { type Raster, readRaster } from './raster'
import { findShapes } from './shapes'

const drawn = async (shapes: string): Promise<Raster> => {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="144"><rect width="256" height="144" fill="#9a9184"/>${shapes}</svg>`
  return readRaster(await sharp(Buffer.from(svg)).png().toBuffer(), 256)
}

test('a sticker that sways is found from its first still to its last', async () => {
  const star = (turn: number) =>
    `<path transform="translate(190 60) rotate(${turn})" d="M0 -26 7 -8 26 -8 11 4 17 24 0 12 -17 24 -11 4 -26 -8 -7 -8Z" fill="#f48" stroke="#fff" stroke-width="3"/>`
  const stills = await Promise.all(
    Array.from({ length: 20 }, (_, index) =>
      drawn(index > 5 && index < 15 ? star(9 * Math.sin(index * 1.7)) : ''),
    ),
  )
  // Drawn at index 6 to 14. The star reaches 26 pixels left of 190, and 164 / 256 is 0.64.
  expect(findShapes(stills)).toMatchObject([{ first: 6, last: 14, box: { x: expect.closeTo(0.64, 1) } }])
})

const man = (x: number) =>
  `<rect x="${x - 8}" y="56" width="16" height="40" fill="#182030"/><path d="M${x - 5} 56v40m5 0v-40m5 0v40" stroke="#384050" stroke-width="2.5"/>`
const plate = (until: number) => `<rect x="20" y="48" width="${until - 20}" height="24" fill="#1030aa"/>`
test.each([
  {
    name: 'the door that somebody uncovers by walking on',
    // The man hides the door exactly, x 56 to 72, in stills 0 and 1, so it appears at once in
    // still 2.
    at: (still: number) =>
      `<rect x="56" y="56" width="16" height="40" fill="#fff"/>${man(still < 2 ? 64 : 64 + 48 * (still - 1))}`,
  },
  {
    name: 'somebody who stops and waits',
    // He stands at 192 for stills 6 to 8, then shifts by 2 pixels.
    at: (still: number) => man(still < 6 ? 32 * still : still < 9 ? 192 : 194),
  },
  {
    name: 'a hand that reaches in for a moment',
    // It touches the bottom edge, 130 + 14 = 144, and stays for four stills, few enough for
    // passesEdge.
    at: (still: number) =>
      still > 5 && still < 10 ? '<rect y="130" x="30" width="50" height="14" fill="#603020"/>' : '',
  },
  {
    name: 'the end of a plate that grows behind its writing',
    // The end added at still 8 lies beside the writing, so only its rows and the plate's colour
    // tie the two together.
    at: (still: number) => (still > 4 ? plate(still > 7 ? 236 : 140) : ''),
    writing: {
      first: 5,
      last: 19,
      box: { x: 0.1, y: 0.32, width: 0.45, height: 0.22 },
      plate: [16, 48, 170] as const,
    },
  },
])('$name is no sticker', async ({ at, writing }) => {
  const stills = await Promise.all(Array.from({ length: 20 }, (_, still) => drawn(at(still))))
  expect(findShapes(stills, writing && [writing])).toEqual([])
})

test.each([
  { fill: '#70ff30', edge: '#000', name: 'green' },
  { fill: '#e03828', edge: '#fff', name: 'red' },
  { fill: '#fff', edge: '#10204a', name: 'white' },
])('$name letters keep their colour, however heavy their outline is', async ({ fill, edge, name }) => {
  // The stroke is painted first, so the fill stays whole on top of it.
  const text = `<text x="20" y="80" font-family="sans-serif" font-weight="700" font-size="26" fill="${fill}" stroke="${edge}" stroke-width="6" paint-order="stroke">Meet me there</text>`
  const { ink } = inkOf(await drawn(text), { x: 0.07, y: 0.38, width: 0.76, height: 0.24 })
  expect(colourName(ink)).toBe(name)
})
