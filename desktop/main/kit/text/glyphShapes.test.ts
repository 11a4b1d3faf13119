/*
 * Draws words as SVG, turns them into raw RGB pixels and checks the shapes that `glyphs` finds in
 * them. Since it returns one shape for each way of telling letters apart, the tests look either at
 * the last one or for any that fits. Sizes are compared with a precision of -0.5, which allows
 * about 1.6 pixels.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { glyphs } from './glyphShapes'

test('outlined letters that fade from one colour to another are seen whole', async () => {
  const [width, height] = [400, 200]
  const letters = `font-family="DejaVu Sans" font-weight="bold" font-size="90" x="60" y="130"`
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <linearGradient id="ink" x2="0" y2="1"><stop stop-color="#fff36b"/><stop offset="1" stop-color="#ff2a00"/></linearGradient>
    <rect width="400" height="200" fill="#4a7f9c"/>
    <text ${letters} fill="none" stroke="#301000" stroke-width="14" stroke-linejoin="round">HILT</text>
    <text ${letters} fill="url(#ink)">HILT</text></svg>`
  const frame = await sharp(Buffer.from(picture)).removeAlpha().raw().toBuffer()
  const shapes = glyphs(frame, { width, height }, { x: 0.1, y: 0.25, w: 0.75, h: 0.5 })
  const capital = 90 * 0.729
  // The last shape is what differs from the main ink, here the outline, so it holds the whole
  // fill: 65.6 pixels high, from about 64.4 down to the baseline at 130.
  expect(shapes.at(-1)).toMatchObject({
    y: expect.closeTo(130 - capital, -0.5),
    h: expect.closeTo(capital, -0.5),
  })
  // The mean of the gradient is expected: green runs from 243 to 42, so neither end would pass.
  const [red, green, blue] = [1, 3, 5].map(at => Number.parseInt(shapes.at(-1)!.color.slice(at, at + 2), 16))
  expect(red! > 240 && green! > 80 && green! < 200 && blue! < 100).toBe(true)
})

// The background changes at x = 220. Thin letters have the same colour on both sides; the bold
// ones start at 60 and, 203 wide, run across the change.
test.each([
  { what: 'thin letters', text: 'font-size="40"', blur: 0.9, right: '#101820', width: 117 },
  {
    what: 'letters over two colours',
    text: 'font-size="60" font-weight="bold"',
    blur: 0.4,
    right: '#c9993d',
    width: 203,
  },
])('$what are told apart from what is behind them', async ({ text, blur, right, width }) => {
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="400" height="200">
    <rect width="220" height="200" fill="#101820"/><rect x="220" width="180" height="200" fill="${right}"/>
    <text font-family="DejaVu Sans" ${text} x="60" y="130" fill="#2ce1e6">HILTIH</text></svg>`
  const frame = await sharp(Buffer.from(picture)).removeAlpha().blur(blur).raw().toBuffer()
  const shapes = glyphs(frame, { width: 400, height: 200 }, { x: 0.12, y: 0.35, w: 0.76, h: 0.35 })
  expect(shapes.map(({ w }) => w)).toContainEqual(expect.closeTo(width, -0.5))
})
