// Fills a textured hole with the picture's own texture: each hole pixel is matched with a patch elsewhere, by trying
// the neighbours' matches and random places, on ever finer levels. The same picture always comes out the same.

import { nearest, stepsFrom } from './distances'
import { half, whereSet } from './halved'
import { spread } from './spread'

/** Patches reach this far from their centre. */
const REACH = 3
const SIDE = 2 * REACH + 1
const PIXELS = SIDE * SIDE
/** Smaller, the hole would leave hardly a whole patch of the picture. */
const COARSEST = 100
const FIRST_ROUNDS = 30
/** A hole that is no deeper has the picture right beside it: it is woven from there, and needs no coarser level. */
const NARROW = 32
const NARROW_ROUNDS = 8
const SEED = 7
/** What a patch costs for coming from the other end of the picture: near things are as large, as sharp and as lit. */
const FAR_AWAY = 700
/** Smooth patches fit everywhere a little. They cost more where the picture around the hole is grainy. */
const WRONG_GRAIN = 1.5
const MANY = 150_000
const TOO_MANY = 400_000

/** Votes count less the deeper in the hole they come from: those near its rim have seen more of the picture. */
const deep = Float64Array.from({ length: 61 }, (_, depth) => 1.25 ** -depth)
/** On the finest level, votes of patches whose centre is near count most: they keep the texture sharp. */
const middle = Float64Array.from({ length: 2 * REACH * REACH + 1 }, (_, squared) => Math.exp(-squared / 0.8))

export type WeaveLevel = {
  /** Three floats a pixel; in the hole a first guess. */
  rgb: Float32Array
  /** What may be copied into the hole. */
  source: Uint8Array
  hole: Uint8Array
  w: number
  h: number
}

type Field = { match: Int32Array; w: number; h: number }

/** Random numbers from 0 to 1 that repeat for the same seed. */
export function chance(seed: number): () => number {
  let a = seed | 0
  return () => {
    a = (a + 0x6d2b79f5) | 0
    let t = Math.imul(a ^ (a >>> 15), a | 1)
    t ^= (t + Math.imul(t ^ (t >>> 7), t | 61)) | 0
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32
  }
}

/** Changes the colours of the hole in place, and tells for each of its pixels which one of the picture it looks like. */
export function weave(level: WeaveLevel): Int32Array | null {
  const levels = [level]
  while (!isSmall(levels.at(-1)!) && !isNarrow(levels.at(-1)!)) levels.push(coarser(levels.at(-1)!))
  const next = chance(SEED)
  let field: Field | null = null
  while (levels.length > 0) field = weaveLevel(levels.pop()!, field, next, levels.length === 0)
  return field?.match ?? null
}

const isSmall = ({ w, h }: WeaveLevel) => Math.min(w, h) <= COARSEST

function isNarrow({ source, hole, w, h }: WeaveLevel): boolean {
  const steps = stepsFrom(source, w, h)
  let count = 0
  for (let at = 0; at < hole.length; at++)
    if (hole[at] && (steps[at]! > NARROW || ++count > MANY)) return false
  return true
}

function coarser({ rgb, source, hole, w, h }: WeaveLevel): WeaveLevel {
  const [W, H] = [Math.ceil(w / 2), Math.ceil(h / 2)]
  const holes = new Uint8Array(W * H)
  const sources = new Uint8Array(W * H)
  for (let y = 0, at = 0; y < h; y++) {
    for (let x = 0, cell = (y >> 1) * W; x < w; x++, at++) {
      if (hole[at]) holes[cell + (x >> 1)] = 1
      if (source[at]) sources[cell + (x >> 1)] = 1
    }
  }
  for (let cell = 0; cell < holes.length; cell++) if (holes[cell]) sources[cell] = 0
  // A cell of the source has the mean of its source alone, any other that of all its pixels.
  const counted = new Uint8Array(w * h)
  for (let y = 0, at = 0; y < h; y++) {
    for (let x = 0, cell = (y >> 1) * W; x < w; x++, at++)
      if (source[at] || !sources[cell + (x >> 1)]) counted[at] = 1
  }
  return { rgb: half(rgb, counted, w, h, 3).values, source: sources, hole: holes, w: W, h: H }
}

/** Which pixels are the centre of a patch made of source only, with its mean colour and how grainy it is. */
function patchesOf({ rgb, source, w, h }: WeaveLevel) {
  const isCandidate = new Uint8Array(w * h)
  const grains = new Float32Array(w * h)
  const steps = new Float64Array(w)
  const means = new Float32Array(w * h * 3)
  const counts = new Float64Array(w)
  const sums = new Float64Array(w * 3)
  const grainAt = (x: number, y: number) => {
    const at = (y * w + x) * 3 + 1
    return Math.abs(rgb[at]! - rgb[x > 0 ? at - 3 : at]!) + Math.abs(rgb[at]! - rgb[y > 0 ? at - w * 3 : at]!)
  }
  const addRow = (y: number, sign: 1 | -1) => {
    for (let x = 0, at = y * w; x < w; x++, at++) {
      counts[x]! += sign * source[at]!
      sums[x * 3]! += sign * rgb[at * 3]!
      sums[x * 3 + 1]! += sign * rgb[at * 3 + 1]!
      sums[x * 3 + 2]! += sign * rgb[at * 3 + 2]!
      steps[x]! += sign * grainAt(x, y)
    }
  }
  let count = 0
  for (let y = 0; y < h; y++) {
    addRow(y, 1)
    if (y < SIDE - 1) continue
    let patch = 0
    let [r, g, b] = [0, 0, 0]
    let grain = 0
    for (let x = 0; x < w; x++) {
      grain += steps[x]!
      patch += counts[x]!
      r += sums[x * 3]!
      g += sums[x * 3 + 1]!
      b += sums[x * 3 + 2]!
      if (x < SIDE - 1) continue
      if (patch === PIXELS) {
        const at = (y - REACH) * w + x - REACH
        isCandidate[at] = 1
        count++
        grains[at] = grain / PIXELS
        means[at * 3] = r / PIXELS
        means[at * 3 + 1] = g / PIXELS
        means[at * 3 + 2] = b / PIXELS
      }
      const gone = x - SIDE + 1
      patch -= counts[gone]!
      grain -= steps[gone]!
      r -= sums[gone * 3]!
      g -= sums[gone * 3 + 1]!
      b -= sums[gone * 3 + 2]!
    }
    addRow(y - SIDE + 1, -1)
  }
  return { isCandidate, means, grains, count }
}

/** How many steps each hole pixel lies from the source; 0 where no way leads there. */
function depthsOf(source: Uint8Array, hole: Uint8Array, holes: Int32Array, w: number): Uint8Array {
  const depth = new Uint8Array(hole.length)
  const queue = new Int32Array(holes.length)
  let end = 0
  const neighbours = (at: number, visit: (next: number) => void) => {
    const x = at % w
    if (x > 0) visit(at - 1)
    if (x < w - 1) visit(at + 1)
    if (at >= w) visit(at - w)
    if (at + w < hole.length) visit(at + w)
  }
  for (const at of holes) {
    let isRim = false
    neighbours(at, next => {
      if (source[next]) isRim = true
    })
    if (!isRim) continue
    depth[at] = 1
    queue[end++] = at
  }
  for (let start = 0; start < end; start++) {
    const at = queue[start]!
    neighbours(at, next => {
      if (!hole[next] || depth[next]) return
      depth[next] = Math.min(deep.length - 1, depth[at]! + 1)
      queue[end++] = next
    })
  }
  return depth
}

/** A large hole takes what the coarser level found, from the full picture. */
function copied({ rgb, source, w, h }: WeaveLevel, coarse: Field, holes: Int32Array): Field {
  const match = new Int32Array(w * h).fill(-1)
  for (const at of holes) {
    const x = at % w
    const y = (at - x) / w
    const from = coarse.match[(y >> 1) * coarse.w + (x >> 1)]!
    const cell = 2 * Math.floor(from / coarse.w) * w + 2 * (from % coarse.w)
    const place = (y & 1) * w + (x & 1)
    const to = [place, 0, 1, w, w + 1].find(step => source[cell + step]) ?? 0
    match[at] = cell + to
    for (let channel = 0; channel < 3; channel++) rgb[at * 3 + channel] = rgb[(cell + to) * 3 + channel]!
  }
  return { match, w, h }
}

function weaveLevel(
  level: WeaveLevel,
  coarse: Field | null,
  random: () => number,
  isFinest: boolean,
): Field | null {
  const { rgb, source, hole, w, h } = level
  const holes = whereSet(hole, 1)
  const isLarge = holes.length > TOO_MANY
  if (isFinest && isLarge && coarse) return copied(level, coarse, holes)
  const { isCandidate, means, grains, count } = patchesOf(level)
  if (count === 0) return null
  const depth = depthsOf(source, hole, holes, w)
  const isMiddling = holes.length > MANY
  const searches = !(isFinest && isMiddling)
  const startsNear = !coarse && !isSmall(level)
  const rounds = !coarse ? (startsNear ? NARROW_ROUNDS : FIRST_ROUNDS) : isLarge ? 1 : isMiddling ? 3 : 5
  spread(grains, isCandidate, w, h, 1)
  const match = new Int32Array(w * h).fill(-1)
  inherit()

  // By place in `holes`: a whole map of either would cost hundreds of megabytes.
  const costs = new Float32Array(holes.length)
  const guess = new Float32Array(holes.length * 3)
  /** What the vote of each hole pixel counts; on the finest level it also depends on where it is cast. */
  const weights = isFinest ? null : new Float64Array(w * h)
  // What the coarser level found holds for this one as well. On the coarsest, the first guess is all there is.
  if (coarse) vote()
  for (let i = 0; i < holes.length; i++) guess.set(rgb.subarray(holes[i]! * 3, holes[i]! * 3 + 3), i * 3)
  if (!coarse) vote()
  for (let round = 0; round < rounds; round++) {
    for (let i = 0; i < holes.length; i++) costs[i] = costOf(i, match[holes[i]!]!, Number.POSITIVE_INFINITY)
    for (let i = 0; i < holes.length; i++) improve(i, -1)
    for (let i = holes.length - 1; i >= 0; i--) improve(i, 1)
    vote()
  }
  return { match, w, h }

  /** Matches of the coarser level lead to the same place here. Where there is none, any patch is a beginning. */
  function inherit() {
    if (startsNear) {
      const near = nearest(isCandidate, w)
      for (const at of holes) match[at] = near[at]!
      return
    }
    let candidates: Int32Array | null = null
    for (const at of holes) {
      const x = at % w
      const y = (at - x) / w
      const from = coarse
        ? coarse.match[Math.min(coarse.h - 1, y >> 1) * coarse.w + Math.min(coarse.w - 1, x >> 1)]!
        : -1
      if (from >= 0) {
        const X = 2 * (from % coarse!.w) + (x & 1)
        const Y = 2 * Math.floor(from / coarse!.w) + (y & 1)
        if (X < w && Y < h && isCandidate[Y * w + X]) {
          match[at] = Y * w + X
          continue
        }
      }
      candidates ??= whereSet(isCandidate, 1)
      match[at] = candidates[Math.floor(random() * candidates.length)]!
    }
  }

  function costOf(i: number, candidate: number, bound: number): number {
    const at = holes[i]!
    const x = at % w
    const y = (at - x) / w
    const dr = guess[i * 3]! - means[candidate * 3]!
    const dg = guess[i * 3 + 1]! - means[candidate * 3 + 1]!
    const db = guess[i * 3 + 2]! - means[candidate * 3 + 2]!
    const rougher = grains[at]! - grains[candidate]!
    const column = candidate % w
    const across = column - x
    const down = (candidate - column) / w - y
    let sum =
      PIXELS *
      ((dr * dr + dg * dg + db * db) * 0.5 +
        rougher * rougher * WRONG_GRAIN +
        (FAR_AWAY * Math.sqrt(across * across + down * down)) / Math.max(w, h))
    const limit = bound * PIXELS
    if (sum > limit) return Number.POSITIVE_INFINITY
    const left = Math.max(-REACH, -x)
    const right = Math.min(REACH, w - 1 - x)
    const bottom = Math.min(REACH, h - 1 - y)
    let counted = 0
    for (let dy = Math.max(-REACH, -y); dy <= bottom; dy++) {
      let own = (at + dy * w + left) * 3
      let other = (candidate + dy * w + left) * 3
      for (const end = own + (right - left + 1) * 3; own < end; own += 3, other += 3) {
        const r = rgb[own]! - rgb[other]!
        const g = rgb[own + 1]! - rgb[other + 1]!
        const b = rgb[own + 2]! - rgb[other + 2]!
        sum += r * r + g * g + b * b
      }
      counted += right - left + 1
      if (sum > limit) return Number.POSITIVE_INFINITY
    }
    return sum / counted
  }

  function attempt(i: number, candidate: number) {
    const at = holes[i]!
    if (candidate < 0 || candidate >= match.length || !isCandidate[candidate] || match[at] === candidate)
      return
    const cost = costOf(i, candidate, costs[i]!)
    if (cost >= costs[i]!) return
    match[at] = candidate
    costs[i] = cost
  }

  /** Tries what follows from the neighbours already visited in this sweep, then random places ever nearer. */
  function improve(i: number, side: 1 | -1) {
    const at = holes[i]!
    const x = at % w
    const y = (at - x) / w
    if (x + side >= 0 && x + side < w && match[at + side]! >= 0) attempt(i, match[at + side]! - side)
    if (y + side >= 0 && y + side < h && match[at + side * w]! >= 0)
      attempt(i, match[at + side * w]! - side * w)
    if (!searches) return
    for (let r = Math.max(w, h); r >= 1; r >>= 1) {
      const mx = match[at]! % w
      const my = (match[at]! - mx) / w
      const X = Math.floor(mx + (2 * random() - 1) * r + 0.5)
      const Y = Math.floor(my + (2 * random() - 1) * r + 0.5)
      if (X >= 0 && X < w && Y >= 0 && Y < h) attempt(i, Y * w + X)
    }
  }

  /** Each hole pixel takes the mean of what the patches over it hold there. */
  function vote() {
    const span = isFinest ? 2 : REACH
    if (weights) {
      for (let i = 0; i < holes.length; i++)
        weights[holes[i]!] = deep[depth[holes[i]!]!]! * (Math.exp(-costs[i]! / 800) + 0.001)
    }
    const voted = new Float32Array(holes.length * 3)
    for (let i = 0; i < holes.length; i++) {
      const at = holes[i]!
      const x = at % w
      const y = (at - x) / w
      const top = Math.max(-span, -y)
      const bottom = Math.min(span, h - 1 - y)
      const left = Math.max(-span, -x)
      const right = Math.min(span, w - 1 - x)
      let r = 0
      let g = 0
      let b = 0
      let sum = 0
      for (let dy = top; dy <= bottom; dy++) {
        for (let dx = left; dx <= right; dx++) {
          const step = dy * w + dx
          const voter = at + step
          if (!hole[voter]) continue
          const weight = weights ? weights[voter]! : deep[depth[voter]!]! * middle[dx * dx + dy * dy]!
          const from = (match[voter]! - step) * 3
          r += rgb[from]! * weight
          g += rgb[from + 1]! * weight
          b += rgb[from + 2]! * weight
          sum += weight
        }
      }
      if (sum > 0) {
        voted[i * 3] = r / sum
        voted[i * 3 + 1] = g / sum
        voted[i * 3 + 2] = b / sum
      } else voted.set(rgb.subarray(at * 3, at * 3 + 3), i * 3)
    }
    for (let i = 0; i < holes.length; i++) {
      const to = holes[i]! * 3
      rgb[to] = voted[i * 3]!
      rgb[to + 1] = voted[i * 3 + 1]!
      rgb[to + 2] = voted[i * 3 + 2]!
    }
  }
}
