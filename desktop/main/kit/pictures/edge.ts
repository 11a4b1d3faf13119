import type { RgbaImage } from '../../../shell/shell'
import type { Area } from '../video/colorAreas'
import { above, areaOf, clamp, notAbove, type SubjectMask } from './areas'
import { dropSpecks, pieces } from './components'
import { distance } from './distances'
import { apartSquared, FAR, NEAR, ramp } from './paint'

const INSIDE = 1
const BAND = 2

/** Sixteen directions round a point. */
const ROUND = Array.from({ length: 16 }, (_, i) => [Math.cos((i * Math.PI) / 8), Math.sin((i * Math.PI) / 8)])

/**
 * Turns a hard shape, right in its middle and rough at its rim, into soft alpha. In a band round the rim each pixel
 * is explained as a mix of colours that surely lie inside and colours that surely lie outside.
 */
export function edge(picture: RgbaImage, area: Area, shape: Uint8Array, band: number): Float32Array {
  const { w, h } = area
  const state = statesOf(picture, area, shape, band)
  const raw = new Float32Array(w * h)
  const mixAt = mixer(picture, area, state, band)
  for (let at = 0; at < raw.length; at++) {
    raw[at] = state[at] === BAND ? mixAt(at, shape[at]!) : state[at]!
  }
  const alpha = raw.slice()
  const around = new Float32Array(9)
  for (let at = 0; at < raw.length; at++) {
    if (state[at] !== BAND) continue
    alpha[at] = clamp((medianAround(raw, at, w, h, around) * 0.6 + raw[at]! * 0.4 - 0.15) / 0.7, 0, 1)
  }
  return alpha
}

function statesOf({ width, height }: RgbaImage, area: Area, shape: Uint8Array, band: number): Uint8Array {
  const { w, h } = area
  const out = distance(shape, w, h)
  const into = distance(notAbove(shape, 0), w, h)
  const state = new Uint8Array(w * h)
  for (let y = 0, at = 0; y < h; y++) {
    for (let x = 0; x < w; x++, at++) {
      if (!shape[at]) {
        state[at] = out[at]! > band ? 0 : BAND
        continue
      }
      // What runs off the picture has no rim there.
      const isAtBorder =
        (area.x === 0 && x < band) ||
        (area.y === 0 && y < band) ||
        x + area.x >= width - band ||
        y + area.y >= height - band
      state[at] = into[at]! > (isAtBorder ? Math.min(band, 3) : band) ? INSIDE : BAND
    }
  }
  return state
}

/** Answers how much of a band pixel lies inside. */
function mixer({ width, data }: RgbaImage, area: Area, state: Uint8Array, band: number) {
  const { w, h } = area
  const stride = Math.max(1, Math.round(band / 10))
  const steps: number[] = []
  for (let r = 1; r < 4 * band; r += stride) steps.push(r)
  const offsets = ROUND.map(([dx, dy]) => ({
    x: Int32Array.from(steps, r => Math.round(dx! * r)),
    y: Int32Array.from(steps, r => Math.round(dy! * r)),
  }))
  const pixelAt = (x: number, y: number) => ((area.y + y) * width + area.x + x) * 4
  const fronts = new Int32Array(ROUND.length)
  const backs = new Int32Array(ROUND.length)

  const sameColor = (a: number, b: number) =>
    data[a] === data[b] && data[a + 1] === data[b + 1] && data[a + 2] === data[b + 2]
  /** The same colour again explains nothing more. */
  function add(list: Int32Array, count: number, pixel: number): number {
    for (let i = 0; i < count; i++) if (sameColor(list[i]!, pixel)) return count
    list[count] = pixel
    return count + 1
  }

  return (at: number, shape: number): number => {
    const x = at % w
    const y = (at - x) / w
    let frontCount = 0
    let backCount = 0
    for (const { x: dx, y: dy } of offsets) {
      let met = 0
      for (let step = 0; step < dx.length && met !== 3; step++) {
        const px = x + dx[step]!
        const py = y + dy[step]!
        if (px < 0 || py < 0 || px >= w || py >= h) break
        const kind = state[py * w + px]
        if (kind === BAND) continue
        if (kind === INSIDE && !(met & 1)) {
          met |= 1
          frontCount = add(fronts, frontCount, pixelAt(px, py))
        } else if (kind === 0 && !(met & 2)) {
          met |= 2
          backCount = add(backs, backCount, pixelAt(px, py))
        }
      }
    }
    if (frontCount === 0 || backCount === 0) return shape

    const mine = pixelAt(x, y)
    const r = data[mine]!
    const g = data[mine + 1]!
    const b = data[mine + 2]!
    let least = Number.POSITIVE_INFINITY
    let part = shape
    for (let i = 0; i < frontCount; i++) {
      const front = fronts[i]!
      for (let j = 0; j < backCount; j++) {
        const back = backs[j]!
        const br = data[back]!
        const bg = data[back + 1]!
        const bb = data[back + 2]!
        const dr = data[front]! - br
        const dg = data[front + 1]! - bg
        const db = data[front + 2]! - bb
        const long = dr * dr + dg * dg + db * db
        const t = long < 1 ? shape : clamp(((r - br) * dr + (g - bg) * dg + (b - bb) * db) / long, 0, 1)
        const off = apartSquared(r, g, b, br + dr * t, bg + dg * t, bb + db * t)
        // Colours this close explain little.
        const miss = Math.sqrt(off) / 3 + (long < 400 ? 12 : 0)
        if (miss >= least) continue
        least = miss
        part = t
      }
    }
    let nearest = Number.POSITIVE_INFINITY
    const compare = (pixel: number) => {
      const off = apartSquared(r, g, b, data[pixel]!, data[pixel + 1]!, data[pixel + 2]!)
      if (off < nearest) nearest = off
    }
    for (let i = 0; i < frontCount; i++) compare(fronts[i]!)
    for (let j = 0; j < backCount; j++) compare(backs[j]!)
    const unlike = ramp(Math.sqrt(nearest) / 3, NEAR, FAR)
    return part * (1 - unlike) + shape * unlike
  }
}

function medianAround(map: Float32Array, at: number, w: number, h: number, list: Float32Array): number {
  const x = at % w
  const y = (at - x) / w
  let count = 0
  for (let row = Math.max(0, y - 1); row <= Math.min(h - 1, y + 1); row++) {
    for (let column = Math.max(0, x - 1); column <= Math.min(w - 1, x + 1); column++) {
      const value = map[row * w + column]!
      let place = count++
      while (place > 0 && list[place - 1]! > value) list[place] = list[--place]!
      list[place] = value
    }
  }
  return list[count >> 1]!
}

/** The alpha without what lies off its large pieces. */
export function largestOf(alpha: Float32Array, { w, h }: Area): Float32Array {
  const components = pieces(above(alpha, 0.35), w, h)
  const most = Math.max(...components.sizes)
  const kept = alpha.slice()
  dropSpecks(kept, components, size => size > 0.15 * most, [w, h])
  return kept
}

/** The smallest area that holds this one and all that the mask shows. */
export function boundsOf(mask: SubjectMask, area: Area): Area {
  let [left, top, right, bottom] = [area.x, area.y, area.x + area.w, area.y + area.h]
  const { x, y, w, h } = areaOf(mask)
  for (let row = 0, at = 0; row < h; row++) {
    for (let column = 0; column < w; column++, at++) {
      if (mask.data[at]! <= 4) continue
      left = Math.min(left, x + column)
      right = Math.max(right, x + column + 1)
      top = Math.min(top, y + row)
      bottom = Math.max(bottom, y + row + 1)
    }
  }
  return { x: left, y: top, w: right - left, h: bottom - top }
}
