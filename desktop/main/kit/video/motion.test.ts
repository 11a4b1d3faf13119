/*
 * Draws a film in which all movement is known and checks the runs of frames and the region that
 * changesOf measures in it. The other tests decode nothing: they give windowsOf a frame rate and a
 * frame count and check how stretches in seconds become windows in frames.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { drawVideo } from '../testVideo'
import { changesOf } from './motion'
import { windowsOf } from './studyWindows'
import { videoInfo } from './videoInfo'

const dir = mkdtempSync(join(tmpdir(), 'kit-motion-'))
afterAll(() => rmSync(dir, { recursive: true }))

const size = { width: 640, height: 360 }

test('a title that slides in and goes is two changes in its region; a cut is one without', async () => {
  const file = await drawVideo(join(dir, 'title.mp4'), { ...size, frames: 120 }, (fill, frame) => {
    fill({ x: 0, y: 0, w: 640, h: 360 }, frame < 90 ? [40, 60, 80] : [180, 150, 90])
    // Frame 27 is the last that moves it: 60 + 7 × 20 = 200, which puts its right edge at 360.
    const left = Math.min(200, 60 + (frame - 20) * 20)
    // Lightness differs by only about 9, below MOVED; red differs by 125, above RECOLORED.
    if (frame >= 20 && frame < 60) fill({ x: left, y: 100, w: 160, h: 40 }, [165, 20, 40]) // as dark as what is behind it
  })
  const info = await videoInfo(file)
  const { changes, region } = await changesOf(info, windowsOf(info, null).windows)
  expect(changes.map(({ from, to }) => [from, to])).toEqual([
    [20, 27],
    [60, 60],
    [90, 90],
  ])
  expect(changes[0]!.text).toMatch(/^20–27 帧（0\.667–0\.9 秒），变得最多的是 2\d 帧$/)
  // All of the way from 60 to 360, with some room, and far from the whole frame that the cut changed.
  expect(region!.x).toBeLessThanOrEqual(60)
  expect(region!.x + region!.w).toBeGreaterThanOrEqual(360)
  expect(region!.y).toBeLessThanOrEqual(100)
  expect(region!.h).toBeLessThan(120)
})

const video = { fps: 30, frames: 900 }
const stretches = (...spans: [number, number][]) =>
  windowsOf(
    video,
    spans.map(([from, to]) => ({ from, to })),
  )

test('stretches closer than half a second are one, and those of no length none', () => {
  const bounds = (...spans: [number, number][]) =>
    stretches(...spans).windows.map(({ from, to }) => [from, to])
  expect(bounds([0, 1], [1.4, 2])).toEqual([[0, 60]])
  expect(bounds([1.6, 2], [0, 1])).toEqual([
    [0, 30],
    [48, 60],
  ])
  // With no stretch left, the whole video is the window.
  expect(bounds([1, 1])).toEqual([[0, 899]])
  expect(bounds([1, 1.01])).toEqual([[30, 31]])
})

test('no more is studied than twelve seconds and four stretches, the longest first', () => {
  // Twelve seconds are 360 frames; a stretch that is cut short does not count as left out.
  expect(stretches([0, 20])).toEqual({ windows: [{ from: 0, to: 360, first: 0, last: 375 }], left: 0 })
  const five = stretches([0, 1], [3, 5], [7, 10], [12, 13.5], [15, 16])
  // Of the two that last one second the earlier stays, and the windows come in order of time.
  expect(five.windows.map(({ from }) => from)).toEqual([0, 90, 210, 360])
  expect(five.left).toBe(1)
})
