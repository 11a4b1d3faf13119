// The command behind an agent's fit: compares a cue of its effect with the video that the effect was made from, mends
// what a few numbers of the template can mend, and tells what is left. Agents read the report; it is always Chinese.

import { readFileSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { DEFAULT_CANVAS, isCue } from '../../../../shared/effectFormat'
import { asList, asString, isNumber, isRecord, type JsonRecord, messageOf } from '../../../../shared/narrow'
import { writeAtomic } from '../../../../shared/node/wholeFile'
import { compareFrames, type FrameComparison } from '../compare/compareFrames'
import { pickFrames } from '../compare/pickFrames'
import { ALL_CLOSE, FULL, frameTag, VERDICT } from '../compare/reportWords'
import { renderStills } from '../link'
import { readEffectJson } from '../material/effectRecords'
import { ascending } from '../video/frameLists'
import { readFrames } from '../video/readFrames'
import { videoInfo } from '../video/videoInfo'
import { CELL } from './cuePage'
import { FINE_ROWS } from './drawingBoard'
import { fitValues, type ValueChange } from './fitValues'

export type FitArgs = {
  /** The effect's folder. Numbers in its template may be rewritten. */
  dir: string
  video: string
  /** The cue's id. */
  cue: string
  /** Frames of the video to compare; without any they are chosen. */
  frames: number[]
  /** Takes the comparison pictures. */
  out: string
}

type FitJob = {
  dir: string
  video: string
  template: JsonRecord
  /** The cue's place in content.json. */
  index: number
  /** Its first and last frame in the video. */
  first: number
  last: number
  /** The frame of the cue that lies over a frame of the video: an effect may have a rate of its own. */
  inCue: (frame: number) => number
  /** Of the template's tokens. */
  colors: string[]
}

/** A frame that is off by more pixels shows something else: no number brings it there. */
const WILD = 60
const BUDGETS_MS = [35_000, 20_000]
const LAST_START_MS = 60_000
/** The part of the differences that is left at most when the numbers are right beyond doubt. */
const MUCH_CLOSER = 0.6
const MOST_CHANGES = 40
const MOST_PICTURES = 8
const NO_FRAMES = '这一条里没有帧可比。'

export async function fit({
  dir,
  video,
  cue,
  frames,
  out,
}: FitArgs): Promise<{ text: string; files: string[] }> {
  const sinceMs = performance.now()
  let job = await cueOf(dir, video, cue)
  const compared = frames.length > 0 ? frames : await pickFrames(video, job.first, job.last)
  const stillsDir = join(out, 'stills')
  let drawings = 0
  const compare = async () => {
    const stills = await drawCue(job, compared, join(stillsDir, String(drawings++)))
    return { stills, ...(await compareFrames(video, stills, out, job.colors, { show: 'none' })) }
  }
  const start = await compare()
  let best = start
  const wild = new Set(start.misses.filter(frame => start.worst.get(frame)! > WILD))
  const steady = compared.filter(frame => !wild.has(frame))
  const toMend = () => best.misses.filter(frame => !wild.has(frame))

  const report: string[] = []
  let changes: ValueChange[] = []
  const templateFile = join(dir, 'template.json')
  for (const budgetMs of BUDGETS_MS) {
    if (toMend().length === 0 || performance.now() - sinceMs > LAST_START_MS) break
    const before = readFileSync(templateFile)
    const fitted = await fitValues({
      dir,
      cueIndex: job.index,
      template: job.template,
      originals: await originalsOf(job, steady),
      off: new Set(toMend().map(job.inCue)),
      colors: job.colors,
      budgetMs,
    }).catch((error: unknown) => {
      report.push(`自动调数没跑成（${messageOf(error).split('\n')[0]}），照对比改就行`)
      return null
    })
    if (!fitted || fitted.changes.length === 0) break
    job = await cueOf(dir, video, cue)
    const now = await compare()
    // A film blurs thin letters. Drawn anew they look higher, and the comparison may find more amiss in the right place.
    const isBetter = now.count <= best.count && now.score <= 0.95 * best.score
    if (!isBetter && fitted.left > MUCH_CLOSER) {
      writeAtomic(templateFile, before)
      job = await cueOf(dir, video, cue)
      break
    }
    changes = mergedChanges(changes, fitted.changes)
    best = now
  }

  const shown =
    best.misses.length > 0 ? best.misses.slice(0, MOST_PICTURES) : everyFourth([...best.stills.keys()])
  const stills = new Map([...best.stills].filter(([frame]) => shown.includes(frame)))
  const { files } = await compareFrames(video, stills, out, job.colors)
  await rm(stillsDir, { recursive: true })
  report.push(...changeLines(changes, start, best), ...missLines(best, wild), best.lines.at(-1)!)
  return { text: report.join('\n'), files }
}

const everyFourth = (frames: readonly number[]) => {
  const every = Math.ceil(frames.length / 4)
  return frames.filter((_, index) => index % every === 0)
}

async function cueOf(dir: string, video: string, id: string): Promise<FitJob> {
  const template = readEffectJson<JsonRecord>(dir, 'template.json')
  const cues = asList(readEffectJson<JsonRecord>(dir, 'content.json').cues)
  const index = cues.findIndex(cue => isCue(cue) && cue.id === id)
  const cue = cues[index]
  if (!isCue(cue)) throw new Error(`content.json 里没有这一条：${id}`)
  const { fps } = isRecord(template.canvas) ? template.canvas : {}
  const rate = isNumber(fps) && fps > 0 ? fps : DEFAULT_CANVAS.fps
  const info = await videoInfo(video)
  const first = Math.round(cue.start * info.fps)
  const last = Math.round(cue.end * info.fps) - 1
  const length = Math.max(1, Math.round(cue.end * rate) - Math.round(cue.start * rate))
  const tokens = isRecord(template.tokens) ? Object.values(template.tokens) : []
  const values = tokens.map(token => (isRecord(token) ? asString(token.value) : ''))
  return {
    dir,
    video,
    template,
    index,
    first,
    last,
    inCue(frame) {
      const own = Math.round(((frame - first) * rate) / info.fps)
      return frame <= last ? Math.min(own, length - 1) : Math.max(own, length)
    },
    colors: [...new Set(values.filter(value => /^#[\da-f]{6}$/i.test(value)))],
  }
}

/** Pictures of the effect by their frame in the video. */
async function drawCue(
  { dir, index, first, last, inCue }: FitJob,
  frames: readonly number[],
  target: string,
): Promise<Map<number, string>> {
  const inside = frames.filter(frame => frame >= first && frame <= last)
  if (inside.length === 0) throw new Error(NO_FRAMES)
  await mkdir(target, { recursive: true })
  const stills = await renderStills(dir, index, ascending(inside.map(inCue)), target)
  const drawn = inside.filter(frame => stills.has(inCue(frame)))
  return new Map(drawn.map(frame => [frame, stills.get(inCue(frame))!]))
}

/** By their number in the cue. */
async function originalsOf(
  { video, inCue }: FitJob,
  frames: readonly number[],
): Promise<Map<number, Uint8Array>> {
  const info = await videoInfo(video)
  const height = FINE_ROWS * Math.round((CELL * info.height) / info.width)
  const originals = new Map<number, Uint8Array>()
  await readFrames(info, frames, { width: CELL, height, pixels: 'rgb24' }, (frame, pixels) =>
    originals.set(inCue(frame), pixels),
  )
  return originals
}

/** A value that moved twice went from its first place to its last. */
function mergedChanges(before: readonly ValueChange[], after: readonly ValueChange[]): ValueChange[] {
  const merged = new Map(before.map(change => [change.name, change]))
  for (const { name, from, to } of after) merged.set(name, { name, from: merged.get(name)?.from ?? from, to })
  return [...merged.values()]
}

function changeLines(
  changes: readonly ValueChange[],
  start: FrameComparison,
  best: FrameComparison,
): string[] {
  if (changes.length === 0) {
    const left =
      '剩下的差别不是调几个数能对上的（要改代码，或者是逐帧乱跳的字、装饰线），没有动 template.json。'
    return start.misses.length > 0 ? [left] : []
  }
  const listed = changes.slice(0, MOST_CHANGES).map(({ name, from, to }) => `${name} ${from}→${to}`)
  const more = changes.length > MOST_CHANGES ? '；…' : ''
  const counts = `差得多的从 ${start.count} 处到 ${best.count} 处`
  return [`自动调准了 ${changes.length} 个数（${counts}），已写进 template.json：${listed.join('；')}${more}`]
}

/** What is still off in the frames with a miss. */
const missLines = ({ lines, misses }: FrameComparison, wild: ReadonlySet<number>): string[] =>
  misses.flatMap(frame => {
    const entry = lines.find(text => text.startsWith(frameTag(frame)) && !text.startsWith(VERDICT)) ?? ''
    const told = entry.split('\n').filter(line => !line.includes(FULL) && !line.includes(ALL_CLOSE))
    return told.slice(0, wild.has(frame) ? 4 : 12).join('\n')
  })
