import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, expect, test } from 'vitest'
import { ffmpegPath, run } from './ffmpeg'
import { probe } from './probe'

const dir = mkdtempSync(join(tmpdir(), 'probe-'))
afterAll(() => rmSync(dir, { recursive: true }))

const make = async (name: string, ...args: string[]) => {
  const file = join(dir, name)
  await run(ffmpegPath(), ['-y', '-v', 'error', ...args, file])
  return file
}
const picture = (seconds: number, rate = '30', size = '64x36') => [
  '-f',
  'lavfi',
  '-i',
  `testsrc2=d=${seconds}:s=${size}:r=${rate}`,
]

test('a video of a phone held upright is as high as it is shown', async () => {
  const lying = await make('lying.mp4', ...picture(1, '30000/1001'))
  const upright = await make('upright.mp4', '-i', lying, '-c', 'copy', '-metadata:s:v', 'rotate=90')
  expect(await probe(upright)).toEqual({
    duration: expect.closeTo(1, 1),
    width: 36,
    height: 64,
    hasAudio: false,
    rate: '30000/1001',
    fps: 30000 / 1001,
  })
  const over = await make('over.mp4', '-i', lying, '-c', 'copy', '-metadata:s:v', 'rotate=180')
  expect(await probe(over)).toMatchObject({ width: 64, height: 36 })
})

test('a recording without a duration in its head gets its real one', async () => {
  const sound = ['-f', 'lavfi', '-i', 'sine=d=2']
  const args = [...picture(2), ...sound, '-c:v', 'libvpx', '-f', 'webm', '-live', '1']
  const facts = await probe(await make('recording.webm', ...args))
  expect(facts.duration).toBeCloseTo(2, 1)
  expect(facts.hasAudio).toBe(true)
})

test('a photo is measured as it is shown, whatever its name', async () => {
  const file = join(dir, '100%03d of it.jpg')
  const canvas = { width: 60, height: 40, channels: 3 as const, background: 'red' }
  await sharp({ create: canvas }).withMetadata({ orientation: 6 }).toFile(file)
  expect(await probe(file)).toMatchObject({ width: 40, height: 60 })
})

test('what is no video fails', async () => {
  const text = join(dir, 'text.mp4')
  writeFileSync(text, 'no video')
  await expect(probe(text)).rejects.toThrow('Invalid data')
  await expect(probe(await make('sound.mp4', '-f', 'lavfi', '-i', 'sine=d=1'))).rejects.toThrow('not a video')
})
