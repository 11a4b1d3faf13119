// Cuts a sticker out of a video: what was laid over the picture, with clean edges.

import sharp from 'sharp'
import { connected } from '../../../shared/pieces'
import { colourGap, type Rgb } from '../../eyes/colours'
import type { Raster } from '../../eyes/raster'
import { boxOf, type PixelBox } from './letters/letterLook'

export type Sticker = {
  png: Buffer
  box: PixelBox /** Full in the pixels that belong to it. */
  /**
   * Covers the whole picture, one byte for each pixel row by row, 255 or 0, whereas png covers
   * just the box.
   */
  mask: Uint8Array
}

/**
 * A gap of exactly 20 still counts as unchanged.
 */
const changed = 20

/** `empties` show the same place without the sticker, from before and after it. */
export async function cutSticker(picture: Raster, empties: readonly Raster[]): Promise<Sticker | null> {
  // With no empties the test below would hold for every pixel, and the whole picture would pass as
  // sticker.
  if (empties.length === 0) return null
  const { widthPx, heightPx } = picture
  const count = widthPx * heightPx
  const colourAt = (raster: Raster, pixel: number): Rgb => [
    raster.rgb[pixel * 3]!,
    raster.rgb[pixel * 3 + 1]!,
    raster.rgb[pixel * 3 + 2]!,
  ]
  const mask = new Uint8Array(count)
  for (let pixel = 0; pixel < count; pixel++) {
    const seen = colourAt(picture, pixel)
    // One empty that shows the same colour here is enough to leave the pixel out.
    if (empties.every(empty => colourGap(seen, colourAt(empty, pixel)) > changed)) mask[pixel] = 1
  }
  // Cracks are closed before holes are filled: through a gap in an outline the fill would run in
  // from the border and leave the inside empty.
  const solid = filled(closed(mask, widthPx, heightPx), widthPx, heightPx)
  const kept = largest(solid, widthPx)
  const box = boxOf(kept, widthPx, 1)
  // Right and bottom lie just past the last pixel. A box of 8 by 8 is large enough, one of 7 by 9
  // is not.
  if (!box || (box.right - box.left) * (box.bottom - box.top) < 64) return null
  const touches = [box.left <= 0, box.top <= 0, box.right >= widthPx, box.bottom >= heightPx].filter(Boolean)
  // Everything has changed: the film has moved on behind it.
  if (touches.length >= 3) return null

  // What kept has and inner lacks is a rim about two pixels wide, where colours may be mixed with
  // the ground. The picture's own border takes nothing away.
  const inner = eroded(kept, widthPx, heightPx, 2)
  const [width, height] = [box.right - box.left, box.bottom - box.top]
  // Starts as all zeros, so pixels that are skipped below stay fully transparent.
  const data = Buffer.alloc(width * height * 4)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const pixel = (y + box.top) * widthPx + x + box.left
      if (!kept[pixel]) continue
      const seen = colourAt(picture, pixel)
      // A rim pixel borrows its colour from further inside and shows the mixing as alpha instead.
      // Where nothing inside is near, it keeps its own colour, and coverOf then answers 1.
      const own = inner[pixel] ? seen : (nearest(pixel) ?? seen)
      const alpha = inner[pixel] ? 1 : coverOf(seen, own, colourAt(empties[0]!, pixel))
      data.set([...own, Math.round(alpha * 255)], (y * width + x) * 4)
    }
  }

  /** The colour a little further inside: at the edge itself it is mixed with what lies behind. */
  function nearest(pixel: number): Rgb | undefined {
    // Goes outwards step by step, so the first hit has the smallest reach. An index above or below
    // the picture reads as undefined and is passed over.
    for (let reach = 1; reach <= 4; reach++) {
      for (const [right, down] of around) {
        const other = pixel + down * reach * widthPx + right * reach
        if (inner[other]) return colourAt(picture, other)
      }
    }
    return undefined
  }
  const png = await sharp(data, { raw: { width, height, channels: 4 } })
    .png()
    .toBuffer()
  return { png, box, mask: kept.map(value => value * 255) }
}

/**
 * Straight ways come before slanted ones, which lie further off at the same reach.
 */
const around = [
  [1, 0],
  [-1, 0],
  [0, 1],
  [0, -1],
  [1, 1],
  [-1, -1],
  [1, -1],
  [-1, 1],
] as const

/**
 * How far seen has come on the way from behind to own, over the three channels together. With
 * behind 0, own 200 and seen 50 in each, that is 30000 / 120000 = 0.25, which becomes an alpha of
 * 64.
 */
function coverOf(seen: Rgb, own: Rgb, behind: Rgb): number {
  let [both, whole] = [0, 0]
  for (let channel = 0; channel < 3; channel++) {
    const full = own[channel]! - behind[channel]!
    both += (seen[channel]! - behind[channel]!) * full
    whole += full * full
  }
  // Where own and behind are almost alike, the division would say little: 5 apart in each channel
  // makes 75, and the pixel counts as full.
  return whole < 100 ? 1 : Math.min(1, Math.max(0, both / whole))
}

/**
 * Spreads value by one pixel to the four sides: 1 makes the mask larger, 0 makes it smaller. It
 * reads from mask and writes to a copy, or one pass would run on along the row.
 */
function grown(mask: Uint8Array, width: number, height: number, value: number): Uint8Array {
  const result = mask.slice()
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const pixel = y * width + x
      if (mask[pixel] === value) continue
      const isBeside =
        (x > 0 && mask[pixel - 1] === value) ||
        (x + 1 < width && mask[pixel + 1] === value) ||
        (y > 0 && mask[pixel - width] === value) ||
        (y + 1 < height && mask[pixel + width] === value)
      if (isBeside) result[pixel] = value
    }
  }
  return result
}

function eroded(mask: Uint8Array, width: number, height: number, times: number): Uint8Array {
  let result = mask
  for (let time = 0; time < times; time++) result = grown(result, width, height, 0)
  return result
}

/** Closes cracks where the sticker happens to have the colour of what is behind. */
function closed(mask: Uint8Array, width: number, height: number): Uint8Array {
  let result = mask
  // Growing by three from both sides shuts cracks up to six pixels wide, and the same number of
  // steps back restores the outer edge.
  for (let time = 0; time < 3; time++) result = grown(result, width, height, 1)
  return eroded(result, width, height, 3)
}

/** Fills what cannot be reached from the border. */
function filled(mask: Uint8Array, width: number, height: number): Uint8Array {
  const outside = new Uint8Array(mask.length)
  const queue: number[] = []
  const reach = (pixel: number) => {
    // Marked when it is queued, not when it is visited, so that no pixel is queued twice.
    if (mask[pixel] || outside[pixel]) return
    outside[pixel] = 1
    queue.push(pixel)
  }
  for (let x = 0; x < width; x++) {
    reach(x)
    reach((height - 1) * width + x)
  }
  for (let y = 0; y < height; y++) {
    reach(y * width)
    reach(y * width + width - 1)
  }
  // The loop also reaches what is pushed while it runs.
  for (const pixel of queue) {
    const x = pixel % width
    // Without the checks on x, the step would land at the end of the neighbouring row.
    if (x > 0) reach(pixel - 1)
    if (x + 1 < width) reach(pixel + 1)
    if (pixel >= width) reach(pixel - width)
    if (pixel + width < mask.length) reach(pixel + width)
  }
  return outside.map(value => 1 - value)
}

/** The largest piece, with those that are large enough beside it to belong to it. */
function largest(mask: Uint8Array, width: number): Uint8Array {
  const pieces = connected(mask.length, width, pixel => mask[pixel] !== 0)
  // The 0 stands in when there are no pieces, where the maximum would be minus infinity.
  const most = Math.max(0, ...pieces.map(piece => piece.length))
  const result = new Uint8Array(mask.length)
  // Beside a largest piece of 1000 pixels, one of 121 stays and one of 120 goes.
  for (const piece of pieces) if (piece.length > most * 0.12) for (const pixel of piece) result[pixel] = 1
  return result
}
