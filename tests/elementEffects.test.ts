// Effects of picture elements in a browser: the words of a picture, and others typed in their place.

import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { testLibrary } from '../desktop/main/effects/testLibrary'
import type { Outline, WordLine } from '../desktop/main/kit/pictures/elementFolder'
import { buildElement } from '../desktop/main/pictures/elementEffect'
import type { LetterFit } from '../desktop/main/pictures/keptElements'
import type { PictureElement } from '../shared/server/finder'
import { repoDir } from '../tools/build'
import { startEffectPages } from './effectPages'

/**
 * The width 600 is also written out in pixel() and reach(), which turn places into offsets. It has
 * to change there as well.
 */
const CANVAS = { width: 600, height: 300 }
const FONT = join(repoDir, 'shared/fonts/Anton-Regular.ttf')

/**
 * One server and browser for all tests here; each test opens pages of its own in it.
 */
let pages: Awaited<ReturnType<typeof startEffectPages>>
beforeAll(async () => {
  pages = await startEffectPages()
})
afterAll(() => pages.close())

// A strip of 2 em by 0.86 em on 300 by 100 pixels: Anton's capitals fill its height.
const strip = { left: 0, width: 2, ascent: 0.86, descent: 0, squeeze: 0, top: [0, 0, 0], bottom: [1, 0, 0] }
/**
 * Corners run clockwise from the top left. This one is an upright box of 300 by 100, the same
 * place that the cut picture takes.
 */
const LEVEL: Outline = [
  [100, 100],
  [400, 100],
  [400, 200],
  [100, 200],
]
/**
 * The left edge is 100 tall and the right one 180, both centred on y = 150. Words laid into it
 * must therefore grow from left to right.
 */
const SLANTED: Outline = [
  [100, 100],
  [400, 60],
  [400, 240],
  [100, 200],
]

/**
 * Builds an element effect from made-up parts, opens it and answers a function that shows the
 * given lines and returns the raw pixels. The source and template callbacks may rewrite the
 * generated files before the effect is built; by default they change nothing.
 */
async function openElement({
  quad = LEVEL,
  found = ['SALE'],
  source = (text: string) => text,
  template = (text: string) => text,
  wear = undefined as LetterFit['wear'],
}) {
  const { home, root, start } = testLibrary()
  const elementDir = join(home, 'elements')
  mkdirSync(elementDir)
  copyFileSync(FONT, join(elementDir, 'font-E1.ttf'))
  // The cut picture is plain red while the typed letters run from blue to green. So the colour of
  // a single pixel tells whether the picture or the typed words are showing.
  const cutOut = { width: 300, height: 100, channels: 4, background: '#ff0000' } as const
  writeFileSync(join(elementDir, 'cut-E1.png'), await sharp({ create: cutOut }).png().toBuffer())
  const lines = found.map((text, at) => {
    // The lines share the height equally, as fractions of it: two lines get 0 to 0.5 and 0.5 to 1.
    const y = [at / found.length, (at + 1) / found.length]
    return { ...strip, text, x: [0, 1], y } as unknown as WordLine
  })
  const letters: LetterFit = {
    words: { quad, spacing: 0, align: 'left', lines },
    font: { family: 'Anton', file: 'font-E1.ttf' },
    color: '#0000ff',
    colorBottom: '#00ff00',
    wear,
  }
  const element: PictureElement = {
    id: 'E1',
    kind: 'flower',
    title: 'Sale',
    text: found.join('\n'),
    outline: [],
    box: { x: 0, y: 0, width: 1, height: 1 },
  }
  const parts = { element, cut: { x: 100, y: 100, width: 300, height: 100, canvas: CANVAS }, letters }
  const library = start()
  const places = { effects: library, projectsRoot: () => root, elementDir: () => elementDir }
  const { dir, effect } = await buildElement(places, { project: 'p', style: 'S1' }, parts, 'en', () => {})
  const file = join(dir, 'src', 'Effect.tsx')
  // Both rewrites must be done before buildEffect below, or the page would show the unchanged
  // effect.
  writeFileSync(file, source(readFileSync(file, 'utf8')))
  const look = join(dir, 'template.json')
  writeFileSync(look, template(readFileSync(look, 'utf8')))
  expect(await library.buildEffect(effect)).toEqual({ ok: true, errors: [] })

  pages.serve(effect, dir)
  const page = await pages.open(`/${effect}/live/index.html?export`, CANVAS.width, CANVAS.height)
  onTestFinished(page.close)
  // The load event does not tell that the effect is ready for a cue, so this waits for the object
  // it is spoken to through.
  await expect.poll(() => page.evaluate('Boolean(window.__lq)')).toBe(true)
  return async (...texts: string[]) => {
    const cue = { id: 'a', class: 'element', start: 0, end: 3, lines: texts.map(text => ({ text })) }
    // The message is handled later than it is posted. The pause and two animation frames give the
    // page time to render the new cue and paint it before the picture is taken.
    await page.evaluate(`new Promise(shown => {
      postMessage({ type: 'sceneforge-cue', cue: ${JSON.stringify(cue)} }, '*')
      setTimeout(() => requestAnimationFrame(() => requestAnimationFrame(() => shown(true))), 50)
    })`)
    // The result is bare RGBA, four bytes a pixel, row after row. Without ensureAlpha a picture
    // could come with three, and all offsets would be wrong.
    return sharp(await page.picture())
      .ensureAlpha()
      .raw()
      .toBuffer()
  }
}

/**
 * Red, green, blue and alpha of one pixel. For x = 390 and y = 110 the bytes start at (110 * 600 +
 * 390) * 4 = 265560.
 */
const pixel = (picture: Buffer, x: number, y: number) => [
  ...picture.subarray((y * 600 + x) * 4).subarray(0, 4),
]

/** The edges of all that shows. */
function reach(picture: Buffer) {
  const [xs, ys] = [new Set<number>(), new Set<number>()]
  for (let at = 0; at < picture.length / 4; at++) {
    // Pixels less than half opaque do not count, so soft edges of letters do not widen the result.
    // The edges are inclusive; an empty picture gives infinite ones.
    if (picture[at * 4 + 3]! < 128) continue
    xs.add(at % 600)
    ys.add(Math.floor(at / 600))
  }
  return { left: Math.min(...xs), right: Math.max(...xs), top: Math.min(...ys), bottom: Math.max(...ys) }
}

test('the picture shows until other words are typed, which lie as the found ones did', async () => {
  const show = await openElement({ quad: SLANTED })
  // With the found words the picture itself is shown, so this place is red.
  expect(pixel(await show('SALE'), 390, 110)).toEqual([255, 0, 0, 255])
  const typed = await show('HHHHH')
  const { left, right, top, bottom } = reach(typed)
  expect(left).toBeGreaterThanOrEqual(99)
  // They grow to the right: the last one touches both edges there.
  const half = 50 + (40 * (right - 100)) / 300
  // Half the height of the shape at the right end of the words: 50 at x = 100, 90 at x = 400. A
  // precision of -0.7 allows about 2.5 pixels either way, since the tolerance is half of 10 to the
  // power of 0.7.
  expect([150 - top, bottom - 150]).toEqual([expect.closeTo(half, -0.7), expect.closeTo(half, -0.7)])
  // Its first letter stands upright, blue at its head and green at its foot.
  const column = left + 8
  // Four hundredths down a ramp from blue to green is 0.04 * 255, about 10 of green and 245 of
  // blue. At y = 196 it is the other way round. The precision of -1.5 allows some 16 steps.
  expect(pixel(typed, column, 104)).toEqual([0, expect.closeTo(10, -1.5), expect.closeTo(245, -1.5), 255])
  expect(pixel(typed, column, 196)).toEqual([0, expect.closeTo(245, -1.5), expect.closeTo(10, -1.5), 255])
})

test('the found words are typed, too, once they have another colour', async () => {
  // The text stays "SALE"; a changed colour alone must be enough to replace the picture by typed
  // letters.
  const show = await openElement({ template: text => text.replace('"#0000ff"', '"#00ffff"') })
  const { top, left } = reach(await show('SALE'))
  expect(pixel(await show('SALE'), left + 8, top + 20)[0]).toBe(0) // the picture is red
})

test('typed words go along with a picture that was moved and enlarged', async () => {
  function enlarge(text: string) {
    const template = JSON.parse(text)
    // From 300 by 100 to 450 by 150 is a factor of 1.5. The words must then fill the rows 40 to
    // 189, as 40 + 150 - 1 is the last one, and be 1.5 times as wide.
    Object.assign(template.parts.picture.styles, { x: 20, y: 40, width: 450, height: 150 })
    return JSON.stringify(template)
  }
  const before = reach(await (await openElement({}))('HHH'))
  const after = reach(await (await openElement({ template: enlarge }))('HHH'))
  expect([after.top, after.bottom]).toEqual([expect.closeTo(40, -0.7), expect.closeTo(189, -0.7)])
  expect(after.right - after.left).toBeCloseTo(1.5 * (before.right - before.left), -0.7)
})

test('typed words wear the rims and the shadow of the found ones', async () => {
  const rims = [
    { color: '#ff00ff', width: 4 },
    { color: '#ffff00', width: 3 },
  ]
  const show = await openElement({
    wear: { rims, shadow: { color: '#202020', x: -20, y: 0, blur: 0, opacity: 1 } },
  })
  const typed = await show('HI')
  // Left of the letters, which start near x = 100, come 4 pixels of the first rim (x = 98), then 3
  // of the second (x = 95). The shadow, moved 20 to the left, shows beyond them at x = 88; #202020
  // is 32 in each channel.
  expect([88, 95, 98].map(x => pixel(typed, x, 150))).toEqual([
    [32, 32, 32, 255],
    [255, 255, 0, 255],
    [255, 0, 255, 255],
  ])
})

test('lines beyond the found ones go on in the last, and letters of another script are as tall', async () => {
  const show = await openElement({ found: ['BIG', 'SALE'] })
  // Two found lines halve the box at y = 150. With the first line empty, the second must keep to
  // its own half and not move up.
  expect(reach(await show('', 'A')).top).toBeGreaterThan(148)
  // A third line has no place of its own: it joins the second with a space, so "B" and "C" look
  // like "B C". A line left out looks like an empty one.
  expect((await show('A', 'B', 'C')).equals(await show('A', 'B C'))).toBe(true)
  expect((await show('A')).equals(await show('A', ''))).toBe(true)
  const { top, bottom } = reach(await show('国'))
  // The first line owns the rows 100 to 149, and a character that Anton does not draw in its
  // capitals' shape has to fill them just the same.
  expect([top, bottom]).toEqual([expect.closeTo(100, -0.7), expect.closeTo(149, -0.7)])
})

test.each(['SALE', 'TWO WORDS'])('the letters of "%s", drawn one by one, give the whole', async text => {
  // Rewrites the generated component so that it draws each letter by itself, stacked in one place,
  // instead of the whole cue at once.
  const asLetters = (source: string) =>
    source.replace(
      '=> <Drawn cue={cue} />',
      '=> <>{lettersOf(cue).map(letter => <Drawn key={letter.index} cue={cue} only={[letter]} />)}</>',
    )
  const whole = await (await openElement({ quad: SLANTED }))(text)
  const single = await (await openElement({ quad: SLANTED, source: asLetters }))(text)
  // Compares alpha alone, every fourth byte. Where letters overlap or touch, smoothed edges add up
  // a little differently, so a pixel counts from a difference above 60, and fewer than one in a
  // hundred of the drawn ones may differ.
  const different = whole.filter((value, at) => at % 4 === 3 && Math.abs(value - single[at]!) > 60).length
  expect(different).toBeLessThan(whole.filter((value, at) => at % 4 === 3 && value > 0).length / 100)
})
