import type { ColorBand } from '../video/colorAreas'
import { ALL_CLOSE } from './reportWords'

/** Edges that differ by no more pixels agree. */
const CLOSE = 5
const MOST_PENALTY = 40
const MOST_LISTED = 5
/** How far off a band counts that has no counterpart. */
export const NOWHERE = 999

export type BandMisses = {
  lines: string[]
  /** Bands that are off, and the worst of them in pixels. */
  count: number
  worst: number
  score: number
}

/** Pairs the bands of one colour in the video with those of the rebuilt effect, from top to bottom. */
export function compareBands(color: string, original: ColorBand[], rebuilt: ColorBand[]): BandMisses {
  const most = Math.max(original.length, rebuilt.length)
  const pairs = Array.from({ length: most }, (_, index) => {
    const [a, b] = [original[index], rebuilt[index]]
    const moved = a && b && [b.y0 - a.y0, b.y1 - a.y1, b.x0 - a.x0, b.x1 - a.x1]
    return { number: index + 1, a, b, moved, off: moved ? Math.max(...moved.map(Math.abs)) : NOWHERE }
  })
  const misses = pairs.filter(({ off }) => off > CLOSE)
  const summary = {
    count: misses.length,
    worst: Math.max(0, ...misses.map(({ off }) => off)),
    score: misses.reduce((sum, { off }) => sum + Math.min(MOST_PENALTY, off), 0),
  }
  if (most === 0) return { ...summary, lines: [] }
  if (misses.length === 0) return { ...summary, lines: [`  ${color}：${most} 条${ALL_CLOSE} ${CLOSE} 像素`] }
  const counts = `原片 ${original.length} 条，复刻 ${rebuilt.length} 条，${most - misses.length} 条差不到 ${CLOSE} 像素`
  const listed = misses.slice(0, MOST_LISTED).map(({ number, a, b, moved }) => {
    const [top, bottom, left, right] = moved ?? []
    const difference = moved ? `差 上${top} 下${bottom} 左${left} 右${right}` : ''
    return `    ${number}. 原 ${bandText(a)} ｜ 复刻 ${bandText(b)}  ${difference}`
  })
  const more = misses.length > MOST_LISTED ? [`    还有 ${misses.length - MOST_LISTED} 条`] : []
  return { ...summary, lines: [`  ${color}：${counts}，差得多的：`, ...listed, ...more] }
}

const bandText = (band: ColorBand | undefined) =>
  band ? `y${band.y0}-${band.y1} x${band.x0}-${band.x1}` : '—'
