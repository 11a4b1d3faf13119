/*
 * Draws a small video and matching stills, compares them, and checks the numbers, the report text
 * and the pictures that come out. The last test checks separately which frames are picked for
 * judging a cue.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { drawVideo } from '../testVideo'
import type { Area, Rgb } from '../video/colorAreas'
import { compareFrames } from './compareFrames'
import { keyFrames } from './pickFrames'

const dir = mkdtempSync(join(tmpdir(), 'kit-compare-'))
afterAll(() => rmSync(dir, { recursive: true }))

const size = { width: 480, height: 270 }
const yellow: Rgb = [250, 210, 20]
const bar = (x: number, y: number): Area => ({ x, y, w: 200, h: 20 })
const bars = [bar(100, 60), bar(100, 120), bar(100, 180)]

const still = async (name: string, areas: Area[]) => {
  const [r, g, b] = yellow
  const input = (area: Area) => ({
    create: { width: area.w, height: area.h, channels: 4 as const, background: { r, g, b, alpha: 1 } },
  })
  // The canvas is transparent, so only the bars count as drawn and the video shows through
  // elsewhere.
  const empty = { create: { ...size, channels: 4 as const, background: { r: 0, g: 0, b: 0, alpha: 0 } } }
  const layers = areas.map(area => ({ input: input(area), left: area.x, top: area.y }))
  await sharp(empty).composite(layers).png().toFile(join(dir, name))
  return join(dir, name)
}

const video = join(dir, 'bars.mp4')
beforeAll(() =>
  drawVideo(video, { ...size, frames: 12 }, (fill, frame) => {
    // Frame 9 is yellow all over, so the colour fills the compared area on both sides and its
    // bands are not compared one by one.
    fill({ x: 0, y: 0, w: 480, h: 270 }, frame === 9 ? yellow : [30, 50, 70])
    for (const area of frame < 8 ? bars : bars.slice(0, 2)) fill(area, yellow)
  }),
)

test('tells which bands of a colour are off, and draws the frames where any is', async () => {
  const all = await still('all.png', bars)
  // A still is laid over the video's own bar before measuring. Shifted by 5, the yellow runs from
  // 100 to 304 instead of 299, which still agrees; shifted by 6 it ends at 305 and is a miss. The
  // area reaches 40 pixels around the drawn bar, up to row 119, so the video's bar at 120 stays
  // out.
  const stills = new Map([
    [2, await still('five-right.png', [bar(105, 60)])],
    [3, await still('six-right.png', [bar(106, 60)])],
    [4, await still('nothing.png', [])],
    [8, all],
    [9, all],
  ])
  const found = await compareFrames(video, stills, join(dir, '100%d'), ['#FAD214'], { show: 'misses' })
  expect(found.misses).toEqual([3, 4, 8])
  // 999 marks a frame with nothing drawn (4) and a band without a counterpart: from frame 8 on the
  // video has two bars, the still three.
  expect([...found.worst]).toEqual([
    [3, 6],
    [4, 999],
    [8, 999],
  ])
  // Frame 3 counts its 6 pixels, the empty frame 4 a fixed 160, and the unmatched band in frame 8
  // is capped at 40.
  expect(found.score).toBe(6 + 160 + 40)
  expect(found.count).toBe(3)
  expect(found.lines).toEqual([
    'f2 0.067s\n  特效画到 x105-304 y60-79\n  #FAD214：1 条都差不到 5 像素',
    expect.stringContaining('    1. 原 y60-79 x100-299 ｜ 复刻 y60-79 x100-305  差 上0 下0 左0 右6'),
    'f4 0.133s\n  特效这一帧什么都没画',
    expect.stringContaining(
      '原片 2 条，复刻 3 条，2 条差不到 5 像素，差得多的：\n    3. 原 — ｜ 复刻 y180-199',
    ),
    expect.stringContaining('两边都几乎铺满这一块'),
    expect.stringMatching(
      /^结论：5 帧里 2 帧量到的都差不到 5 像素（f2,f9），没到的：f3 f4 f8（先看.*才改）。$/,
    ),
  ])
  expect(found.files.map(file => file.replace(`${dir}/`, ''))).toEqual(['100%d/对比_3-8.jpg'])
  expect(readdirSync(join(dir, '100%d'))).toHaveLength(1)
  // Three rows of three panels.
  expect(await sharp(found.files[0]).metadata()).toMatchObject({ width: 1440, height: 810 })
})

test('a frame that the video does not have is no result', async () => {
  // The video has 12 frames, so no comparison comes back for 500, and that must reject instead of
  // passing as a frame without misses.
  const stills = new Map([[500, await still('beyond.png', bars)]])
  await expect(compareFrames(video, stills, dir, [], { show: 'none' })).rejects.toThrow('no frame 500')
})

test('a cue is judged where it moves and where it rests', () => {
  expect(keyFrames([], 10, 12)).toEqual([11])
  const change = { from: 110, to: 115, peak: 112 }
  // The expected frames include those just outside the change, 109 and 116, as well as its peak,
  // 112.
  expect(keyFrames([change], 100, 140)).toEqual([105, 109, 111, 112, 114, 115, 116, 118, 130])
  // Behind a title on a film something may move all the time.
  expect(keyFrames([{ from: 90, to: 150, peak: 148 }], 100, 140)).toEqual([110, 120, 130])
})
