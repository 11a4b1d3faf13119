/*
 * Probes short films written by ffmpeg and checks their length, their size as shown, their start
 * and which picture stream counts, then what is refused. Many films are stream copies of another
 * with one property changed, so the expected numbers follow from the arguments. All of them share
 * one temporary folder, which goes at the end.
 */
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
  // The stored pictures stay 64 by 36 and only the note about turning them changes. A quarter turn
  // swaps the sides, while the half turn further down leaves them as they are.
  const upright = await make('upright.mp4', '-i', lying, '-c', 'copy', '-metadata:s:v', 'rotate=90')
  expect(await probe(upright)).toMatchObject({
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
  // With `-live` the muxer writes the file as a stream and puts no duration in its head, so the 2
  // seconds have to be found some other way.
  const args = [...picture(2), ...sound, '-c:v', 'libvpx', '-f', 'webm', '-live', '1']
  const facts = await probe(await make('recording.webm', ...args))
  expect(facts.duration).toBeCloseTo(2, 1)
  expect(facts.hasAudio).toBe(true)
})

test('a video that begins late, or before 0, is as long as it plays', async () => {
  const whole = await make('whole.mp4', ...picture(2))
  for (const name of ['late.mkv', 'late.mp4']) {
    // The film runs from 10 to 12, so a length taken from its last time stamp alone would be 12
    // and not 2.
    const late = await make(name, '-i', whole, '-c', 'copy', '-output_ts_offset', '10')
    const duration = expect.closeTo(2, 1)
    expect(await probe(late)).toMatchObject({ duration, picture: { duration }, startSeconds: 10 })
  }
  const sound = ['-f', 'lavfi', '-i', 'sine=d=2', '-output_ts_offset', '10']
  // The picture is set 1 second after the sound and both are moved by 10: sound from 10 to 12,
  // picture from 11 to 13, together 3 seconds.
  const cut = await make('cut.mp4', '-itsoffset', '1', '-i', whole, ...sound, '-c:v', 'copy')
  expect((await probe(cut)).duration).toBeCloseTo(3, 1)
  // Without 'disabled', the muxer may shift negative time stamps up to 0, and the early start
  // would be lost.
  const before = ['-output_ts_offset', '-0.5', '-avoid_negative_ts', 'disabled']
  const early = await make('early.mkv', ...picture(2), '-f', 'lavfi', '-i', 'sine=d=2', ...before)
  expect(await probe(early)).toMatchObject({
    duration: expect.closeTo(2, 1),
    startSeconds: expect.closeTo(-0.5, 1),
  })
})

test('of several videos in a file the one counts that the file names, and else the largest', async () => {
  const both = [...picture(1, '30', '32x18'), ...picture(1), '-map', '0', '-map', '1']
  const marks = (first: string, second: string) => ['-disposition:v:0', first, '-disposition:v:1', second]
  // Neither stream is marked, so the second wins by its size, 64 by 36 against 32 by 18. In the
  // next film the mark on the smaller one outweighs that.
  const largest = await make('largest.mkv', ...both, ...marks('0', '0'))
  expect(await probe(largest)).toMatchObject({ width: 64, picture: { stream: 1, isOnlyOne: false } })
  const named = await make('named.mkv', ...both, ...marks('default', '0'))
  expect(await probe(named)).toMatchObject({ width: 32, picture: { stream: 0 } })
})

test('a photo is measured as it is shown, whatever its name', async () => {
  // ffmpeg can take `%03d` in a picture's name for the pattern of a numbered series, so this name
  // must be read literally.
  const file = join(dir, '50%discount of 100%03d.jpg')
  const canvas = { width: 60, height: 40, channels: 3 as const, background: 'red' }
  // Orientation 6 is a quarter turn, so the 60 by 40 canvas is shown as 40 by 60.
  await sharp({ create: canvas }).withMetadata({ orientation: 6 }).toFile(file)
  expect(await probe(file)).toMatchObject({ width: 40, height: 60 })
})

test('what is no video fails', async () => {
  const text = join(dir, 'text.mp4')
  writeFileSync(text, 'no video')
  await expect(probe(text)).rejects.toThrow('Invalid data')
  // The film is a real one, so both playlists point at something playable and have to be refused
  // for being playlists.
  const film = await make('film.ts', ...picture(1))
  for (const playlist of [
    `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${film}\n#EXT-X-ENDLIST\n`,
    "ffconcat version 1.0\nfile 'film.ts'\n",
  ]) {
    writeFileSync(text, playlist)
    await expect(probe(text)).rejects.toThrow()
  }
  // ffmpeg reads this file well, but it holds no picture, hence the different message.
  await expect(probe(await make('sound.mp4', '-f', 'lavfi', '-i', 'sine=d=1'))).rejects.toThrow('not a video')
})
