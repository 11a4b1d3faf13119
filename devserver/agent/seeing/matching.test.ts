/*
 * Checks what is seen in pictures against answers known beforehand. A made-up film paints two
 * blocks over a changing ground, and the functions under test get the same blocks as their words,
 * so the expected times follow from frame numbers. The last test needs no film: it renders three
 * pictures side by side and checks the share that comes back.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { Raster } from '../../eyes/raster'
import type { Film } from './film'
import { judgeDrawing } from './judgeDrawing'
import { seeHighlight } from './letters/seeHighlight'
import { seeSteady } from './motion/seeSteady'

const fps = 25
const size = { widthPx: 40, heightPx: 20 }
const letters = [
  { left: 4, right: 16 },
  { left: 22, right: 36 },
]
/**
 * Goes down the eight rows of a column, 6 to 13, before the next column: with `left` 4, index 9 is
 * column 5 in row 7, so pixel 7 * 40 + 5 = 285.
 */
const pixelsOf = ({ left, right }: (typeof letters)[number]) =>
  Array.from(
    { length: (right - left) * 8 },
    (_, index) => left + (index >> 3) + (6 + (index & 7)) * size.widthPx,
  )

/** Two white words over scenery that is another one in each frame. `seen` tells how much of a word there is. */
function filmOf(
  seen: (frame: number, word: number) => number,
  blue: (frame: number, word: number) => number = () => 255,
) {
  // The small addition keeps a time that is a rounding error short of a frame from falling into
  // the one before.
  const frameAt = (seconds: number) => Math.min(99, Math.max(0, Math.floor(seconds * fps + 0.001)))
  const draw = (frame: number): Raster => {
    const rgb = Buffer.alloc(size.widthPx * size.heightPx * 3)
    // Stays between 40 and 129 and shifts with the frame, so the ground neither holds still nor
    // gets as bright as the words.
    for (let at = 0; at < rgb.length; at++) rgb[at] = 40 + ((at * 7 + frame * 31) % 90)
    for (const [word, place] of letters.entries()) {
      const opacity = seen(frame, word)
      for (const pixel of pixelsOf(place)) {
        for (const [channel, ink] of [255, 255, blue(frame, word)].entries()) {
          const at = pixel * 3 + channel
          rgb[at] = rgb[at]! + (ink - rgb[at]!) * opacity
        }
      }
    }
    return { ...size, rgb }
  }
  // The area asked for is ignored, so a test has to ask for the whole picture or its pixel indexes
  // no longer fit.
  const close = async (seconds: readonly number[]) => seconds.map(one => draw(frameAt(one)))
  return { fps, duration: 4, frameAt, close } as unknown as Film
}

/**
 * `to` itself is left out: frames 20 to 60 show the word, hence a start of 20 / 25 = 0.8 and an
 * end of 61 / 25 = 2.44.
 */
const during = (from: number, to: number) => (frame: number) => (frame >= from && frame < to ? 1 : 0)
test.each([
  {
    name: 'stands still',
    seen: during(20, 61),
    steady: { start: 0.8, end: 2.44, comesAtOnce: true, goesAtOnce: true, isCalm: true },
  },
  {
    name: 'fades in',
    seen: (frame: number) => (frame < 61 ? Math.min(1, Math.max(0, (frame - 15) / 6)) : 0),
    steady: { end: 2.44, comesAtOnce: false, goesAtOnce: true },
  },
  {
    name: 'comes word by word',
    // The second word comes at frame 30, and the expected start of 1.2 is that one, not the 0.8 of
    // the first.
    seen: (frame: number, word: number) => during(20 + word * 10, 61)(frame),
    steady: { start: 1.2, comesAtOnce: false },
  },
  { name: 'blinks', seen: (frame: number) => ((frame >> 3) % 2 === 0 ? 1 : 0), steady: null },
])('what $name over a moving picture is seen to do so, to the frame', async ({ seen, steady }) => {
  const area = { x: 0, y: 0, w: size.widthPx, h: size.heightPx }
  // 1.93 falls into frame 48, where the blinking words are there too, so their absence at that
  // moment cannot explain the null.
  const asked = { area, settled: 1.93, words: letters.map(pixelsOf), from: 0.9, to: 2.4 }
  const found = await seeSteady(filmOf(seen), asked)
  if (steady) expect(found).toMatchObject(steady)
  else expect(found).toBeNull()
})

test('words that take another colour as they are sung are told from words that come one by one', async () => {
  const area = { x: 0, y: 0, w: size.widthPx, h: size.heightPx }
  const yellow = [255, 255, 0] as const
  const look = (film: Film) =>
    seeHighlight(film, area, [letters.map(pixelsOf)], { from: 0.8, to: 2.8, base: yellow })
  const isLate = (frame: number, word: number) => frame >= 30 + word * 15
  // Both were sung already when they were looked at.
  const sung = await look(
    filmOf(
      () => 1,
      (frame, word) => (isLate(frame, word) ? 0 : 255),
    ),
  )
  expect(sung).toMatchObject({ color: '#FFFF00', base: [255, 255, 255], stays: true })
  // Frames 30 and 45 make 1.2 and 1.8; with 0 digits each may be off by less than half a second.
  expect(sung!.at).toEqual([[expect.closeTo(1.2, 0), expect.closeTo(1.8, 0)]])
  expect(
    await look(
      filmOf(
        (frame, word) => (isLate(frame, word) ? 1 : 0),
        () => 0,
      ),
    ),
  ).toBeNull()
})

test('a drawing counts as far as the video has it too', async () => {
  const canvas = { width: 200, height: 100 }
  const badge = (x: number, ground: string, fill = '#ffe14d') =>
    `<rect x="${x}" width="200" height="100" fill="${ground}"/><rect x="${x + 40}" y="30" width="80" height="40" fill="${fill}"/>`
  const shareOf = async (original: string) => {
    const row = `${original}${badge(200, '#347')}${badge(400, '#555')}`
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="100">${row}</svg>`
    const data = await sharp(Buffer.from(svg)).jpeg().toBuffer()
    const json = { times: [{ drawn: { x: 40, y: 30, w: 80, h: 40 } }] }
    return (await judgeDrawing({ json, images: [{ type: 'image/jpeg', data, label: '' }] }, canvas))[0]
  }
  expect(await shareOf(badge(0, '#347'))).toBeGreaterThan(0.97)
  expect(await shareOf(badge(0, '#347', '#2030c0'))).toBe(0)
  // Moved by 40, the badge covers 80 to 160 while the drawing covers 40 to 120, so they share only
  // half.
  expect(await shareOf(badge(40, '#347'))).toBeLessThan(0.5)
  // It lies on something in its own colour, and cannot be seen.
  expect(await shareOf(badge(0, '#ffe14d'))).toBe(0)
})
