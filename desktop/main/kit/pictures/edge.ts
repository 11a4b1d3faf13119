import type { RgbaImage } from '../../../shell/shell'
import type { Area, Rgb } from '../video/colorAreas'
import { above, areaOf, clamp, notAbove, type SubjectMask } from './areas'
import { dropSpecks, pieces } from './components'
import { distance } from './distances'
import { apartSquared, ByteMedian, FAR, NEAR, ramp } from './paint'

/** The sum of differences up to which colours count as one here. */
const ALIKE = 5
/** The same for a paint, as `apartSquared` measures it. */
const ONE_PAINT = (3 * NEAR) ** 2
const isAlike = (...colors: Parameters<typeof apartSquared>) => apartSquared(...colors) < ONE_PAINT
const OUTSIDE = 0
const INSIDE = 1
const BAND = 2

/** Sixteen directions round a point. */
const ROUND = Array.from({ length: 16 }, (_, i) => [Math.cos((i * Math.PI) / 8), Math.sin((i * Math.PI) / 8)])

type RimKind = { others?: Uint32Array | null; ink?: boolean; paint?: Rgb | null }

/**
 * Turns a hard shape, right in its middle and rough at its rim, into soft alpha. In a band round the rim each pixel
 * is explained as a mix of colours that surely lie inside and colours that surely lie outside. `others` holds a bit for each
 * other thing that lies on a pixel: only where it lies too can its colour be what is seen behind the rim. What is drawn
 * in `ink` mixes with what lies behind it and has no other colours at its rim; of strokes that are nothing but rim,
 * `paint` tells the colour.
 */
export function edge(
  picture: RgbaImage,
  area: Area,
  shape: Uint8Array,
  band: number,
  { others = null, ink = false, paint = null }: RimKind = {},
): Float32Array {
  const { w, h } = area
  const { state, out } = statesOf(picture, area, shape, band)
  const raw = new Float32Array(w * h)
  const mixAt = mixer(picture, area, { state, out }, band, { others, ink, paint })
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

function statesOf({ width, height }: RgbaImage, area: Area, shape: Uint8Array, band: number): States {
  const { w, h } = area
  const out = distance(shape, w, h)
  const into = distance(notAbove(shape, 0), w, h)
  const state = new Uint8Array(w * h)
  for (let y = 0, at = 0; y < h; y++) {
    for (let x = 0; x < w; x++, at++) {
      if (!shape[at]) {
        state[at] = out[at]! > band ? OUTSIDE : BAND
        continue
      }
      // What runs off the picture has no rim there.
      const isAtBorder =
        (area.x === 0 && x < band) ||
        (area.y === 0 && y < band) ||
        x + area.x >= width - band ||
        y + area.y >= height - band
      state[at] = into[at]! > (isAtBorder ? Math.min(band, 3) : band) ? INSIDE : BAND
      out[at] = -into[at]!
    }
  }
  return { state, out }
}

/** Colours met round a pixel, each once: nearly the same again explains nothing more. */
class MetColors {
  count = 0
  readonly r = new Float64Array(ROUND.length)
  readonly g = new Float64Array(ROUND.length)
  readonly b = new Float64Array(ROUND.length)

  add(r: number, g: number, b: number) {
    for (let i = 0; i < this.count; i++) {
      const off = Math.abs(this.r[i]! - r) + Math.abs(this.g[i]! - g) + Math.abs(this.b[i]! - b)
      if (off <= ALIKE) return
    }
    this.r[this.count] = r
    this.g[this.count] = g
    this.b[this.count++] = b
  }
  /** Nine times the square of how far the nearest one lies apart. */
  nearest(r: number, g: number, b: number): number {
    let least = Number.POSITIVE_INFINITY
    for (let i = 0; i < this.count; i++)
      least = Math.min(least, apartSquared(r, g, b, this.r[i]!, this.g[i]!, this.b[i]!))
    return least
  }
}

/** `out` tells how far each pixel lies off the shape; inside of it less than nothing. */
type States = { state: Uint8Array; out: Float32Array }

/** Answers how much of a band pixel lies inside. */
function mixer(
  { width, height, data }: RgbaImage,
  area: Area,
  { state, out }: States,
  band: number,
  { others = null, ink, paint }: RimKind,
) {
  const { w, h } = area
  const stride = Math.max(1, Math.round(band / 10))
  const steps: number[] = []
  for (let r = 1; r < 4 * band; r += stride) steps.push(r)
  const dx = Int32Array.from(ROUND.flatMap(([x]) => steps.map(r => Math.round(x! * r))))
  const dy = Int32Array.from(ROUND.flatMap(([, y]) => steps.map(r => Math.round(y! * r))))
  const fronts = new MetColors()
  const backs = new MetColors()
  // What runs off the picture is sure nearer to its rim.
  const touches = area.x === 0 || area.y === 0 || area.x + w > width - band || area.y + h > height - band
  const toFront = stepsTo(state, INSIDE, at => (touches ? 3 : band) + out[at]!, stride)
  const ownRim = others && rimColor(data, width, area, out, band, others)
  const toBack = stepsTo(state, OUTSIDE, at => band - out[at]!, stride)

  /** Takes the first colour of one side along each direction. */
  function lookAround(x: number, y: number, ahead: Uint8Array, colors: MetColors) {
    colors.count = 0
    const here = others ? others[y * w + x]! : 0
    for (let start = 0; start < dx.length; start += steps.length) {
      for (let step = start; step < start + steps.length; ) {
        const px = x + dx[step]!
        const py = y + dy[step]!
        if (px < 0 || py < 0 || px >= w || py >= h) break
        const more = ahead[py * w + px]!
        const isStrange = others !== null && (others[py * w + px]! & ~here) !== 0
        if (more === 0 && !isStrange) {
          const pixel = ((area.y + py) * width + area.x + px) * 4
          colors.add(data[pixel]!, data[pixel + 1]!, data[pixel + 2]!)
          break
        }
        step += more || 1
      }
    }
  }

  return (at: number, shape: number): number => {
    const x = at % w
    const y = (at - x) / w
    lookAround(x, y, toFront, fronts)
    if (fronts.count === 0 && paint) fronts.add(...paint)
    if (fronts.count === 0) return shape
    lookAround(x, y, toBack, backs)
    if (backs.count === 0) return shape
    const pixel = ((area.y + y) * width + area.x + x) * 4
    const r = data[pixel]!
    const g = data[pixel + 1]!
    const b = data[pixel + 2]!
    if (ink) {
      const { part, miss } = mixOf(r, g, b, shape, fronts, backs)
      const unlike = ramp(miss, NEAR, FAR)
      return part * (1 - unlike) + shape * unlike
    }
    const near = Math.sqrt(Math.min(fronts.nearest(r, g, b), backs.nearest(r, g, b))) / 3
    const unlike = ramp(near, NEAR, FAR)
    if (unlike === 1) return shape
    // Where two things with rims of one colour meet, that colour cannot tell to which of them a pixel belongs.
    if (ownRim && others[at] && isAlike(r, g, b, ...ownRim) && backs.nearest(r, g, b) < ONE_PAINT)
      return shape
    return mixOf(r, g, b, shape, fronts, backs).part * (1 - unlike) + shape * unlike
  }
}

/** How many steps away the next pixel of that kind is at least: those between can be left out. */
function stepsTo(
  state: Uint8Array,
  kind: number,
  awayAt: (at: number) => number,
  stride: number,
): Uint8Array {
  const steps = new Uint8Array(state.length)
  // Distances count up to a twelfth too much, and the points on the way are rounded.
  for (let at = 0; at < steps.length; at++)
    if (state[at] !== kind) steps[at] = clamp(Math.floor((awayAt(at) * 0.92 - 2.5) / stride), 1, 255)
  return steps
}

/** The one colour that the thing has all along its rim, where nothing else lies beside it. */
function rimColor(
  data: Uint8Array,
  width: number,
  area: Area,
  out: Float32Array,
  band: number,
  others: Uint32Array,
): Rgb | null {
  const medians = [new ByteMedian(), new ByteMedian(), new ByteMedian()] as const
  const found: number[] = []
  // A part of them tells as much.
  for (let at = 0; at < out.length; at += 7) {
    if (others[at] || out[at]! > -2 || out[at]! < -Math.max(3, 0.3 * band)) continue
    const pixel = ((area.y + Math.floor(at / area.w)) * width + area.x + (at % area.w)) * 4
    found.push(pixel)
    for (let channel = 0; channel < 3; channel++) medians[channel]!.add(data[pixel + channel]!)
  }
  const color = medians.map(median => median.take()) as Rgb
  const alike = found.filter(pixel => isAlike(data[pixel]!, data[pixel + 1]!, data[pixel + 2]!, ...color))
  return alike.length > 0.6 * found.length ? color : null
}

/** How far a colour lies on the way from a colour outside to one inside, of those two that explain it best. */
function mixOf(r: number, g: number, b: number, shape: number, fronts: MetColors, backs: MetColors) {
  let part = shape
  let least = Number.POSITIVE_INFINITY
  for (let i = 0; i < fronts.count; i++) {
    for (let j = 0; j < backs.count; j++) {
      const br = backs.r[j]!
      const bg = backs.g[j]!
      const bb = backs.b[j]!
      const dr = fronts.r[i]! - br
      const dg = fronts.g[i]! - bg
      const db = fronts.b[i]! - bb
      const long = dr * dr + dg * dg + db * db
      const along = ((r - br) * dr + (g - bg) * dg + (b - bb) * db) / long
      const t = long < 1 ? shape : along < 0 ? 0 : Math.min(along, 1)
      // Colours this close explain little.
      const room = 3 * (least - (long < 400 ? 12 : 0))
      if (room <= 0) continue
      const off = apartSquared(r, g, b, br + dr * t, bg + dg * t, bb + db * t)
      if (off >= room * room) continue
      least = Math.sqrt(off) / 3 + (long < 400 ? 12 : 0)
      part = t
      if (least === 0) return { part, miss: 0 }
    }
  }
  return { part, miss: least }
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
