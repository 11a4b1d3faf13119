/*
 * Lets an agent look into a video: as one sheet of small frames, as a few single frames, or
 * through code of its own that calculates over the pixels. Each way first settles the times, then
 * has takeFrames write the pictures into the work folder, and matches files to times by index. The
 * folder is the caller's and may be gone after the answer, so pictures travel inside the answer as
 * base64 and measurements as parsed JSON. Measuring also opens an offscreen page beside the frame
 * reading and shuts it however the work ends.
 */
import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import sharp from 'sharp'
import { exactTime } from '../../../shared/frameTimes'
import { asList, isNumber, type JsonRecord, messageOf } from '../../../shared/narrow'
import { fileResponse, notFound } from '../../shell/fileResponse'
import type { OffscreenPage, Shell } from '../../shell/shell'
import { shut } from '../effects/drawing/effectStage'
import type { KitVideoInfo } from '../kit/video/videoInfo'
import { labelFont } from '../media/pictureLabel'
import type { ToolAnswer, ToolPicture } from './agentTask'
import { MEASURE_PAGE } from './measurePage'
import { even, num, regionOf, shown, sized, takeFrames } from './videoFrames'

/** The longest edge of sheets and comparisons. */
export const MAX_EDGE = 2576
/**
 * Applied by `frame` alone. Its text about left out times spells out the 16, so the two change
 * together.
 */
const MAX_FRAMES = 16
/** Between the frames of a sheet. */
const GAP = 4
/**
 * Counted from the moment the code is handed to the page; reading frames and opening the page are
 * not included.
 */
const MEASURE_MS = 5 * 60_000

export const picture = async (file: string, type: string, label: string): Promise<ToolPicture> => ({
  type,
  data: (await readFile(file)).toString('base64'),
  label,
})

/**
 * Keeps order and duplicates, drops what is not a number and lifts negatives to 0: -1, "2", 3
 * becomes 0, 3. The end of the video is not checked here.
 */
export const timesIn = (input: JsonRecord): number[] =>
  asList(input.times)
    .filter(isNumber)
    .map(seconds => Math.max(0, seconds))

const thousandth = (seconds: number) => Math.round(seconds * 1000) / 1000

/** From the start on a time for each step, while inside of the video. */
function timesBetween(
  { start: from, end: to, every: step }: { start: number; end: number; every: number },
  { fps, frames }: KitVideoInfo,
) {
  // The last frame begins at (frames - 1) / fps: 30 frames at 10 fps end at 2.9 s, not at 3 s.
  const inside = (seconds: number) => Math.min((frames - 1) / fps, exactTime(Math.max(0, seconds), fps))
  const start = inside(from)
  // An end before the start shrinks the stretch to length 0, which still gives one time.
  const end = Math.max(start, inside(to))
  // Told in thousandths, the length of a frame is a little too long: in time it would leave one out.
  const every = step * fps < 1.05 ? 1 / fps : step
  // The tiny addition catches divisions that land just below a whole number: 0.3 / 0.1 is
  // 2.9999999999999996 and would lose the last time. From 0 to 1 every 0.5 gives 3 times.
  const count = Math.floor((end - start) / every + 0.000001) + 1
  return { start, end, every, times: Array.from({ length: count }, (_, index) => start + index * every) }
}

/** Many small frames of a stretch in one picture, each with its time. */
export async function sheet(video: KitVideoInfo, input: JsonRecord, workDir: string): Promise<ToolAnswer> {
  const wanted = num(input.start, 0)
  const asked = { start: wanted, end: num(input.end, Math.max(0, wanted) + 1), every: num(input.every, 0.5) }
  const { times, ...stretch } = timesBetween(asked, video)
  const count = times.length
  // Held between 1 and the number of frames. Without a wish the grid is nearly square: 10 frames
  // get 4 columns and 3 rows.
  const columns = Math.min(count, Math.max(1, Math.round(num(input.columns, Math.ceil(Math.sqrt(count))))))
  // Four columns leave (2576 - 20) / 4 = 639 pixels each, before evening. A narrower video keeps
  // its own width.
  const cell = even(Math.min(video.width, (MAX_EDGE - GAP * (columns + 1)) / columns))
  const label = `drawtext=fontfile=${labelFont()}:text='%{pts}':x=6:y=6:fontsize=h/9:fontcolor=yellow:box=1:boxcolor=black@0.75:boxborderw=4`
  const files = await takeFrames(video, times, `${sized(video, `${cell}:-2`)},${label}`, workDir)
  const file = join(workDir, 'sheet.jpg')
  await tile(files, columns, file)
  const [start, end, every] = [stretch.start, stretch.end, stretch.every].map(thousandth)
  return {
    ok: true,
    text: `${count} frames from ${start} s to ${end} s every ${every} s, ${columns} per row; each frame's source time is printed in seconds`,
    images: [await picture(file, 'image/jpeg', `总图 ${start}–${end} 秒，每 ${every} 秒`)],
  }
}

/**
 * The first picture sets the cell size, so there must be one and the others must match it. Five
 * files of 100×50 in 3 columns make a 308×104 sheet, the fifth at left 104, top 54.
 */
async function tile(files: string[], columns: number, to: string) {
  const { width: w, height: h } = await sharp(files[0]).metadata()
  const rows = Math.ceil(files.length / columns)
  const size = { width: columns * (w + GAP) - GAP, height: rows * (h + GAP) - GAP }
  const cells = files.map((input, index) => ({
    input,
    left: (index % columns) * (w + GAP),
    top: Math.floor(index / columns) * (h + GAP),
  }))
  const white = sharp({ create: { ...size, channels: 3, background: '#fff' } })
  await white.composite(cells).jpeg({ quality: 92 }).toFile(to)
}

export async function frame(video: KitVideoInfo, input: JsonRecord, workDir: string): Promise<ToolAnswer> {
  const asked = timesIn(input)
  // `t` counts only when `times` holds no number.
  const all = asked.length > 0 ? asked : [Math.max(0, num(input.t, 0))]
  const times = all.slice(0, MAX_FRAMES)
  const region = regionOf(input, video)
  const scale = Math.min(8, Math.max(0.1, num(input.scale, 1)))
  const { x, y, w, h } = region

  const files = await takeFrames(video, times, shown(video, region, scale), workDir)
  const enlarged = scale === 1 ? '' : ` ×${scale}`
  const images = await Promise.all(
    times.map((t, index) => picture(files[index]!, 'image/png', `${t} 秒的画面 ${w}×${h}${enlarged}`)),
  )
  const what =
    times.length === 1 ? `frame at ${times[0]} s` : `${times.length} frames at ${times.join(', ')} s`
  const left = all.length > MAX_FRAMES ? ` (the first 16 of ${all.length} times; ask again for the rest)` : ''
  return {
    ok: true,
    text: `${what}${left}, region x ${x} y ${y} w ${w} h ${h} (source pixels), scale ${scale}`,
    images,
  }
}

/**
 * Explicit times win. Otherwise a missing end equals the start, which means one frame, and a
 * missing step is 0, which timesBetween raises to the length of a frame.
 */
function measuredTimes(input: JsonRecord, video: KitVideoInfo): number[] {
  const asked = timesIn(input)
  if (asked.length > 0) return asked
  const start = num(input.start, 0)
  const stretch = { start, end: num(input.end, start), every: num(input.every, 0) }
  return timesBetween(stretch, video).times.map(thousandth)
}

/** Runs the agent's own code over the pixels of frames, in a page that reaches nothing but those frames. */
export async function measure(
  video: KitVideoInfo,
  input: JsonRecord,
  workDir: string,
  openOffscreen: Shell['openOffscreen'],
): Promise<ToolAnswer> {
  const { code } = input
  if (typeof code !== 'string' || code.trim() === '') throw new Error('no code')
  const times = measuredTimes(input, video)
  const region = regionOf(input, video)
  const { x, y, w, h } = region
  // A page takes as long to open as the frames to read.
  const opening = openOffscreen({ widthPx: 64, heightPx: 64, density: 1, serve: measureAnswer(workDir) })
  // Nobody awaits the opening while the frames are read, so a failure then would count as an
  // unhandled rejection. The `await opening` further down still throws it.
  opening.catch(() => {}) // told below
  try {
    const files = await takeFrames(video, times, shown(video, region), workDir)
    const frames = times.map((t, index) => ({ file: basename(files[index]!), t, x0: x, y0: y }))
    try {
      const page = await opening
      await page.load('ry://m/index.html')
      // JSON.stringify turns the code into a string literal, so its quotes and line breaks cannot
      // break the call.
      const call = `__measure(${JSON.stringify(code)}, ${JSON.stringify(frames)})`
      const text = await within(page, page.evaluate(call))
      return {
        ok: true,
        text: `ran on ${times.length} frames (${times.join(', ')} s), region x ${x} y ${y} w ${w} h ${h}`,
        json: JSON.parse(String(text)),
      }
    } catch (error) {
      return { ok: false, error: `the code failed: ${messageOf(error)}` }
    }
  } finally {
    // Runs also when reading the frames failed. A page that never opened arrives as null instead
    // of hiding the first error.
    await shut(await opening.catch(() => null))
  }
}

const measureAnswer =
  (folder: string): NonNullable<Parameters<Shell['openOffscreen']>[0]['serve']> =>
  request => {
    if (request.host !== 'm') return notFound
    if (request.path === '/index.html') {
      return { status: 200, headers: { 'content-type': 'text/html; charset=utf-8' }, body: MEASURE_PAGE }
    }
    // Only a name of digits directly under the root matches, such as `/12.png`, so a path cannot
    // lead out of the folder.
    const name = /^\/(\d+\.png)$/.exec(request.path)?.[1]
    return name ? fileResponse(join(folder, name), 'image/png', request) : notFound
  }

/** Code that never ends, or that brings the page down, must not keep the agent waiting for ever. */
async function within<T>(page: OffscreenPage, work: Promise<T>): Promise<T> {
  let timer: NodeJS.Timeout | undefined
  let stopListening = () => {}
  const ended = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('the code ran over 5 minutes')), MEASURE_MS)
    stopListening = page.onGone(() => reject(new Error('the page ended; it may have needed too much memory')))
  })
  try {
    // Losing the race does not stop the code: it runs on until `measure` shuts the page.
    return await Promise.race([work, ended])
  } finally {
    clearTimeout(timer)
    stopListening()
  }
}
