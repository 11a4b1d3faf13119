/*
 * Tests the pure helpers around a stage, without opening a page: its scale and size, the summary
 * of the fonts that drew its text, and the comparing and shrinking of stills. The stills are real
 * PNGs made and read with sharp.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { stageFonts, stageScale, stageSize } from './stage'
import { looksOther, scaledStill } from './stills'

test.each([
  { picture: [1080, 1920], scale: 1, view: [1080, 1920] },
  { picture: [3840, 2160], scale: 2, view: [1920, 1080] },
  { picture: [1921, 1081], scale: 2, view: [961, 541] }, // the page is half a pixel larger than the view needs
])('a stage for $picture', ({ picture: [width = 0, height = 0], scale, view }) => {
  // 1921 is just over the 1920 that a page may measure, so the scale goes up to 2 and the root
  // becomes 960.5 × 540.5, which the view rounds up.
  expect(stageScale(width, height)).toBe(scale)
  expect(stageSize(width, height, scale)).toEqual({
    root: { width: width / scale, height: height / scale },
    view: { widthPx: view[0], heightPx: view[1] },
  })
})

test('fonts by what really drew the text', () => {
  const face = { family: 'Baloo 2', postscript: 'Baloo2-Bold', custom: true, glyphs: 3 }
  const asked = 'title, "Noto Sans", sans-serif'
  const fonts = stageFonts(
    [
      { text: 'One', asked, faces: [face, { ...face, family: 'Arial', glyphs: 0 }] },
      { text: 'Two', asked, faces: [face] },
    ],
    {
      loaded: ['"Title"'],
      locals: [
        { family: 'noto sans', name: 'NotoSans-Bold' },
        { family: 'x', name: 'X' },
      ],
    },
  )
  // Both texts share face and request and so join into one entry. Arial drew no glyphs and is left
  // out, "Title" matches title without quotes or case, and the local x belongs to no family that
  // was asked for.
  expect(fonts).toEqual([
    {
      families: ['Noto Sans', 'sans-serif'],
      loaded: ['title'],
      locals: ['NotoSans-Bold'],
      postscript: 'Baloo2-Bold',
      family: 'Baloo 2',
      custom: true,
      text: 'OneTwo',
    },
  ])
})

test('what a page tells of its fonts stays small', () => {
  const long = 'x'.repeat(1_000_000)
  const many = Array.from({ length: 3000 }, (_, index) => `name ${index}`)
  const face = (family: string) => ({ family, postscript: 'P', custom: false, glyphs: 1 })
  const use = { text: long, asked: ['a', ...many, long].join(), faces: [long, ...many].map(face) }
  const locals = [long, ...many].map(name => ({ family: 'a', name }))
  const fonts = stageFonts([use, use], { loaded: [long], locals })
  // The face with the overlong name is skipped, so name 0 comes first. Of the locals, the overlong
  // one is dropped before the list is cut to 20.
  expect(fonts[0]).toMatchObject({ family: 'name 0', locals: many.slice(0, 20) })
  // At most 50 faces with 10,000 letters each make about half a million characters, and the second
  // use adds no text to entries that are already full.
  expect(JSON.stringify(fonts).length).toBeLessThan(long.length)
})

test('two pictures are alike with a few slightly different bytes', () => {
  const picture = (count: number, by: number) => ({
    data: new Uint8Array(400).fill(100).fill(100 + by, 0, count),
  })
  const still = picture(0, 0)
  // Both limits are pinned: 24 of 400 bytes may be off by 7 but 25 may not, and being off by 6 is
  // fine even in all of them.
  expect([picture(24, 7), picture(25, 7), picture(400, 6)].map(other => looksOther(still, other))).toEqual([
    ...[false, true, false],
  ])
})

test('stills are small and know where they are visible', async () => {
  const pngOf = (data: Uint8Array, width: number, height: number) =>
    sharp(data, { raw: { width, height, channels: 4 } })
      .png()
      .toBuffer()
  const data = new Uint8Array(1000 * 500 * 4)
  for (let y = 100; y < 300; y++) data.fill(255, (y * 1000 + 500) * 4, (y * 1000 + 750) * 4)
  const { png, box } = await scaledStill(await pngOf(data, 1000, 500))
  // A PNG holds its width at byte 16 and its height at byte 20.
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([720, 360])
  // The box is in fractions of the picture: 500 of 1000 across, and 200 of 500 high. Scaling may
  // blur the edges, hence the tolerance.
  expect(box!.x).toBeCloseTo(0.5, 2)
  expect(box!.height).toBeCloseTo(0.4, 2)
  // An alpha of 12 is so faint that the whole picture counts as invisible.
  expect((await scaledStill(await pngOf(new Uint8Array(64).fill(12), 4, 4))).box).toBeNull()
})
