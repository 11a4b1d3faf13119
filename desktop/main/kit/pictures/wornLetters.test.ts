/*
 * Draws three letters with known rims, shadows or glows on a made-up photo, cuts them out, and
 * checks what they are said to wear and which pixels they cover. Each test makes its picture in a
 * folder of its own, reads it into a subfolder, cuts there, and then takes the results from
 * `cuts.json` and the cut files. The truth is the same letters drawn without a ground, cropped to
 * the cut. The last test also puts the layers together again and compares them with the picture.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { readJson } from '../../base/jsonFiles'
import { composePicture, cutFile, lettersFile } from './composePicture'
import { cutPicture } from './cutPicture'
import type { ElementCuts } from './elementFolder'
import { readGrey, readRgba } from './pictureFiles'
import { readPicture } from './readPicture'

// H, L and E of straight strokes, so that no font is needed.
const LETTERS =
  'M60 60h16v32h24v-32h16v80h-16v-32h-24v32h-16zM140 60h16v64h34v16h-50zM210 60h50v16h-34v16h26v16h-26v16h34v16h-50z'
/** Colours and lines that come and go, as in a photo. */
const GROUND = `<filter id="soft"><feGaussianBlur stdDeviation="4"/></filter><filter id="f"><feTurbulence baseFrequency=".03" numOctaves="4" seed="4"/><feColorMatrix values="1 0 0 0 0 0 1 0 0 0 0 0 1 0 0 0 0 0 0 1"/></filter><rect width="320" height="200" filter="url(#f)"/>`
/**
 * A filter can be used where the shapes define it: `#soft` comes with `GROUND`, so shapes that
 * need it must be drawn together with that.
 */
const drawing = (shapes: string) =>
  sharp(Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="320" height="200">${shapes}</svg>`))
/**
 * A stroke lies half inside the letter, so a fill drawn over it leaves half its width to be seen
 * as a rim. Rounded joins keep that rim equally wide around corners.
 */
const drawn = (look: string) => `<path d="${LETTERS}" stroke-linejoin="round" ${look}/>`

/**
 * Takes corners in pixels and gives parts of the picture: 50, 50, 270, 150 becomes x 0.15625, y
 * 0.25, width 0.6875 and height 0.5. The outline goes round from the top left by way of the top
 * right.
 */
function elementAt(id: string, [left, top, right, bottom]: [number, number, number, number]) {
  const [x, y, width, height] = [left / 320, top / 200, (right - left) / 320, (bottom - top) / 200]
  const outline: [number, number][] = [
    [x, y],
    [x + width, y],
    [x + width, y + height],
    [x, y + height],
  ]
  return { id, kind: 'flower' as const, title: id, box: { x, y, width, height }, outline }
}

// Rims are listed from the letter outwards, each with the width that shows: strokes of 18 and 8
// reach 9 and 4 px out, which gives 4 and then 5. A solid shadow made of nine shifted copies
// counts as one, with the farthest shift. `closeTo` allows half of ten to the minus second
// argument: about 1.6 px for the shift, 2 for the blur and 0.2 for the opacity. `undefined` stands
// for letters that wear nothing.
test.each([
  {
    what: 'a thin dark rim',
    svg: drawn('stroke="#101010" stroke-width="6"') + drawn('fill="#fff"'),
    wear: { rims: [{ color: '#101010', width: 3 }], shadow: null },
  },
  {
    what: 'two rims',
    svg: `${drawn('stroke="#fff" stroke-width="18"')}${drawn('stroke="#14235a" stroke-width="8"')}${drawn('fill="#ffd400"')}`,
    wear: {
      rims: [
        { color: '#14235a', width: 4 },
        { color: '#ffffff', width: 5 },
      ],
      shadow: null,
    },
  },
  {
    what: 'two rims, each letter on its own',
    svg: `${drawn('stroke="#fff" stroke-width="20"')}${drawn('stroke="#14235a" stroke-width="12"')}${drawn('fill="#fff"')}`,
    wear: {
      rims: [
        { color: '#14235a', width: 6 },
        { color: '#ffffff', width: 4 },
      ],
      shadow: null,
    },
  },
  {
    what: 'a wide rim, before a sky',
    svg: `<rect width="320" height="52" fill="#96c3e9"/>${drawn('stroke="#fff" stroke-width="24"')}${drawn('fill="#2c8c3c"')}`,
    wear: { rims: [{ color: '#ffffff', width: 12 }], shadow: null },
  },
  {
    what: 'a shadow',
    svg: drawn('fill="#222" transform="translate(5 4)"') + drawn('fill="#fff"'),
    wear: { rims: [], shadow: { color: '#222222', x: 5, y: 4, blur: 0, opacity: 1 } },
  },
  ...[
    { on: 'a photo', ground: '' },
    { on: 'an even ground', ground: '<rect width="320" height="200" fill="#487"/>' },
  ].map(({ on, ground }) => ({
    what: `a solid shadow to one side on ${on}`,
    svg:
      ground +
      [9, 8, 7, 6, 5, 4, 3, 2, 1]
        .map(off => drawn(`fill="#c2372e" transform="translate(${off} ${off})"`))
        .join('') +
      drawn('fill="#ffe9b0"'),
    wear: { rims: [], shadow: { color: '#c2372e', x: 9, y: 9, blur: 0, opacity: 1 } },
  })),
  {
    what: 'a soft shadow',
    svg:
      drawn('fill="#000" opacity=".8" transform="translate(0 3)" filter="url(#soft)"') + drawn('fill="#fff"'),
    wear: {
      rims: [],
      shadow: {
        color: '#000000',
        x: expect.closeTo(0, -0.5),
        y: expect.closeTo(3, -0.5),
        blur: expect.closeTo(4, -0.6),
        opacity: expect.closeTo(0.8, 0.4),
      },
    },
  },
  {
    what: 'a glow',
    svg: drawn('fill="#f0c" stroke="#f0c" stroke-width="8" filter="url(#soft)"') + drawn('fill="#fff"'),
    wear: {
      rims: [],
      shadow: {
        color: expect.stringMatching(/^#f[0-9a-f][0-4].[b-f].$/),
        x: 0,
        y: 0,
        blur: expect.any(Number),
        opacity: expect.any(Number),
      },
    },
  },
  { what: 'nothing', svg: drawn('fill="#ffd400"'), wear: undefined },
  {
    what: 'nothing, each in a colour of its own',
    svg: LETTERS.split('z')
      .map((letter, at) => `<path d="${letter}" fill="${['#ff3b5c', '#ffd400', '#2b8cff'][at]}"/>`)
      .join(''),
    wear: undefined,
  },
  {
    what: 'nothing, with white things behind them',
    svg: `<path d="M40 76H130V120H40ZM150 20L190 20L160 190L140 190Z" fill="#e4e4e4"/>${drawn('fill="#fff"')}`,
    wear: undefined,
  },
  {
    what: 'nothing, with a cloud that is nearly as white behind them',
    svg: `<path d="M134 0h66v66h-66z" fill="#fcfcfc"/>${drawn('fill="#fff"')}`,
    wear: undefined,
  },
  {
    what: 'nothing, before a hedge that slowly ends',
    svg: `<filter id="hedge" x="-50%" y="-50%" width="200%" height="200%"><feGaussianBlur stdDeviation="24"/></filter><rect x="30" y="55" width="250" height="90" fill="#4a8814" filter="url(#hedge)"/>${drawn('fill="#fff"')}`,
    wear: undefined,
  },
  {
    what: 'nothing, on a small sign with a frame',
    svg: `<rect x="46" y="46" width="228" height="108" fill="#362947"/><rect x="52" y="52" width="216" height="96" fill="#b3c5d3"/>${drawn('fill="#362947"')}`,
    color: '#362947',
    wear: undefined,
  },
  {
    what: 'nothing, on a panel',
    svg: `<rect x="30" y="40" width="260" height="120" fill="#c02020"/>${drawn('fill="#fff"')}`,
    wear: undefined,
  },
  {
    what: 'nothing, on a sign in a yellow frame',
    svg: `<rect width="320" height="200" fill="#97751c"/><rect x="50" y="50" width="220" height="100" fill="#a6a8a8"/>${drawn('fill="#8a2828"')}`,
    wear: undefined,
  },
  {
    what: 'nothing, on a label of their own size',
    svg: `<rect x="52" y="48" width="216" height="104" fill="#111"/>${drawn('fill="#fff"')}`,
    wear: undefined,
  },
])('letters that wear $what', async ({ svg, wear }) => {
  // A folder for each case, removed when it ends even if a check fails.
  const home = mkdtempSync(join(tmpdir(), 'worn-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const file = join(home, 'picture.png')
  await drawing(GROUND + svg).toFile(file)
  const dir = join(home, 'elements')
  await readPicture({ file, dir, longest: 320 })
  // The letters fill 60 to 260 across and 60 to 140 down, so the corners leave 10 px on each side.
  // The rim of 12 px reaches 2 px past them.
  const element = { ...elementAt('E1', [50, 50, 270, 150]), text: 'HLE' }
  await cutPicture({ dir, elements: [element], alone: true })

  const cut = (readJson(join(dir, 'cuts.json')) as ElementCuts).cuts.E1!
  expect(cut.wear).toEqual(wear)
  // With something worn, the letters have a file of their own; without, the alpha of the cut-out
  // is compared.
  const letters = wear
    ? await readGrey(lettersFile(dir, 'E1'), cut.width, cut.height)
    : await sharp(cutFile(dir, 'E1')).extractChannel(3).raw().toBuffer()
  // The truth is cropped to the same rectangle, so that both have the same index for a pixel. Its
  // paint does not matter, as its alpha alone is read.
  const part = { left: cut.x, top: cut.y, width: cut.width, height: cut.height }
  const truth = await drawing(drawn('fill="#fff"')).extract(part).extractChannel(3).raw().toBuffer()
  // Edges may differ by up to 100 of 255. The letters cover 7552 pixels, so when the cut holds
  // them all, at most 75 may be wrong.
  const wrong = letters.filter((value, at) => Math.abs(value - truth[at]!) > 100).length
  expect(wrong).toBeLessThan(0.01 * truth.filter(value => value > 0).length)
})

test('small words in many lines come off a photo, and nothing between them', async () => {
  const home = mkdtempSync(join(tmpdir(), 'worn-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const file = join(home, 'picture.png')
  // The scale applies before the shift: the first word starts at 60 * 0.28 = 16.8, and the last
  // ends at 282.8 across and 184.2 down. All 24 thus lie within the corners given below. Lines are
  // 22.4 px tall with 6.6 between them.
  const words = [0, 1, 2, 3, 4, 5].flatMap(line =>
    [0, 1, 2, 3].map(word =>
      drawn(`fill="#fff" transform="translate(${word * 70} ${line * 29}) scale(.28)"`),
    ),
  )
  // Dark bands run down behind the words, so the ground changes sharply within a line and even
  // within a word.
  const fence = '<path d="M20 0H50V200H20ZM90 0H110V200H90ZM170 0H230V200H170Z" fill="#182a10"/>'
  await drawing(GROUND + fence + words.join('')).toFile(file)
  const dir = join(home, 'elements')
  await readPicture({ file, dir, longest: 320 })
  // As many lines and words as are drawn.
  const text = Array(6).fill('HLE HLE HLE HLE').join('\n')
  await cutPicture({ dir, elements: [{ ...elementAt('E1', [14, 14, 286, 188]), text }], alone: true })

  const { x, y, width, height } = (readJson(join(dir, 'cuts.json')) as ElementCuts).cuts.E1!
  // The whole alpha is taken, so a piece of the ground left between the words counts as wrong.
  const letters = await sharp(cutFile(dir, 'E1')).extractChannel(3).raw().toBuffer()
  const part = { left: x, top: y, width, height }
  const truth = await drawing(words.join('')).extract(part).extractChannel(3).raw().toBuffer()
  // A pixel is wrong when it is off by more than half the range. Strokes here are about 4.5 px
  // wide, so edges make up much of them and the share allowed is larger than for the big letters.
  const wrong = letters.filter((value, at) => Math.abs(value - truth[at]!) > 128).length
  expect(wrong).toBeLessThan(0.03 * truth.filter(value => value > 128).length)
})

// The shadow is moved down by 3 px; the halo stays in place and reaches 5 px out before it is
// blurred.
test.each([
  { what: 'soft shadow', look: 'opacity=".7" transform="translate(0 3)"' },
  { what: 'halo', look: 'stroke="#000" stroke-width="10"' },
])('a $what on a card leaves the card and lies on it again', async ({ look }) => {
  const home = mkdtempSync(join(tmpdir(), 'worn-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const file = join(home, 'picture.png')
  // Its edges are the very corners given for E1.
  const card = '<rect x="30" y="30" width="260" height="140" fill="#7fb0c8"/>'
  const shadow = drawn(`fill="#000" ${look} filter="url(#soft)"`)
  await drawing(GROUND + card + shadow + drawn('fill="#fff"')).toFile(file)
  const dir = join(home, 'elements')
  await readPicture({ file, dir, longest: 320 })
  // Both are cut in one go, the words lying on the card, since the card has to be filled where
  // they and their shadow were.
  const elements = [
    { ...elementAt('E1', [30, 30, 290, 170]), text: null, solid: true },
    { ...elementAt('E2', [50, 50, 270, 150]), text: 'HLE' },
  ]
  await cutPicture({ dir, elements })

  const { cuts } = readJson(join(dir, 'cuts.json')) as ElementCuts
  // Just the colour is checked, which holds for both looks.
  expect(cuts.E2!.wear!.shadow).toMatchObject({ color: '#000000' })
  const beside = await sharp(cutFile(dir, 'E1')).raw().toBuffer({ resolveWithObject: true })
  // The number of channels is read from the file, as the steps through its bytes depend on it.
  const { width, channels } = beside.info
  // Behind the H, and right under it, where the shadow was darkest.
  for (const y of [100, 144]) {
    // From a place in the picture to one in the cut. 68 is the middle of the H's left stem, which
    // ends at 140, so 144 lies 4 px below it. In a cut at 30, 30 that is 260 wide, 68, 100 is
    // pixel 70 * 260 + 38 = 18238.
    const at = ((y - cuts.E1!.y) * width + 68 - cuts.E1!.x) * channels
    // The numbers are the card's own colour, `#7fb0c8`. A shadow left on it would make them much
    // darker than the 25 allowed.
    expect(
      [...beside.data.subarray(at, at + 3)].map(
        (value, channel) => Math.abs(value - [127, 176, 200][channel]!) < 25,
      ),
    ).toEqual([true, true, true])
  }
  // The words come last, after the card they lie on, each at the place its cut was taken from.
  const layers = ['E0', 'E1', 'E2'].map(id => ({ file: cutFile(dir, id), x: cuts[id]!.x, y: cuts[id]!.y }))
  const target = join(home, 'again.png')
  await composePicture({ width: 320, height: 200, layers, target })
  const [again, picture] = [await readRgba(target), await readRgba(file)]
  // Counts bytes, not pixels: of 320 * 200 * 4 = 256000, fewer than 7680 may be off by more than
  // 16.
  const off = again.data.filter((value, at) => Math.abs(value - picture.data[at]!) > 16).length
  expect(off).toBeLessThan(0.03 * picture.data.length)
})
