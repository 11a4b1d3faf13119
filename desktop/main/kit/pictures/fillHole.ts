import { alongGrain } from './alongGrain'
import { clamp, common } from './areas'
import { stepsFrom } from './distances'
import { evenOut } from './evenOut'
import { whereSet } from './halved'
import { spread } from './spread'
import { weave } from './weave'

/** A pixel this far off the mean around it is rough. */
const ROUGH = 7
const ROUGH_SHARE = 0.03
/** Grain of wood and clouds are smooth from one pixel to the next: they are looked at from further away too. */
const SCALES = [1, 4]

type Size = { w: number; h: number }

/**
 * Paints the hole from the source, both a byte for each pixel, in place. A hole in something smooth becomes a smooth
 * surface; one in something rough is woven from the picture. With a collar, the picture within so many steps of a
 * smooth hole gives way to it, so that no seam shows.
 */
export function fillHole(
  data: Uint8Array,
  hole: Uint8Array,
  source: Uint8Array,
  { w, h }: Size,
  { collar = 0, rough = null as Uint8Array | null } = {},
) {
  if (!source.includes(1) || !hole.includes(1)) return
  const woven = rough ?? roughPieces(data, hole, source, { w, h })
  const known = collar > 0 ? withoutCollar(source, hole, woven, { w, h }, collar) : source
  const rgb = new Float32Array(w * h * 3)
  let isOpaque = true
  for (let at = 0, from = 0, to = 0; at < hole.length; at++, from += 4, to += 3) {
    rgb[to] = data[from]!
    rgb[to + 1] = data[from + 1]!
    rgb[to + 2] = data[from + 2]!
    if (data[from + 3]! < 255) isOpaque = false
  }
  spread(rgb, known, w, h, 3)
  const alpha = isOpaque ? null : Float32Array.from(hole, (_, at) => data[at * 4 + 3]!)
  if (alpha) spread(alpha, known, w, h, 1)

  for (let at = 0; at < hole.length; at++) {
    if (known[at] && !hole[at]) continue
    const [r, g, b] = [data[at * 4]!, data[at * 4 + 1]!, data[at * 4 + 2]!]
    const surfaceAlpha = alpha ? alpha[at]! : 255
    if (hole[at]) blend(data, rgb, surfaceAlpha, at, 1)
    else if (source[at]) blend(data, rgb, surfaceAlpha, at, shareOf(data, rgb, surfaceAlpha, at))
    // What is woven next begins with the surface where it is a hole, and sees the picture elsewhere.
    if (woven[at]) continue
    rgb[at * 3] = r
    rgb[at * 3 + 1] = g
    rgb[at * 3 + 2] = b
  }
  if (!woven.includes(1)) return
  const others = woven.slice()
  alongGrain({ rgb, source, hole: others, w, h })
  const match = others.includes(1) ? weave({ rgb, source, hole: others, w, h }) : null
  if (match) evenOut({ rgb, source, hole: others, match, w, h })
  for (const at of whereSet(woven, 1)) {
    for (let channel = 0; channel < 3; channel++)
      data[at * 4 + channel] = clamp(Math.round(rgb[at * 3 + channel]!), 0, 255)
  }
}

/** The source without what lies close to a smooth hole, unless that were all. */
function withoutCollar(
  source: Uint8Array,
  hole: Uint8Array,
  woven: Uint8Array,
  { w, h }: Size,
  collar: number,
): Uint8Array {
  const smooth = new Uint8Array(w * h)
  for (let at = 0; at < smooth.length; at++) if (hole[at] && !woven[at]) smooth[at] = 1
  const steps = stepsFrom(smooth, w, h)
  const known = source.slice()
  for (let at = 0; at < known.length; at++)
    if (steps[at]! <= collar && known[at] && !isMiddle(steps, at, w)) known[at] = 0
  return known.includes(1) ? known : source
}

/**
 * Whether no neighbour lies further from the hole. Between two letters all is collar: without its middle line nothing
 * would tell how the background goes on there.
 */
function isMiddle(steps: Uint8Array, at: number, w: number): boolean {
  const own = steps[at]!
  const isFurther = (other: number) => steps[other]! > own
  return !(isFurther(at - 1) || isFurther(at + 1) || isFurther(at - w) || isFurther(at + w))
}

/** Where the picture differs much from the surface, something stands there that must stay. */
function shareOf(data: Uint8Array, rgb: Float32Array, alpha: number, at: number): number {
  let off = Math.abs(data[at * 4 + 3]! - alpha)
  for (let channel = 0; channel < 3; channel++)
    off = Math.max(off, Math.abs(data[at * 4 + channel]! - rgb[at * 3 + channel]!))
  return clamp((30 - off) / 14, 0, 1)
}

/** Gives the pixel that share of the surface. */
function blend(data: Uint8Array, rgb: Float32Array, alpha: number, at: number, share: number) {
  for (let channel = 0; channel < 3; channel++)
    data[at * 4 + channel] = Math.round(
      data[at * 4 + channel]! * (1 - share) + rgb[at * 3 + channel]! * share,
    )
  data[at * 4 + 3] = Math.round(data[at * 4 + 3]! * (1 - share) + alpha * share)
}

/** The connected parts of the hole around which the picture is rough. */
export function roughPieces(data: Uint8Array, hole: Uint8Array, source: Uint8Array, size: Size): Uint8Array {
  const { w, h } = size
  const band = Math.max(6, Math.round(Math.max(w, h) / 80))
  const rough = new Uint8Array(w * h)
  const seen = new Uint8Array(w * h)
  const queue = new Int32Array(w * h)
  for (let start = 0; start < hole.length; start++) {
    if (!hole[start] || seen[start]) continue
    let end = 0
    let [left, top, right, bottom] = [w, h, 0, 0]
    const enter = (at: number) => {
      if (!hole[at] || seen[at]) return
      seen[at] = 1
      queue[end++] = at
    }
    enter(start)
    for (let next = 0; next < end; next++) {
      const at = queue[next]!
      const x = at % w
      const y = (at - x) / w
      if (x < left) left = x
      if (x > right) right = x
      if (y < top) top = y
      if (y > bottom) bottom = y
      if (x > 0) enter(at - 1)
      if (x < w - 1) enter(at + 1)
      if (y > 0) enter(at - w)
      if (y < h - 1) enter(at + w)
    }
    const piece = queue.subarray(0, end)
    const window = common(
      { x: left - band, y: top - band, w: right - left + 1 + 2 * band, h: bottom - top + 1 + 2 * band },
      { x: 0, y: 0, w, h },
    )
    const own = new Uint8Array(window.w * window.h)
    for (const at of piece) own[(Math.floor(at / w) - window.y) * window.w + (at % w) - window.x] = 1
    const steps = stepsFrom(own, window.w, window.h)
    let around = 0
    let high = 0
    // Of a wide ring a part tells as much.
    const stride = Math.max(1, Math.round(band / 16))
    for (let at = 0; at < steps.length; at++) {
      if (steps[at] === 0 || steps[at]! > band) continue
      const x = window.x + (at % window.w)
      const y = window.y + Math.floor(at / window.w)
      if (x % stride !== 0 || y % stride !== 0) continue
      const value = Math.max(...SCALES.map(scale => roughness(data, source, size, x, y, scale)))
      if (value < 0) continue
      around++
      if (value > ROUGH) high++
    }
    if (high > ROUGH_SHARE * around) for (const at of piece) rough[at] = 1
  }
  return rough
}

/** Half of the pixels within three of another; the other half lies opposite. */
const PAIRS = [0, 1, 2, 3].flatMap(dy =>
  [-3, -2, -1, 0, 1, 2, 3].filter(dx => dy > 0 || dx > 0).map(dx => [dx, dy] as const),
)

/**
 * How far a pixel lies off the mean of those around it, of which only such count whose opposite is known too: a slope
 * is not rough. −1 where too few are known.
 */
export function roughness(
  data: Uint8Array,
  known: Uint8Array,
  { w, h }: Size,
  x: number,
  y: number,
  scale = 1,
): number {
  const at = y * w + x
  if (!known[at]) return -1
  let [r, g, b, count] = [0, 0, 0, 0]
  for (const [column, row] of PAIRS) {
    const dx = column * scale
    const dy = row * scale
    if (x - dx < 0 || x + dx < 0 || x - dx >= w || x + dx >= w || y - dy < 0 || y + dy >= h) continue
    const one = at + dy * w + dx
    const other = at - dy * w - dx
    if (!known[one] || !known[other]) continue
    count += 2
    r += data[one * 4]! + data[other * 4]!
    g += data[one * 4 + 1]! + data[other * 4 + 1]!
    b += data[one * 4 + 2]! + data[other * 4 + 2]!
  }
  if (count < 8) return -1
  return Math.max(
    Math.abs(data[at * 4]! - r / count),
    Math.abs(data[at * 4 + 1]! - g / count),
    Math.abs(data[at * 4 + 2]! - b / count),
  )
}
