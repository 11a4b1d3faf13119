/*
 * Shrinks a picture by averaging square blocks, and brings a map made at that small size back to
 * full size. `smallArea` links the two: it gives the area to draw and the one the map covers. Maps
 * start at their area's corner, while the small picture keeps its full size and stays zero outside
 * the area.
 */
import type { RgbaImage } from '../../../shell/shell'
import type { Area } from '../video/colorAreas'

/** The picture with so many pixels a side made into one. Only that area of it is drawn. */
export function smallPicture({ width, height, data }: RgbaImage, times: number, area: Area): RgbaImage {
  // Rounded up, so a width of 10 with `times` 4 gives 3 pixels, the last made of two columns.
  const small = { width: Math.ceil(width / times), height: Math.ceil(height / times) }
  const out = new Uint8Array(small.width * small.height * 4)
  for (let y = area.y; y < area.y + area.h; y++) {
    const bottom = Math.min(height, (y + 1) * times)
    for (let x = area.x, to = (y * small.width + x) * 4; x < area.x + area.w; x++, to += 4) {
      const right = Math.min(width, (x + 1) * times)
      let r = 0
      let g = 0
      let b = 0
      let a = 0
      for (let row = y * times; row < bottom; row++) {
        for (let at = (row * width + x * times) * 4; at < (row * width + right) * 4; at += 4) {
          r += data[at]!
          g += data[at + 1]!
          b += data[at + 2]!
          a += data[at + 3]!
        }
      }
      // Blocks at the right and bottom border may be cut short, so the sum is divided by the
      // pixels really read.
      const count = (bottom - y * times) * (right - x * times)
      out[to] = Math.round(r / count)
      out[to + 1] = Math.round(g / count)
      out[to + 2] = Math.round(b / count)
      out[to + 3] = Math.round(a / count)
    }
  }
  return { ...small, data: out }
}

/** The area of the small picture that holds this one. */
export function smallArea({ x, y, w, h }: Area, times: number): Area {
  // Rounded outwards: x 5 and w 6 with `times` 4 give x 1 and w 2, which covers 4 to 12.
  const [left, top] = [Math.floor(x / times), Math.floor(y / times)]
  return { x: left, y: top, w: Math.ceil((x + w) / times) - left, h: Math.ceil((y + h) / times) - top }
}

/** A map over the small area, smoothly enlarged to the area itself. */
export function enlarged(map: Float32Array, small: Area, { x, y, w, h }: Area, times: number): Float32Array {
  const out = new Float32Array(w * h)
  // Compares pixel centres, not corners. With `times` 4 and `start` 1, pixel 8 falls at 0.625:
  // 37.5% of the first value, 62.5% of the second. Pixel 5 would fall at -0.125 and is held at 0.
  const place = (at: number, start: number, end: number) =>
    Math.min(end - 1, Math.max(0, (at + 0.5) / times - 0.5 - start))
  for (let row = 0, at = 0; row < h; row++) {
    const v = place(y + row, small.y, small.h)
    const upper = Math.floor(v) * small.w
    const lower = Math.min(small.h - 1, Math.floor(v) + 1) * small.w
    const down = v - Math.floor(v)
    for (let column = 0; column < w; column++, at++) {
      const u = place(x + column, small.x, small.w)
      const left = Math.floor(u)
      const right = Math.min(small.w - 1, left + 1)
      const across = u - left
      const above = map[upper + left]! * (1 - across) + map[upper + right]! * across
      const below = map[lower + left]! * (1 - across) + map[lower + right]! * across
      out[at] = above * (1 - down) + below * down
    }
  }
  return out
}
