import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { asList, isNumber, type JsonRecord, messageOf } from '../../../shared/narrow'
import { fileResponse, notFound } from '../../shell/fileResponse'
import type { OffscreenPage, Shell } from '../../shell/shell'
import { shut } from '../effects/drawing/effectStage'
import { ffmpegPath, run, secondsText } from '../media/ffmpeg'
import { labelFont } from '../media/pictureLabel'
import type { ToolAnswer, ToolPicture } from './agentTask'
import { MEASURE_PAGE } from './measurePage'
import { even, num, regionOf, shown, sized, takeFrames, type Video } from './videoFrames'

/** The longest edge of sheets and comparisons. */
export const MAX_EDGE = 2576
const MAX_FRAMES = 16
const MEASURE_MS = 5 * 60_000

export const picture = async (file: string, type: string, label: string): Promise<ToolPicture> => ({
  type,
  data: (await readFile(file)).toString('base64'),
  label,
})

export const timesIn = (input: JsonRecord): number[] =>
  asList(input.times)
    .filter(isNumber)
    .map(seconds => Math.max(0, seconds))

const thousandth = (seconds: number) => Math.round(seconds * 1000) / 1000

/** Many small frames of a stretch in one picture, each with its time. */
export async function sheet(video: Video, input: JsonRecord, workDir: string): Promise<ToolAnswer> {
  const { duration, fps, width } = video
  const start = Math.max(0, num(input.start, 0))
  const wantedEnd = Math.max(start, num(input.end, start + 1))
  const end = duration > 0 ? Math.max(start, Math.min(duration, wantedEnd)) : wantedEnd
  const every = Math.max(1 / fps, num(input.every, 0.5))
  const count = Math.floor((end - start) / every + 0.000001) + 1
  const columns = Math.min(count, Math.max(1, Math.round(num(input.columns, Math.ceil(Math.sqrt(count))))))
  const rows = Math.ceil(count / columns)
  const cell = even(Math.min(width, (MAX_EDGE - 4 * (columns + 1)) / columns))

  const file = join(workDir, 'sheet.jpg')
  const seek = Math.max(0, start - 1)
  const [from, to, step] = [start - 0.0001, end + 0.0001, every].map(secondsText)
  const half = secondsText(0.5 / fps)
  const filters = [
    `select='between(t,${from},${to})*gte(t,${secondsText(start)}+selected_n*${step}-${half})'`,
    sized(video, `${cell}:-2`),
    `drawtext=fontfile=${labelFont()}:text='%{pts}':x=6:y=6:fontsize=h/9:fontcolor=yellow:box=1:boxcolor=black@0.75:boxborderw=4`,
    `tile=${columns}x${rows}:nb_frames=${count}:padding=4:color=white`,
  ]
  // The times of the source, counted from its first frame: with a first time stamp above 0 they would be others
  // than those by which single frames are asked for.
  const seeking = ['-ss', secondsText(seek), '-copyts', '-start_at_zero', '-t', secondsText(end - seek + 1)]
  await run(ffmpegPath(), [
    ...['-y', '-loglevel', 'error', ...seeking, '-i', video.file, ...video.stream],
    ...['-vf', filters.join(','), '-frames:v', '1', '-q:v', '2', '-update', '1', file],
  ])
  const [shownStart, shownEnd, shownEvery] = [start, end, every].map(thousandth)
  return {
    ok: true,
    text: `${count} frames from ${shownStart} s to ${shownEnd} s every ${shownEvery} s, ${columns} per row; each frame's source time is printed in seconds`,
    images: [await picture(file, 'image/jpeg', `总图 ${shownStart}–${shownEnd} 秒，每 ${shownEvery} 秒`)],
  }
}

export async function frame(video: Video, input: JsonRecord, workDir: string): Promise<ToolAnswer> {
  const asked = timesIn(input)
  const all = asked.length > 0 ? asked : [Math.max(0, num(input.t, 0))]
  const times = all.slice(0, MAX_FRAMES)
  const region = regionOf(input, video)
  const scale = Math.min(8, Math.max(0.1, num(input.scale, 1)))
  const { x, y, w, h } = region

  const fileOf = (index: number) => join(workDir, `${index}.png`)
  await takeFrames(video, times, { filter: shown(video, region, scale), fileOf })
  const enlarged = scale === 1 ? '' : ` ×${scale}`
  const images = await Promise.all(
    times.map((t, index) => picture(fileOf(index), 'image/png', `${t} 秒的画面 ${w}×${h}${enlarged}`)),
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

function measuredTimes(input: JsonRecord, fps: number): number[] {
  const asked = timesIn(input)
  if (asked.length > 0) return asked
  const start = Math.max(0, num(input.start, 0))
  const end = Math.max(start, num(input.end, start))
  const every = Math.max(1 / fps, num(input.every, 1 / fps))
  const count = Math.floor((end - start + 0.000001) / every) + 1
  return Array.from({ length: count }, (_, index) => thousandth(start + index * every))
}

/** Runs the agent's own code over the pixels of frames, in a page that reaches nothing but those frames. */
export async function measure(
  video: Video,
  input: JsonRecord,
  workDir: string,
  openOffscreen: Shell['openOffscreen'],
): Promise<ToolAnswer> {
  const { code } = input
  if (typeof code !== 'string' || code.trim() === '') throw new Error('no code')
  const times = measuredTimes(input, video.fps)
  const region = regionOf(input, video)
  const { x, y, w, h } = region
  let page: OffscreenPage | null = null
  try {
    const fileOf = (index: number) => join(workDir, `${index}.png`)
    await takeFrames(video, times, { filter: shown(video, region), fileOf })
    const frames = times.map((t, index) => ({ file: `${index}.png`, t, x0: x, y0: y }))
    try {
      page = await openOffscreen({ widthPx: 64, heightPx: 64, density: 1, serve: measureAnswer(workDir) })
      await page.load('ry://m/index.html')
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
    await shut(page)
  }
}

const measureAnswer =
  (folder: string): NonNullable<Parameters<Shell['openOffscreen']>[0]['serve']> =>
  request => {
    if (request.host !== 'm') return notFound
    if (request.path === '/index.html') {
      return { status: 200, headers: { 'content-type': 'text/html; charset=utf-8' }, body: MEASURE_PAGE }
    }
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
    return await Promise.race([work, ended])
  } finally {
    clearTimeout(timer)
    stopListening()
  }
}
