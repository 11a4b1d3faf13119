import { clamp, common, where } from './areas'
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

  let known = source
  if (collar > 0) {
    const smooth = where(hole, (on, at) => on > 0 && !woven[at])
    const steps = stepsFrom(smooth, w, h)
    known = where(source, (on, at) => on > 0 && (steps[at]! > collar || isMiddle(steps, at, w)))
    if (!known.includes(1)) known = source
  }
  const filled = new Float32Array(data)
  spread(filled, known, w, h, 4)

  const texture = woven.includes(1) ? new Float32Array(w * h * 3) : null
  if (texture) {
    for (let at = 0; at < woven.length; at++) {
      const from = woven[at] ? filled : data
      for (let channel = 0; channel < 3; channel++) texture[at * 3 + channel] = from[at * 4 + channel]!
    }
  }
  for (let at = 0; at < hole.length; at++) {
    if (hole[at]) copy(data, filled, at)
    else if (source[at] && !known[at]) blend(data, filled, at)
  }
  if (!texture) return
  const match = weave({ rgb: texture, source, hole: woven, w, h })
  if (match) evenOut({ rgb: texture, source, hole: woven, match, w, h })
  for (const at of whereSet(woven, 1)) {
    for (let channel = 0; channel < 3; channel++)
      data[at * 4 + channel] = clamp(Math.round(texture[at * 3 + channel]!), 0, 255)
  }
}

/**
 * Whether no neighbour lies further from the hole. Between two letters all is collar: without its middle line nothing
 * would tell how the background goes on there.
 */
function isMiddle(steps: Float32Array, at: number, w: number): boolean {
  const own = steps[at]!
  const isFurther = (other: number) => steps[other]! > own
  return !(isFurther(at - 1) || isFurther(at + 1) || isFurther(at - w) || isFurther(at + w))
}

function copy(data: Uint8Array, filled: Float32Array, pixel: number) {
  for (let at = pixel * 4; at < pixel * 4 + 4; at++) data[at] = clamp(Math.round(filled[at]!), 0, 255)
}

/** Where the picture differs much from the surface, something stands there that must stay. */
function blend(data: Uint8Array, filled: Float32Array, pixel: number) {
  let off = 0
  for (let at = pixel * 4; at < pixel * 4 + 4; at++) off = Math.max(off, Math.abs(data[at]! - filled[at]!))
  const part = clamp((30 - off) / 14, 0, 1)
  for (let at = pixel * 4; at < pixel * 4 + 4; at++)
    data[at] = Math.round(data[at]! * (1 - part) + filled[at]! * part)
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
