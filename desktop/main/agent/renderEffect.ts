// Draws an effect beside the video that it should look like.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import type { Cue } from '../../../shared/effectFormat'
import { cuesIn } from '../../../shared/effectRecords'
import { exactTime, frameAt } from '../../../shared/frameTimes'
import { asString, isRecord, type JsonRecord } from '../../../shared/narrow'
import { readRecord } from '../../../shared/node/readEffectFile'
import { slots } from '../base/turns'
import { shut } from '../effects/drawing/effectStage'
import type { OpenStage } from '../effects/drawing/stage'
import { CONTENT, TEMPLATE } from '../effects/library/effectFiles'
import type { KitVideoInfo } from '../kit/video/videoInfo'
import { ffmpegPath, run } from '../media/ffmpeg'
import { label } from '../media/pictureLabel'
import { visibleBox } from '../media/visibleBox'
import type { ToolAnswer, ToolPicture } from './agentTask'
import { MAX_EDGE, picture, timesIn } from './lookAtVideo'
import { even, num, type Region, sized, takeFrames } from './videoFrames'

const MAX_TIMES = 48
const VISIBLE_ALPHA = 16
const PICTURES_AT_ONCE = 2

const BESIDE_VIDEO =
  'each row: the original frame | your effect over it at 50% (edges seen twice = a difference in place, size or shape) | your effect alone on grey. `drawn` per time: the box of what your effect draws, in source pixels; measure the same thing on the original with `measure` and close the gap'
const ALONE =
  'each row: the effect alone on grey at that time of its content.json timeline; `drawn`: the box of what it draws'

/**
 * Null when no visible box is found, as for a time without a cue. The box is in pixels of the PNG
 * that came from the stage, before any scaling for the sheet.
 */
async function drawnBox(png: Buffer): Promise<Region | null> {
  const { data, info } = await sharp(png).ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  const box = visibleBox(data, info.width, info.height, VISIBLE_ALPHA)
  return box && { x: box.x, y: box.y, w: box.width, h: box.height }
}

type Canvas = { width: number; height: number }

function canvasOf(effectDir: string) {
  const template = readRecord(effectDir, TEMPLATE)
  const size = isRecord(template?.canvas) ? template.canvas : {}
  return { width: num(size.width, 1080), height: num(size.height, 1920), fps: num(size.fps, 30) }
}

/** Draws an effect's cues as exports show them so many seconds after their start. */
async function drawer(openStage: OpenStage, address: string, { width, height }: Canvas) {
  const background = { r: 0, g: 0, b: 0, alpha: 0 }
  // One transparent picture serves all times without a cue, so that they go through the same
  // measuring and overlaying as the others.
  const nothing = await sharp({ create: { width, height, channels: 4, background } })
    .png()
    .toBuffer()
  const stage = await openStage(width, height)
  try {
    await stage.load(address)
  } catch (error) {
    // The caller has no drawer to close yet, so a stage whose page fails to load must be shut
    // here.
    await shut(stage)
    throw error
  }
  let shown: { cue: Cue; fps: number; frames: number } | null = null
  return {
    nothing,
    async draw(cue: Cue, secondsIn: number): Promise<Buffer> {
      // The stage is told to show a cue only when it differs from the last one, compared as an
      // object; shots of one cue in a row share it.
      if (shown?.cue !== cue) shown = { cue, ...(await stage.show(cue)) }
      const frame = Math.round(secondsIn * shown.fps)
      // Kept within the cue's frames: with 16 frames at 30 fps, 0.5 seconds is frame 15, and 0.6
      // would be 18 but also gives 15.
      return stage.draw(Math.min(shown.frames - 1, Math.max(0, frame)))
    },
    close: () => stage.close(),
  }
}

/** What to draw. Cues may overlap, so that a time alone does not name one. */
type Shot = { t: number; cue: Cue | undefined }

function firstOfEachClass(cues: readonly Cue[]): Shot[] {
  const firsts = new Map<string, Cue>()
  for (const cue of cues) if (!firsts.has(cue.class)) firsts.set(cue.class, cue)
  return [...firsts.values()].map(cue => ({ t: Math.round(((cue.start + cue.end) / 2) * 1000) / 1000, cue }))
}

/**
 * `effect` is the path of the drawn PNG. `index` is the place among all shots, by which the row
 * finds its video frame even in a later picture.
 */
type Row = { t: number; cue: string | null; effect: string; index: number }

/**
 * Draws the shots one by one on a single stage, while finished groups of rows are already put
 * together by ffmpeg. Notes keep the order of the shots, and pictures that of their groups.
 */
export async function renderEffect(options: {
  openStage: OpenStage
  address: string
  effectDir: string
  input: JsonRecord
  video: KitVideoInfo | null
  workDir: string
}): Promise<ToolAnswer & { json: JsonRecord }> {
  const { input, video, workDir } = options
  const canvas = canvasOf(options.effectDir)
  const all = cuesIn(readRecord(options.effectDir, CONTENT))
  const wanted = Array.isArray(input.cues) ? input.cues : null
  const cues = wanted ? all.filter(cue => wanted.includes(cue.id)) : all
  // Frames are counted at the video's rate where there is one, as the effect has to match its
  // frames.
  const { fps } = video ?? canvas
  const cueAt = (t: number) => {
    const frame = frameAt(t, fps)
    // The end is exclusive: at 30 fps a cue from 1.067 to 1.6 covers frames 32 to 47, not 48.
    return cues.find(cue => frameAt(cue.start, fps) <= frame && frame / fps < exactTime(cue.end, fps))
  }
  const asked = timesIn(input)
  const shots = (asked.length > 0 ? asked.map(t => ({ t, cue: cueAt(t) })) : firstOfEachClass(cues)).slice(
    0,
    MAX_TIMES,
  )
  // Reached only when no times were asked for: an asked time makes a shot even where no cue covers
  // it.
  if (shots.length === 0) throw new Error('content.json has no cue to draw')

  const cell = even(Math.min(canvas.width, video ? MAX_EDGE / 3 : MAX_EDGE))
  const cellHeight = even((cell * canvas.height) / canvas.width)
  // A cell higher than a whole picture still gets one row, since zero would never fit any.
  const perPicture = Math.max(1, Math.floor(MAX_EDGE / cellHeight))
  const times = shots.map(({ t }) => t)
  const size = `${canvas.width}:${canvas.height}`
  const taken = video ? takeFrames(video, times, sized(video, size), workDir) : Promise.resolve([])
  taken.catch(() => {}) // it is awaited below: the page opens and draws in the meantime

  const drawing = await drawer(options.openStage, options.address, canvas)
  try {
    const notes: { t: number; cue: string | null; drawn: Region | null }[] = []
    const rows: Row[] = []
    const pictures: Promise<ToolPicture>[] = []
    const inSlot = slots(PICTURES_AT_ONCE)
    for (const [index, shot] of shots.entries()) {
      const { t } = shot
      // Both times are snapped to frames before subtracting: 1.1 is frame 33, and a cue from 1.067
      // starts at 32, so the effect is drawn one frame in.
      const png = shot.cue
        ? await drawing.draw(shot.cue, frameAt(t, fps) / fps - exactTime(shot.cue.start, fps))
        : drawing.nothing
      const effect = join(workDir, `${index}-effect.png`)
      await writeFile(effect, png)
      const cue = shot.cue?.id ?? null
      notes.push({ t, cue, drawn: await drawnBox(png) })
      rows.push({ t, cue, effect, index })
      if (rows.length < perPicture && index < shots.length - 1) continue
      // Empties `rows` for the next picture and hands the full group to this one. With three rows
      // ready at index 5, `first` is 3.
      const ready = rows.splice(0)
      const first = index + 1 - ready.length
      const made = inSlot(async () => {
        const sources = await taken
        const file = join(workDir, `rows-${first}.jpg`)
        await drawRows(ready, sources, { canvas, cell, cellHeight, folder: workDir, first, file })
        return picture(file, 'image/jpeg', `${video ? '对比' : '特效'} ${ready.length} 个时间点`)
      })
      // The pictures are awaited only after the loop. Without this, one that fails earlier would
      // count as an unhandled rejection; `Promise.all` still throws it.
      made.catch(() => {})
      pictures.push(made)
    }
    return {
      ok: true,
      text: video ? BESIDE_VIDEO : ALONE,
      json: { times: notes },
      images: await Promise.all(pictures),
    }
  } finally {
    await shut(drawing)
  }
}

type Sheet = {
  canvas: Canvas
  cell: number
  cellHeight: number
  folder: string
  first: number
  file: string
}

/** All panels of one picture in one run: a process for each would take longer than the drawing. */
async function drawRows(
  rows: Row[],
  sources: string[],
  { canvas, cell, cellHeight, folder, first, file }: Sheet,
) {
  const inputs: string[] = []
  const graph: string[] = []
  let labels = 0
  const panel = (from: string, text: string, to: string) => {
    // `first` and the counter keep label files apart, as two pictures may be made in the same
    // folder at once.
    const written = label(text, join(folder, `label-${first}-${labels++}.txt`), cell, cellHeight)
    graph.push(`[${from}]scale=${cell}:${cellHeight},${written}[${to}]`)
  }
  // `push` returns the new length, and each input adds two items: lengths 2 and 4 give ffmpeg's
  // input numbers 0 and 1.
  const add = (path: string) => inputs.push('-i', path) / 2 - 1

  for (const [row, { t, cue, effect, index }] of rows.entries()) {
    const drawn = add(effect)
    // 0.04 seconds at 25 fps is a single frame.
    const grey = `color=c=0x555555:s=${canvas.width}x${canvas.height}:r=25:d=0.04,format=gbrp`
    const alone = cue === null ? `${t}s - no cue covers this time` : `${t}s ${asString(cue)} alone`
    graph.push(`${grey}[grey${row}]`)
    const source = sources[index]
    if (source === undefined) {
      graph.push(`[grey${row}][${drawn}]overlay=format=gbrp[over${row}]`)
      panel(`over${row}`, alone, `row${row}`)
      continue
    }
    const original = add(source)
    // A labelled output can be used only once in a filter graph, so the effect and the original
    // are split for their two panels each.
    graph.push(
      `[${drawn}]format=gbrap,split[whole${row}][half${row}]`,
      `[grey${row}][whole${row}]overlay=format=gbrp[over${row}]`,
      `[${original}]format=gbrp,split[plain${row}][under${row}]`,
      `[half${row}]colorchannelmixer=aa=0.5[faint${row}]`,
      `[under${row}][faint${row}]overlay=format=gbrp[onion${row}]`,
    )
    panel(`plain${row}`, `${t}s original`, `a${row}`)
    panel(`onion${row}`, `${t}s yours over original 50%`, `b${row}`)
    panel(`over${row}`, alone, `c${row}`)
    graph.push(`[a${row}][b${row}][c${row}]hstack=3[row${row}]`)
  }
  const all = rows.map((_, row) => `[row${row}]`).join('')
  // `vstack` needs at least two inputs; a single row passes through `null`.
  graph.push(rows.length > 1 ? `${all}vstack=${rows.length}[out]` : `${all}null[out]`)
  const output = ['-map', '[out]', '-frames:v', '1', '-q:v', '2', '-update', '1', file]
  await run(ffmpegPath(), [
    '-y',
    '-loglevel',
    'error',
    ...inputs,
    '-filter_complex',
    graph.join(';'),
    ...output,
  ])
}
