// What lies in front of an element is taken out of it. Where a solid one shows how it goes on underneath, it is painted
// there and stays whole.

import type { RgbaImage } from '../../../shell/shell'
import { type Area, hexRgb, type Rgb } from '../video/colorAreas'
import { above, clamp, common, cropped, eachCommon, grown, meet, where } from './areas'
import { paintByDepth } from './byDepth'
import type { Covers } from './covers'
import { distance } from './distances'
import { fillHole } from './fillHole'
import { apart, NEAR } from './paint'
import type { ElementCover } from './paintCover'
import { pour } from './pour'
import { DENSE, unshaded } from './shades'

/** Nothing here asks how far a front element lies away beyond this. */
const FRONT_REACH = 26
/** So many pixels of a solid element show no colours that go on under others. */
const RIM = 3
/** JPEG works in squares of 16 pixels. */
const FRINGE = 16
/** Of a solid element: where more lies under another one, nobody can tell how it goes on. */
const MOST_HIDDEN = 0.4

type Size = [w: number, h: number]

/** Answers how much of each pixel is covered. `own` is the element's alpha; `paints`, its colours, change in place. */
export function takeFront(
  { shapes, coverOf, picture }: Pick<Covers, 'shapes' | 'coverOf'> & { picture: RgbaImage },
  index: number,
  own: Float32Array,
  paints: Float32Array,
): Float32Array {
  const { isSolid } = shapes[index]!
  const { area } = coverOf(index)
  const size: Size = [area.w, area.h]
  const taken = new Float32Array(area.w * area.h)
  // At its rim something of what lies behind it may be left.
  const inner = isSolid ? innerOf(own, size) : own
  // Shades come off first: what is painted on has none.
  for (const [k, shape] of shapes.entries())
    if (k > index && meet(shape.area, area)) takeShade(paints, area, coverOf(k))
  let lain: Uint8Array | null = null
  for (const [k, shape] of shapes.entries()) {
    if (k <= index || !meet(shape.rect, area)) continue
    const other = coverOf(k)
    let total = 0
    let on = 0
    for (const value of other.alpha) if (value > 0.5) total++
    eachCommon(area, other.area, (at, inOther) => {
      if (other.alpha[inOther]! > 0.5 && own[at]! > 0.5) on++
    })
    if (on === 0) continue
    const window = common(area, grown(other.area, FRONT_REACH, picture))
    const front = frontIn(window, isSolid ? withDenseShade(other) : other, shape.element.words ? 2.5 : 2)
    const { over, wide } = front
    const local = cropped(own, area, window)
    const full = where(over, (value, at) => value > 0.05 && local[at]! > 0.2)

    if (isSolid) {
      const seen = { local, inner, taken: cropped(taken, area, window) }
      if (goesOn(paints, area, window, { ...front, full }, seen)) continue
      const isWithin = total - on < 0.1 * on
      if (isWithin || count(full) < MOST_HIDDEN * count(above(own, 0.5))) {
        const skirt = clamp(0.06 * Math.min(shape.rect.w, shape.rect.h), 4, 24)
        lain ??= new Uint8Array(own.length)
        const covered = lain
        eachCommon(area, window, (at, inWindow) => {
          if (full[inWindow] || (wide[inWindow]! <= skirt && own[at]! > 0.2)) covered[at] = 1
        })
        continue
      }
    }
    eachCommon(area, window, (at, inWindow) => {
      taken[at] = Math.max(taken[at]!, over[inWindow]!)
    })
  }
  if (lain) paintOver(lain, own, taken, paints, size)
  return taken
}

function takeShade(paints: Float32Array, area: Area, { area: shaded, worn }: ElementCover) {
  if (!worn?.shade || !worn.wear.shadow) return
  const [shade, rgb] = [worn.shade, hexRgb(worn.wear.shadow.color)]
  eachCommon(area, shaded, (at, inShade) => {
    for (let channel = 0, to = at * 3; channel < 3; channel++, to++)
      paints[to] = unshaded(paints[to]!, rgb[channel]!, shade[inShade]!)
  })
}

function withDenseShade(cover: ElementCover): ElementCover {
  const shade = cover.worn?.shade
  return shade ? { ...cover, alpha: cover.alpha.map((own, at) => (shade[at]! > DENSE ? 1 : own)) } : cover
}

function innerOf(own: Float32Array, [w, h]: Size): Float32Array {
  const deep = distance(
    where(own, value => value < 0.5),
    w,
    h,
  )
  return own.map((value, at) => (deep[at]! > RIM ? value : 0))
}

/** How much of each pixel the thing in front covers, with its soft edge, and how far each lies from it. */
function frontIn(window: Area, { alpha, area }: ElementCover, reach: number) {
  const over = new Float32Array(window.w * window.h)
  eachCommon(window, area, (at, inOther) => {
    if (alpha[inOther]! >= 0.02) over[at] = alpha[inOther]!
  })
  const wide = distance(above(over, 0.4), window.w, window.h)
  for (let at = 0; at < over.length; at++)
    if (wide[at]! <= reach) over[at] = Math.max(over[at]!, 1 - Math.max(0, wide[at]! - reach + 1))
  return { over, wide, reach }
}

type Front = Omit<ReturnType<typeof frontIn>, 'over'> & {
  /** What it covers of the element. */
  full: Uint8Array
}

type Seen = {
  /** What there is of the element in the window, and how much of that was taken out already. */
  local: Float32Array
  taken: Float32Array
  /** All of the element without its rim. */
  inner: Float32Array
}

/** Paints a flat colour on underneath. False where the element has none beside the thing in front. */
function goesOn(
  paints: Float32Array,
  area: Area,
  window: Area,
  { full, wide, reach }: Front,
  { local, inner, taken }: Seen,
): boolean {
  const around = cropped(paints, area, window, 3)
  const isRim = (at: number) => !full[at] && local[at]! > 0.95 && wide[at]! < reach + 4 && taken[at]! <= 0.1
  const flat = flatColor(around, isRim)
  if (!flat) return false
  const sure = cropped(inner, area, window)
  const isSeen = where(sure, (value, at) => value > 0.95 && taken[at]! < 0.1)
  const clear = where(isSeen, (on, at) => on > 0 && wide[at]! > FRINGE)
  const source = clear.includes(1) ? clear : isSeen
  // What JPEG left around it is hardly seen, until the thing itself is gone.
  const gone = where(
    full,
    (on, at) => on > 0 || (isSeen[at]! > 0 && wide[at]! <= (isLike(around, at, flat) ? FRINGE : 4)),
  )
  pour(around, gone, source, window.w, window.h)
  eachCommon(area, window, (at, inWindow) => {
    if (gone[inWindow]) paints.set(around.subarray(inWindow * 3, inWindow * 3 + 3), at * 3)
  })
  return true
}

/** Paints the element on where others lie on it, in the colours and the texture of what is seen of it. */
function paintOver(
  lain: Uint8Array,
  own: Float32Array,
  taken: Float32Array,
  paints: Float32Array,
  [w, h]: Size,
) {
  const pixels = new Uint8Array(w * h * 4)
  const seen = where(own, (value, at) => !lain[at] && value > 0.95 && taken[at]! < 0.1)
  const inner = paintByDepth(paints, own, { hidden: lain, seen }, [w, h])
  for (let at = 0; at < lain.length; at++) {
    for (let channel = 0; channel < 3; channel++)
      pixels[at * 4 + channel] = clamp(Math.round(paints[at * 3 + channel]!), 0, 255)
    pixels[at * 4 + 3] = 255
  }
  // Its border has no place in the texture within.
  const hole = where(lain, (on, at) => on > 0 && inner[at]! > 0)
  const source = where(seen, (on, at) => on > 0 && inner[at]! > 0)
  fillHole(pixels, hole, source, { w, h })
  for (let at = 0; at < lain.length; at++)
    if (lain[at]) paints.set(pixels.subarray(at * 4, at * 4 + 3), at * 3)
}

const count = (on: Uint8Array) => on.reduce((sum, value) => sum + value, 0)

const isLike = (colors: Float32Array, at: number, [r, g, b]: Rgb) =>
  apart(colors[at * 3]!, colors[at * 3 + 1]!, colors[at * 3 + 2]!, r, g, b) < NEAR

/** The colour of the pixels that pass, if these are more than a few and have nearly one. */
function flatColor(colors: Float32Array, passes: (at: number) => boolean): Rgb | null {
  const found: number[] = []
  const sum = [0, 0, 0]
  for (let at = 0; at < colors.length / 3; at++) {
    if (!passes(at)) continue
    found.push(at)
    for (let channel = 0; channel < 3; channel++) sum[channel]! += colors[at * 3 + channel]!
  }
  if (found.length <= 8) return null
  const [r, g, b] = sum.map(value => value / found.length) as Rgb
  let off = 0
  for (const at of found) off += apart(colors[at * 3]!, colors[at * 3 + 1]!, colors[at * 3 + 2]!, r, g, b)
  return off / found.length < NEAR ? [r, g, b] : null
}
