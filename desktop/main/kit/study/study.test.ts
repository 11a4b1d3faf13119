/*
 * Draws a street with moving cars and a title over it, runs the whole study on it, and checks that
 * place, colours and words come from the title alone. The video is really encoded and read back,
 * while text recognition is replaced by a small script. That script goes by the frame number in
 * each picture's file name, so it depends on how the study names them.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Ask, setMachine } from '../link'
import { drawVideo } from '../testVideo'
import { distance, hexRgb, type Rgb } from '../video/colorAreas'
import { study } from './study'

const RED: Rgb = [208, 24, 24]
const WHITE: Rgb = [255, 255, 255]
const STREET: Rgb = [84, 86, 88]

/** Cars that never stop. */
const traffic = (frame: number) => frame * 9
/** They stand, but for a few frames while the title is there. */
const jam = (frame: number) => Math.min(Math.max(frame - 42, 0), 6) * 9

// In the third case the cars move only between frames 42 and 48, 9 pixels a frame, while the title
// is up from 30 to 59.
test.each([
  { what: 'comes at once', driven: traffic, fadeFrames: 1 },
  { what: 'fades', driven: traffic, fadeFrames: 12 },
  { what: 'fades where little else moves', driven: jam, fadeFrames: 12 },
])('over a street, a title that $what is studied and not the cars', async ({ driven, fadeFrames }) => {
  const dir = mkdtempSync(join(tmpdir(), 'kit-study-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  const video = await drawVideo(
    join(dir, 'street.mp4'),
    { width: 640, height: 360, frames: 90 },
    (fill, at) => {
      fill({ x: 0, y: 0, w: 640, h: 360 }, STREET)
      fill({ x: 260, y: driven(at) % 200, w: 90, h: 80 }, [200, 200, 200])
      fill({ x: 380, y: (driven(at) + 120) % 280, w: 90, h: 80 }, [30, 30, 30])
      if (at < 30 || at >= 60) return
      // With 12 fade frames the title is 1/12 there at frame 30, full from 41 to 48, and 1/12
      // again at 59. With 1 it is full in all its frames.
      const shown = Math.min(1, (at - 29) / fadeFrames, (60 - at) / fadeFrames)
      const faded = (rgb: Rgb) =>
        STREET.map((under, channel) => Math.round(under + shown * (rgb[channel]! - under))) as Rgb
      fill({ x: 40, y: 280, w: 300, h: 44 }, faded(RED))
      // The last letter ends at 60 + 11 × 22 + 10 = 312, so the words are 252 wide, just as the
      // reader below says.
      for (let letter = 0; letter < 12; letter++)
        fill({ x: 60 + letter * 22, y: 290, w: 10, h: 24 }, faded(WHITE))
    },
  )
  // Stands for the system's text recognition.
  const reader = join(dir, 'reader.mjs')
  writeFileSync(
    reader,
    `const line = { text: 'Breaking News', confidence: 0.9, x: 60 / 640, y: 288 / 360, w: 252 / 640, h: 28 / 360 }
    const isThere = file => { const frame = Number(/(\\d+)\\.png$/.exec(file)[1]); return frame >= 30 && frame < 60 }
    console.log(JSON.stringify(process.argv.slice(2).map(file => isThere(file) ? [line] : [])))`,
  )
  vi.stubEnv('LUMAQUILL_TEXT_READER', reader)
  onTestFinished(() => void vi.unstubAllEnvs())
  setMachine({ appDir: '', fontDirs: [] }, (async () => null) as unknown as Ask)

  const { region, colors, read } = await study(video, join(dir, 'out'), {
    filesDir: 'fonts',
    spans: [{ from: 1, to: 2 }],
  })
  // The plate spans x 40 to 340 and starts at y 280. The region must hold its whole width, with
  // some room allowed around it.
  expect(region!.x).toBeLessThanOrEqual(40)
  expect(region!.x + region!.w).toBeGreaterThanOrEqual(340)
  expect(region!.x + region!.w).toBeLessThan(400)
  expect(region!.y).toBeGreaterThan(240)
  const isNear = (rgb: Rgb) => colors.filter(color => distance(hexRgb(color), rgb) < 20)
  // Exactly two colours, so neither the street nor the greys of the cars may slip in.
  expect([colors.length, isNear(RED).length, isNear(WHITE).length]).toEqual([2, 1, 1])
  expect(read!.lines.map(({ color }) => distance(hexRgb(color), WHITE) < 20)).toEqual([true])
})
