// Takes the picture of a frame that a page shows. Every pixel that comes out of a browser has its price, and most of a
// frame is empty: a small picture of the whole tells first where there is anything.

import type { OffscreenPage, PixelClip } from '../../../shell/shell'
import { visibleBox } from '../../media/visibleBox'
import type { Size } from '../library/effectTexts'
import { type Ink, inkOf, NO_INK } from './ink'

const SMALLER = 8
/** In pixels of the small picture, where soft edges fade out sooner. */
const MARGIN = 2
/** More than this share of the frame is taken no faster than all of it. */
const MOST = 0.7

export async function takeInk(page: OffscreenPage, size: Size, { isResizable }: { isResizable: boolean }) {
  const whole = { x: 0, y: 0, ...size }
  const part = isResizable ? await inkedPart(page, whole) : whole
  return part ? takePart(page, part, size) : NO_INK
}

async function inkedPart(page: OffscreenPage, whole: PixelClip): Promise<PixelClip | null> {
  const small = await page.captureRgba(whole, 1 / SMALLER)
  const box = visibleBox(small.data, small.width, small.height, 0)
  if (!box) return null
  const x = Math.max(0, (box.x - MARGIN) * SMALLER)
  const y = Math.max(0, (box.y - MARGIN) * SMALLER)
  const width = Math.min(whole.width, (box.x + box.width + MARGIN) * SMALLER) - x
  const height = Math.min(whole.height, (box.y + box.height + MARGIN) * SMALLER) - y
  return width * height > MOST * whole.width * whole.height ? whole : { x, y, width, height }
}

async function takePart(page: OffscreenPage, part: PixelClip, frame: Size): Promise<Ink> {
  const picture = await page.captureRgba(part)
  checkSize(picture, part)
  return inkOf(picture, part, frame.width)
}

export function checkSize(drawn: Size, { width, height }: Size) {
  if (drawn.width === width && drawn.height === height) return
  throw new Error(`drawn at ${drawn.width}×${drawn.height}, not ${width}×${height}`)
}
