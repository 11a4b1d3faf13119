/*
 * Runs the film against a fake hand that paints each moment's time into the red of a one-pixel
 * image, so an answer tells which frame it came from. The list of asked frames shows what was
 * really fetched.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { JsonRecord } from '../../../shared/narrow'
import type { Hand } from '../runs'
import { createFilm } from './film'

test('a moment of a place is asked for once, however many want to see it, and brings those beside it', async () => {
  const asked: unknown[] = []
  const tool = async (_name: string, input: JsonRecord) => {
    const times = input.times as number[]
    // At 10 frames a second, tenths are frame numbers: 0.55, the middle of frame 5, gives 5.
    asked.push(...times.map(seconds => Math.floor(seconds * 10)))
    const draw = (seconds: number) =>
      sharp({ create: { width: 1, height: 1, channels: 3, background: { r: seconds * 100, g: 0, b: 0 } } })
    return { images: await Promise.all(times.map(async at => ({ data: await draw(at).png().toBuffer() }))) }
  }
  const film = createFilm({ tool } as unknown as Hand, 'p', { width: 90, height: 90, fps: 10, duration: 2 })
  const area = { x: 0, y: 0, w: 9, h: 9 }
  const redsAt = async (seconds: number[], place = area) =>
    (await film.close(seconds, place)).map(({ rgb }) => rgb[0])
  const both = await Promise.all([redsAt([0.5, 1, 0.5]), redsAt([1, 1.5])])
  expect(both).toEqual([
    [55, 105, 55],
    [105, 155],
  ])
  expect(asked).toEqual([...new Set(asked)])
  const before = asked.length
  // Frame 16 came with 15, when the place already held pictures.
  await redsAt([0.5, 1, 1.6]) // near what was asked for, it came along
  expect(asked).toHaveLength(before)
  // A place without pictures brings no neighbours, so this adds frame 5 alone.
  await redsAt([0.5], { ...area, x: 1 })
  await redsAt([0.5])
  expect(asked.slice(before)).toEqual([5])
})
