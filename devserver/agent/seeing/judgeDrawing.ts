// Lays what an effect draws over the video that it was made from, and tells how much of it the video shows too.

import { asList, isNumber, isRecord } from '../../../shared/narrow'
import { pixelGap, type Raster, readRaster } from '../../eyes/raster'
import type { ToolAnswer } from '../events'
import type { Area } from './film'

const largestPx = 10_000
/** What a rendering lays the effect on. */
const grey = 0x55
const drawnGap = 26
const evenGap = 24
/** Plates let the video shine through. */
const sameGap = 60
const edgeGap = 16
const edgeRoom = 3
/** Of the drawing's edges, in pictures that are smaller than the video. */
const leastEdges = 0.4

/**
 * For each time of a rendering beside the video the part of the drawing that the video has as well, from 0 to 1. Null
 * where nothing is drawn. Each row of its pictures shows the original, both, and the effect alone.
 */
export async function judgeDrawing(
  { json, images }: Pick<ToolAnswer, 'json' | 'images'>,
  canvas: { width: number; height: number },
): Promise<(number | null)[]> {
  const pictures = await Promise.all(images.map(({ data }) => readRaster(data, largestPx)))
  const rows = pictures.flatMap(picture => {
    const height = picture.widthPx / 3 / (canvas.width / canvas.height)
    const count = Math.max(1, Math.round(picture.heightPx / height))
    return Array.from({ length: count }, (_, row) => ({ picture, top: (row * picture.heightPx) / count }))
  })
  return asList(json.times).map((time, index) => {
    const box = isRecord(time) ? areaIn(time.drawn) : null
    const row = rows[index]
    return box && row ? shareIn(row.picture, row.top, box, row.picture.widthPx / 3 / canvas.width) : null
  })
}

const areaIn = (raw: unknown): Area | null =>
  isRecord(raw) && [raw.x, raw.y, raw.w, raw.h].every(isNumber) ? (raw as Area) : null

function shareIn({ rgb, widthPx, heightPx }: Raster, top: number, box: Area, scale: number): number | null {
  const side = Math.round(widthPx / 3)
  const left = Math.max(0, Math.floor(box.x * scale) - edgeRoom)
  const right = Math.min(side, (box.x + box.w) * scale + edgeRoom)
  const first = Math.floor(top + box.y * scale)
  const last = Math.min(heightPx, Math.ceil(top + (box.y + box.h) * scale))
  const gap = (one: number, other: number) => pixelGap(rgb, one, rgb, other)
  const isDrawnAt = (effect: number) =>
    [0, 1, 2].some(channel => Math.abs(rgb[effect + channel]! - grey) > drawnGap)
  let [drawn, same] = [0, 0]
  let [edges, seenEdges] = [0, 0]
  for (let y = first; y < last - 1; y++) {
    for (let x = left; x < right - 1; x++) {
      const original = (y * widthPx + x) * 3
      const effect = original + side * 6
      const isDrawn = isDrawnAt(effect)
      if (x + 2 < right && isDrawn !== isDrawnAt(effect + 6)) {
        edges++
        if (gap(original, original + 6) > edgeGap) seenEdges++
      }
      // At an edge the two are mixed with different grounds.
      if (!isDrawn || gap(effect, effect + 3) > evenGap || gap(effect, effect + widthPx * 3) > evenGap)
        continue
      drawn++
      if (gap(original, effect) < sameGap) same++
    }
  }
  if (drawn <= 12) return null
  // Letters in the colour of what lies behind them are like the video anywhere.
  return (same / drawn) * (edges > 0 ? Math.min(1, seenEdges / edges / leastEdges) : 1)
}
