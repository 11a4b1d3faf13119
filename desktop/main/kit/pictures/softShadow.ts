// A soft shadow under words has no colour of its own: the picture is just darker there. It is found by how much of the
// light around the words a blurred copy of them explains.

import type { RgbaImage } from '../../../shell/shell'
import type { Area, Rgb } from '../video/colorAreas'
import { above, notAbove, where } from './areas'
import { distance } from './distances'
import { enlarged } from './smallPicture'

/** In small squares, each this part of the words' shorter side, single details of the picture do not count. */
const SQUARE = 1 / 60
/** Light changes along the words as well: each stretch is compared with itself. */
const STRETCHES = 8
/** In squares: how far a shadow is blurred, and how far it lies aside. */
const BLURS = [1.5, 2.5, 4, 6]
const OFFSETS = [-4, -2, 0, 2, 4, 6]
/** In squares: how far a halo was spread before it was blurred, and how far it is blurred then. */
const SPREADS = [1, 2, 3, 4, 5]
const HALO_BLURS = [1.5, 2.5, 3.5, 4.5, 5.5, 6.5]
/** Of the words' shorter side. Further off, something else may begin. */
const REACH = 0.2
/** In squares: how far the panel reaches beyond its words. */
const PANELS = [3, 6, 10, 14]
const LIGHT = [0.3, 0.6, 0.1]
const CHANNELS = [
  [1, 0, 0],
  [0, 1, 0],
  [0, 0, 1],
]
const LEAST_OPACITY = 0.2
/** A black one is measured a little too dark at times. */
const MOST_OPACITY = 1.2
/** Of the differences in light, pictures have most themselves. */
const MOST_MISSED = 0.92

/** In pixels. `shade` is how much of the light it takes from each. */
export type SoftShadow = {
  color: Rgb
  x: number
  y: number
  blur: number
  spread?: number
  opacity: number
  shade: Float32Array
}

type Squares = {
  side: number
  w: number
  h: number
  cover: Float32Array
  light: Float32Array
  seen: Uint8Array
}
/** `parts` is the opacity that each stretch asks for. */
type Fit = {
  x: number
  y: number
  blur: number
  spread: number
  blurred: Float32Array
  opacity: number
  parts: number[]
  miss: number
}

/** `far` tells how far each pixel of the area lies from the words with their rims. */
export function softShadow(
  picture: RgbaImage,
  area: Area,
  far: Float32Array,
  size: number,
): SoftShadow | null {
  const squares = squaresOf(picture, area, far, REACH * size, Math.max(1, Math.round(size * SQUARE)))
  const { side, w, h } = squares
  const copy = bestCopy(squares)
  // No blurred copy of the letters is darker than black.
  const best = copy && copy.opacity > 1 ? bestHalo(squares, area, far, copy) : copy
  if (!best) return null
  const { x, y, blur, spread, opacity, parts, miss, blurred } = best
  // It would be darker still beyond all that was tried: that is the picture.
  if (Math.max(Math.abs(x), Math.abs(y)) > OFFSETS.at(-1)!) return null
  const without = explained(squares, new Float32Array(w * h), 0, 0).miss
  const isEverywhere = parts.filter(part => part > 0.5 * opacity).length > 0.75 * parts.length
  if (opacity < LEAST_OPACITY || opacity > MOST_OPACITY || !isEverywhere || miss > MOST_MISSED * without)
    return null
  // A panel makes it darker around the words, too, but evenly, and seldom takes as much of each colour.
  const letters = distance(above(squares.cover, 0.3), w, h)
  const isPanel = PANELS.some(reach => explained(squares, notAbove(letters, reach), 0, 0).miss < 1.03 * miss)
  const isBlack = CHANNELS.every(weights => {
    const part =
      explained(squaresOf(picture, area, far, REACH * size, side, weights), blurred, x, y).opacity / opacity
    return part > 0.6 && part < 1.5
  })
  if (isPanel || !isBlack) return null
  const shade = enlarged(blurred, { x: 0, y: 0, w, h }, { ...area, x: -x * side, y: -y * side }, side)
  // Beside the letters a square is darker than what can be seen of it.
  const exact = Math.min(1, explained(squaresOf(picture, area, far, REACH * size, 1), shade, 0, 0).opacity)
  if (exact < LEAST_OPACITY) return null
  for (let at = 0; at < shade.length; at++) shade[at]! *= exact
  const lengths = {
    x: x * side,
    y: y * side,
    blur: blur * side,
    ...(spread > 0 && { spread: spread * side }),
  }
  return { color: [0, 0, 0], ...lengths, opacity: exact, shade }
}

function bestCopy(squares: Squares): Fit | null {
  let best: Fit | null = null
  for (const blur of BLURS) {
    const blurred = softened(squares.cover, squares.w, squares.h, blur)
    const tryAt = (x: number, y: number) => {
      const fit = { ...explained(squares, blurred, x, y), x, y, blur, spread: 0, blurred }
      if (fit.miss < (best?.miss ?? Number.POSITIVE_INFINITY)) best = fit
    }
    for (const y of OFFSETS) for (const x of OFFSETS) tryAt(x, y)
    const near = best as Fit | null
    if (near?.blur === blur)
      for (const y of [-1, 0, 1]) for (const x of [-1, 0, 1]) tryAt(near.x + x, near.y + y)
  }
  return best
}

/** A halo is a copy that was made thicker first. */
function bestHalo(squares: Squares, area: Area, far: Float32Array, copy: Fit): Fit | null {
  const { side, w, h } = squares
  const { x, y } = copy
  const halos = SPREADS.flatMap(spread => {
    const cover = coverOf(area, far, side, spread * side)
    return HALO_BLURS.map(blur => {
      const blurred = softened(cover, w, h, blur)
      return { ...explained(squares, blurred, x, y), x, y, blur, spread, blurred }
    })
  })
  return (
    [copy, ...halos].filter(fit => fit.opacity <= MOST_OPACITY).sort((a, b) => a.miss - b.miss)[0] ?? null
  )
}

/** How much of each square lies within so many pixels of the words. */
function coverOf(area: Area, far: Float32Array, side: number, within: number): Float32Array {
  const w = Math.ceil(area.w / side)
  const cover = new Float32Array(w * Math.ceil(area.h / side))
  for (let y = 0, at = 0; y < area.h; y++) {
    for (let x = 0; x < area.w; x++, at++)
      if (far[at]! <= within + 0.5) cover[Math.floor(y / side) * w + Math.floor(x / side)]! += 1 / side ** 2
  }
  return cover
}

function squaresOf(
  { width, data }: RgbaImage,
  area: Area,
  far: Float32Array,
  reach: number,
  side: number,
  [r, g, b] = LIGHT,
): Squares {
  const [w, h] = [Math.ceil(area.w / side), Math.ceil(area.h / side)]
  const cover = coverOf(area, far, side, 0)
  const light = new Float32Array(w * h)
  const bare = new Uint16Array(w * h)
  for (let y = 0, at = 0; y < area.h; y++) {
    for (let x = 0; x < area.w; x++, at++) {
      const square = Math.floor(y / side) * w + Math.floor(x / side)
      if (far[at]! <= 2 || far[at]! > reach) continue
      const pixel = ((area.y + y) * width + area.x + x) * 4
      light[square]! += r! * data[pixel]! + g! * data[pixel + 1]! + b! * data[pixel + 2]!
      bare[square]!++
    }
  }
  for (let square = 0; square < light.length; square++) light[square]! /= Math.max(1, bare[square]!)
  return { side, w, h, cover, light, seen: where(light, (_, square) => bare[square]! > 0.3 * side * side) }
}

/** How dark the shadow would have to be in each stretch, and what it leaves unexplained. */
function explained(
  { w, h, light, seen }: Squares,
  shadow: Float32Array | Uint8Array,
  aside: number,
  below: number,
) {
  const parts: number[] = []
  let [sum, weights] = [0, 0]
  let miss = 0
  for (let stretch = 0; stretch < STRETCHES; stretch++) {
    const [from, to] = [Math.floor((stretch * w) / STRETCHES), Math.floor(((stretch + 1) * w) / STRETCHES)]
    // Least squares over: light = a + b · y + c · shadow.
    let [n, sy, syy, sg, sgg, syg, sl, sll, syl, sgl] = [0, 0, 0, 0, 0, 0, 0, 0, 0, 0]
    for (let row = 0; row < h; row++) {
      for (let column = from; column < to; column++) {
        const at = row * w + column
        if (!seen[at]) continue
        const [x, y] = [column - aside, row - below]
        const g = x >= 0 && y >= 0 && x < w && y < h ? shadow[y * w + x]! : 0
        const l = light[at]!
        const v = row / h - 0.5
        n++
        sy += v
        syy += v * v
        sg += g
        sgg += g * g
        syg += v * g
        sl += l
        sll += l * l
        syl += v * l
        sgl += g * l
      }
    }
    if (n < 10 || syy - (sy * sy) / n < 1e-6) continue
    const [vy, vg, vl] = [syy - (sy * sy) / n, sgg - (sg * sg) / n, sll - (sl * sl) / n]
    const [cyg, cyl, cgl] = [syg - (sy * sg) / n, syl - (sy * sl) / n, sgl - (sg * sl) / n]
    const det = vy * vg - cyg * cyg
    const [b, c] =
      det > 1e-6 * vy ? [(cyl * vg - cgl * cyg) / det, (cgl * vy - cyl * cyg) / det] : [cyl / vy, 0]
    const left = vl - b * cyl - c * cgl
    miss += left
    const ground = (sl - b * sy - c * sg) / n
    const part = -c / Math.max(1, ground)
    parts.push(part)
    // Even stretches with much shadow tell most.
    const weight = (vg * ground * ground) / Math.max(1, left)
    sum += part * weight
    weights += weight
  }
  return { opacity: sum / Math.max(1e-9, weights), parts, miss }
}

/** Three rounds of means over neighbours come close to a true blur. */
function softened(map: Float32Array, w: number, h: number, blur: number): Float32Array {
  const reach = Math.max(1, Math.round(Math.sqrt(4 * blur * blur + 1) / 2 - 0.5))
  let from = map
  for (let round = 0; round < 3; round++) from = means(means(from, w, h, 1, w, reach), h, w, w, 1, reach)
  return from
}

function means(map: Float32Array, length: number, lines: number, step: number, next: number, reach: number) {
  const out = new Float32Array(map.length)
  for (let line = 0; line < lines; line++) {
    const start = line * next
    let sum = 0
    for (let i = -reach; i < length; i++) {
      if (i + reach < length) sum += map[start + (i + reach) * step]!
      if (i - reach - 1 >= 0) sum -= map[start + (i - reach - 1) * step]!
      if (i >= 0) out[start + i * step] = sum / (2 * reach + 1)
    }
  }
  return out
}
