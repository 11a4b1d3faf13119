/*
 * Checks that looks at a video show exactly the frame that a time names. Videos are generated with
 * ffmpeg so that a frame's brightness encodes its number; the tests then read a pixel of a
 * returned picture and turn it back into that number. The cases vary what makes seeking hard:
 * fractional rates, a late first timestamp, missing frames, a transport stream and photos. The
 * last tests go through createLookTools and a project folder instead of calling the looks
 * directly.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { OffscreenPage } from '../../shell/shell'
import { type KitVideoInfo, videoInfo } from '../kit/video/videoInfo'
import { ffmpegPath, run } from '../media/ffmpeg'
import type { ToolAnswer } from './agentTask'
import type { Eye } from './eyeTools'
import { frame, measure, sheet } from './lookAtVideo'
import { createLookTools, type LookDeps } from './lookTools'
import { regionOf } from './videoFrames'

let dir: string
const videos: Record<string, KitVideoInfo> = {}

/** Each frame tells its number by its brightness. */
async function draw(name: string, rate: string, more: string[], seconds = 4) {
  // Frame 25 gets a luma of 20 + 25 * 2 = 70. The count wraps at 100, which keeps the highest luma
  // at 218, inside the video range of 16 to 235.
  const source = `color=s=64x48:r=${rate}:d=${seconds},geq=lum='20+mod(N,100)*2':cb=128:cr=128`
  // Near-lossless quality keeps neighbouring numbers apart. The long key frame distance and the
  // B-frames mean that most frames can't be decoded on their own. Options in more come later on
  // the command line, so a second -g there replaces this one.
  const code = ['-c:v', 'libx264', '-crf', '1', '-g', '250', '-bf', '3', '-pix_fmt', 'yuv420p']
  const file = join(dir, name)
  await run(ffmpegPath(), ['-v', 'error', '-f', 'lavfi', '-i', source, ...code, ...more, file])
  return videoInfo(file)
}
beforeAll(async () => {
  dir = mkdtempSync(join(tmpdir(), 'look-'))
  videos.plain = await draw('a%2d.mp4', '30000/1001', [])
  // The offset makes the timestamps begin at 1.4 s, yet 0 must still name the first frame.
  videos.late = await draw('late.mkv', '25', ['-output_ts_offset', '1.4'])
})
afterAll(() => rmSync(dir, { recursive: true, force: true }))

/** Beyond the end the last frame counts; the numbers begin again after 99. */
const lasts: Record<string, number> = { plain: 19, late: 99 }

/**
 * One pixel is enough, since a frame has a single colour, and one channel is enough, since that
 * colour is grey.
 */
const greyOf = async (picture: Buffer, left = 30, top = 24) => {
  const { data } = await sharp(picture)
    .extract({ left, top, width: 1, height: 1 })
    .raw()
    .toBuffer({ resolveWithObject: true })
  return data[0]!
}
/**
 * Undoes the stretch from video range to full range, then the formula in draw. Luma 70 is read as
 * grey 63, and 63 * 219 / 255 + 16 - 20 is about 50.1, half of which rounds to 25. The lower bound
 * also turns a minus zero into 0, which toEqual would tell apart.
 */
const numberOf = (grey: number) => Math.max(0, Math.round(((grey * 219) / 255 + 16 - 20) / 2))
const numbersIn = ({ images }: ToolAnswer) =>
  Promise.all(images!.map(async ({ data }) => numberOf(await greyOf(Buffer.from(data, 'base64')))))

test.each(['plain', 'late'])('a time names one frame, however it is asked for: %s', async name => {
  const video = videos[name]!
  // The times repeat and run backwards, and the pictures must keep that order and number. At
  // 30000/1001, 1.001 s is the exact start of frame 30; the small addition below keeps a
  // floating-point error from making it 29.
  const times = [0, 0.001, 1.001, 1.05, 1.05, 3.2, 2.5]
  const wanted = times.map(seconds => Math.floor(seconds * video.fps + 1e-6))
  expect(await numbersIn(await frame(video, { times }, dir))).toEqual(wanted)
  expect(await numbersIn(await frame(video, { t: 1.001 }, dir))).toEqual([wanted[2]])
  expect(await numbersIn(await frame(video, { t: 60 }, dir))).toEqual([lasts[name]])
})

/** Answers the numbers of the frames that the code would get. */
async function measuredNumbers(video: KitVideoInfo, input: object) {
  let numbers: number[] = []
  const workDir = mkdtempSync(join(dir, 'measure-'))
  // Stands in for the page that runs the measuring code. The call's text names the PNG files
  // handed over, so they are read from the work folder while the call is still running.
  const page = {
    load: async () => {},
    evaluate: async (call: string) => {
      const files = [...call.matchAll(/\d+\.png/g)].map(([name]) => readFileSync(join(workDir, name)))
      numbers = await Promise.all(files.map(async file => numberOf(await greyOf(file))))
      return 'null'
    },
    onGone: () => () => {},
    close: async () => {},
  }
  await measure(
    video,
    { code: 'return null', ...input },
    workDir,
    async () => page as unknown as OffscreenPage,
  )
  return numbers
}

test.each(['24000/1001', '24', '30000/1001', '30', '60'])(
  'the start of a frame names it as reports and sheets write it, at %s frames a second',
  async rate => {
    const video = await draw(`${rate.replace('/', '-')}.mp4`, rate, [], 1)
    const frames = Array.from({ length: 16 }, (_, index) => index)
    for (const digits of [3, 6]) {
      // Rounding can put a time just before its frame: at 30 frames a second frame 1 starts at
      // 0.0333 s, and 0.033 * 30 is 0.99, which must still give 1.
      const times = frames.map(index => Number((index / video.fps).toFixed(digits)))
      expect(await numbersIn(await frame(video, { times }, dir))).toEqual(frames)
    }
    const [start, end] = [4, 15].map(index => Number((index / video.fps).toFixed(3)))
    // The rounded step drifts as it adds up: at 30 frames a second, eleven steps of 0.033 s fall
    // about 0.004 s short, and must still reach frame 15.
    const every = Number((1 / video.fps).toFixed(3))
    expect(await measuredNumbers(video, { start, end })).toEqual(frames.slice(4))
    expect(await measuredNumbers(video, { start, end, every })).toEqual(frames.slice(4))
  },
)

test('a transport stream, which has no list of its key frames, gives the frame that was asked for', async () => {
  const stream = await draw('stream.ts', '25', ['-g', '60'])
  // Frame 59 lies just before frame 60, where the next key frame is due, so a seek that lands too
  // late would show here.
  expect(await numbersIn(await frame(stream, { times: [1, 2, 2.36, 3.6] }, dir))).toEqual([25, 50, 59, 90])
})

test('a frame that stands still is seen until the next one comes', async () => {
  // Frames 0, 40 and 80 remain, at 0 s, 1.6 s and 3.2 s, and keep their times because of vfr.
  const slides = await draw('slides.mkv', '25', ['-vf', 'select=not(mod(n\\,40))', '-fps_mode', 'vfr'])
  const times = [0, 1.5, 1.7, 3.1, 3.3, 3.9, 9]
  expect(await numbersIn(await frame(slides, { times }, dir))).toEqual([0, 0, 40, 40, 80, 80, 80])
})

test('a sheet of a recording that stood still shows what stood there, to its end', async () => {
  // Without frames 26 to 74, frame 25 stands from 1 s until frame 75 comes at 3 s.
  const still = await draw('still.mp4', '25', ['-vf', "select='not(between(n,26,74))'", '-fps_mode', 'vfr'])
  const numbers = async (input: object) => {
    const { images } = await sheet(still, { columns: 1, ...input }, mkdtempSync(join(dir, 'sheet-')))
    const picture = Buffer.from(images![0]!.data, 'base64')
    const { height } = await sharp(picture).metadata()
    // A cell is 48 pixels high with a gap of 4 below it, except after the last, hence the added 4.
    const tops = Array.from({ length: (height + 4) / 52 }, (_, cell) => cell * 52 + 40)
    return Promise.all(tops.map(async top => numberOf(await greyOf(picture, 50, top))))
  }
  expect(await numbers({ start: 0, end: 3.5 })).toEqual([0, 12, 25, 25, 25, 25, 75, 87])
  expect(await numbers({ start: 1.5, end: 2.5 })).toEqual([25, 25, 25])
  // The recording ends at 4 s, so that end adds no cell of its own, while a range that starts
  // there still shows the last frame.
  expect(await numbers({ start: 3.5, end: 4 })).toEqual([87])
  expect(await numbers({ start: 4, end: 5 })).toEqual([99])
})

test('a sheet shows the frames that single looks show', async () => {
  const video = videos.late!
  const { text, images } = await sheet(video, { start: 1, end: 3, every: 0.5 }, dir)
  expect(text).toMatch(/^5 frames from 1 s to 3 s every 0.5 s, 3 per row/)
  expect(images![0]!.label).toBe('总图 1–3 秒，每 0.5 秒')
  const picture = Buffer.from(images![0]!.data, 'base64')
  const { width, height } = await sharp(picture).metadata()
  expect([width, height]).toEqual([3 * 64 + 8, 2 * 48 + 4])
  const greys = await Promise.all(
    [0, 1, 2, 3, 4].map(cell => greyOf(picture, (cell % 3) * 68 + 50, Math.floor(cell / 3) * 52 + 40)),
  )
  // A precision of -0.5 allows a difference of about 1.6, enough for the half frames in 37.5 and
  // 62.5.
  for (const [index, grey] of greys.entries()) expect(numberOf(grey)).toBeCloseTo(25 + index * 12.5, -0.5)
  // The end is held to the video's and the step to a frame's length: half a second gives 15 or 16
  // frames.
  expect((await sheet(videos.plain!, { start: 3.5, end: 9, every: 0.0001 }, dir)).text).toMatch(
    /^1[56] frames/,
  )
})

test('what is asked too much for is brought within its limits', async () => {
  const video = videos.plain!
  const many = await frame(
    video,
    { times: Array.from({ length: 20 }, (_, index) => index / 10), scale: 20 },
    dir,
  )
  expect(many.images).toHaveLength(16)
  expect(many.text).toContain('(the first 16 of 20 times; ask again for the rest), region x 0 y 0 w 64 h 48')
  expect(many.images![0]!.label).toBe('0 秒的画面 64×48 ×8')
  // What lies outside is cut off, not shifted: 14 columns remain up to the edge at 64, and 10 rows
  // below the top.
  expect(regionOf({ x: 50, y: -10, w: 40, h: 20 }, video)).toEqual({ x: 50, y: 0, w: 14, h: 10 })
  expect(readdirSync(dir).filter(name => name.endsWith('.frames'))).toEqual([])
})

test('a photo is a film of one frame, upright whatever its file says', async () => {
  const project = join(dir, 'photo')
  mkdirSync(project)
  writeFileSync(join(project, 'project.json'), '{"lumaquill": 1, "hub": "get", "video": "50%d.jpg"}')
  const lying = sharp({ create: { width: 60, height: 40, channels: 3, background: '#c08040' } })
  // Orientation 6 means a quarter turn, so the stored 60×40 is seen as 40×60.
  await lying.withMetadata({ orientation: 6 }).jpeg().toFile(join(project, '50%d.jpg'))
  const look = createLookTools({ userDataDir: project } as LookDeps)
  const ask = (tool: Eye, input: object) =>
    look(tool, { id: '1', run: 'a_1', tool, input: { ...input }, turn: 'chat:1' }, { effect: null, project })
  expect((await ask('frame', { t: 2 })).text).toBe(
    'frame at 2 s, region x 0 y 0 w 40 h 60 (source pixels), scale 1',
  )
  expect((await ask('sheet', {})).text).toMatch(/^1 frames/)
})

test('the pictures of a look go with its answer', async () => {
  writeFileSync(join(dir, 'project.json'), '{"lumaquill": 1, "hub": "get", "video": "late.mkv"}')
  const left = join(dir, 'agent', 'of an earlier start')
  mkdirSync(left, { recursive: true })
  const look = createLookTools({ userDataDir: dir } as LookDeps)
  const ask = (tool: Eye) =>
    look(tool, { id: '1', run: 'a_1', tool, input: {}, turn: 'chat:1' }, { effect: null, project: dir })
  // The three looks run at once under the same task id and run, so their working files must not
  // collide. The folder left from before must be gone afterwards too.
  const answers = await Promise.all((['sheet', 'frame', 'frame'] as const).map(ask))
  expect(answers.map(({ images }) => images?.length)).toEqual([1, 1, 1])
  expect(readdirSync(join(dir, 'agent'))).toEqual([])
})
