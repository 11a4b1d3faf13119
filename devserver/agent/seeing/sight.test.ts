/*
 * Draws small scenes as SVG, where the right answer is known, and checks that the measuring code
 * finds it again within a tolerance. The motion tests render a badge over a hill frame by frame,
 * follow it through the pictures and hand the moments to the fitting functions; one of them makes
 * its moments by hand. The later tests give single pictures to the letter and sticker code, with
 * the bare hill as what lies behind.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { hexOf } from '../../eyes/colours'
import { type Raster, readRaster } from '../../eyes/raster'
import { allEases, type EaseName } from '../writing/eases'
import { cutSticker } from './cutSticker'
import { lookOfLetters } from './letters/letterLook'
import { fitDrift, fitEntrance, fitExit, fitIdle } from './motion/fitMotion'
import { changedPixels, follow, type Pose, thingAt, visiblePart } from './motion/trackMotion'

/**
 * The background in `picture` and the centre 120, 80 in `badge` repeat this size as plain numbers,
 * so they have to change together.
 */
const [width, height, fps] = [240, 160, 30]
/** A hill that is always there, and what is drawn over it. */
const picture = async (drawing = ''): Promise<Raster> =>
  readRaster(
    await sharp(
      Buffer.from(
        `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="240" height="160" fill="#6d9fc4"/>
        <ellipse cx="90" cy="170" rx="150" ry="70" fill="#5f8a5b"/>${drawing}</svg>`,
      ),
    )
      .png()
      .toBuffer(),
    1000,
  )
/**
 * The badge is scaled and turned about its own middle before it is moved, so `x` and `y` stay
 * picture pixels at any scale. Poses hold radians, SVG wants degrees.
 */
const badge = ({ scale, x, y, turn }: Pose, opacity = 1) =>
  `<g opacity="${opacity}" transform="translate(${120 + x} ${80 + y}) rotate(${(turn * 180) / Math.PI}) scale(${Math.max(0.001, scale)})">
    <rect x="-44" y="-18" width="88" height="36" fill="#ffe14d"/><rect x="-34" y="-8" width="30" height="16" fill="#a02050"/></g>`
const rest: Pose = { scale: 1, x: 0, y: 0, turn: 0 }
/**
 * Name and swing must both match an entry exactly, or the lookup fails at once.
 */
const easeBy = (name: EaseName, swing = 0) =>
  allEases.find(one => one.name === name && one.swing === swing)!.ease

/** Watches the badge while it does what `poseAt` says, from a second before it to a second after. */
async function watch(poseAt: (seconds: number) => { pose: Pose; opacity?: number } | null, frames: number[]) {
  // The thing to follow is learnt from the badge at rest against the bare hill, so each pose is
  // told relative to `rest`.
  const [empty, settled] = await Promise.all([picture(), picture(badge(rest))])
  const thing = thingAt(settled, empty, changedPixels(settled, empty))!
  const seen = await Promise.all(
    frames.map(async frame => {
      const now = poseAt(frame / fps)
      return { seconds: frame / fps, picture: await picture(now ? badge(now.pose, now.opacity) : '') }
    }),
  )
  const visible = (pose: Pose) => visiblePart(thing, empty, pose)
  return {
    // Takes another order of the same pictures, so that an entrance can be followed from its end.
    moments: (order = seen) => follow(thing, order, empty),
    seen,
    fitting: { sizePx: thing.size, stepSeconds: 1 / fps, visible },
  }
}
/**
 * `to` is left out: range(5, 40) ends with 39.
 */
const range = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => from + index)

test.each([
  { name: 'pops in', from: { ...rest, scale: 0 }, seconds: 0.4, ease: 'back', swing: 1.70158 },
  { name: 'slides in from outside', from: { ...rest, x: -200 }, seconds: 0.5, ease: 'in-out', swing: 0 },
  { name: 'falls and turns', from: { ...rest, y: -40, turn: 0.6 }, seconds: 0.3, ease: 'linear', swing: 0 },
] as const)('what $name is seen to do so', async ({ from, seconds, ease, swing }) => {
  // `left` is the share of the move still to go. Halfway through the linear fall of 0.3 seconds it
  // is 0.5, which gives y -20 and turn 0.3. Before the start the time is held at 0, after the end
  // at 1.
  const poseBy = (since: number, move: Pose & { seconds: number }, way: (t: number) => number) => {
    const left = 1 - way(Math.min(1, Math.max(0, since / move.seconds)))
    const pose = { ...rest }
    for (const key of ['scale', 'x', 'y', 'turn'] as const) pose[key] += (move[key] - rest[key]) * left
    return pose
  }
  // The entrance begins at 0.5 seconds, which is frame 15; the frames before it show the bare
  // hill.
  const poseAt = (now: number) => poseBy(now - 0.5, { ...from, seconds }, easeBy(ease, swing))
  const { moments, seen, fitting } = await watch(
    now => (now < 0.5 ? null : { pose: poseAt(now) }),
    range(5, 40),
  )
  // Followed backwards, the badge is first met at rest, where it is whole, and not while it is
  // tiny or outside. The moments are then turned back into the order of time for the fit.
  const { startSeconds, move } = fitEntrance(moments(seen.toReversed()).reverse(), fitting)!
  for (const frame of range(15, 40)) {
    const wanted = poseAt(frame / fps)
    // Of what is tiny or mostly outside of the picture, little can be told, and little is seen.
    if (wanted.scale < 0.4 || Math.abs(wanted.x) > width / 2) continue
    // Poses are compared, not names of eases: another ease or start passes if it draws nearly the
    // same path.
    const drawn = poseBy(frame / fps - startSeconds, move, easeBy(move.ease, move.swing))
    expect(Math.abs(drawn.scale - wanted.scale)).toBeLessThan(0.05)
    expect(Math.hypot(drawn.x - wanted.x, drawn.y - wanted.y)).toBeLessThan(4)
    expect(Math.abs(drawn.turn - wanted.turn)).toBeLessThan(0.05)
  }
})

test('letters that pop up are faint while they are small, but do not fade', () => {
  // Scale grows from 0.125 to 1 at frame 7, while opacity starts at 0.325 and is full from frame
  // 6. The faintness goes with the size, so it must not be told as a fade.
  const pop = range(0, 12).map(frame => {
    const scale = Math.min(1, (frame + 1) / 8)
    return { ...rest, scale, opacity: Math.min(1, 0.2 + scale), sure: 0.9, seconds: frame / fps }
  })
  const { move } = fitEntrance(pop, { sizePx: 200, stepSeconds: 1 / fps, visible: () => 1 })!
  expect(move).toMatchObject({ fadeSeconds: 0, seconds: expect.closeTo(8 / fps, 1) })
})

test('a fade is told from a cut, and swaying from standing still', async () => {
  // Opacity falls from 1 at 0.7 seconds to 0 at 1 second. The expected start of the exit is
  // therefore the end of this fade, and its length is 0.3.
  const fading = await watch(
    now => (now < 1 ? { pose: rest, opacity: Math.min(1, (1 - now) / 0.3) } : null),
    range(10, 40),
  )
  const exit = fitExit(fading.moments(), fading.fitting)!
  expect([exit.startSeconds, exit.move.fadeSeconds]).toEqual([expect.closeTo(1, 1), expect.closeTo(0.3, 1)])
  // The badge stays in its place while it fades, so no time is left for a move.
  expect(exit.move.seconds).toBe(0)

  // Every second frame up to 58 covers about 1.9 seconds, more than two sways of 0.8.
  const frames = range(0, 60).filter(frame => frame % 2 === 0)
  const swaying = await watch(
    now => ({ pose: { ...rest, turn: 0.12 * Math.sin((now / 0.8) * 2 * Math.PI) } }),
    frames,
  )
  const { idle } = fitIdle(swaying.moments(), swaying.fitting.sizePx, 0)!
  expect(idle.seconds).toBeCloseTo(0.8, 1)
  // The sign depends on which side the sway is told from, so only its size is compared.
  expect(Math.abs(idle.turn)).toBeCloseTo(0.12, 1)
  const calm = await watch(() => ({ pose: rest }), frames)
  expect(fitIdle(calm.moments(), calm.fitting.sizePx, 0)).toBeNull()

  // Scale grows by 0.15 a second, so 1.3 is due at 2 seconds, just after the last frame.
  const growing = await watch(now => ({ pose: { ...rest, scale: 1 + now * 0.15 } }), frames)
  const poseAt = fitDrift(growing.moments(), growing.fitting.sizePx)!
  expect([poseAt(0).scale, poseAt(2).scale]).toEqual([expect.closeTo(1, 1), expect.closeTo(1.3, 1)])
  for (const other of [swaying, calm]) expect(fitDrift(other.moments(), other.fitting.sizePx)).toBeNull()
})

test('what has faded away is not taken for something else that passes', async () => {
  const [empty, settled] = await Promise.all([picture(), picture(badge(rest))])
  const thing = thingAt(settled, empty, changedPixels(settled, empty))!
  const seen = await Promise.all(
    range(0, 24).map(async frame => {
      // The bar has the yellow of the badge and comes in from the right, but passes above it: it
      // ends at y 50, and the badge begins at y 62.
      const passing = `<rect x="${230 - frame * 5}" y="20" width="60" height="30" fill="#ffe14d"/>`
      // Full up to frame 4, then down to nothing at frame 12; the moments after that must be
      // unsure, whatever the bar does.
      const opacity = Math.min(1, Math.max(0, (12 - frame) / 8))
      return { seconds: frame / fps, picture: await picture(badge(rest, opacity) + passing) }
    }),
  )
  const gone = follow(thing, seen, empty).filter(({ seconds }) => seconds > 12 / fps)
  expect(gone.every(({ sure }) => sure === 0)).toBe(true)
})

test('letters tell their colour, outline and plate', async () => {
  const [x, y] = [60, 100]
  const letters = (more: string) =>
    `<text x="${x}" y="${y}" font-family="Liberation Sans" font-weight="700" font-size="60" ${more}>Ab</text>`
  const { rgb } = await readRaster(
    await sharp(
      Buffer.from(
        `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="240" height="160"/>${letters('fill="#fff"')}</svg>`,
      ),
    )
      .png()
      .toBuffer(),
    1000,
  )
  // White letters on a black ground make the red channel their coverage, from 0 to 255. The same
  // text is drawn in the scenes, so the mask lies exactly on it.
  const mask = Uint8Array.from({ length: width * height }, (_, pixel) => rgb[pixel * 3]!)
  const empty = await picture()
  const lookAt = async (drawing: string) =>
    lookOfLetters({ picture: await picture(drawing), empty, mask, size: 60 })

  // A stroke of 10 lies half inside the letter, and the yellow text drawn over it hides that half.
  // This is why 5 is expected here, and 1 from the stroke of 2 below.
  const outlined = await lookAt(
    `${letters('fill="#20123f" stroke="#20123f" stroke-width="10" stroke-linejoin="round"')}${letters('fill="#ffd93b"')}`,
  )
  expect(hexOf(outlined.fill[0])).toBe('#FFD93B')
  expect(outlined).toMatchObject({ plate: null, stroke: { width: expect.closeTo(5, 0) } })
  expect(hexOf(outlined.stroke!.color)).toBe('#20123F')

  const hairlined = await lookAt(`${letters('stroke="#000" stroke-width="2"')}${letters('fill="#fff"')}`)
  expect(hairlined).toMatchObject({ plate: null, shadow: null, stroke: { width: expect.closeTo(1, 0) } })

  const plated = await lookAt(
    `<rect x="40" y="46" width="110" height="70" rx="8" fill="#101010" fill-opacity="0.7"/>${letters('fill="#fff"')}`,
  )
  expect(plated.stroke).toBeNull()
  // The wanted edges follow from the rect: 40 + 110 is 150, and 46 + 70 is 116.
  const { left, top, right, bottom } = plated.plate!.box
  for (const [edge, wanted] of [
    [left, 40],
    [top, 46],
    [right, 150],
    [bottom, 116],
  ] as const) {
    expect(Math.abs(edge - wanted)).toBeLessThan(2)
  }
  expect(plated.plate!.opacity).toBeCloseTo(0.7, 1)

  // The letters nearly fill it: an outline would leave the corners of their box free.
  const tight = await lookAt(
    `<rect x="57" y="54" width="82" height="48" fill="#e01010"/>${letters('fill="#fff"')}`,
  )
  expect(tight).toMatchObject({ stroke: null, plate: { opacity: 1 } })
  expect(hexOf(tight.plate!.color)).toBe('#E01010')
  expect(await lookAt(letters('fill="#fff"'))).toMatchObject({ plate: null, stroke: null, shadow: null })

  // Text without a fill is black in SVG, so this is a sharp half-transparent shadow, 3 px right
  // and down.
  const shade = `<g transform="translate(3 3)" opacity="0.5">${letters('')}</g>`
  const shaded = { picture: await picture(shade + letters('fill="#fff"')), empty, mask, size: 100 }
  expect(lookOfLetters(shaded)).toMatchObject({ stroke: null, shadow: { x: 3, y: 3, blur: 0 } })
})

test('a sticker is cut out clean, also where it has the colour of what is behind', async () => {
  const disc =
    '<circle cx="120" cy="90" r="40" fill="#e5322d"/><circle cx="120" cy="90" r="14" fill="#5f8a5b"/>'
  const sticker = (await cutSticker(await picture(disc), [await picture()]))!
  const { left, top, right, bottom } = sticker.box
  // A precision of -0.4 allows about 1.25 px of error, as the tolerance is half of 10 to the power
  // 0.4. The wanted edges are the centre 120, 90 less and plus the radius 40.
  expect([left, top, right, bottom].map((edge, index) => edge - [80, 50, 160, 130][index]!)).toEqual(
    Array(4).fill(expect.closeTo(0, -0.4)),
  )
  const { data, info } = await sharp(sticker.png).raw().toBuffer({ resolveWithObject: true })
  // Reads one pixel of the cut picture, four bytes with alpha last; its corner is near 80, 50 of
  // the scene.
  const at = (x: number, y: number) => [
    ...data.subarray((y * info.width + x) * 4, (y * info.width + x) * 4 + 4),
  ]
  // The middle has the green of the hill and must still be opaque. The next point lies 28 px from
  // the centre, in the red ring, and the corner about 56 px, outside the disc.
  expect(at(40, 40)[3]).toBe(255)
  expect(at(12, 40)).toEqual([229, 50, 45, 255])
  expect(at(0, 0)[3]).toBe(0)
  expect(await cutSticker(await picture(), [await picture()])).toBeNull()
})
