// Looks at an effect in the member's video and writes down what it takes to build it again: where it is, when it
// changes, its colours, its words, and how it moves. The report is read by agents, and always Chinese.

import { mkdir, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Span } from '../../../../shared/server/finder'
import { type Area, type ColorBand, colorBands, colorRows, fills, near } from '../video/colorAreas'
import { overview, strip } from '../video/contactPictures'
import { time } from '../video/frameLists'
import { changesOf, type MotionChange, type MotionRegion } from '../video/motion'
import { drawPictures, type RgbFrame, readFrames, wholeFrame } from '../video/readFrames'
import { MARGIN, type StudyWindow, windowsOf } from '../video/studyWindows'
import { type KitVideoInfo, videoInfo } from '../video/videoInfo'
import { chooseFrames, overlaps } from './chooseFrames'
import { movingEdges } from './movingEdges'
import { type PaletteColor, paletteOf, TOLERANCE } from './palette'
import { recognizeFrames, type TextFindings, textSection } from './textSection'
import { wordsOnFilm } from './wordsOnFilm'

/**
 * What `textSection` found, together with the rest of the study. `stillImages` takes its frames
 * from here.
 */
export type StudyResult = TextFindings & {
  /** The report's file. */
  report: string
  /** The report without its list of pictures. */
  text: string
  /** Contact pictures, the overviews first. */
  images: string[]
  /** The effect's colours, and those of them that the video does not have. */
  colors: string[]
  own: string[]
  changes: MotionChange[]
  /**
   * Only frames whose pictures could be read. `before` is among them when it is not the frame
   * after the effect, so users that want the effect itself must leave it out.
   */
  keyFrames: number[]
  /** A frame that shows the video just before the effect. */
  before: number | null
  /**
   * `from` and `to` bound the effect itself, `first` and `last` the wider stretch that is looked
   * at around it.
   */
  windows: StudyWindow[]
  region: MotionRegion | null
}

type Options = {
  /** An effect folder that nothing was written for yet: it gets the fonts that are found. */
  dir?: string | null
  /** Whether to read the words too. */
  filesDir?: string | null
  /** Where the member saw the effect. */
  spans?: readonly Span[] | null
}

/**
 * These limits keep the report short. Longer lists of changes and bands end with a count of what
 * was left out; colours, movements and pictures are cut without a word.
 */
const MOST_COLORS = 6
const MOST_CHANGES = 16
const MOST_MOVEMENTS = 6
const MOST_BANDS = 8
const OVERVIEWS = 2
const STRIPS = 4

/**
 * The order matters: frames are chosen from the changes, the region needs the pictures and perhaps
 * the words, and the contact pictures and colours need the region. Recognition and drawing run
 * beside the other steps and are waited for where their results are used.
 */
export async function study(
  video: string,
  outDir: string,
  { dir = null, filesDir = null, spans = null }: Options = {},
): Promise<StudyResult> {
  const info = await videoInfo(video)
  await mkdir(outDir, { recursive: true })
  const { windows, left } = windowsOf(info, spans)
  const lastFrame = info.frames - 1
  // Spans that cover the whole video single nothing out. Then `told` stays false, and the report
  // treats every change as the effect's.
  const isPart = windows.some(({ from, first, last }) => first > 0 || last < lastFrame || from > 0)
  const told = Boolean(spans) && isPart
  const { changes, region: moved, isRestless, hasDrifted } = await changesOf(info, windows)
  // The extra frame on each side keeps a change that ends or begins right at the edge of the
  // effect.
  const own = changes.filter(change => windows.some(({ from, to }) => overlaps(change, from - 1, to + 1)))
  // This looks in the wider stretch, and falls back on the first window for a change that lies in
  // none. So there must be at least one window.
  const windowOf = (change: MotionChange) =>
    windows.find(({ first, last }) => overlaps(change, first, last)) ?? windows[0]!

  const chosen = chooseFrames(windows, own, told)
  const pictures = new Map<number, RgbFrame>()
  // `after` is read in addition. `before` is not added, so it has a picture only if it is one of
  // the key frames.
  const wanted = [...chosen.keyFrames, ...(chosen.after === null ? [] : [chosen.after])]
  await readFrames(info, wanted, wholeFrame(info), (frame, picture) => pictures.set(frame, picture))
  // A frame that could not be read becomes null here, so later steps may take the picture of
  // `before`, `after` or a key frame without asking again.
  const given = (frame: number | null) => (frame !== null && pictures.has(frame) ? frame : null)
  const keyFrames = chosen.keyFrames.filter(frame => pictures.has(frame))
  const [before, after] = [given(chosen.before), given(chosen.after)]

  // Not waited for yet, so that other work goes on meanwhile. Catching at once turns a failure
  // into a study without words, and leaves no unhandled rejection if another step throws first.
  const recognizing = filesDir
    ? recognizeFrames({ outDir, info, keyFrames, pictures, changes }).catch(() => null)
    : null
  const shownIn = { width: info.width, height: info.height, pictures, before, after }
  // What moves in a film all the time is not the effect: there its words tell where it is. So they do in a quieter one
  // if they were not seen to come, as in a fade: what moved there was something else.
  const recognized = told && (isRestless || hasDrifted) ? await recognizing : null
  // Stays null when recognition was not needed for the place, or when no text stands still.
  const resting = recognized && wordsOnFilm(shownIn, recognized)
  // In a restless video this is true even without resting words, and the region is then still the
  // one that moved. In a quieter one it takes words whose middle lies outside what moved.
  const isFilm = told && (isRestless || (resting !== null && !liesIn(resting.region, moved)))
  const words = isFilm ? resting : null
  const region = words?.region ?? moved
  const area = region ?? { x: 0, y: 0, w: info.width, h: info.height }
  // Started only now because the strips are given the region, and before the colours and text so
  // that it runs beside them.
  const drawing = drawContacts(info, { windows, own, region, windowOf }, outDir)
  drawing.catch(() => {}) // told when it is waited for

  // The palette from `wordsOnFilm` marks no colour as the video's, so in that case `videoColors`
  // is empty.
  const palette = words?.palette ?? paletteOf({ ...shownIn, area, keyFrames })
  const colors = palette.filter(color => !color.video).slice(0, MOST_COLORS)
  const videoColors = palette.filter(color => color.video).slice(0, MOST_COLORS)
  // Over a film `moved` may be the background's movement, so the text is then read without being
  // tied to a region.
  const findings = await textSection(await recognizing, { info, before, dir, region: isFilm ? null : moved })

  // The effect is not yet there in `before`, so measuring its colours there would only mislead.
  // Without a told place the frame stays in.
  const shownFrames = keyFrames.filter(frame => !(told && frame === before))
  const moving = own.slice(0, MOST_MOVEMENTS).map(change => ({ change, window: windowOf(change) }))
  // These lines become both the returned text and the first part of the file. The picture list is
  // added to the file only, as `images` is returned by itself.
  const lines = [
    ...headLines(info, { told, windows, left, region }),
    ...timelineLines(changes, told ? own : changes),
    ...colorLines(colors, videoColors, before),
    ...findings.lines,
    ...frameLines(info, { colors, area, pictures, isRegion: region !== null }, shownFrames),
    ...['## 变化里的动作：每种颜色的外框逐帧（只列在动的）', ''],
    ...(await movingEdges({ info, colors, area }, moving)),
  ]
  // A failed drawing throws here, before a report could name pictures that were never made.
  const images = await drawing
  const report = join(outDir, '研究.md')
  const list = ['## 图（同一轮里一起读）', '', ...images.map(image => `- ${image}`), '']
  await writeFile(report, [...lines, ...list].join('\n'))
  return {
    ...findings,
    report,
    images,
    changes,
    keyFrames,
    before,
    windows,
    region,
    text: lines.join('\n').trim(),
    colors: colors.map(({ hex }) => hex),
    own: colors
      .filter(({ frames }) => told || !frames.some(([frame]) => frame === before))
      .map(({ hex }) => hex),
  }
}

function liesIn({ x, y, w, h }: Area, region: MotionRegion | null): boolean {
  // Without a region nothing can lie in it. For `study` this means that resting words decide the
  // place when no movement was found.
  if (!region) return false
  // Only the middle of the box counts: words from x 60 with width 240 have it at 180, which is 140
  // into a region that starts at 40.
  const [across, down] = [x + w / 2 - region.x, y + h / 2 - region.y]
  return across >= 0 && across <= region.w && down >= 0 && down <= region.h
}

type Shown = {
  windows: StudyWindow[]
  own: MotionChange[]
  region: MotionRegion | null
  windowOf: (change: MotionChange) => StudyWindow
}

/** Answers the files, the overviews first. */
async function drawContacts(info: KitVideoInfo, { windows, own, region, windowOf }: Shown, outDir: string) {
  const overviews = windows
    .slice(0, OVERVIEWS)
    .map(window => ({ window, picture: overview(info, window, outDir) }))
  // The longest changes win, and of equally long ones the one with the greater share. They are
  // then put back in order of time. `toSorted` copies, so the caller's `own` keeps its order.
  const strips = own
    .toSorted((a, b) => b.to - b.from - (a.to - a.from) || b.share - a.share)
    .slice(0, STRIPS)
    .sort((a, b) => a.from - b.from)
    .map(change => {
      const window = windowOf(change)
      return { window, picture: strip(info, change, { window, region }, outDir) }
    })
  const all = [...overviews, ...strips]
  // Grouped so that the pictures of one window are drawn in a single call. The comparison is by
  // identity, which holds because `windowOf` answers members of this same array.
  const ofWindows = windows.map(window => all.flatMap(one => (one.window === window ? one.picture : [])))
  await Promise.all(ofWindows.map(pictures => pictures.length > 0 && drawPictures(info, pictures)))
  return all.map(({ picture }) => picture.file)
}

type Where = { told: boolean; windows: StudyWindow[]; left: number; region: MotionRegion | null }

function headLines(info: KitVideoInfo, { told, windows, left, region }: Where): string[] {
  const { width, height, fps: exact, frames } = info
  // Six places drop the noise of a division: 30000 / 1001 is written as 29.97003.
  const fps = Number(exact.toFixed(6))
  const seconds = (frame: number) => time(frame, fps)
  const facts = `${width}×${height}，${fps} 帧/秒，${frames} 帧（f0–f${frames - 1}），${seconds(frames)} 秒。帧号是原视频的，从 0 数；秒 = 帧 ÷ ${fps}。`
  const lines = [`# 复刻研究：${basename(info.file)}`, '', facts, '']
  // Without a told place there are no stretches to name, and the advice about their rough edges
  // would make no sense.
  if (!told) return lines
  const stretches = windows.map(({ from, to }) => `f${from}–f${to}（${seconds(from)}–${seconds(to)} 秒）`)
  const more = left > 0 ? `；它还出现了 ${left} 次，这里只研究这几次` : ''
  const advice = `起止是隔几帧看一眼估的，准的起止照下面的变化和逐帧图定；前后各多看了 ${MARGIN} 秒，那里面别的特效不是它。`
  lines.push(`这个特效在：${stretches.join('、')}${more}。${advice}`, '')
  if (region) {
    const { x, y, w, h } = region
    const place = `它在画面的 x${x}–${x + w} y${y}–${y + h}（像素）这一块里`
    lines.push(`${place}；逐帧图只截了这一块，坐标一律是整个画面的。`, '')
  }
  return lines
}

function timelineLines(changes: MotionChange[], own: MotionChange[]): string[] {
  const none = '（没有明显的变化：特效可能是一直在、慢慢变的，看总图）'
  // `own` must hold the same objects as `changes`, since `includes` compares identity. When
  // `study` passes one list twice, nothing is marked as outside. Of 18 changes, 16 are listed and
  // a last line counts the other 2.
  const listed = changes
    .slice(0, MOST_CHANGES)
    .map(change => `- ${change.text}${own.includes(change) ? '' : '（在这个特效之外）'}`)
  return [
    ...['## 时间线：画面在变的几段', ''],
    ...(changes.length === 0 ? [none] : listed),
    ...(changes.length > MOST_CHANGES ? [`- 还有 ${changes.length - MOST_CHANGES} 段`] : []),
  ]
}

function colorLines(colors: PaletteColor[], videoColors: PaletteColor[], before: number | null): string[] {
  // One decimal place: a share of 0.1234 becomes 12.3.
  const percent = (share: number) => (Math.round(share * 1000) / 10).toFixed(1)
  const listed = colors.map(({ hex, frames }) => {
    const shares = frames.map(([frame, share]) => `f${frame} ${percent(share)}%`)
    return `- ${hex}：${shares.join('，')}`
  })
  // An empty text when the video has none of these colours, which leaves the whole line out.
  const ofVideo = videoColors.map(({ hex }) => hex).join(' ')
  return [
    ...['', '## 配色：画面里一片片同一个值的颜色（多半是特效的底板、字、描边）', ''],
    ...listed,
    ...(ofVideo
      ? [`- 特效出现前（f${before}）就在同一个地方、多半是视频本身的：${ofVideo}（下面不量）`]
      : []),
  ]
}

/**
 * `area` is set even when no region was found, as the whole picture. `isRegion` tells the two
 * apart for the wording.
 */
type Measured = {
  colors: PaletteColor[]
  area: Area
  pictures: ReadonlyMap<number, RgbFrame>
  isRegion: boolean
}

function frameLines(info: KitVideoInfo, { colors, area, pictures, isRegion }: Measured, frames: number[]) {
  const tests = colors.map(({ rgb }) => near(rgb, TOLERANCE))
  // Two percent of the width but at least 6 pixels, against specks: 6 for an area 300 wide, 13 for
  // one 640 wide.
  const leastInRow = Math.max(6, Math.round(0.02 * area.w))
  const sections = frames.flatMap(frame => {
    // Rows come back in the order of `tests`, which is that of `colors`. The index below relies on
    // it.
    const rows = colorRows(pictures.get(frame)!, info.width, tests, area)
    const found = rows.map(row => colorBands(row, leastInRow))
    const lines = colors.flatMap(({ hex }, index) => {
      const bands = found[index]!
      if (bands.length === 0) return []
      // A colour that fills the area would give bands that say nothing about a place, so it is
      // only named as a plate or background.
      if (!fills(bands, area.h)) return [`- ${hex}：${bandsText(bands)}`]
      return [`- ${hex}：几乎铺满${isRegion ? '这一块' : '整个画面'}（底板或背景）`]
    })
    return [`### f${frame}（${time(frame, info.fps)} 秒）`, ...lines, '']
  })
  const title = '## 关键帧：每种颜色一条条在哪（一行字、一条边、一块底板；y 从上往下，x 从左往右，单位像素）'
  return ['', title, '', ...sections]
}

function bandsText(bands: ColorBand[]): string {
  // `x1` and `y1` are the last pixels inside, hence the added 1: y290-313 is 24 high.
  const listed = bands
    .slice(0, MOST_BANDS)
    .map(({ x0, x1, y0, y1 }) => `y${y0}-${y1} x${x0}-${x1}（${x1 - x0 + 1}×${y1 - y0 + 1}）`)
  const more = bands.length > MOST_BANDS ? [`还有 ${bands.length - MOST_BANDS} 条`] : []
  return [...listed, ...more].join('；')
}
