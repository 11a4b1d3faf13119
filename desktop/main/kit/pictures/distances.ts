const NOWHERE = 1_000_000

/** From each pixel to the nearest one that is on, in pixels. Without any it is a million. */
export const distance = (on: Uint8Array, w: number, h: number) => sweep(on, w, h, Math.SQRT2)

/** The same in steps between neighbours side by side. */
export const stepsFrom = (on: Uint8Array, w: number, h: number) => sweep(on, w, h, 2)

function sweep(on: Uint8Array, w: number, h: number, diagonal: number): Float32Array {
  const map = new Float32Array(w * h)
  for (let at = 0; at < map.length; at++) if (!on[at]) map[at] = NOWHERE
  for (let y = 0; y < h; y++) {
    if (y > 0) lower(map, y * w, w, -w, diagonal)
    for (let at = y * w + 1; at < y * w + w; at++) {
      const least = map[at - 1]! + 1
      if (least < map[at]!) map[at] = least
    }
  }
  for (let y = h - 1; y >= 0; y--) {
    if (y < h - 1) lower(map, y * w, w, w, diagonal)
    for (let at = y * w + w - 2; at >= y * w; at--) {
      const least = map[at + 1]! + 1
      if (least < map[at]!) map[at] = least
    }
  }
  return map
}

/** Lowers a row to what leads over the one above or below it. */
function lower(map: Float32Array, start: number, w: number, other: number, diagonal: number) {
  let left = NOWHERE
  let middle = map[start + other]!
  for (let x = 0, at = start; x < w; x++, at++) {
    const right = x < w - 1 ? map[at + other + 1]! : NOWHERE
    const across = Math.min(left, right) + diagonal
    const least = Math.min(middle + 1, across)
    if (least < map[at]!) map[at] = least
    left = middle
    middle = right
  }
}
