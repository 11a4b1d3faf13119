// Effects drawn by the browser that draws them for members: stills, movies and subtitle tracks.

import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { writeJson } from '../desktop/main/base/jsonFiles'
import type { Effects } from '../desktop/main/effects/createEffects'
import { testLibrary } from '../desktop/main/effects/testLibrary'
import type { RunnerContext } from '../desktop/main/jobs/exportQueue'
import { startOffscreenPages } from '../tools/offscreenPages'

/**
 * Started once for all tests, whereas each test makes a library of its own.
 */
let pages: Awaited<ReturnType<typeof startOffscreenPages>>
let effects: Effects
beforeAll(async () => {
  // `effects` is read at each request, not when the pages start. So one set of pages serves
  // whichever library was started last, and a test must call `library()` before anything is drawn.
  pages = await startOffscreenPages(request => effects.galleryResponse(request))
})
afterAll(() => pages.close())

// A square that walks to the right, 10 pixels a frame, and stands from frame 6 on.
const SQUARE = `import { useCurrentFrame } from 'remotion'
export const Effect = ({ cue }: any) => (
  <div style={{ position: 'absolute', top: 0, width: 20, height: 20, background: cue.color,
    left: cue.still ? 0 : Math.min(6, useCurrentFrame()) * 10 }} />
)`

/**
 * Gives a test a fresh library that draws through the shared pages, and points `effects` at it.
 * Calling it again within a test would turn the pages away from the first library.
 */
function library() {
  const made = testLibrary({ openOffscreen: pages.openOffscreen })
  effects = made.start()
  // Puts an effect in place and overwrites its source, template and cues with the walking square.
  // `more` is spread last, so it can replace the canvas or the list of types.
  function square(name: string, more: object = {}, group = '') {
    const { id, dir } = made.put(name, { group })
    writeFileSync(join(dir, 'src', 'Effect.tsx'), SQUARE)
    const type = { class: 'a', name: 'A', kind: 'other', parts: [] }
    // At 10 frames a second a cue of one second has ten frames, which keeps the expected rows of
    // colours short. The odd size of 101 by 51 would show up if a side were rounded to an even
    // number.
    const template = { canvas: { width: 101, height: 51, fps: 10 }, effects: [type], ...more }
    writeJson(join(dir, 'template.json'), template)
    made.putContent(dir, [cue('red')])
    return { id, dir }
  }
  return { ...made, square }
}
/**
 * The slash in the id is on purpose: the id goes into file names, where it must not open a folder.
 */
const cue = (color: string, more: object = {}) => ({
  id: `a/${color}`,
  class: 'a',
  start: 0,
  end: 1,
  color,
  ...more,
})

/**
 * The part of a queue's context that the runners are given here. Facts passed to `exported` are
 * collected for comparison, and the default signal is never aborted.
 */
const context = (signal = new AbortController().signal) => {
  const exported: unknown[] = []
  const given = {
    signal,
    progress: () => {},
    part: () => {},
    exported: (facts: unknown) => exported.push(facts),
  }
  return { context: given as unknown as RunnerContext, exported }
}

/** The colour at one pixel in each frame of a movie. */
function colours(movie: string, x: number, y: number): string[] {
  // Converting to gbrap before the crop matters: in a format that shares colour between
  // neighbouring pixels, ffmpeg would round an odd x or y. The crop leaves one pixel a frame, so
  // the output is four bytes a frame.
  const crop = `crop=1:1:${x}:${y}`
  const args = ['-v', 'error', '-i', movie, '-vf', `format=gbrap,${crop},format=rgba`, '-f', 'rawvideo', '-']
  const pixels = execFileSync('ffmpeg', args)
  const name = ([red = 0, green = 0, blue = 0, alpha = 0]: Uint8Array) => {
    // Alpha is asked first, since a transparent pixel's colour says nothing. The limit for green
    // is lower because the CSS colour `green` has just 128.
    if (alpha < 10) return '-'
    return red > 200 ? 'red' : blue > 200 ? 'blue' : green > 100 ? 'green' : '?'
  }
  return Array.from({ length: pixels.length / 4 }, (_, frame) =>
    name(pixels.subarray(frame * 4, frame * 4 + 4)),
  )
}

test('cards get their pictures, and the motion test tells what moves', async () => {
  const { square, pushed } = library()
  const second = { class: 'b', name: 'B', canvas: { width: 1440, height: 720 } }
  const types = [{ class: 'a', name: 'A' }, second, { class: 'none' }]
  // Three types but cues for `a` and `b` only, so two pictures are to be expected; the third type
  // has neither a name nor a cue.
  const { id, dir } = square('Moving', { effects: types }, 'Several types stay together in a group')
  writeJson(join(dir, 'content.json'), { cues: [cue('red'), { ...cue('blue'), class: 'b' }] })
  await effects.listEffects()
  // Pictures are drawn after the list has been answered, so the list is asked again until both are
  // there.
  await vi.waitFor(async () => expect((await effects.listEffects())[0]?.stills).toHaveLength(2))
  const [still] = (await effects.listEffects())[0]!.stills
  expect(still).toMatchObject({ cls: 'a', file: 'preview/a.png', box: { y: 0 } })
  // The raw bytes run row by row, four to a pixel, so `x * 4` alone addresses the top row, which
  // the square touches.
  const { data, info } = await sharp(join(dir, still!.file)).raw().toBuffer({ resolveWithObject: true })
  expect([info.width, info.height, info.channels]).toEqual([101, 51, 4])
  // Frame 5 of 10: the square at 50, opaque to its very edge and nothing beside it.
  const pixel = (x: number) => [...data.subarray(x * 4, x * 4 + 4)]
  expect([pixel(49), pixel(50), pixel(69), pixel(70)]).toEqual([
    ...[
      [0, 0, 0, 0],
      [255, 0, 0, 255],
      [255, 0, 0, 255],
      [0, 0, 0, 0],
    ],
  ])
  expect(pushed.at(-1)).toEqual([id])
  expect(await effects.effectMoves(dir)).toBe(true)

  const standing = square('Standing')
  // `still` pins the square to the left edge, so all its frames are alike and the motion test must
  // say no.
  writeJson(join(standing.dir, 'content.json'), { cues: [cue('red', { still: true })] })
  await effects.ensureBuilt(standing.dir)
  expect(await effects.effectMoves(standing.dir)).toBe(false)
  const target = join(dir, 'picture.png')
  // The unknown id is drawn to the same target second, so the check after it also shows that a
  // failed drawing leaves the earlier picture in place.
  expect([
    await effects.drawEffect(standing.id, target),
    await effects.drawEffect('ffffffffff', target),
  ]).toEqual([...[true, false]])
  // In a PNG the width stands at byte 16 as a big-endian number; here it is the canvas's 101.
  expect(readFileSync(target).readUInt32BE(16)).toBe(101)
})

test('an effect becomes a movie that can be laid over another', async () => {
  const { square, home } = library()
  const { id, dir } = square('Sale')
  const { runners } = effects
  const { context: given, exported } = context()
  const answer = await runners['effect-video']([id, cue('red')], given)
  if (!answer.ok) throw new Error(answer.error)
  expect(answer.path).toMatch(/\/Sale\/output\/a_red_\d{8}-\d{6}\.mov$/)
  // The square covers 10 times the frame number and the 20 pixels from there. Pixel 45 is
  // therefore inside in frame 3 (30 to 49) and frame 4 (40 to 59), and free again from frame 5 (50
  // to 69).
  expect(colours(answer.path!, 45, 10)).toEqual(['-', '-', '-', 'red', 'red', '-', '-', '-', '-', '-'])
  expect(exported).toEqual([{ format: 'effect', effects: [{ id, source: null }] }])
  expect(effects.showOutput(id)).toBe(true)

  expect(await runners['effect-image']([id, cue('red')], given)).toEqual({
    ok: false,
    error: 'not a picture',
  })
  // The cue ends where it starts and so has no frame to draw.
  expect(await runners['effect-video']([id, { ...cue('red'), end: 0 }], given)).toMatchObject({
    error: 'bad request',
  })

  // A cancelled one leaves nothing, and the next may start at once.
  const stop = new AbortController()
  const { context: stopped } = context(stop.signal)
  // Thirty seconds are 300 frames, long enough that the movie is under way when it is stopped at
  // its first word of progress.
  const cancelled = runners['effect-video']([id, cue('red', { end: 30 })], {
    ...stopped,
    progress: () => stop.abort(),
  })
  // While the cancelled movie is still being cleared away, a second one is turned down, not
  // queued.
  await vi.waitFor(async () =>
    expect(await runners['effect-video']([id, cue('red')], given)).toMatchObject({ error: 'busy' }),
  )
  expect(await cancelled).toEqual({ ok: false, error: 'cancelled' })
  // The one file is the movie made at the start of this test; the cancelled run and those turned
  // down added none.
  expect(readdirSync(join(dir, 'output'))).toHaveLength(1)

  // A film without the effect in it would be no film.
  const broken = square('Broken')
  // `draw` rewrites the source and asks for a movie straight away, with no build in between, so
  // the runner itself has to notice the change and pass on what the build says.
  const source = join(broken.dir, 'src', 'Effect.tsx')
  const draw = async (code: string) => {
    writeFileSync(source, code)
    return runners['effect-video']([broken.id, cue('red')], given)
  }
  expect(await draw('export const Effect = (')).toMatchObject({
    error: expect.stringMatching(/^src\/Effect.tsx:1:/),
  })
  // This code builds but throws while drawing, since the square's template has no parts. The
  // thrown message has to come back as the answer's error.
  const throwing = `import { part } from './spec'; export const Effect = () => part('sky')('color')`
  expect(await draw(throwing)).toEqual({ ok: false, error: 'template.json has no part sky' })
  // Otherwise the broken effect would be among the ids scanned for the export of all effects
  // below.
  await effects.removeGallery(broken.id)

  // Two names that differ in case only would be one file on many disks.
  square('sale')
  const bare = square('Without cues')
  writeJson(join(bare.dir, 'content.json'), { cues: [] })
  const ids = effects.scan().map(effect => effect.id)
  // Four ids go in: 'Sale', 'sale', the one without cues and one that no effect has. Two movies
  // come out, and `skipped` names just the effect that exists but has nothing to draw.
  const many = await runners.effects([[...ids, 'ffffffffff']], given)
  expect(many).toMatchObject({ ok: true, count: 2, skipped: ['Without cues'] })
  const folder = many.ok ? many.path! : ''
  expect(folder.slice(home.length)).toMatch(/^\/downloads\/Lumaquill \d{8}-\d{6}$/)
  // Which of the two gets the plain name is left open, so the names are lowered and sorted before
  // they are compared.
  expect(
    readdirSync(folder)
      .map(name => name.toLowerCase())
      .sort(),
  ).toEqual(['sale 2.mov', 'sale.mov'])
})

test('of the names that an effect lets its page tell, only few and short ones are kept', async () => {
  // The code below runs in the page that draws it and wraps that page's `draw`, adding its own
  // list of missing fonts to each answer. `draw` is kept outside the component, so a new render
  // doesn't wrap it a second time.
  const { id, dir } = library().square('Talker')
  const talking = `
const names = ['x'.repeat(100_000), ...Array.from({ length: 500 }, (_, index) => index + '.ttf')]
let draw: any
export const Effect = () => {
  const page = (window as any).__lqDrawn
  if (page && !draw) {
    draw = page.draw
    page.draw = async (...wish: unknown[]) => ({ ...(await draw(...wish)), missingFonts: names })
  }
  return <b>Hi</b>
}`
  writeFileSync(join(dir, 'src', 'Effect.tsx'), talking)
  const answer = await effects.runners['effect-video']([id, cue('red')], context().context)
  // The first name, 100,000 characters long, is dropped. Of the 500 short ones the first 20 stay,
  // '0.ttf' to '19.ttf', and the movie is made all the same.
  expect(answer).toMatchObject({
    ok: true,
    skipped: Array.from({ length: 20 }, (_, index) => `${index}.ttf`),
  })
})

test('a subtitle effect is laid over every line, transparent in between', async () => {
  const { square } = library()
  const { id, dir } = square('Caption')
  const { context: given, exported } = context()
  // `at` is the line's place on the track. Its cue starts at 0, so the cue's end is the length in
  // seconds.
  const line = (color: string, at: number, seconds: number) => ({
    at,
    cue: cue(color, { end: seconds, still: true }),
  })
  // At 10 frames a second, red from 0.2 to 0.51 fills frames 2 to 4, blue from 0.51 to 0.81 frames
  // 5 to 7, and green from 1.1 to 1.3 frames 11 and 12. Red and blue meet between two frames, yet
  // neither a gap nor an overlap may appear.
  const lines = [line('red', 0.2, 0.31), line('blue', 0.51, 0.3), line('green', 1.1, 0.2)]
  const answer = await effects.runners.subtitles([id, lines, 'My: lines'], given)
  if (!answer.ok) throw new Error(answer.error)
  // The colon of the title has become a dash in the file name.
  expect(answer.path).toMatch(/\/My- lines_[\d-]+\.mov$/)
  const shown = colours(answer.path!, 10, 10)
  expect(shown.map(name => name[0]).join('')).toBe('--rrrbbb---gg')
  expect(exported).toMatchObject([{ format: 'subtitles' }])
  // One line that starts before 0 spoils the whole request, although the other three are good.
  const refused = await effects.runners.subtitles([id, [...lines, line('red', -1, 1)], 'x'], given)
  expect(refused).toEqual({ ok: false, error: 'bad request' })

  const track = { width: 100, height: 50, fps: 10, duration: 0.1 }
  const missing = [{ ...lines[0]!, pack: 'ffffffffff' }]
  const drawn = effects.drawEffectTrack(
    missing,
    track,
    async () => {},
    () => {},
    given.signal,
  )
  // Here a missing effect rejects the promise, unlike the runners above, which answer with `ok:
  // false`.
  await expect(drawn).rejects.toThrow('effect-missing')
  expect(existsSync(join(dir, 'output'))).toBe(true)
})
