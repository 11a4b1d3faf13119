// Words that once came off their pictures in part. Each row is a fault that a member saw.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { readJson } from '../../base/jsonFiles'
import { hexRgb, type Rgb } from '../video/colorAreas'
import { above } from './areas'
import { pieces } from './components'
import { cutFile, lettersFile } from './composePicture'
import { cutPicture } from './cutPicture'
import { BACKGROUND, type ElementCuts, type Outline } from './elementFolder'
import { apart, FAR, median, NEAR } from './paint'
import { readGrey, readRgba } from './pictureFiles'
import { readPicture } from './readPicture'

/**
 * Every map of pixels in these tests has this size, so one index `at` means the same pixel in the
 * drawing, the cut-out and the background.
 */
const [width, height] = [400, 160]
const draw = (shapes: string) =>
  sharp(
    Buffer.from(
      `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${shapes}</svg>`,
    ),
  )

/** Strokes of a pen, so that no font is needed: how wide each letter is, and its way. The line reaches from 0 to 30. */
const LETTERS: Record<string, [number, string]> = {
  d: [14, 'M14 0V23M14 16a7 7 0 1 0 0 .01'],
  i: [0, 'M0 9V23M0 1v2.5'],
  n: [12, 'M0 9V23M0 15a6 6 0 0 1 12 0V23'],
  o: [14, 'M14 16a7 7 0 1 0 0 .01'],
  p: [14, 'M0 9V30M14 16a7 7 0 1 0 0 .01'],
  u: [12, 'M12 9V23M12 17a6 6 0 0 1 -12 0V9'],
}
/**
 * In units of the letters, before scaling: at scale 2 the middles of neighbouring strokes stand 16
 * px apart, and a pen of 9 px leaves 7 px between them. Letters that touched would count as one
 * stroke below.
 */
const GAP = 8

/**
 * `scale` enlarges the letters, while `penPx` is the pen's width in the finished picture.
 */
type Writing = { text: string; scale: number; penPx: number }

/** In the middle of the picture. `look` is asked for each letter's stroke. */
function written({ text, scale, penPx }: Writing, look: (index: number) => string, widerPx = 0) {
  // Runs along the line in letter units, and each letter is placed where `x` stood before it was
  // added.
  let x = 0
  const placed = [...text].map(letter => {
    const [wide, path] = LETTERS[letter]!
    x += wide + GAP
    return { path, x: x - wide - GAP }
  })
  // The gap after the last letter is taken off again. "pounidon" has 92 units of letters and 7
  // gaps, 148 in all: at scale 2 it is 296 px wide and 60 high, so it starts at 52, 50.
  const [w, h] = [(x - GAP) * scale, 30 * scale]
  const [left, top] = [Math.round((width - w) / 2), Math.round((height - h) / 2)]
  const paths = placed.map(({ path, x }, index) => {
    // The transform enlarges the stroke too, hence the division below: a pen of 9 px at scale 2 is
    // written as 4.5.
    const place = `translate(${left + x * scale} ${top}) scale(${scale})`
    return `<path d="${path}" transform="${place}" stroke-width="${(penPx + widerPx) / scale}" ${look(index)}/>`
  })
  // Half the pen sticks out at either side. Upright strokes end flat at 0 and 30, so the height
  // needs no such addition. `widerPx` moves nothing and is left out of the box, which keeps a halo
  // centred on its letters.
  return { svg: `<g fill="none">${paths.join('')}</g>`, x: left - penPx / 2, y: top, w: w + penPx, h }
}

const flat = (color: string, opacity = 1) =>
  `<rect width="${width}" height="${height}" fill="${color}" opacity="${opacity}"/>`
/** Colours and lines that come and go. */
const PHOTO = `<filter id="photo"><feTurbulence baseFrequency=".03" numOctaves="4" seed="4"/><feColorMatrix values="1 0 0 0 0 0 1 0 0 0 0 0 1 0 0 0 0 0 0 1"/></filter><rect width="${width}" height="${height}" filter="url(#photo)"/>`
const BRIGHT_PHOTO = PHOTO + flat('#9cc4e8', 0.6)
/**
 * Large words with a `room` of 0.2 have corners from 38 to 122 in height, so 2 px of the photo
 * above and below the sign come in as well.
 */
const SIGN = `${PHOTO}<linearGradient id="light"><stop stop-color="#707478"/><stop offset="1" stop-color="#a0a8ac"/></linearGradient>
  <rect x="20" y="40" width="360" height="80" fill="url(#light)"/>`

const SMALL: Writing = { text: 'dipinoudin', scale: 1, penPx: 2.6 }
const LARGE: Writing = { text: 'pounidon', scale: 2, penPx: 9 }

type Case = Writing & {
  what: string
  ground: string
  /** Of the letters, in turn. */
  colors: string[]
  /** As parts of the words' height: how far the corners were put beyond them, and how much too low the top ones. */
  room?: number
  tooLow?: number
  /**
   * The spread is added on both sides of a stroke; the blur is the standard deviation of the
   * filter.
   */
  halo?: { spreadPx: number; blurPx: number }
}

/**
 * What follows `...SMALL` or `...LARGE` replaces its values, so a pen or text of the case's own
 * has to come after it.
 */
const CASES: Case[] = [
  { what: 'thin, on a plain ground', ...SMALL, penPx: 2, ground: flat('#f4e8d0'), colors: ['#202020'] },
  { what: 'thin and of two colours', ...SMALL, ground: flat('#f4e8d0'), colors: ['#d02020', '#1040c0'] },
  { what: 'thin, on a photo', ...SMALL, penPx: 3, ground: PHOTO, colors: ['#ffd400'], room: 0.2 },
  {
    what: 'taller than their corners',
    ...LARGE,
    text: 'pounonod',
    ground: PHOTO,
    colors: ['#ffd400'],
    tooLow: 0.12,
  },
  { what: 'thin and dark, on a sign', ...LARGE, penPx: 2.5, ground: SIGN, colors: ['#0a0d0a'], room: 0.2 },
  {
    what: 'in a halo',
    ...LARGE,
    ground: BRIGHT_PHOTO,
    colors: ['#ffffff'],
    room: 0.1,
    halo: { spreadPx: 4, blurPx: 4.5 },
  },
  {
    what: 'in a halo that is as dark as a rim',
    ...LARGE,
    ground: PHOTO + flat('#302018', 0.7),
    colors: ['#ffffff'],
    room: 0.1,
    halo: { spreadPx: 5, blurPx: 2.5 },
  },
  {
    what: 'with a pale wall behind the top of a d',
    ...LARGE,
    text: 'pounonod',
    ground: `${BRIGHT_PHOTO}<rect x="40" y="42" width="320" height="18" fill="#ece4dc"/>`,
    colors: ['#ffffff'],
    room: 0.1,
    halo: { spreadPx: 3, blurPx: 3.5 },
  },
]

// Draws the words on their ground, cuts them out by reading the picture and then cutting it, and
// compares the result with the same letters drawn alone. Each check gathers the strokes that fail
// it.
test.each(CASES)('words come off whole: $what', async ({ ground, colors, halo, ...words }) => {
  const { room = 0, tooLow = 0 } = words
  const home = mkdtempSync(join(tmpdir(), 'whole-words-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  const [file, dir] = [join(home, 'picture.png'), join(home, 'elements')]
  const { svg, x, y, w, h } = written(words, index => `stroke="${colors[index % colors.length]}"`)
  // The same letters with a wider pen, blurred, lie under the real ones. The filter's area is made
  // taller, or the blur would be cut off above and below.
  const under = halo
    ? `<filter id="halo" y="-50%" height="200%"><feGaussianBlur stdDeviation="${halo.blurPx}"/></filter>
      <g filter="url(#halo)">${written(words, () => 'stroke="#000" stroke-linecap="round"', 2 * halo.spreadPx).svg}</g>`
    : ''
  await draw(ground + under + svg).toFile(file)
  // `room` is a part of the height at the sides too. With `tooLow` 0.12 and a height of 60, the
  // top corners lie 7.2 px below the top of the letters, while the bottom ones stay.
  const [left, right] = [(x - room * h) / width, (x + w + room * h) / width]
  const [top, bottom] = [(y + (tooLow - room) * h) / height, (y + h + room * h) / height]
  const box = { x: left, y: top, width: right - left, height: bottom - top }
  const outline: Outline = [
    [left, top],
    [right, top],
    [right, bottom],
    [left, bottom],
  ]
  await readPicture({ file, dir, longest: width })
  await cutPicture({
    dir,
    elements: [{ id: 'E1', kind: 'flower', title: '', text: words.text, box, outline }],
  })

  const { wear, pixels, letters } = await cutOutIn(dir)
  // Without a ground, the alpha of this drawing is exactly how much the letters cover.
  const truth = await readRgba(draw(svg))
  const ink = truth.data.filter((_, at) => at % 4 === 3)
  // Connected ink makes one stroke, so the dot of an i is judged apart from its stem and cannot be
  // lost unnoticed.
  const { label, sizes } = pieces(above(ink, 127), width, height)
  const strokes = sizes.slice(1).map((_, index) => [...ink.keys()].filter(at => label[at] === index + 1))
  // Names a stroke by its first pixel, so that a failed check tells where to look.
  const placeOf = ([at]: number[]) => `${at! % width},${Math.floor(at! / width)}`
  const failing = (isWrong: (stroke: number[]) => boolean) => strokes.filter(isWrong).map(placeOf)
  const shareOf = (stroke: number[], test: (at: number) => boolean) =>
    stroke.filter(test).length / stroke.length

  // The corners of a dot are softened.
  const missing = failing(stroke => shareOf(stroke, at => letters[at]! > 64) < 0.75)
  expect(missing, 'letters that the cut-out lacks').toEqual([])
  // Pixels with even a trace of ink are left out, as soft edges may differ there.
  const strange = letters.filter((value, at) => value > 127 && ink[at] === 0).length
  expect(strange, 'what it has besides').toBeLessThan(0.05 * strokes.flat().length)
  // A shadow may be found, for some cases have a halo, but none of them draws a rim.
  expect(wear?.rims ?? [], 'rims that never were').toEqual([])

  const miscolored = failing(stroke => {
    // Pixels at the edge are mixed with the ground and would blur the colour.
    const solid = stroke.filter(at => ink[at] === 255)
    const color = [0, 1, 2].map(channel => median(solid.map(at => pixels[at * 4 + channel]!))) as Rgb
    return !colors.some(paint => apart(...color, ...hexRgb(paint)) < NEAR)
  })
  expect(miscolored, 'letters of another colour than their paint').toEqual([])

  // `bare` is the ground without words or halo: what the background should resemble once they are
  // gone.
  const [background, bare] = [await readRgba(cutFile(dir, BACKGROUND)), await readRgba(draw(ground))]
  const rgbAt = ({ data }: typeof bare, at: number) => [...data.subarray(at * 4, at * 4 + 3)] as Rgb
  const isInk = (at: number) => apart(...rgbAt(background, at), ...rgbAt(truth, at)) < NEAR
  // A few pixels may resemble the paint by chance, as a photo has many colours.
  expect(
    failing(stroke => shareOf(stroke, isInk) > 0.05),
    'letters that stay behind',
  ).toEqual([])
  // Positive where the filled background is darker than the bare ground, as it would be if a dark
  // halo had stayed.
  const darker = strokes.flat().map(at => rgbAt(bare, at)[1] - rgbAt(background, at)[1])
  expect(median(darker), 'a smudge in their place').toBeLessThan(FAR / 2)
})

/** The cut-out, and how much its letters cover, at their place in the picture. */
async function cutOutIn(dir: string) {
  const cut = (readJson(join(dir, 'cuts.json')) as ElementCuts).cuts.E1!
  const { data } = await readRgba(cutFile(dir, 'E1'))
  // Letters that wear something have their own cover in a second file; otherwise the alpha of the
  // cut-out is that cover.
  const own = cut.wear
    ? await readGrey(lettersFile(dir, 'E1'), cut.width, cut.height)
    : data.filter((_, at) => at % 4 === 3)
  // Both start at zero, so a stroke outside the cut counts as missing.
  const [pixels, letters] = [new Uint8Array(width * height * 4), new Uint8Array(width * height)]
  for (let row = 0; row < cut.height; row++) {
    // A cut 100 wide at 30, 40 has its row 2 from 200 on, which goes to 42 * 400 + 30 = 16830.
    const [from, to] = [row * cut.width, (cut.y + row) * width + cut.x]
    pixels.set(data.subarray(from * 4, (from + cut.width) * 4), to * 4)
    letters.set(own.subarray(from, from + cut.width), to)
  }
  return { wear: cut.wear, pixels, letters }
}
