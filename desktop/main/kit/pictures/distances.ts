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

/** For each pixel one of the nearest that are on, or -1 where none is. */
export function nearest(on: Uint8Array, w: number): Int32Array {
  const found = Int32Array.from(on, (value, at) => (value ? at : -1))
  const steps = (at: number, to: number) =>
    Math.abs((at % w) - (to % w)) + Math.abs(Math.floor(at / w) - Math.floor(to / w))
  const take = (at: number, next: number) => {
    const to = found[next] ?? -1
    if (to >= 0 && (found[at]! < 0 || steps(at, to) < steps(at, found[at]!))) found[at] = to
  }
  for (let at = 0; at < found.length; at++) {
    take(at, at - 1)
    take(at, at - w)
  }
  for (let at = found.length - 1; at >= 0; at--) {
    take(at, at + 1)
    take(at, at + w)
  }
  return found
}

/** From each pixel to the nearest one that is on, in pixels. Without any it is a million. */
export function distance(on: Uint8Array, w: number, h: number): Float32Array {
  const map = new Float32Array(w * h)
  for (let y = 0; y < h; y++) {
    let beside = NOWHERE
    let across = NOWHERE
    let above = y > 0 ? map[(y - 1) * w]! : NOWHERE
    for (let x = 0, at = y * w; x < w; x++, at++) {
      const next = y > 0 && x < w - 1 ? map[at - w + 1]! : NOWHERE
      beside = on[at] ? 0 : leastOf(NOWHERE, beside, above, across, next)
      map[at] = beside
      across = above
      above = next
    }
  }
  for (let y = h - 1; y >= 0; y--) {
    let beside = NOWHERE
    let across = NOWHERE
    let below = y < h - 1 ? map[(y + 2) * w - 1]! : NOWHERE
    for (let x = w - 1, at = (y + 1) * w - 1; x >= 0; x--, at--) {
      const next = y < h - 1 && x > 0 ? map[at + w - 1]! : NOWHERE
      const own = map[at]!
      beside = own === 0 ? 0 : leastOf(own, beside, below, across, next)
      map[at] = beside
      across = below
      below = next
    }
  }
  return map
}

/** The way so far, or a shorter one over a neighbour: two lie straight beside a pixel, two across a corner. */
function leastOf(own: number, beside: number, straight: number, across: number, other: number): number {
  const least = Math.min(Math.min(beside, straight) + 1, Math.min(across, other) + Math.SQRT2)
  return least < own ? Math.fround(least) : own
}
