/*
 * Paints each frame's number into a video, reads frames back through ffmpeg and compares the
 * number seen with the number expected. The steady video is encoded once before the tests, and
 * some of them derive from it videos with gaps, a late start or a turn. All files share one
 * temporary folder, which is removed at the end.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { ffmpegPath, run } from '../../media/ffmpeg'
import { drawVideo, numberIn, paintNumber } from '../testVideo'
import { rgbFrames, smallFrames } from './readFrames'
import { videoInfo } from './videoInfo'
import { writeFrames } from './writeFrames'

const dir = mkdtempSync(join(tmpdir(), 'kit-frames-'))
afterAll(() => rmSync(dir, { recursive: true }))

const steady = join(dir, 'steady.mp4')
const made = async (name: string, ...args: string[]) => {
  const file = join(dir, name)
  await run(ffmpegPath(), ['-v', 'error', '-y', ...args, file])
  return file
}
beforeAll(async () => {
  // With B-frames and key frames up to 60 apart, stored order differs from shown order, and most
  // frames asked for lie between key frames.
  const encode = ['-bf', '3', '-g', '60']
  const shape = { width: 176, height: 96, frames: 400, rate: '30000/1001', encode }
  await drawVideo(steady, shape, paintNumber)
})

async function numbersOf(file: string, frames: number[]) {
  const info = await videoInfo(file)
  const read = await rgbFrames(info, frames)
  return read.map(frame => frame && numberIn(frame, info.width))
}

test('a frame is found by its number wherever a read begins, and what lies outside is a hole', async () => {
  expect(await videoInfo(steady)).toMatchObject({ frames: 400, rate: '30000/1001', width: 176 })
  const far = [399, 0, 1, 59, 60, 61, 130, 333]
  expect(await numbersOf(steady, [...far, 400, -1])).toEqual([...far, undefined, undefined])
  // No two are neighbours, so each is a run of its own and groupsOf splits them into reads of 90,
  // 90 and 20.
  const many = Array.from({ length: 200 }, (_, index) => index * 2)
  expect(await numbersOf(steady, many)).toEqual(many)
})

test('pictures asked for at once each come to their own folder, and one that fails takes none along', async () => {
  const info = await videoInfo(steady)
  const ask = async (name: string, frames: number[], filter = 'format=rgb24') => {
    // The good names hold %20d, which ffmpeg can take for a number pattern in an output path; here
    // it has to stay part of the folder's name.
    const folder = join(dir, name)
    mkdirSync(folder)
    const files = await writeFrames(info, frames, filter, folder)
    return Promise.all(files.map(async file => numberIn(await sharp(file).raw().toBuffer(), info.width)))
  }
  const asked = [[5, 3], [70, 64], [3, 90], [8], [100, 12], [64, 65]]
  const good = asked.map((frames, index) => ask(`50% %20d ${index}`, frames))
  const bad = ask('bad', [4], 'crop=9999:9999')
  await expect(bad).rejects.toThrow()
  expect(await Promise.all(good)).toEqual(asked)
})

test('where a recorder left out pictures, a frame is what a player shows at its time', async () => {
  // Of each ten pictures only three are there, and none between 200 and 290.
  const kept = "select='lt(mod(n,10),3)*not(between(n,200,289))'"
  const file = await made('varying.mp4', '-i', steady, '-vf', kept, '-fps_mode', 'vfr', '-g', '60')
  expect((await videoInfo(file)).frames).toBeGreaterThan(390)
  // Frame 95 shows 92, the last one kept before it, and 280 reaches back over the long gap to 192.
  expect(await numbersOf(file, [0, 2, 9, 95, 101, 280, 291, 299])).toEqual([0, 2, 2, 92, 101, 192, 291, 292])
})

test.each(['late.mp4', 'late.mkv'])(
  'frames of a video that begins after its sound keep to the clock of the sound: %s',
  async name => {
    const sound = ['-f', 'lavfi', '-i', 'sine=d=13']
    const file = await made(name, '-itsoffset', '0.5005', '-i', steady, ...sound, '-c:v', 'copy')
    expect((await videoInfo(file)).frames).toBe(415)
    // 0.5005 seconds are 15 frames at 30000/1001, so 100 shows 85; frame 3 lies before the first
    // picture and gets that one.
    expect(await numbersOf(file, [3, 15, 100, 414])).toEqual([0, 0, 85, 399])
  },
)

test('a phone held upright gives upright frames', async () => {
  // The streams are copied, so the stored pixels stay sideways and only the tag tells of the turn.
  const file = await made('upright.mp4', '-i', steady, '-c', 'copy', '-metadata:s:v', 'rotate=90')
  const info = await videoInfo(file)
  expect(info).toMatchObject({ width: 96, height: 176 })
  const [frame] = await rgbFrames(info, [1])
  // The number 1 is one white square, which the turn brings into a corner.
  const whiteAt = (x: number, y: number) => frame![(y * info.width + x) * 3]! > 128
  const corners = [whiteAt(8, 8), whiteAt(87, 8), whiteAt(8, 167), whiteAt(87, 167)]
  expect(corners.filter(Boolean)).toHaveLength(1)
  const small = await smallFrames(file, [1], 48)
  // The height follows from the turned shape: 48 × 176 / 96 = 88.
  expect(small.get(1)).toHaveLength(48 * 88 * 3)
})
