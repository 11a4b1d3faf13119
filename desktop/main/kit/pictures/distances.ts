const NOWHERE = 1_000_000

/** Nobody asks for more steps than a byte counts. */
const MOST_STEPS = 255

/** The steps between neighbours side by side from each pixel to the nearest one that is on; 255 for all further away. */
export function stepsFrom(on: Uint8Array, w: number, h: number): Uint8Array {
  const map = new Uint8Array(w * h)
  for (let start = 0; start < map.length; start += w) {
    let steps = MOST_STEPS
    for (let at = start; at < start + w; at++) {
      if (at >= w && map[at - w]! < steps) steps = map[at - w]!
      steps = on[at] ? 0 : steps < MOST_STEPS ? steps + 1 : steps
      map[at] = steps
    }
  }
  for (let start = map.length - w; start >= 0; start -= w) {
    let steps = MOST_STEPS
    for (let at = start + w - 1; at >= start; at--) {
      if (at + w < map.length && map[at + w]! < steps) steps = map[at + w]!
      if (steps < MOST_STEPS) steps++
      if (map[at]! <= steps) steps = map[at]!
      else map[at] = steps
    }
  }
  return map
}

/** From each pixel to the nearest one that is on, in pixels. Without any it is a million. */
export function distance(on: Uint8Array, w: number, h: number): Float32Array {
  const map = new Float32Array(w * h)
  for (let at = 0; at < map.length; at++) if (!on[at]) map[at] = NOWHERE
  for (let y = 0; y < h; y++) {
    if (y > 0) lower(map, y * w, w, -w)
    for (let at = y * w + 1; at < y * w + w; at++) {
      const least = map[at - 1]! + 1
      if (least < map[at]!) map[at] = least
    }
  }
  for (let y = h - 1; y >= 0; y--) {
    if (y < h - 1) lower(map, y * w, w, w)
    for (let at = y * w + w - 2; at >= y * w; at--) {
      const least = map[at + 1]! + 1
      if (least < map[at]!) map[at] = least
    }
  }
  return map
}

/** Lowers a row to what leads over the one above or below it. */
function lower(map: Float32Array, start: number, w: number, other: number) {
  let left = NOWHERE
  let middle = map[start + other]!
  for (let x = 0, at = start; x < w; x++, at++) {
    const right = x < w - 1 ? map[at + other + 1]! : NOWHERE
    const across = Math.min(left, right) + Math.SQRT2
    const least = Math.min(middle + 1, across)
    if (least < map[at]!) map[at] = least
    left = middle
    middle = right
  }
}
