/*
 * Draws six dark rings on grey and checks whether paintCover counts what a ring encloses as
 * covered. The same pixels are looked at in both cases, and only the other rings differ.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { paintCover } from './paintCover'
import { readRgba } from './pictureFiles'

const [width, height] = [240, 60]
const circles = (count: number, more: string) =>
  Array.from(
    { length: count },
    (_, at) => `<circle cx="${30 + at * 36}" cy="30" r="12" fill="none" ${more}/>`,
  )

test.each([
  { what: 'rims around white letters are filled', open: 0, isFilled: true },
  { what: 'an O among open letters is not', open: 5, isFilled: false },
])('$what', async ({ open, isFilled }) => {
  // Each C is an O with a gap.
  const gaps = Array.from(
    { length: open },
    (_, at) => `<rect x="${66 + at * 36}" y="25" width="14" height="10" fill="#b4b8bc"/>`,
  )
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="240" height="60" fill="#b4b8bc"/>${circles(6, 'stroke="#151515" stroke-width="4"').join('')}${gaps.join('')}</svg>`
  const picture = await readRgba(sharp(Buffer.from(svg)))
  const all = new Uint8Array(width * height).fill(1)
  const area = { x: 0, y: 0, w: width, h: height }
  // Lighter than the grey drawn, by about 23 in `apart`: were it within NEAR, the enclosed grey
  // would pass for background and stay unfilled.
  const back = new Float32Array(width * height * 3).fill(207)
  const element = { words: true, solid: false }
  const { alpha } = paintCover(picture, { element, rect: area, area, back, free: all, mine: all })
  expect(alpha[30 * width + 30]! > 0.5).toBe(isFilled)
  expect(alpha[30 * width + 18]).toBeGreaterThan(0.9)
})
