// When and where the picture changes, measured on small frames.

import type { Area } from './colorAreas'
import { time } from './frameLists'
import { readStretch } from './readFrames'
import type { StudyWindow } from './studyWindows'
import type { KitVideoInfo } from './videoInfo'

export type MotionChange = {
  from: number
  to: number
  /** The frame that changed most. */
  peak: number
  /** The largest changed part of the picture, 0 to 1. */
  share: number
  text: string
}
/** The part of the frame in which the effect moves; x and y are even. */
export type MotionRegion = Area

const SMALL_W = 128
const SMALL_H = 72
const SMALL_PIXELS = SMALL_W * SMALL_H
/** A pixel moved when its lightness differs by more than this. */
const MOVED = 30
/** Or one of its colours by so much: red letters can be as dark as the blue behind them. */
const RECOLORED = 60
/** The lowest and the highest changed share from which a frame counts as changed. */
const SHARE = 0.003
const BUSY = 0.015
/** Something that spreads over more of the picture is a cut or a moving camera. */
const WHOLE = 0.6

type SmallChange = {
  frame: number
  share: number
  isWhole: boolean
  /** A bit for each pixel that moved; null where too few did to count in any case. */
  moved: Uint8Array | null
}

/**
 * `isRestless`: the video moves by itself, also without what is in the windows. `hasDrifted`: it does so now and then, or
 * slowly, and looks otherwise after a window than before it.
 */
export async function changesOf(
  info: KitVideoInfo,
  windows: readonly StudyWindow[],
): Promise<{
  changes: MotionChange[]
  region: MotionRegion | null
  isRestless: boolean
  hasDrifted: boolean
}> {
  const scans = await Promise.all(windows.map(window => scan(info, window)))
  const counts = new Uint32Array(SMALL_PIXELS)
  const changes = scans.flatMap(({ scanned }, index) => {
    const { from, to } = windows[index]!
    const changed = changedFrames(scanned)
    for (const { frame, isWhole, moved } of changed) {
      if (!isWhole && frame >= from && frame <= to + 1) addMoved(counts, moved!)
    }
    return runsOf(changed)
  })
  return {
    changes: changes.map(change => ({ ...change, text: changeText(change, info.fps) })),
    region: regionOf(counts, info),
    isRestless: scans.some(({ scanned }, index) => movesOutside(scanned, windows[index]!)),
    hasDrifted: scans.some(({ drift }) => drift > SHARE),
  }
}

/** Looks well before and well after the window: when it was told, its first and last frames were only estimated. */
function movesOutside(scanned: SmallChange[], { first, from, to, last }: StudyWindow): boolean {
  const before = scanned.filter(({ frame }) => frame < (first + from) / 2)
  const after = scanned.filter(({ frame }) => frame > (to + last) / 2)
  return [before, after].some(
    frames => frames.filter(({ share }) => share > SHARE).length > frames.length / 4,
  )
}

async function scan(info: KitVideoInfo, { first, last }: StudyWindow) {
  const scanned: SmallChange[] = []
  let start: Uint8Array | null = null
  let before: Uint8Array | null = null
  const shape = { width: SMALL_W, height: SMALL_H, pixels: 'rgb24' } as const
  await readStretch(info, [first, last], shape, (frame, pixels) => {
    if (before) scanned.push({ frame, ...compare(before, pixels) })
    start ??= pixels
    before = pixels
  })
  return { scanned, drift: start && before ? compare(start, before).share : 0 }
}

function compare(before: Uint8Array, after: Uint8Array): Omit<SmallChange, 'frame'> {
  const moved = new Uint8Array(SMALL_PIXELS >> 3)
  let [count, left, right, top, bottom] = [0, SMALL_W, -1, SMALL_H, -1]
  for (let at = 0; at < SMALL_PIXELS; at++) {
    if (!hasMoved(before, after, at * 3)) continue
    moved[at >> 3]! |= 1 << (at & 7)
    count++
    const x = at % SMALL_W
    const y = (at - x) / SMALL_W
    if (x < left) left = x
    if (x > right) right = x
    if (y < top) top = y
    bottom = y
  }
  const share = count / SMALL_PIXELS
  const isWhole = count > 0 && (right - left + 1) * (bottom - top + 1) > WHOLE * SMALL_PIXELS
  return { share, isWhole, moved: share > SHARE ? moved : null }
}

function hasMoved(before: Uint8Array, after: Uint8Array, at: number): boolean {
  const red = after[at]! - before[at]!
  const green = after[at + 1]! - before[at + 1]!
  const blue = after[at + 2]! - before[at + 2]!
  const light = 0.299 * red + 0.587 * green + 0.114 * blue
  return Math.abs(light) > MOVED || Math.max(Math.abs(red), Math.abs(green), Math.abs(blue)) > RECOLORED
}

/** A busy video has to change more than its own quiet moments do. */
function changedFrames(scanned: SmallChange[]): SmallChange[] {
  const shares = scanned.map(({ share }) => share).sort((a, b) => a - b)
  const calm = shares[Math.floor(shares.length / 4)] ?? 0
  const least = Math.min(BUSY, Math.max(SHARE, 4 * calm))
  return scanned.filter(({ share }) => share > least)
}

function addMoved(counts: Uint32Array, moved: Uint8Array) {
  for (let at = 0; at < SMALL_PIXELS; at++) counts[at]! += (moved[at >> 3]! >> (at & 7)) & 1
}

export type Run = Omit<MotionChange, 'text'>

/** Changed frames at most two apart are one change. */
export function runsOf(changed: readonly { frame: number; share: number }[]): Run[] {
  const runs: Run[] = []
  for (const { frame, share } of changed) {
    const run = runs.at(-1)
    if (!run || frame > run.to + 2) {
      runs.push({ from: frame, to: frame, peak: frame, share })
      continue
    }
    run.to = frame
    if (share > run.share) Object.assign(run, { peak: frame, share })
  }
  return runs
}

const changeText = ({ from, to, peak }: Run, fps: number) =>
  `${from}–${to} 帧（${time(from, fps)}–${time(to, fps)} 秒），变得最多的是 ${peak} 帧`

/** Null when nothing moved, or more than half of the frame did. */
export function regionOf(
  counts: Uint32Array,
  { width, height }: Pick<KitVideoInfo, 'width' | 'height'>,
): MotionRegion | null {
  const columns = new Array<number>(SMALL_W).fill(0)
  const rows = new Array<number>(SMALL_H).fill(0)
  for (const [at, count] of counts.entries()) {
    columns[at % SMALL_W]! += count
    rows[Math.floor(at / SMALL_W)]! += count
  }
  const across = movedRange(columns, 0.05)
  const down = movedRange(rows, 0.06)
  if (!across || !down || (across[1] - across[0]) * (down[1] - down[0]) > 0.5) return null
  const even = (value: number) => 2 * Math.round(value / 2)
  const [x, y] = [even(across[0] * width), even(down[0] * height)]
  return {
    x,
    y,
    w: Math.min(width - x, even((across[1] - across[0]) * width)),
    h: Math.min(height - y, even((down[1] - down[0]) * height)),
  }
}

/** Between which fractions nearly all of it moved, with some room on both sides. */
function movedRange(sums: number[], room: number): [number, number] | null {
  const total = sums.reduce((sum, count) => sum + count, 0)
  if (total === 0) return null
  const reached = (list: number[]) => {
    let sum = 0
    return list.findIndex(count => {
      sum += count
      return sum > 0.01 * total
    })
  }
  const low = reached(sums)
  const high = sums.length - reached(sums.toReversed())
  return [Math.max(0, low / sums.length - room), Math.min(1, high / sums.length + room)]
}
