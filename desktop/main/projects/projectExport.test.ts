import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { Window } from 'happy-dom'
import sharp from 'sharp'
import { afterAll, expect, test } from 'vitest'
import type { ExportFacts } from '../jobs/records'
import { assTime, buildAss, type CaptionLook, parseLook } from '../media/captionTrack'
import { ffmpegPath, run } from '../media/ffmpeg'
import { probe } from '../media/probe'
import {
  createProjectExport,
  type EffectTrack,
  type ProjectExportDeps,
  type TrackEffect,
} from './projectExport'

const dir = mkdtempSync(join(tmpdir(), 'export-'))
afterAll(() => rmSync(dir, { recursive: true }))
process.env.LUMAQUILL_COLOR_TABLES = dir // test processes end without cleaning up
const fontsDir = join(dir, 'fonts')
mkdirSync(fontsDir)
const font = fileURLToPath(new URL('../../../shared/fonts/Anton-Regular.ttf', import.meta.url))
copyFileSync(font, join(fontsDir, 'Anton.ttf'))

/**
 * With `-y` a second call of the same name overwrites the first file. `pixelsAt` relies on this
 * for its frame.
 */
const make = async (name: string, ...args: string[]) => {
  const file = join(dir, name)
  await run(ffmpegPath(), ['-y', '-v', 'error', ...args, file])
  return file
}
/**
 * The flat ground is 32, 32, 96 in red, green and blue. Later checks divide by 8 to forgive coding
 * losses, so an untouched ground reads 4, 4, 12.
 */
const picture = (size: string, seconds = 1, rate = 25) => [
  '-f',
  'lavfi',
  '-i',
  `color=0x202060:d=${seconds}:s=${size}:r=${rate},format=yuv420p`,
]
const tone = ['-f', 'lavfi', '-i', 'sine=d=1']
const hd = ['-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709']

/** A green square over the middle of the track from 0.4 s on, and a half transparent white one to its left. */
async function drawSquares(track: EffectTrack, write: (frame: Buffer) => Promise<void>) {
  const { width, height } = track
  const canvas = { create: { width, height, channels: 4 as const, background: '#0000' } }
  const half = (size: number) => Math.round(size / 2)
  const square = (background: string) =>
    sharp({ create: { width: half(width), height: half(height), channels: 4, background } })
      .png()
      .toBuffer()
  // The white square is blended beneath what is there, so where the two overlap the green stays
  // pure. Green thus spans 0.25 to 0.75 in both directions, and white shows only in the rest of
  // the upper left quarter.
  const squares = [
    { input: await square('#00ff00'), left: Math.round(width / 4), top: Math.round(height / 4) },
    { input: await square('#ffffff80'), left: 0, top: 0, blend: 'dest-over' as const },
  ]
  const blank = await sharp(canvas).raw().toBuffer()
  const drawn = await sharp(canvas).composite(squares).raw().toBuffer()
  // Time is counted from the frame number: at 25 frames a second, frames 0 to 9 are blank and
  // frame 10, at exactly 0.4 s, is the first one drawn. Each write is awaited before the next
  // frame is sent.
  for (let frame = 0; frame < track.duration * track.fps; frame++)
    await write(frame / track.fps < 0.4 ? blank : drawn)
  return []
}

function exporting(
  video: string | null,
  draw: ProjectExportDeps['drawEffectTrack'] = (_, t, w) => drawSquares(t, w),
) {
  // Quotes, brackets, commas, semicolons and `%20d` mean something in ffmpeg's filters and file
  // patterns, as does the colon in the work folder's name. Each export through this helper
  // therefore also tests that paths are passed on literally.
  let outputDir = mkdtempSync(join(dir, "out 'a', [b]; %20d "))
  const workDir = mkdtempSync(join(dir, 'work:1 '))
  const stop = new AbortController()
  const told: number[] = []
  const exports: ExportFacts[] = []
  const { exportProject } = createProjectExport({
    videoPathOf: () => video,
    outputDirOf: () => outputDir,
    workDir: () => workDir,
    fontOfExport: async () => ({ name: 'Anton', dir: fontsDir, missing: false }),
    isTrackEffect: (value): value is TrackEffect => (value as TrackEffect | null)?.pack === 'fx',
    drawEffectTrack: draw,
    exportedEffect: id => ({ id, source: null }),
  })
  const context = {
    signal: stop.signal,
    progress: (fraction: number) => told.push(fraction),
    exported: (facts: ExportFacts) => exports.push(facts),
  }
  const start = (items: unknown, kind: 'mp4' | 'fcp' = 'mp4') =>
    exportProject('p1', kind, items, 'en', context)
  // Throws the export's own error, so that a test that expects a file fails with the reason. Tests
  // of failures use `start` and look at the answer itself.
  const path = async (items: unknown, kind?: 'mp4' | 'fcp') => {
    const answer = await start(items, kind)
    if (!answer.ok) throw new Error(answer.error)
    return answer.path!
  }
  const files = () => readdirSync(outputDir)
  // The variable has to follow the rename, because both `outputDirOf` and `files` read it anew at
  // each call.
  const moveAway = () => {
    renameSync(outputDir, `${outputDir} 2`)
    outputDir += ' 2'
  }
  return { start, path, files, stop, told, exports, moveAway }
}

/**
 * Takes the frame shown at that time and keeps its pixels in memory, so an earlier result stays
 * valid when the next call overwrites the picture. Two calls at once would mix up their frames.
 */
async function pixelsAt(file: string, seconds: number) {
  const png = await make(
    'frame.png',
    '-ss',
    String(seconds),
    '-i',
    file,
    '-frames:v',
    '1',
    '-pix_fmt',
    'rgba',
  )
  const { data, info } = await sharp(png).ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  const at = (x: number, y: number) => {
    // Positions are fractions of the picture, four bytes to a pixel: the middle of 160x90 is row
    // 45, column 80, which starts at byte (45 * 160 + 80) * 4 = 29120.
    const start = (Math.floor(y * info.height) * info.width + Math.floor(x * info.width)) * 4
    return [...data.subarray(start, start + 4)] as [number, number, number, number]
  }
  /** The part of the picture that holds pure green, as fractions. */
  const green = () => {
    // The box starts inside out and only green pixels widen it. Where there is none, `right` stays
    // 0, which the tests read as "nothing seen".
    const box = { left: 1, top: 1, right: 0, bottom: 0 }
    for (let y = 0; y < info.height; y++)
      for (let x = 0; x < info.width; x++) {
        // Half a pixel is added to aim at the centre; on the edge, rounding could floor the
        // position into the neighbouring pixel.
        const [r, g, b] = at((x + 0.5) / info.width, (y + 0.5) / info.height)
        if (r > 6 || g < 249 || b > 6) continue
        box.left = Math.min(box.left, x / info.width)
        box.right = Math.max(box.right, (x + 1) / info.width)
        box.top = Math.min(box.top, y / info.height)
        box.bottom = Math.max(box.bottom, (y + 1) / info.height)
      }
    return box
  }
  return { at, green }
}

/**
 * The space after the colour is meant to be there: captions must be accepted with it and come out
 * green.
 */
const look = { kind: 'regular', color: '#00ff00 ', box: false, y: 0.25, size: 0.2 }
const caption = { start: 0.2, end: 0.9, text: 'HHHH', look }
const effect = { start: 0.4, end: 0.8, text: '', effect: { pack: 'fx', cue: {} } }

test('a green caption is green on an upright phone video, in its place and at its time', async () => {
  const lying = await make('lying.mp4', ...picture('480x270'), ...tone, ...hd)
  // The pixels stay 480x270 and only the metadata says to turn them, so an export that ignored it
  // would come out lying instead of 270x480.
  const phone = await make(
    "it's [a], b;c:d 电话.mp4",
    '-i',
    lying,
    '-c',
    'copy',
    '-metadata:s:v',
    'rotate=90',
  )
  const { path, files, told, exports } = exporting(phone)
  const file = await path([caption])
  expect(await probe(file)).toMatchObject({ width: 270, height: 480, hasAudio: true, fps: 25 })
  const { left, right, top, bottom } = (await pixelsAt(file, 0.6)).green()
  expect((left + right) / 2).toBeCloseTo(0.5, 1)
  expect((top + bottom) / 2).toBeCloseTo(0.25, 1)
  expect(bottom - top).toBeGreaterThan(0.05)
  expect((await pixelsAt(file, 0.1)).green().right).toBe(0)
  expect(told.at(-1)).toBe(1)
  expect(exports).toEqual([{ format: 'mp4', project: 'p1', effects: [] }])

  // A second export must not replace the first but gets a number. The numbered name sorts first
  // because a space comes before a dot.
  await path([])
  const stem = "it's [a], b;c:d 电话 · Lumaquill"
  expect(files().sort()).toEqual([`${stem} 2.mp4`, `${stem}.mp4`])
})

test('effects lie under the captions, in their colours', async () => {
  const { path, exports } = exporting(await make('big.mp4', ...picture('2000x400', 1, 30), ...hd))
  // The effect is given twice, yet the exported facts are to name it once.
  const file = await path([effect, { ...caption, look: { ...look, color: '#FF0000', y: 0.5 } }, effect])
  const { at, green } = await pixelsAt(file, 0.6)
  expect(green()).toMatchObject({
    left: expect.closeTo(0.25, 1),
    right: expect.closeTo(0.75, 1),
    top: expect.closeTo(0.25, 1),
    bottom: expect.closeTo(0.75, 1),
  })
  const [red, , blue] = at(0.1, 0.1)
  // White at alpha 128 over 32 gives about 144, and over 96 about 176; divided by 8 these are 18
  // and 22.
  expect([red, blue].map(value => Math.round(value / 8))).toEqual([18, 22]) // half white over #202060
  // The letters have gaps, so 400 points along the middle row are searched for one that is red.
  // Finding it inside the green square proves that the caption lies on top.
  const row = Array.from({ length: 400 }, (_, x) => at(0.3 + x / 1000, 0.5))
  expect(row.some(([r, g]) => r > 245 && g < 10)).toBe(true)
  expect((await pixelsAt(file, 0.2)).green().right).toBe(0)
  expect(exports[0]!.effects).toEqual([{ id: 'fx', source: null }])
})

// Opus is kept while PCM and FLAC become AAC. The odd size 161x91 loses a column and a row, and
// 120 columns of pixels 4/3 wide become 160 square ones.
test.each([
  { name: 'pcm.mov', args: [...tone, '-c:a', 'pcm_s16le'], sounds: ['aac'] },
  {
    name: 'two.mkv',
    args: [...tone, ...tone, '-map', '0', '-map', '1', '-map', '2', '-c:a:0', 'flac', '-c:a:1', 'libopus'],
    sounds: ['aac', 'opus'],
  },
  {
    name: 'odd.webm',
    size: '161x91',
    args: ['-c:v', 'libvpx-vp9', '-cpu-used', '8', '-live', '1'],
    sounds: [],
  },
  { name: 'rgb.mov', args: ['-c:v', 'png'], sounds: [] },
  { name: 'squeezed.mp4', size: '120x90', args: ['-vf', 'setsar=4/3'], sounds: [] },
])('$name becomes a video that plays everywhere', async ({ name, size = '160x90', args, sounds }) => {
  const file = await exporting(await make(name, ...picture(size), ...args)).path([caption])
  expect(await probe(file)).toMatchObject({ width: 160, height: 90, duration: expect.closeTo(1, 1) })
  expect((await probe(file)).sounds).toEqual(sounds)
  const { at, green } = await pixelsAt(file, 0.5)
  expect(green().right).toBeGreaterThan(0)
  const ground = at(0.02, 0.9).map(value => Math.round(value / 8))
  expect(ground).toEqual([4, 4, 12, 32])
})

test('a film in HDR becomes a plain one, in its colours and those of the captions', async () => {
  const hdr = ['-colorspace', 'bt2020nc', '-color_primaries', 'bt2020', '-color_trc', 'arib-std-b67']
  // Orange, as HLG stores it. The edges of the lines only seem to shine.
  const orange = 'color=0xb2943f:d=1:s=320x180,format=gbrp'
  // The box fills everything from row 150 down with plain orange. The colour is measured at 0.9 of
  // the height, row 162, well away from the lines.
  const lines = 'drawgrid=w=5:h=500:t=2:c=0x2030a0,drawbox=y=150:c=0xb2943f:t=fill'
  const film = `${orange},${lines},scale=out_color_matrix=bt2020,format=yuv420p`
  const file = await exporting(await make('hdr.mp4', '-f', 'lavfi', '-i', film, ...hdr)).path([caption])
  expect((await probe(file)).picture).toMatchObject({ hdr: null, matrix: 'bt709' })
  const { at, green } = await pixelsAt(file, 0.5)
  expect(green().right).toBeGreaterThan(0)
  const [red, middle, blue] = at(0.02, 0.9)
  expect([red > 245, Math.abs(middle - 163) < 12, blue < 32]).toEqual([true, true, true])
})

test('what moved between the two moments of a television frame has whole edges', async () => {
  const bars = 'drawgrid=w=40:h=999:t=12:c=white,scroll=horizontal=0.03,interlace'
  const television = await make('tv.mp4', ...picture('160x96', 1, 50), '-vf', bars, '-flags', '+ilme+ildct')
  expect((await probe(television)).picture.isInterlaced).toBe(true)
  const { at } = await pixelsAt(await exporting(television).path([]), 0.5)
  // Rows 44 and 45 come from different moments of the source, between which the bars moved by 0.03
  // of the width, about 5 pixels. Left woven together, white would stand beside the dark ground
  // there, a difference of over 200.
  const torn = Array.from({ length: 160 }, (_, x) =>
    Math.abs(at((x + 0.5) / 160, 44.5 / 96)[0] - at((x + 0.5) / 160, 45.5 / 96)[0]),
  )
  expect(Math.max(...torn)).toBeLessThan(60)
})

test('what a damaged video has lost is told', async () => {
  // The index goes to the front, so cutting off the end loses picture data but leaves the file
  // readable. Without B-frames the frames are stored in the order they are shown, which puts the
  // loss at the end.
  const whole = await make('whole.mp4', ...picture('160x90', 4), '-bf', '0', '-movflags', '+faststart')
  const damaged = join(dir, 'damaged.mp4')
  const bytes = readFileSync(whole)
  writeFileSync(damaged, bytes.subarray(0, bytes.length - 400))
  expect(await exporting(damaged).start([caption])).toMatchObject({
    ok: true,
    skipped: [expect.stringMatching(/^\d\.\d s to 4\.0 s, where the video file is damaged$/)],
  })
  for (const items of [[], [effect]])
    expect(await exporting(whole).start(items)).not.toHaveProperty('skipped')
})

// The caption runs from 0.2 to 0.9 s, where these recordings have no frame of their own to carry
// its changes: one has a frame a second, one ends its picture at 0.2 s, one starts it at 0.6 s.
test.each([
  { where: 'between its frames', name: 'still.mkv', recording: picture('160x90', 3, 1) },
  { where: 'after its last one', name: 'end.mp4', recording: [...picture('160x90', 0.2), ...tone] },
  {
    where: 'before its first one',
    name: 'start.mp4',
    recording: [...tone, '-itsoffset', '0.6', ...picture('160x90', 0.4), '-fps_mode', 'vfr'],
  },
])('captions come and go where a recording stands still: $where', async ({ name, recording }) => {
  const file = await exporting(await make(name, ...recording)).path([caption])
  const isSeen = async (seconds: number) => (await pixelsAt(file, seconds)).green().right > 0
  expect([await isSeen(0.1), await isSeen(0.5), await isSeen(0.95)]).toEqual([false, true, false])
})

test('a video whose last frames stand longer than before becomes no longer', async () => {
  // From 0.5 s on only every eighth frame stays: at 30 a second those are frames 16 and 24, so the
  // last one, at 0.8 s, has to stand for 0.2 s.
  const slower = ['-vf', 'select=lt(t\\,0.5)+not(mod(n\\,8))', '-fps_mode', 'vfr']
  const video = await make('slower.mp4', ...picture('160x90', 1, 30), ...tone, ...slower)
  expect(await probe(await exporting(video).path([]))).toMatchObject({
    duration: expect.closeTo(1, 1),
    picture: { duration: expect.closeTo(1, 1) },
  })
})

test('a Final Cut package holds a project and a transparent overlay', async () => {
  const video = await make('Salt & "Pepper".mp4', ...picture('192x108', 1, 30), ...tone)
  const { path, exports } = exporting(video)
  const folder = await path(
    [effect, { ...caption, look: { ...look, color: '#FFFFFF', y: 0.9, size: 0.1 } }],
    'fcp',
  )
  expect(readdirSync(folder).sort()).toEqual([
    'Salt & "Pepper" · Lumaquill.fcpxml',
    'Subtitles (transparent).mov',
  ])
  const overlay = join(folder, 'Subtitles (transparent).mov')
  expect(await probe(overlay)).toMatchObject({
    width: 192,
    height: 108,
    fps: 30,
    hasAudio: false,
    duration: 1,
  })
  const { at } = await pixelsAt(overlay, 0.6)
  // A precision of -1 allows a difference of up to 5.
  expect(at(0.5, 0.5)).toEqual([0, expect.closeTo(255, -1), 0, 255])
  expect(at(0.98, 0.02)[3]).toBe(0)
  const [white, , , alpha] = at(0.1, 0.1)
  expect([white > 245, Math.round(alpha / 8)]).toEqual([true, 16]) // its colour is not darkened by its alpha

  const text = readFileSync(join(folder, 'Salt & "Pepper" · Lumaquill.fcpxml'), 'utf8')
  const document = new new Window().DOMParser().parseFromString(text, 'application/xml')
  expect(document.querySelector('parsererror')).toBe(null)
  const sources = [...document.querySelectorAll('media-rep')].map(media => media.getAttribute('src'))
  expect(sources).toEqual([video, overlay].map(file => pathToFileURL(file).href))
  expect(document.querySelector('project')?.getAttribute('name')).toBe('Salt & "Pepper" · Lumaquill')
  expect(exports[0]!.format).toBe('fcp')

  const bare = await path([caption], 'fcp')
  expect(bare).toBe(`${folder} 2`)
  expect((await pixelsAt(join(bare, 'Subtitles (transparent).mov'), 0.5)).green().right).toBeGreaterThan(0)
})

test('a Final Cut package finds the picture of a file that begins late, and the captions with it', async () => {
  const plain = await make('plain start.mp4', ...picture('160x90', 2))
  // At 25 frames a second 3.32 s are 83 frames. The clip therefore starts at 83/25 and lasts
  // 50/25, and the asset reaches to 133/25. The overlay hangs on the clip and is placed in the
  // clip's own time, hence 83/25 again.
  const late = await make('late start.mp4', '-i', plain, '-c', 'copy', '-output_ts_offset', '3.32')
  const folder = await exporting(late).path([caption], 'fcp')
  const text = readFileSync(join(folder, 'late start · Lumaquill.fcpxml'), 'utf8')
  const document = new new Window().DOMParser().parseFromString(text, 'application/xml')
  const timesOf = (selector: string) =>
    ['offset', 'start', 'duration'].map(name => document.querySelector(selector)?.getAttribute(name))
  expect(timesOf('asset')).toEqual([null, '0s', '133/25s'])
  expect(timesOf('spine > asset-clip')).toEqual(['0s', '83/25s', '50/25s'])
  expect(timesOf('asset-clip > asset-clip')).toEqual(['83/25s', null, '50/25s'])
})

test.each(['mp4', 'fcp'] as const)(
  '%s: the longest name has room, and a rename on the way does no harm',
  async kind => {
    // The character takes three bytes in UTF-8, so the name has 253 of the 255 that common file
    // systems allow. Anything the export adds to the name needs room made for it.
    const video = await make(`${'字'.repeat(83)}.mp4`, ...picture('160x90'))
    const long = exporting(video, async (_effects, track, write) => {
      await drawSquares({ ...track, duration: 0.5 }, write)
      // The folder is renamed while frames are still being written. The answered path must lead to
      // the new place, since `probe` opens it below.
      long.moveAway()
      await drawSquares({ ...track, duration: 0.5 }, write)
      return []
    })
    const path = await long.path([effect], kind)
    expect(long.files()).toEqual([basename(path)])
    const film = kind === 'mp4' ? path : join(path, 'Subtitles (transparent).mov')
    expect(await probe(film)).toMatchObject({ width: 160, duration: expect.closeTo(1, 1) })
  },
)

test('what fails or is stopped leaves nothing behind', async () => {
  const video = await make('plain.mp4', ...picture('160x90'))
  const missing = exporting(video, async () => {
    throw new Error('effect-missing')
  })
  expect(await missing.start([effect], 'fcp')).toEqual({ ok: false, error: 'effect-missing' })
  expect(missing.files()).toEqual([])

  const stopped = exporting(video, async (_effects, track, write) => {
    await drawSquares({ ...track, duration: 0.1 }, write)
    stopped.stop.abort()
    // This promise never settles, so the export can only end by heeding the signal, not by waiting
    // for the drawing.
    return new Promise(() => {})
  })
  expect(await stopped.start([effect])).toEqual({ ok: false, error: 'cancelled' })
  expect(stopped.files()).toEqual([])

  expect(await exporting(null).start([])).toEqual({ ok: false, error: 'no-video' })
  expect(await exporting(join(dir, 'fonts', 'Anton.ttf')).start([])).toMatchObject({ ok: false })
  // An end equal to the start is refused as well. Each bad item follows a good caption, to show
  // that one is enough to refuse the whole request.
  for (const bad of [
    { ...caption, end: 0.2 },
    { ...caption, text: null },
    { ...caption, look: { ...look, color: 'green' } },
    { ...effect, effect: { pack: 'other' } },
    null,
  ]) {
    const { start, files } = exporting(video)
    expect(await start([caption, bad])).toEqual({ ok: false, error: 'bad request' })
    expect(files()).toEqual([])
  }
  expect(existsSync(video)).toBe(true)
})

test('captions are written as the renderer reads them', () => {
  // Numbers out of range are pulled to the limit, 0.99 to 0.96 and 0.3 to 0.25, while a stroke
  // that is no hex colour is dropped and a `box` that is not a boolean counts as false.
  const plain = parseLook(
    { color: ' #ffcc00 ', y: 0.99, size: 0.3, stroke: 'red', box: 1 },
    'other',
  ) as CaptionLook
  expect(plain).toEqual({ kind: 'flower', color: '#FFCC00', box: false, y: 0.96, size: 0.25 })
  const boxed = { ...plain, kind: 'regular' as const, box: true, y: 0.8, size: 0.05, boxColor: '#102030' }
  // In subtitle text `\N` breaks the line and braces hold commands. The written line has an
  // invisible U+2060 after the backslash, no braces, and `\N` for the real break.
  const cue = { start: 1, end: 3661.239, text: 'C:\\New {b}\r\nrow' }
  // The last two looks are equal but separate objects: they must share the style S2, so styles are
  // matched by content.
  const lines = buildAss(
    [
      { ...cue, look: { ...plain, stroke: '#000000' } },
      { ...cue, look: boxed },
      { ...cue, look: { ...boxed } },
    ],
    1080,
    1920,
    'Anton',
  ).split('\n')
  // Colours are written blue first, so #FFCC00 becomes 00CCFF. Sizes and places are fractions of
  // the height of 1920: 0.25 gives 480, 0.05 gives 96, and 0.96 gives 1843.
  expect(lines.filter(line => /^(Style|Dialogue)/.test(line))).toEqual([
    'Style: S1,Anton,480,&H0000CCFF,&H0000CCFF,&H00000000,&H80000000,1,0,0,0,100,100,0,0,1,34,6,5,65,65,0,1',
    'Style: S2,Anton,96,&H0000CCFF,&H0000CCFF,&H00302010,&H40000000,1,0,0,0,100,100,0,0,3,23,0,2,86,86,326,1',
    'Dialogue: 1,0:00:01.00,1:01:01.24,S1,,0,0,0,,{\\pos(540,1843)\\fad(90,90)\\fscx70\\fscy70\\t(0,160,\\fscx100\\fscy100)}C:\\\u2060New b\\Nrow',
    'Dialogue: 0,0:00:01.00,1:01:01.24,S2,,0,0,0,,C:\\\u2060New b\\Nrow',
    'Dialogue: 0,0:00:01.00,1:01:01.24,S2,,0,0,0,,C:\\\u2060New b\\Nrow',
  ])
  // Rounding to hundredths has to carry into the minute instead of giving 60 seconds, and a
  // negative time becomes zero.
  expect([59.999, -1].map(assTime)).toEqual(['0:01:00.00', '0:00:00.00'])
})
