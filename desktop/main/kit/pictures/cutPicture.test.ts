/*
 * Draws small SVG scenes of 480 by 360 whose pixels are known in advance, cuts elements out of
 * them and compares single pixels, sizes and positions with what was drawn. Some tests take the
 * whole way through a folder: a drawing is saved, read in, cut, and then judged by the images and
 * the places that were written. Others hand pixels straight to a cutter and look at the cut-out in
 * memory. Scenes are drawn in pixels, while elements are described in fractions of the picture, so
 * the helpers convert between the two. All folders lie in one temporary directory, which goes away
 * at the end.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, expect, test } from 'vitest'
import type { PictureElement } from '../../../../shared/server/finder'
import type { SubjectMask } from './areas'
import { composePicture } from './composePicture'
import { cutPicture } from './cutPicture'
import { createCutter } from './cutter'
import type { ElementCuts, Outline } from './elementFolder'
import { hiddenPicture } from './hiddenPicture'
import { readRgba } from './pictureFiles'
import { readAround } from './readAround'
import { readPicture } from './readPicture'

const home = mkdtempSync(join(tmpdir(), 'cut-'))
afterAll(() => rmSync(home, { recursive: true, force: true }))

const [width, height] = [480, 360]
const draw = (shapes: string) =>
  sharp(
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${shapes}</svg>`,
    ),
  )

type Place = [x: number, y: number, w: number, h: number]
/**
 * The colour changes along the diagonal, so a background made of one flat colour would not give
 * this picture again.
 */
const SKY = `<linearGradient id="sky" x2="1" y2="1"><stop stop-color="#fc8"/><stop offset="1" stop-color="#e48"/></linearGradient>
  <rect width="480" height="360" fill="url(#sky)"/>`

/**
 * Takes the place in pixels and divides it by the size of the picture: x 180 becomes 0.375.
 * Whatever stands in `more` wins over the defaults, which is how a test gives a round outline,
 * sets `solid` to false or makes a group with `of`. An outline given that way must already be in
 * fractions.
 */
function element(id: string, [x, y, w, h]: Place, more: Partial<PictureElement> = {}): PictureElement {
  const box = { x: x / width, y: y / height, width: w / width, height: h / height }
  const corners: Outline = [
    [x, y],
    [x + w, y],
    [x + w, y + h],
    [x, y + h],
  ]
  const outline = corners.map(([x, y]): Outline[0] => [x / width, y / height])
  return { id, kind: 'other', title: id, text: null, solid: true, box, outline, ...more }
}
/**
 * 24 points, 15 degrees apart, already divided by the size of the picture, so the result can go
 * into `more` as it is.
 */
const round = (cx: number, cy: number, r: number): Outline =>
  Array.from({ length: 24 }, (_, i) => [
    (cx + r * Math.cos((i * Math.PI) / 12)) / width,
    (cy + r * Math.sin((i * Math.PI) / 12)) / height,
  ])

/**
 * The folder is named after the picture and is handed back with what was read, because cutting and
 * the checks need it. With `longest` at 300, the copy in `sent.jpg` becomes smaller than the
 * drawing.
 */
async function read(name: string, file = join(home, `${name}.png`)) {
  const dir = join(home, name)
  return { dir, ...(await readPicture({ file, dir, longest: 300 })) }
}
const cutsIn = (dir: string): ElementCuts => JSON.parse(readFileSync(join(dir, 'cuts.json'), 'utf8'))

test('what is cut out gives the picture again, and a panel is whole under what lies on it', async () => {
  const panel = '<rect x="180" y="170" width="240" height="140" rx="14" fill="#246"/>'
  const bars = '<path d="M40 60H140V80H100V150H80V80H40Z" fill="#fff"/>'
  const ball = '<circle cx="300" cy="240" r="40" fill="#fd3"/>'
  const name = '50%d off' // neither a pattern nor a series
  await draw(SKY + bars + panel + ball).toFile(join(home, `${name}.png`))
  const { dir } = await read(name)
  // The order matters. E7 stands before its member E8 and is composed when E8 has no place yet,
  // while E8 finds E1 already cut.
  const elements = [
    element('E1', [40, 60, 100, 90], { solid: false, text: 'T' }),
    element('E7', [0, 0, 480, 360], { of: ['E2', 'E3', 'E8'] }),
    element('E2', [180, 170, 240, 140]),
    element('E3', [260, 200, 80, 80], { outline: round(300, 240, 40) }),
    element('E8', [0, 0, 480, 360], { of: ['E1'] }),
    element('E9', [20, 300, 40, 40], { solid: false }), // there is nothing
  ]
  await readAround({ dir, elements })
  // Six are E1, E2, E3, the two groups and the background E0. E9 has an entry, but it is null and
  // does not count.
  expect(await cutPicture({ dir, elements })).toEqual({ cut: 6, background: true })
  const { cuts } = cutsIn(dir)
  expect(cuts.E9).toBeNull()
  // Its member E8 comes later, and was not there yet.
  expect(cuts.E7!.x).toBeGreaterThan(150)

  // Laid from back to front at the places in `cuts.json`: the background, the letters, the panel,
  // then the ball on the panel.
  const layers = ['E0', 'E1', 'E2', 'E3'].map(id => ({
    input: join(dir, `cut-${id}.png`),
    left: cuts[id]!.x,
    top: cuts[id]!.y,
  }))
  const empty = sharp({ create: { width, height, channels: 4, background: '#0000' } })
  const again = await readRgba(empty.composite(layers))
  const picture = await readRgba(join(dir, 'picture.png'))
  // Compares channel by channel and lets soft edges differ a little: a value counts as off from 13
  // upwards, and fewer than 0.2% of the 691,200 values may be off.
  const off = picture.data.filter((value, at) => Math.abs(value - again.data[at]!) > 12)
  expect(off.length / picture.data.length).toBeLessThan(0.002)

  const under = await readRgba(join(dir, 'cut-E2.png'))
  // The centre of the ball, 300 and 240 in the picture, moved into the panel's own image and
  // multiplied by four bytes a pixel. The picture shows yellow there, so the panel's blue must
  // have been filled in.
  const middle = ((240 - cuts.E2!.y) * under.width + 300 - cuts.E2!.x) * 4
  expect([...under.data.subarray(middle, middle + 4)]).toEqual([0x22, 0x44, 0x66, 255])

  // Cutting the same folder again with `alone` leaves the background out, so five remain and E0
  // has no key at all, not even a null.
  expect(await cutPicture({ dir, elements, alone: true })).toEqual({ cut: 5, background: false })
  expect(cutsIn(dir).cuts).not.toHaveProperty('E0')
})

test('a photo is cut along its sides, and a panel goes on under what hides its corner', async () => {
  // Five lightnesses from 55% to 87% alternate over the tiles. `grey(0, 0)` is the darkest, and
  // the border of the photo uses it again.
  const grey = (x: number, y: number) => `hsl(40 30% ${55 + ((x * 7 + y * 13) % 5) * 8}%)`
  const tiles = Array.from({ length: 48 * 36 }, (_, at) => [at % 48, Math.floor(at / 48)] as const)
  const wall = tiles.map(
    ([x, y]) => `<rect x="${x * 10}" y="${y * 10}" width="10" height="10" fill="${grey(x, y)}"/>`,
  )
  // Its border has a colour that the wall has, too.
  const photo = `<rect x="40" y="50" width="160" height="120" fill="${grey(0, 0)}"/><rect x="52" y="62" width="136" height="96" fill="#247"/>`
  const panel =
    '<rect x="230" y="160" width="180" height="130" rx="24" fill="#163"/><circle cx="400" cy="280" r="45" fill="#e52"/>'
  const card = '<rect x="40" y="220" width="150" height="100" rx="20" fill="#123"/>'
  await draw(wall.join('') + photo + panel + card).toFile(join(home, 'photo.png'))
  const { dir } = await read('photo')
  // A quarter of a circle with radius 24, in five points 22.5 degrees apart. As y grows downwards,
  // starting at 180 leads from the left side up to the top, and the four calls go round the panel
  // clockwise.
  const bend = (cx: number, cy: number, from: number) =>
    [0, 1, 2, 3, 4].map((i): Outline[0] => {
      const angle = ((from + i * 22.5) * Math.PI) / 180
      return [(cx + 24 * Math.cos(angle)) / width, (cy + 24 * Math.sin(angle)) / height]
    })
  const rounded = [
    ...bend(254, 184, 180),
    ...bend(386, 184, 270),
    ...bend(386, 266, 0),
    ...bend(254, 266, 90),
  ]
  // E1 is described one to two pixels beside the photo, whose sides are at 40, 50, 200 and 170.
  // The cut-out has to find the drawn sides, not repeat the outline.
  const elements = [
    element('E1', [42, 48, 157, 123]),
    element('E2', [230, 160, 180, 130], { outline: rounded }),
    element('E3', [355, 235, 90, 90], { outline: round(400, 280, 45) }),
    element('E4', [40, 220, 150, 100]), // drawn with round corners
  ]
  await cutPicture({ dir, elements, alone: true })
  const { E1, E2 } = cutsIn(dir).cuts
  expect([E1!.x, E1!.y, E1!.width, E1!.height]).toEqual([40, 50, 160, 120])
  const under = await readRgba(join(dir, 'cut-E2.png'))
  // The point 392, 278 lies within the round corner of the panel but under the orange circle, so
  // its green can only come from filling in.
  const pixel = ((278 - E2!.y) * under.width + 392 - E2!.x) * 4
  expect([...under.data.subarray(pixel, pixel + 4)]).toEqual([0x11, 0x66, 0x33, 255])
  const card4 = await readRgba(join(dir, 'cut-E4.png'))
  // The outline of E4 has square corners. The first pixel must be clear all the same, and the
  // middle must stay opaque.
  expect([card4.data[3], card4.data[(50 * card4.width + 75) * 4 + 3]]).toEqual([0, 255])
})

test('a pale thing that was drawn around closely takes nothing of a wall in its colours', async () => {
  const wall = Array.from(
    { length: 12 },
    (_, at) => `<rect x="${at * 40}" width="20" height="360" fill="#e9e4d8"/>`,
  )
  // The outer ring differs from the pale stripes of the wall by three in each channel, so colour
  // alone hardly tells them apart.
  const thing =
    '<circle cx="240" cy="180" r="100" fill="#ece7db"/><circle cx="240" cy="180" r="70" fill="#c9b48c"/>'
  const picture = await readRgba(
    draw(`<rect width="480" height="360" fill="#a8683c"/>${wall.join('')}${thing}`),
  )
  const outline = Array.from({ length: 48 }, (_, i): Outline[0] => [
    (240 + 100 * Math.cos((i * Math.PI) / 24)) / width,
    (180 + 100 * Math.sin((i * Math.PI) / 24)) / height,
  ])
  const box = { x: 140 / width, y: 80 / height, width: 200 / width, height: 200 / height }
  const element = { id: 'E1', words: false, solid: true, box, outline }
  const cut = createCutter({ picture, elements: [element], whole: [], around: {} }).cut('E1')!
  // Counts pixels that are more than half opaque. A circle with radius 100 has about 31,416, and
  // the cut-out may differ from that by less than 12%.
  const covered = cut.data.filter((value, at) => at % 4 === 3 && value > 127).length
  expect(Math.abs(covered / (Math.PI * 100 ** 2) - 1)).toBeLessThan(0.12)
})

test('letters with a rim are completed under a sticker, and the rim goes on around them', async () => {
  const bars = [60, 140, 220, 300, 380].map(x => `M${x} 100h40v140h-40z`).join('')
  // The stroke is painted first and the fill covers its inner half, so of 16 pixels a rim of 8
  // remains around each letter.
  const words = `<path d="${bars}" fill="#fff" stroke="#111" stroke-width="16" paint-order="stroke" stroke-linejoin="round"/>`
  const picture = await readRgba(draw(`${SKY}${words}<circle cx="240" cy="180" r="36" fill="#26a"/>`))
  const elements = [
    { ...element('E1', [60, 100, 360, 140], { solid: false }), words: true },
    { ...element('E2', [204, 144, 72, 72], { outline: round(240, 180, 36) }), words: false },
  ].map(({ id, words, solid = false, box, outline }) => ({ id, words, solid, box, outline }))
  const { cut, hidden } = createCutter({ picture, elements, whole: [], around: {} })
  expect(hidden('E1')).toMatchObject({ dark: false })
  // Stands for the piece that completes the middle letter. It is given in pixels here, as `cut`
  // expects, not in fractions.
  const bar: Outline = [
    [220, 100],
    [260, 100],
    [260, 240],
    [220, 240],
  ]
  const { x, y, width: w, data } = cut('E1', [bar])!
  const pixelAt = (column: number) => [
    ...data.subarray(((180 - y) * w + column - x) * 4, ((180 - y) * w + column - x) * 4 + 4),
  ]
  // All three columns lie under the sticker in row 180. 240 is inside the letter, which ends at
  // 260; 264 is in its rim, which ends at 268; 274 is past the rim and must be clear.
  expect([240, 264, 274].map(pixelAt)).toEqual([
    [255, 255, 255, 255],
    [17, 17, 17, 255],
    expect.arrayContaining([0]),
  ])
})

test('thin words come off a small sign without its ground and its frame', async () => {
  // Each letter is 14 wide and 21 high with strokes of 3 pixels, in the very colour of the sign's
  // frame.
  const letters = [120, 150, 180, 210].flatMap(y =>
    [170, 188, 206, 224, 242, 260, 278, 296].map(x => `M${x} ${y}h14v3h-11v7h8v3h-8v8h-3z`),
  )
  const sign = `<rect x="154" y="104" width="172" height="142" rx="8" fill="#2a2440"/><rect x="159" y="109" width="162" height="132" rx="5" fill="#b7c7d6"/>`
  const picture = await readRgba(draw(`${SKY}${sign}<path d="${letters.join('')}" fill="#2a2440"/>`))
  // The box starts at 156, in the middle of the frame that reaches from 154 to 159, so part of the
  // frame is inside the place that is searched.
  const { id, box, outline } = element('E1', [156, 106, 168, 138])
  const elements = [{ id, box, outline, words: true, solid: false }]
  const { x, y, width: w, data } = createCutter({ picture, elements, whole: [], around: {} }).cut('E1')!
  // The first letter starts exactly there. A remnant of the frame would move the corner to the
  // left or upwards.
  expect([x, y]).toEqual([170, 120])
  const alphaAt = (column: number, row: number) => data[((row - y) * w + column - x) * 4 + 3]!
  // The stem and the upper bar of the first letter are opaque; the gap between its bars and the
  // gap to the next letter are clear.
  expect([alphaAt(171, 130), alphaAt(180, 121), alphaAt(180, 126), alphaAt(186, 140)]).toEqual([
    255, 255, 0, 0,
  ])
})

test('a sticker keeps its white rim where it meets that of another', async () => {
  // Radius 110 with a coloured disc of 96 leaves a white rim of 14. The two stickers overlap
  // between 230 and 250, where white lies on white.
  const sticker = (x: number, color: string) =>
    `<circle cx="${x}" cy="180" r="110" fill="#fff"/><circle cx="${x}" cy="180" r="96" fill="${color}"/>`
  const picture = await readRgba(draw(SKY + sticker(140, '#26a') + sticker(340, '#163')))
  const elements = [140, 340].map((x, index) => {
    const box = { x: (x - 110) / width, y: 70 / height, width: 220 / width, height: 220 / height }
    return { id: `E${index + 1}`, words: false, solid: true, box, outline: round(x, 180, 110) }
  })
  const cut = createCutter({ picture, elements, whole: [], around: {} }).cut('E2')!
  const alphaAt = (x: number, y: number) => cut.data[((y - cut.y) * cut.width + x - cut.x) * 4 + 3]
  // Column 236 is 104 from the centre of the right sticker, within its rim, and 96 from that of
  // the left one, within that rim too.
  const onRim = [160, 170, 180, 190, 200].map(y => alphaAt(236, y))
  expect(onRim).toEqual([255, 255, 255, 255, 255])
  // The right sticker begins at 230, so a cut-out that starts at 226 or before has taken some of
  // its neighbour.
  expect(cut.x).toBeGreaterThan(226)
})

test('a print with a border goes on under a sticker that lies over its corner', async () => {
  const stripes = Array.from(
    { length: 20 },
    (_, at) => `<rect x="${70 + at * 12}" y="70" width="6" height="160" fill="#a52"/>`,
  )
  const print = `<rect x="60" y="60" width="260" height="180" fill="#fff"/><rect x="70" y="70" width="240" height="160" fill="#fc4"/>${stripes.join('')}`
  const picture = await readRgba(draw(`${SKY}${print}<circle cx="310" cy="230" r="50" fill="#26a"/>`))
  const elements = [
    element('E1', [60, 60, 260, 180]),
    element('E2', [260, 180, 100, 100], { outline: round(310, 230, 50) }),
  ]
  const asked = elements.map(({ id, box, outline }) => ({ id, box, outline, words: false, solid: true }))
  const cut = createCutter({ picture, elements: asked, whole: [], around: {} }).cut('E1')!
  const pixelAt = (x: number, y: number) => [
    ...cut.data.subarray(((y - cut.y) * cut.width + x - cut.x) * 4).subarray(0, 4),
  ]
  // Covered points on the right border, on the lower border and in the corner where both meet. All
  // must be white, not the colour of the stripes beside them.
  expect([pixelAt(315, 200), pixelAt(290, 235), pixelAt(316, 236)]).toEqual(
    Array(3).fill([255, 255, 255, 255]),
  )
  // Inside the border the print has a blue value of 0x44 or its stripes 0x22. The sticker's 0xaa
  // or the white of the border would exceed the limit.
  expect(pixelAt(290, 210)[2]).toBeLessThan(120)
})

test('a covered word is shown to the server, and comes back whole', async () => {
  const bar = '<rect x="40" y="150" width="400" height="50" fill="#fff"/>'
  const ball = '<circle cx="240" cy="175" r="60" fill="#163"/>'
  await draw(SKY + bar + ball).toFile(join(home, 'covered.png'))
  const { dir } = await read('covered')
  const elements = [
    element('E1', [40, 150, 400, 50], { solid: false, text: '—' }),
    element('E2', [180, 115, 120, 120], { outline: round(240, 175, 60) }),
  ]
  const [hidden, ...others] = await hiddenPicture({ dir, elements })
  expect(others).toEqual([])
  expect(hidden).toMatchObject({ id: 'E1', text: '—', width: 1400 })
  expect(await sharp(hidden!.files[1]).metadata()).toMatchObject({ width: 1400, height: hidden!.height })

  // The server's pieces seldom meet exactly.
  const halves = ['M833 4167L9167 4167L9167 4778L833 4778Z', 'M833 4917L9167 4917L9167 5556L833 5556Z']
  // The pieces count in ten-thousandths of the picture: 4778 of 360 is row 172 and 4917 is row
  // 177. That leaves a gap of about five rows, and row 175, which is checked below, runs through
  // it.
  await cutPicture({ dir, elements, pieces: { E1: halves } })
  const cut = await readRgba(join(dir, 'cut-E1.png'))
  const { x, y } = cutsIn(dir).cuts.E1!
  const alphaAt = (px: number) => cut.data[((175 - y) * cut.width + px - x) * 4 + 3]!
  // Under the rim of what lies in front it goes on; deeper nobody ever looks.
  expect([100, 182, 240, 298, 400].map(alphaAt)).toEqual([255, 255, 255, 255, 255])
})

test('pictures stand upright, keep what is clear, and nothing remains of one that is covered whole', async () => {
  await draw('<rect width="240" height="360" fill="red"/>').png().toFile(join(home, 'clear.png'))
  const { dir, ...clear } = await read('clear')
  // The right half of this drawing is clear. The size is that of the original, while the copy that
  // is sent is scaled to 300 by 225.
  expect(clear).toEqual({ width, height, words: [], subjects: 0 })
  const sent = await readRgba(join(dir, 'sent.jpg'))
  expect([sent.width, sent.height]).toEqual([300, 225])
  // Column 250 of 300 is column 400 of the picture, in the clear half. A JPEG has no transparency,
  // so grey of about 128 is expected there.
  expect(sent.data[(100 * 300 + 250) * 4]).toBeCloseTo(128, -1)
  expect(await cutPicture({ dir, elements: [element('E1', [0, 0, 240, 360])] })).toMatchObject({
    background: false,
  })
  // The element takes all that was visible, so the background is null. The key exists, unlike
  // after a cut with `alone`.
  expect(cutsIn(dir).cuts.E0).toBeNull()

  const turned = join(home, 'turned.jpg')
  // Orientation 6 means a quarter turn, so width and height change places on reading.
  await draw(SKY).flatten().withMetadata({ orientation: 6 }).jpeg().toFile(turned)
  expect(await read('turned', turned)).toMatchObject({ width: 360, height: 480 })

  const target = join(home, 'none.png')
  expect(await composePicture({ width: 9, height: 9, layers: [], target })).toBeNull()
  expect(existsSync(target)).toBe(false)
})

test('a subject that the system found is the cut-out, and what is no element takes words away', async () => {
  const picture = await readRgba(
    draw(
      `${SKY}<rect x="60" y="160" width="360" height="30" fill="#fff"/><circle cx="150" cy="175" r="50" fill="#26a"/>`,
    ),
  )
  const maskOf = async (shape: string): Promise<SubjectMask> => {
    // Keeps each fourth byte, the alpha, so the drawn shape becomes a mask with one byte a pixel.
    const { data } = await readRgba(draw(shape))
    return { x: 0, y: 0, width, height, data: data.filter((_, at) => at % 4 === 3) }
  }
  const ball = await maskOf('<circle cx="150" cy="175" r="50"/>')
  // The hand exists only as a mask and is not drawn. No element lies at its place, so it can only
  // take something away from others.
  const hand = await maskOf('<rect x="330" y="100" width="60" height="160"/>')
  const elements = [
    { id: 'E1', words: true, solid: false, box: { x: 0.125, y: 0.444, width: 0.75, height: 0.084 } },
    { id: 'E2', words: false, solid: true, box: { x: 0.208, y: 0.347, width: 0.209, height: 0.278 } },
  ]
  const cutter = createCutter({ picture, elements, whole: [ball, hand], around: {} })
  const cut = cutter.cut('E2')!
  // The exact bounds of the circle, although the box of E2 is rounded to thousandths.
  expect([cut.x, cut.y, cut.width, cut.height]).toEqual([100, 125, 100, 100])
  const word = cutter.cut('E1')!
  const alphaAt = (x: number) => word.data[((175 - word.y) * word.width + x - word.x) * 4 + 3]
  // At 360 the word lies under the hand and is gone; at 260 nothing covers it.
  expect([alphaAt(260), alphaAt(360)]).toEqual([255, 0])
  expect([cutter.cut('E5'), cutter.hidden('E5')]).toEqual([null, null])
})
