/*
 * Runs the extraction of stills and sound on short films that ffmpeg makes up, and judges the
 * results by their pixels, sizes and times. Several films are a clock: `clock` writes the time as
 * a shade of grey, and `secondsOf` reads it back from a still, so a picture taken at the wrong
 * moment shows. The tests share one temporary folder, which is removed after the last of them, so
 * a new film needs a name that does not disturb the others.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, expect, test } from 'vitest'
import { ffmpegPath, run } from './ffmpeg'
import { extractAudio, extractWav } from './sound'
import { extractFrames, extractScan, takeFrame } from './stills'

const dir = mkdtempSync(join(tmpdir(), 'stills-'))
afterAll(() => rmSync(dir, { recursive: true }))
process.env.LUMAQUILL_COLOR_TABLES = dir // test processes end without cleaning up

/**
 * The output comes last, after the caller's arguments, and its extension chooses the container.
 * `-y` lets the same name be made again, as `clock.mp4` is for each frame rate.
 */
const make = async (name: string, ...args: string[]) => {
  const file = join(dir, name)
  await run(ffmpegPath(), ['-y', '-v', 'error', ...args, file])
  return file
}
// Grey that rises by 20 a second, so that a still tells its time.
const clock = (seconds: number, rate: string) => [
  '-f',
  'lavfi',
  '-i',
  `color=black:d=${seconds}:s=64x36:r=${rate},format=gray,geq=lum='20*T'`,
]
/**
 * At 3 seconds the grey is 60, and 60 / 20 gives 3 again. Grey ends at 255, so a clock can tell no
 * more than 12.75 seconds; the longest here runs for 8.
 */
const secondsOf = async (file: string) => (await sharp(file).greyscale().stats()).channels[0]!.mean / 20

test.each(['12', '25', '30000/1001', '60'])(
  'at %s frames a second a part gives the same stills, under the same numbers',
  async rate => {
    // `yuvj420p` stores the full range from 0 to 255. The narrower range of television would shift
    // the greys, and with them the times.
    const video = await make('clock.mp4', ...clock(5, rate), '-pix_fmt', 'yuvj420p')
    const runs = [
      { first: 1, last: 3 },
      { first: 6, last: 6 },
    ]
    // The folder's name has a `%20d` and a quote in it, which must not be taken for a pattern or
    // break the arguments. Numbers count half seconds from 1, so still 6 stands at 1 + 6 * 0.5 =
    // 4.
    const stills = await extractFrames(video, join(dir, 'a%20d', "it's"), 1, runs)
    expect(stills.map(({ i, t }) => [i, t])).toEqual([
      [1, 1.5],
      [2, 2],
      [3, 2.5],
      [6, 4],
    ])
    // With 0 digits the difference must be below 0.5, so a still that is a whole step off fails.
    for (const still of stills) expect(await secondsOf(still.file)).toBeCloseTo(still.t, 0)
  },
)

test('stills keep their times where a recording stands still', async () => {
  // Drops the frames from 1 to 6 seconds, and `vfr` keeps the hole instead of filling it. The
  // frame at 0.96 therefore stands for about five seconds.
  const gap = ['-vf', "select='lt(t,1)+gte(t,6)'", '-fps_mode', 'vfr', '-pix_fmt', 'yuvj420p']
  const video = await make('gap.mp4', ...clock(8, '25'), ...gap)
  const counts: number[] = []
  const stills = await extractScan(video, join(dir, 'scan'), 0, 8, 1, undefined, count => counts.push(count))
  const seen = await Promise.all(stills.map(still => secondsOf(still.file)))
  // Stills 1 to 5 all show the frame at 0.96, which rounds to 1; the clock goes on at 6.
  expect(seen.map(Math.round)).toEqual([0, 1, 1, 1, 1, 1, 6, 7])
  expect(counts.at(-1)).toBe(8)

  // This run begins in the middle of the hole, so its first picture has to come from a frame long
  // before its start.
  const within = await extractFrames(video, join(dir, 'within'), 0, [{ first: 6, last: 8 }])
  expect(within.map(({ t }) => t)).toEqual([3, 3.5, 4])
  expect(await secondsOf(within[0]!.file)).toBeCloseTo(1, 0)
  const one = join(dir, 'standing.jpg')
  await takeFrame(video, 3, 36, one)
  expect(await secondsOf(one)).toBeCloseTo(1, 0)
})

test('stills of a transport stream, which has no list of its key frames, show their time', async () => {
  // 100 frames at 25 a second put key frames up to 4 seconds apart, so a run that starts at 1
  // second can begin between two of them.
  const video = await make(
    'camcorder.ts',
    ...clock(8, '25'),
    '-pix_fmt',
    'yuvj420p',
    '-c:v',
    'libx264',
    '-g',
    '100',
  )
  const stills = await extractFrames(video, join(dir, 'camcorder'), 0, [{ first: 2, last: 6 }])
  for (const still of stills) expect(await secondsOf(still.file)).toBeCloseTo(still.t, 0)
})

test('a show of slides has fewer frames than stills', async () => {
  // Eight frames have to serve sixteen stills, each frame two of them.
  const video = await make('slides.mp4', ...clock(8, '1'), '-pix_fmt', 'yuvj420p')
  const stills = await extractScan(video, join(dir, 'slides'), 0, 8, 0.5, undefined, () => {})
  expect(stills.map(({ t }) => t)).toEqual(Array.from({ length: 16 }, (_, index) => index / 2))
  expect(await secondsOf(stills[12]!.file)).toBeCloseTo(6, 0)
})

test('stills come to those of other runs, and a cancelled run leaves only whole ones', async () => {
  const folder = join(dir, 'again')
  mkdirSync(folder)
  // Three bytes mark these as old. The second run covers 0 and 0.5 seconds, so it must replace
  // `0.50.jpg` and leave `3.00.jpg` alone.
  for (const name of ['0.50.jpg', '3.00.jpg']) writeFileSync(join(folder, name), 'old')
  const video = await make('long.mp4', '-f', 'lavfi', '-i', 'testsrc2=d=20:s=320x180:r=30')
  const stop = new AbortController()
  // Early enough to come before `extract` first takes over stills, after 250 ms. Otherwise the
  // cancelled run, which reaches to 20 seconds, could replace `3.00.jpg` itself.
  setTimeout(() => stop.abort(), 60)
  const [cancelled, two] = [40, 1].map(last => [{ first: 0, last }])
  await expect(extractFrames(video, folder, 0, cancelled!, stop.signal)).rejects.toThrow('cancelled')
  expect(readdirSync(folder).every(name => name.endsWith('.jpg'))).toBe(true)
  expect(await extractFrames(video, folder, 0, two!)).toHaveLength(2)
  const sizes = ['0.50.jpg', '3.00.jpg'].map(name => statSync(join(folder, name)).size)
  expect([sizes[0]! > 1000, sizes[1]]).toEqual([true, 3])
})

test('one frame, and the last one where the video has no later', async () => {
  // Only the first second keeps its frames, so a picture asked for at 1.8 has to be the one from
  // 0.96.
  const hold = ['-vf', 'select=lt(t\\,1)', '-fps_mode', 'vfr', '-pix_fmt', 'yuvj420p']
  const video = await make('hold.mp4', ...clock(2, '25'), ...hold)
  const out = join(dir, 'poster%03d.jpg')
  await takeFrame(video, 1.8, 18, out)
  expect(await sharp(out).metadata()).toMatchObject({ width: 32, height: 18 })
  expect(await secondsOf(out)).toBeCloseTo(1, 0)
  const photo = join(dir, 'photo %02d.jpg')
  // Orientation 6 means a quarter turn: stored as 32 by 18, the photo has to come out as 18 by 32.
  // The limit of 720 must not enlarge it.
  await sharp(out).withMetadata({ orientation: 6 }).toFile(photo)
  await takeFrame(photo, 0, 720, out)
  expect(await sharp(out).metadata()).toMatchObject({ width: 18, height: 32 })
  await expect(takeFrame(join(dir, 'none.mp4'), 0, 18, join(dir, 'no.jpg'))).rejects.toThrow()
  expect(readdirSync(dir).filter(name => name.includes('part'))).toEqual([])
})

// White, yellow, orange and red of a plain video, as it and the bright formats of phones store them.
test.each([
  { name: 'plain', trc: 'bt709', space: 'bt709', stored: ['ffffff', 'ffff00', 'ffa300', 'ff0000'] },
  { name: 'HLG', trc: 'arib-std-b67', space: 'bt2020nc', stored: ['bdbdbd', 'bbbc58', 'b2943f', 'a84928'] },
  { name: 'PQ', trc: 'smpte2084', space: 'bt2020nc', stored: ['929292', '90925b', '8a7a4a', '865237'] },
])('stills of a $name film have its colours', async ({ name, trc, space, stored }) => {
  const boxes = stored.map((color, index) => `drawbox=x=${index * 40}:w=40:h=90:t=fill:color=0x${color}`)
  // The scale filter is given `bt2020` for `bt2020nc`, while `bt709` stays as it is.
  const written = `scale=out_color_matrix=${space.slice(0, 6).replace(/n$/, '')}:out_range=tv,format=yuv420p`
  const tags = ['-color_trc', trc, '-colorspace', space, '-color_primaries', space.replace('nc', '')]
  const source = `color=black:d=1:s=160x90,format=gbrp,${boxes.join()},${written}`
  const film = await make(`${name}.mp4`, '-f', 'lavfi', '-i', source, '-crf', '5', ...tags)
  const out = join(dir, `${name}.jpg`)
  await takeFrame(film, 0.5, 90, out)
  const { data } = await sharp(out).raw().toBuffer({ resolveWithObject: true })
  // Takes the pixel in the middle of each bar, away from edges that compression blurs. Row 45,
  // column 20 begins at byte (45 * 160 + 20) * 3 = 21660.
  const seen = stored.map((_, index) => [...data.subarray((45 * 160 + index * 40 + 20) * 3).subarray(0, 3)])
  const wanted = ['ffffff', 'ffff00', 'ffa300', 'ff0000'].map(color => [...Buffer.from(color, 'hex')])
  const off = seen.flatMap((color, index) =>
    color.map((value, part) => Math.abs(value - wanted[index]![part]!)),
  )
  expect(Math.max(...off)).toBeLessThan(32) // unconverted, the white is off by 66
})

test('sound for both kinds of recognizer', async () => {
  const video = await make('tone.mp4', ...clock(2, '25'), '-f', 'lavfi', '-i', 'sine=d=2')
  const part = { from: 0.5, to: 1.5 }
  await extractAudio(video, join(dir, 'audio.f32'), undefined, part)
  await extractWav(video, join(dir, 'audio.wav'), undefined, part)
  // One second of 16,000 samples, with four bytes each here and two in the WAV file. The -3 below
  // allows 500 bytes of difference, which leaves room for the WAV header.
  expect(statSync(join(dir, 'audio.f32')).size).toBe(16000 * 4)
  expect(statSync(join(dir, 'audio.wav')).size).toBeCloseTo(16000 * 2, -3)

  // Else the words would come two seconds early.
  const source = [
    '-f',
    'lavfi',
    '-i',
    'color=d=4:s=64x36',
    '-itsoffset',
    '2',
    '-f',
    'lavfi',
    '-i',
    'sine=d=1',
  ]
  // The tone lasts one second but starts at 2, so three seconds are expected, the silence before
  // it included.
  await extractAudio(await make('late.mkv', ...source), join(dir, 'audio.f32'))
  expect(statSync(join(dir, 'audio.f32')).size / 4 / 16000).toBeCloseTo(3, 1)
})
