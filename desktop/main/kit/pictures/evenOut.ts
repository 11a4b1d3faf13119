// What is woven into a hole comes from all over the picture, here a little brighter and there a little darker. The eye
// sees such steps as the shape of what was removed. So each patch gives its steps from pixel to pixel, not its colours,
// and from the rim inwards these add up to colours that belong there.

import { clamp } from './areas'
import { whereSet } from './halved'

/** Larger steps than these between two patches are edges of things, which must not run out. */
const MOST_STEP = 28
const MOST_CHANGE = 32
const ROUNDS = 24
const MANY = 100_000
const PULL = 1.7

const ABSENT = 0
const FREE = 1
/** At the rim the picture tells what must change. */
const FIXED = 2

type Woven = {
  /** Three floats a pixel. */
  rgb: Float32Array
  source: Uint8Array
  hole: Uint8Array
  /** For each hole pixel, the pixel of the picture that it was taken from. */
  match: Int32Array
  w: number
  h: number
}

/** Changes the colours of the hole in place. Their hue stays: at the rim it may still be that of what was removed. */
export function evenOut({ rgb, source, hole, match, w, h }: Woven) {
  const holes = whereSet(hole, 1)
  const state = new Uint8Array(w * h)
  const pull = new Float32Array(w * h)
  const change = new Float32Array(w * h)
  const lightAt = (pixel: number) => (rgb[pixel * 3]! + rgb[pixel * 3 + 1]! + rgb[pixel * 3 + 2]!) / 3
  for (const at of holes) {
    const x = at % w
    const from = match[at]!
    let [rim, rims] = [0, 0]
    for (const side of [-1, 1, -w, w]) {
      const next = at + side
      if (next < 0 || next >= hole.length || x + side === -1 || x + side === w) continue
      if (!hole[next] && !source[next]) continue
      // Where the two don't show the same thing there is an edge, and it must not run out.
      const to = hole[next] ? match[next]! : next
      if (differ(rgb, to, from + side) || (hole[next] && differ(rgb, from, to - side))) continue
      const step = lightAt(from + side) - lightAt(from)
      if (hole[next]) {
        pull[at]! += lightAt(next) - lightAt(at) - (step + lightAt(to) - lightAt(to - side)) / 2
      } else {
        rim += lightAt(next) - lightAt(at) - step
        rims++
      }
    }
    state[at] = rims > 0 ? FIXED : FREE
    if (rims > 0) change[at] = rim / rims
  }
  settle(change, state, pull, w, h)
  for (const at of holes) {
    const more = clamp(change[at]!, -MOST_CHANGE, MOST_CHANGE)
    for (let channel = 0; channel < 3; channel++) rgb[at * 3 + channel]! += more
  }
}

function differ(rgb: Float32Array, one: number, other: number): boolean {
  for (let channel = 0; channel < 3; channel++)
    if (Math.abs(rgb[one * 3 + channel]! - rgb[other * 3 + channel]!) > MOST_STEP) return true
  return false
}

/** Lays a surface through what is fixed that bends as it is pulled, beginning at half the size. */
function settle(change: Float32Array, state: Uint8Array, pull: Float32Array, w: number, h: number) {
  const free = whereSet(state, FREE)
  if (free.length === 0) return
  if (Math.max(w, h) > 2) {
    const W = Math.ceil(w / 2)
    const H = Math.ceil(h / 2)
    const coarse = {
      change: new Float32Array(W * H),
      state: new Uint8Array(W * H),
      pull: new Float32Array(W * H),
    }
    const counts = new Uint8Array(W * H)
    for (let y = 0, at = 0; y < h; y++) {
      for (let x = 0; x < w; x++, at++) {
        if (state[at] === ABSENT) continue
        const cell = (y >> 1) * W + (x >> 1)
        coarse.state[cell] = Math.max(coarse.state[cell]!, state[at]!)
        coarse.pull[cell]! += pull[at]!
        if (state[at] !== FIXED) continue
        counts[cell]!++
        coarse.change[cell]! += (change[at]! - coarse.change[cell]!) / counts[cell]!
      }
    }
    settle(coarse.change, coarse.state, coarse.pull, W, H)
    for (const at of free) {
      const x = at % w
      change[at] = coarse.change[(((at - x) / w) >> 1) * W + (x >> 1)]!
    }
  }
  // A large one has settled at half the size, but for its last steps.
  const rounds = free.length > MANY ? ROUNDS / 4 : ROUNDS
  for (let round = 0; round < rounds; round++) {
    for (const first of [0, 1]) {
      for (let i = 0; i < free.length; i++) {
        const at = free[i]!
        const x = at % w
        const y = (at - x) / w
        if (((x + y) & 1) !== first) continue
        // What is absent never changes from 0.
        const left = x > 0 ? at - 1 : at
        const right = x < w - 1 ? at + 1 : at
        const upper = y > 0 ? at - w : at
        const lower = y < h - 1 ? at + w : at
        const count =
          Number(x > 0 && state[left]! > 0) +
          Number(x < w - 1 && state[right]! > 0) +
          Number(y > 0 && state[upper]! > 0) +
          Number(y < h - 1 && state[lower]! > 0)
        const sum =
          pull[at]! +
          (x > 0 ? change[left]! : 0) +
          (x < w - 1 ? change[right]! : 0) +
          (y > 0 ? change[upper]! : 0) +
          (y < h - 1 ? change[lower]! : 0)
        if (count > 0) change[at]! += (sum / count - change[at]!) * PULL
      }
    }
  }
}
