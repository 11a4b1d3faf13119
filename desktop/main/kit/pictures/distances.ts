const NOWHERE = 1_000_000

/** From each pixel to the nearest one that is on, in pixels. Without any it is a million. */
export const distance = (on: Uint8Array, w: number, h: number) => sweep(on, w, h, Math.SQRT2)

/** The same in steps between neighbours side by side. */
export const stepsFrom = (on: Uint8Array, w: number, h: number) => sweep(on, w, h, 2)

function sweep(on: Uint8Array, w: number, h: number, diagonal: number): Float32Array {
  const map = new Float32Array(w * h)
  for (let y = 0, at = 0; y < h; y++) {
    for (let x = 0; x < w; x++, at++) {
      if (on[at]) continue
      let least = NOWHERE
      if (x > 0) least = Math.min(least, map[at - 1]! + 1)
      if (y > 0) {
        least = Math.min(least, map[at - w]! + 1)
        if (x > 0) least = Math.min(least, map[at - w - 1]! + diagonal)
        if (x < w - 1) least = Math.min(least, map[at - w + 1]! + diagonal)
      }
      map[at] = least
    }
  }
  for (let y = h - 1, at = w * h - 1; y >= 0; y--) {
    for (let x = w - 1; x >= 0; x--, at--) {
      let least = map[at]!
      if (least === 0) continue
      if (x < w - 1) least = Math.min(least, map[at + 1]! + 1)
      if (y < h - 1) {
        least = Math.min(least, map[at + w]! + 1)
        if (x < w - 1) least = Math.min(least, map[at + w + 1]! + diagonal)
        if (x > 0) least = Math.min(least, map[at + w - 1]! + diagonal)
      }
      map[at] = least
    }
  }
  return map
}
