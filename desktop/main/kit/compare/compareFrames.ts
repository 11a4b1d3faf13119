// Lays an effect's stills over the frames of the video that it rebuilds, and tells by the colours where they differ.

import { mkdir } from 'node:fs/promises'
import sharp from 'sharp'
import { visibleBox } from '../../media/visibleBox'
import { type Area, colorBands, colorRows, fills, hexRgb, near } from '../video/colorAreas'
import { time } from '../video/frameLists'
import { type RgbFrame, readFrames, type Size, wholeFrame } from '../video/readFrames'
import { type KitVideoInfo, videoInfo } from '../video/videoInfo'
import { compareBands, NOWHERE } from './compareBands'
import { type ComparedRow, drawRow, stackRows } from './comparedRows'
import { ALL_CLOSE, FULL, frameTag, VERDICT } from './reportWords'

export type FrameComparison = {
  /** The comparison pictures. */
  files: string[]
  /** A text for each compared frame, beginning with its tag, and the verdict last. */
  lines: string[]
  report: string
  /** The frames in which something is off, ascending. */
  misses: number[]
  /** For each of them the most pixels that an edge is off. */
  worst: Map<number, number>
  /** A penalty: 0 when nothing is off. */
  score: number
  /** How many bands are off. */
  count: number
}

type Options = {
  /** How much each of red, green and blue may differ. */
  tol?: number
  /** The frames to draw: all of them, those with a miss, or none. */
  show?: 'misses' | 'none' | null
}

const ROOM_PX = 40
const DRAWN_ALPHA = 16
const UNDRAWN_SCORE = 160

type Compared = {
  frame: number
  lines: string[]
  worst: number
  score: number
  count: number
  row: ComparedRow | null
}

/** The stills are pictures with alpha, by the video's frame numbers. */
export async function compareFrames(
  video: string,
  stills: ReadonlyMap<number, string>,
  outDir: string,
  colors: readonly string[],
  { tol = 30, show = null }: Options = {},
): Promise<FrameComparison> {
  const info = await videoInfo(video)
  await mkdir(outDir, { recursive: true })
  const compared: Compared[] = []
  await readFrames(info, [...stills.keys()], wholeFrame(info), async (frame, original) => {
    const still = await readStill(stills.get(frame)!, info)
    const over = laidOver(original, still)
    const found = compareFrame(info, { frame, original, still, over }, colors, tol)
    const isShown = show === null || (show === 'misses' && found.count > 0)
    const row = isShown ? await drawRow(info, frame, [original, over, laidOver(original, still, 0.5)]) : null
    compared.push({ ...found, row })
  })
  const missing = [...stills.keys()].find(frame => !compared.some(one => one.frame === frame))
  if (missing !== undefined) throw new Error(`the video has no frame ${missing}`)

  compared.sort((a, b) => a.frame - b.frame)
  const misses = compared.filter(({ count }) => count > 0)
  const lines = [...compared.map(one => one.lines.join('\n')), verdict(compared)]
  return {
    files: await stackRows(
      compared.flatMap(({ row }) => row ?? []),
      outDir,
    ),
    lines,
    report: lines.join('\n'),
    misses: misses.map(({ frame }) => frame),
    worst: new Map(misses.map(({ frame, worst }) => [frame, worst])),
    score: compared.reduce((sum, { score }) => sum + score, 0),
    count: compared.reduce((sum, { count }) => sum + count, 0),
  }
}

/** Four bytes a pixel. An effect drawn at another size is brought to the video's. */
const readStill = (file: string, { width, height }: Size): Promise<Buffer> =>
  sharp(file).ensureAlpha().resize(width, height, { fit: 'fill' }).raw().toBuffer()

function laidOver(frame: RgbFrame, still: Uint8Array, strength = 1): RgbFrame {
  const over = new Uint8Array(frame)
  for (let from = 0, to = 0; from < still.length; from += 4, to += 3) {
    const alpha = still[from + 3]!
    if (alpha === 0) continue
    const share = (alpha / 255) * strength
    for (let channel = 0; channel < 3; channel++) {
      const below = frame[to + channel]!
      over[to + channel] = Math.round(below + (still[from + channel]! - below) * share)
    }
  }
  return over
}

type Pictures = { frame: number; original: RgbFrame; still: Uint8Array; over: RgbFrame }

function compareFrame(
  info: KitVideoInfo,
  { frame, original, still, over }: Pictures,
  colors: readonly string[],
  tol: number,
): Omit<Compared, 'row'> {
  const tag = `${frameTag(frame)}${time(frame, info.fps)}s`
  const drawn = visibleBox(still, info.width, info.height, DRAWN_ALPHA)
  if (!drawn) {
    return { frame, lines: [tag, '  特效这一帧什么都没画'], worst: NOWHERE, score: UNDRAWN_SCORE, count: 1 }
  }
  const [right, bottom] = [drawn.x + drawn.width - 1, drawn.y + drawn.height - 1]
  const found = {
    frame,
    lines: [tag, `  特效画到 x${drawn.x}-${right} y${drawn.y}-${bottom}`],
    worst: 0,
    score: 0,
    count: 0,
  }
  const area = grown(drawn, ROOM_PX, info)
  const tests = colors.map(color => near(hexRgb(color), tol))
  const [inVideo, inEffect] = [original, over].map(picture =>
    colorRows(picture, info.width, tests, area).map(rows => colorBands(rows)),
  ) as [ReturnType<typeof colorBands>[], ReturnType<typeof colorBands>[]]
  for (const [index, color] of colors.entries()) {
    const [a, b] = [inVideo[index]!, inEffect[index]!]
    if (fills(a, area.h) && fills(b, area.h)) {
      found.lines.push(`  ${color}：两边都几乎${FULL}这一块（底色或满屏线条），不逐条比`)
      continue
    }
    const bands = compareBands(color, a, b)
    found.lines.push(...bands.lines)
    found.worst = Math.max(found.worst, bands.worst)
    found.score += bands.score
    found.count += bands.count
  }
  return found
}

function grown(box: { x: number; y: number; width: number; height: number }, by: number, within: Size): Area {
  const [x, y] = [Math.max(0, box.x - by), Math.max(0, box.y - by)]
  return {
    x,
    y,
    w: Math.min(within.width, box.x + box.width + by) - x,
    h: Math.min(within.height, box.y + box.height + by) - y,
  }
}

function verdict(compared: Compared[]): string {
  const tagsOf = (frames: Compared[], joint: string) => frames.map(({ frame }) => `f${frame}`).join(joint)
  const good = compared.filter(({ count }) => count === 0)
  const misses = compared.filter(({ count }) => count > 0)
  const which = good.length > 0 ? `（${tagsOf(good, ',')}）` : ''
  const next =
    misses.length > 0
      ? `，没到的：${tagsOf(misses, ' ')}（先看是不是字逐帧乱跳、装饰线穿过造成的：是就不用追，不是才改）`
      : '。看一眼图没有明显重影就收工'
  return `${VERDICT}${compared.length} 帧里 ${good.length} 帧量到的${ALL_CLOSE} 5 像素${which}${next}。`
}
