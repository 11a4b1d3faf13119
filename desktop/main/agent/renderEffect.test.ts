/*
 * Checks which cue and which frame `renderEffect` draws, with a fake stage in place of a real page
 * and no video. The effect's files are written to a temporary folder that also takes the pictures,
 * and sharp and ffmpeg do their real work on them.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import type { Cue } from '../../../shared/effectFormat'
import type { OpenStage } from '../effects/drawing/stage'
import { renderEffect } from './renderEffect'

const cues = [
  { id: 'a', class: 'title', start: 0, end: 3 },
  { id: 'b', class: 'badge', start: 1, end: 2 },
]

/** Draws a box as high as it is wide; each cue has a width of its own. */
const openStage = (async () => {
  let size = 10
  return {
    load: async () => {},
    show: async (cue: Cue) => {
      // The width tells the cues apart: the `w` that is measured in the picture, 10 or 20, proves
      // which cue the stage was showing when it drew.
      size = cue.id === 'a' ? 10 : 20
      return { fps: 10, frames: 30, width: 64, height: 64 }
    },
    draw: async () => {
      const box = { width: size, height: size, channels: 4 as const, background: '#fff' }
      const rest = { right: 64 - size, bottom: 64 - size, background: { r: 0, g: 0, b: 0, alpha: 0 } }
      return sharp({ create: box }).extend(rest).png().toBuffer()
    },
    close: async () => {},
  }
}) as unknown as OpenStage

test.each([
  {
    input: {},
    drawn: [
      ['a', 1.5, 10],
      ['b', 1.5, 20],
    ],
  }, // both classes, though they overlap
  { input: { cues: ['b'] }, drawn: [['b', 1.5, 20]] },
  {
    input: { cues: ['b'], times: [1, 2.5] },
    drawn: [
      ['b', 1, 20],
      [null, 2.5, undefined],
    ],
  },
  { input: { times: [1.5] }, drawn: [['a', 1.5, 10]] },
])('render draws the cues that $input asks for', async ({ input, drawn }) => {
  const dir = mkdtempSync(join(tmpdir(), 'render-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  writeFileSync(join(dir, 'template.json'), '{"canvas": {"width": 64, "height": 64, "fps": 10}}')
  writeFileSync(join(dir, 'content.json'), JSON.stringify({ cues }))
  const common = { openStage, address: '', effectDir: dir, workDir: dir, video: null }
  const { json } = await renderEffect({ ...common, input })
  const times = json.times as { t: number; cue: string | null; drawn: { w: number } | null }[]
  expect(times.map(one => [one.cue, one.t, one.drawn?.w])).toEqual(drawn)
})

test('render shows the frame of the effect that lies over the frame of the video', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'render-'))
  onTestFinished(() => rmSync(dir, { recursive: true }))
  writeFileSync(join(dir, 'template.json'), '{"canvas": {"width": 64, "height": 64, "fps": 30}}')
  const cue = { id: 'a', class: 'title', start: 1.067, end: 1.6 } // frames 32 to 47
  writeFileSync(join(dir, 'content.json'), JSON.stringify({ cues: [cue] }))
  const drawn: number[] = []
  const stage = await openStage(64, 64)
  const counted = async () => ({
    ...stage,
    // As many frames as the cue covers, 32 to 47, so that a frame drawn twice or left out shows in
    // the list.
    show: async () => ({ fps: 30, frames: 16, width: 64, height: 64 }),
    draw: async (frame: number) => {
      drawn.push(frame)
      return stage.draw(frame)
    },
  })
  // Frames 31 to 48, one more than the cue has on either side, rounded to milliseconds: frame 32
  // is asked for as 1.067.
  const times = Array.from({ length: 18 }, (_, index) => Number(((31 + index) / 30).toFixed(3)))
  const common = { address: '', effectDir: dir, workDir: dir, video: null, input: { times } }
  const { json } = await renderEffect({ ...common, openStage: counted as unknown as OpenStage })
  expect(drawn).toEqual(Array.from({ length: 16 }, (_, index) => index))
  const shown = json.times as { cue: string | null }[]
  expect([shown[0]!.cue, shown.at(-1)!.cue]).toEqual([null, null])
})
