/*
 * Runs `readText` on drawn frames with a made-up reader, so that the recognised boxes are known.
 * The same title is read twice: first with no region, then with a region that leaves it out and a
 * frame from before the effect.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { type Ask, setMachine } from '../link'
import type { KitVideoInfo } from '../video/videoInfo'
import { readText } from './readText'

const size = { width: 640, height: 360 }
const withTitle = (baseline: number) =>
  sharp(
    Buffer.from(
      `<svg width="640" height="360"><rect width="640" height="360" fill="#334455"/><text x="100" y="${baseline}" font-size="60" fill="#fff">Street</text></svg>`,
    ),
  )
    .removeAlpha()
    .raw()
    .toBuffer()

test('over a film, where every frame changes, a text is measured where it rests', async () => {
  setMachine({ appDir: '', fontDirs: [] }, (async () => null) as unknown as Ask)
  const baselines = [320, 230, 160, 160, 160]
  const frames = await Promise.all(
    baselines.map(async (baseline, frame) => ({
      frame,
      file: '',
      buf: await withTitle(baseline),
      calm: false,
    })),
  )
  // The box ends 8 pixels below the baseline, and its centre is at x = 200.
  const line = (baseline: number, h: number) => ({
    text: 'Street',
    confidence: 0.9,
    x: 90 / 640,
    w: 220 / 640,
    h: h / 360,
    y: (baseline - h + 8) / 360,
  })
  // Recognised in the middle of a movement, a box is off by a little.
  const read = baselines.map((baseline, frame) => [line(baseline, frame === 0 ? 74 : 60)])
  const reading = { frames, before: null, info: size as KitVideoInfo, region: null }
  // A precision of -1 allows 5 pixels, so only the resting place at baseline 160 fits.
  const title = [{ text: 'Street', y: expect.closeTo(117, -1) }]
  expect((await readText(reading, async () => read))!.lines).toMatchObject(title)

  // Somebody walks at the right edge, which is where most of the film moves.
  const [walker, empty] = [
    { x: 560, y: 40, w: 60, h: 280 },
    { ...frames[0]!, frame: 5 },
  ]
  // The title's centre at 200 is outside 560 to 620, so the lines are sought again without the
  // region. Nothing is read in frame 5, so the title counts as new.
  const beside = { ...reading, frames: [...frames, empty], before: 5, region: walker }
  expect((await readText(beside, async () => [...read, []]))!.lines).toMatchObject(title)
})
