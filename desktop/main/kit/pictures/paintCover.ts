import type { RgbaImage } from '../../../shell/shell'
import type { Area, Rgb } from '../video/colorAreas'
import { above, clamp, inRect, notAbove, where } from './areas'
import { pieces, enclosed as pixelsEnclosed } from './components'
import { distance } from './distances'
import type { Wear } from './elementFolder'
import { apart, FAR, median, NEAR, ramp } from './paint'
import { count } from './signs'

const FLOODED = (NEAR + FAR) / 2
const ON_LINE = NEAR * 1.3
const SAMPLES = 40_000
/** Half of a stroke's width, in pixels: thinner ones mix with what lies behind them. */
const THIN = 2.5
/** Stretches of the samples, from the furthest off the background to the nearest, that may hold pure paint. */
const BANDS = [
  [0.02, 0.2],
  [0.1, 0.35],
  [0.3, 0.6],
  [0.6, 0.9],
] as const

export type Cover = {
  alpha: Float32Array
  /** The one colour that the element is painted with. */
  paint: Rgb | null
}

/** What an element covers of the area around it. */
export type ElementCover = Cover & {
  area: Area
  /** Of words that wear something: that, and how much of each pixel the letters cover without it. */
  worn?: {
    wear: Wear
    letters: Float32Array
    /** The letters' one colour, if they have rims that can be drawn around others like them. */
    ink?: Rgb | null
    shade?: Float32Array
  }
}

type Asked = {
  element: { words: boolean; solid: boolean }
  rect: Area
  area: Area
  /** The colours behind the element. */
  back: Float32Array
  /** Where it may have alpha. */
  free: Uint8Array
  /** What lies on its own shape. */
  mine: Uint8Array
}

/** How much of each pixel an element covers, told by how far the picture has moved from what lies behind it. */
export function paintCover(picture: RgbaImage, asked: Asked): Cover {
  const { element, area } = asked
  const far = farFromBack(picture, asked)
  const isPainted = element.words || !element.solid
  const paint = isPainted ? paintOf(picture, asked, far) : null
  const alpha = isPainted ? painted(picture, asked, far, paint) : unreached(asked, far)
  if (paint) dropHaze(picture, asked, alpha, paint)
  const isFilled = paint !== null && element.words && fillRims(picture, asked, alpha)
  dropStrangers(alpha, asked, element.words ? 0.004 : 0.002, area)
  return { alpha, paint: isFilled ? null : paint }
}

export function farFromBack(
  { width, data }: RgbaImage,
  { area, back }: Pick<Asked, 'area' | 'back'>,
): Float32Array {
  const far = new Float32Array(area.w * area.h)
  for (let y = 0, at = 0; y < area.h; y++) {
    let pixel = ((area.y + y) * width + area.x) * 4
    for (const end = at + area.w; at < end; at++, pixel += 4) {
      const b = at * 3
      far[at] = apart(data[pixel]!, data[pixel + 1]!, data[pixel + 2]!, back[b]!, back[b + 1]!, back[b + 2]!)
    }
  }
  return far
}

/** Whatever is no background mixes it with the paint: the colour is the one towards which most samples lie. */
function paintOf({ width, data }: RgbaImage, { rect, area, back, free }: Asked, far: Float32Array) {
  const step = Math.max(1, Math.floor(Math.sqrt((rect.w * rect.h) / SAMPLES)))
  const found: number[] = []
  for (let y = 0; y < area.h; y += step) {
    for (let x = 0; x < area.w; x += step) {
      const at = y * area.w + x
      if (free[at] && far[at]! >= FAR && inRect(rect, area.x + x, area.y + y)) found.push(at)
    }
  }
  found.sort((a, b) => far[b]! - far[a]!)
  const pixelOf = (at: number) => ((area.y + Math.floor(at / area.w)) * width + area.x + (at % area.w)) * 4

  let best: { paint: Rgb; share: number } | null = null
  for (const [from, to] of BANDS) {
    const band = found.slice(Math.floor(found.length * from), Math.max(1, Math.ceil(found.length * to)))
    if (band.length === 0) continue
    const pixels = band.map(pixelOf)
    const paint = [0, 1, 2].map(channel => median(pixels.map(pixel => data[pixel + channel]!))) as Rgb
    const explained = found.filter(at => offLine(data, pixelOf(at), back, at * 3, paint) < ON_LINE).length
    const share = explained / found.length
    if (share > (best ? best.share + 0.12 : 0.6)) best = { paint, share }
  }
  return best?.paint ?? null
}

function offLine(data: Uint8Array, pixel: number, back: Float32Array, at: number, [R, G, B]: Rgb): number {
  const [r, g, b] = [data[pixel]!, data[pixel + 1]!, data[pixel + 2]!]
  const [br, bg, bb] = [back[at]!, back[at + 1]!, back[at + 2]!]
  const [dr, dg, db] = [R - br, G - bg, B - bb]
  const long = dr * dr + dg * dg + db * db
  const t = long < 1 ? 0 : clamp(((r - br) * dr + (g - bg) * dg + (b - bb) * db) / long, 0, 1.1)
  return apart(r, g, b, br + dr * t, bg + dg * t, bb + db * t)
}

function painted(
  { width, data }: RgbaImage,
  { area, back, free }: Asked,
  far: Float32Array,
  paint: Rgb | null,
) {
  const alpha = new Float32Array(far.length)
  if (!paint) {
    for (let at = 0; at < far.length; at++) if (free[at]) alpha[at] = ramp(far[at]!, NEAR, FAR)
    return alpha
  }
  const [R, G, B] = paint
  for (let y = 0, at = 0; y < area.h; y++) {
    let pixel = ((area.y + y) * width + area.x) * 4
    for (const end = at + area.w; at < end; at++, pixel += 4) {
      if (!free[at]) continue
      const br = back[at * 3]!
      const bg = back[at * 3 + 1]!
      const bb = back[at * 3 + 2]!
      const r = data[pixel]! - br
      const g = data[pixel + 1]! - bg
      const b = data[pixel + 2]! - bb
      const dr = R - br
      const dg = G - bg
      const db = B - bb
      const long = dr * dr + dg * dg + db * db
      const t = Math.min(1, (r * dr + g * dg + b * db) / long)
      if (long < 60 || t <= 0.1) continue
      const off = apart(r + br, g + bg, b + bb, br + dr * t, bg + dg * t, bb + db * t)
      alpha[at] = Math.min(1, (t - 0.1) / 0.8) * (1 - ramp(off, FAR * 0.6, FAR * 1.3))
    }
  }
  return alpha
}

/** All that a flood of background from the margin does not reach, whatever its colour. */
function unreached({ rect, area, free }: Asked, far: Float32Array): Float32Array {
  const { w, h } = area
  const flooded = new Uint8Array(w * h)
  const open = new Int32Array(w * h)
  let count = 0
  const enter = (at: number) => {
    if (flooded[at] || far[at]! > FLOODED) return
    flooded[at] = 1
    open[count++] = at
  }
  for (let x = 0; x < w; x++) {
    if (area.y < rect.y) enter(x)
    if (area.y + h > rect.y + rect.h) enter((h - 1) * w + x)
  }
  for (let y = 0; y < h; y++) {
    if (area.x < rect.x) enter(y * w)
    if (area.x + w > rect.x + rect.w) enter(y * w + w - 1)
  }
  while (count > 0) {
    const at = open[--count]!
    const x = at % w
    if (x > 0) enter(at - 1)
    if (x < w - 1) enter(at + 1)
    if (at >= w) enter(at - w)
    if (at < w * (h - 1)) enter(at + w)
  }
  const alpha = new Float32Array(w * h)
  for (let at = 0; at < alpha.length; at++) {
    if (!free[at] || flooded[at]) continue
    const x = at % w
    const isRim =
      (x > 0 && flooded[at - 1]) ||
      (x < w - 1 && flooded[at + 1]) ||
      (at >= w && flooded[at - w]) ||
      (at < w * (h - 1) && flooded[at + w])
    alpha[at] = isRim ? ramp(far[at]!, NEAR, FAR * 1.4) : 1
  }
  return alpha
}

/**
 * A bright sky behind white words looks like thin white paint. But paint is thin only at its rim: further off, there is
 * none. Words whose colour changes along them have no such core.
 */
function dropHaze({ width, data }: RgbaImage, { rect, area }: Asked, alpha: Float32Array, [R, G, B]: Rgb) {
  const core = new Uint8Array(alpha.length)
  let [on, pure] = [0, 0]
  for (let y = 0, at = 0; y < area.h; y++) {
    let pixel = ((area.y + y) * width + area.x) * 4
    for (const end = at + area.w; at < end; at++, pixel += 4) {
      if (alpha[at]! <= 0.5) continue
      on++
      if (apart(data[pixel]!, data[pixel + 1]!, data[pixel + 2]!, R, G, B) >= NEAR) continue
      core[at] = 1
      pure++
    }
  }
  if (pure < 0.5 * on) return
  const reach = Math.max(2, 0.015 * Math.min(rect.w, rect.h))
  const beside = distance(withThin(core, alpha, area), area.w, area.h)
  for (let at = 0; at < alpha.length; at++) if (beside[at]! > reach) alpha[at] = 0
}

/** The core with the thin strokes that go out from it: these are too thin to show the paint itself. */
function withThin(core: Uint8Array, alpha: Float32Array, { w, h }: Area): Uint8Array {
  const depth = distance(notAbove(alpha, 0.5), w, h)
  const besideBroad = distance(above(depth, THIN), w, h)
  const strokes = where(core, (on, at) => on > 0 || (depth[at]! > 0 && besideBroad[at]! > THIN))
  const { label, sizes } = pieces(strokes, w, h)
  const pure = new Uint32Array(sizes.length)
  for (let at = 0; at < core.length; at++) if (core[at]) pure[label[at]!]!++
  return where(strokes, (_, at) => pure[label[at]!]! > 0.25 * sizes[label[at]!]!)
}

/**
 * Subtitles are often white with a dark rim. Where the picture behind them is bright, only the rim stands out; but all
 * that it encloses has one colour, and not that of the picture. Answers whether the letters are so.
 */
function fillRims({ width, data }: RgbaImage, { area, back }: Asked, alpha: Float32Array): boolean {
  const { w, h } = area
  const covers = where(alpha, value => value >= 0.5)
  const isEnclosed = pixelsEnclosed(covers, w, h)
  if (!areClosed(covers, isEnclosed, area)) return false
  const enclosed: number[] = []
  for (let at = 0; at < alpha.length; at++) if (isEnclosed[at]) enclosed.push(at)
  if (enclosed.length < 0.15 * count(covers)) return false

  const pixelOf = (at: number) => ((area.y + Math.floor(at / w)) * width + area.x + (at % w)) * 4
  const [R, G, B] = [0, 1, 2].map(channel => median(enclosed.map(at => data[pixelOf(at) + channel]!))) as Rgb
  const off = (at: number) =>
    apart(data[pixelOf(at)]!, data[pixelOf(at) + 1]!, data[pixelOf(at) + 2]!, R, G, B)
  const alike = enclosed.filter(at => off(at) < NEAR)
  const behindThem = alike.filter(
    at => apart(back[at * 3]!, back[at * 3 + 1]!, back[at * 3 + 2]!, R, G, B) < NEAR,
  )
  if (alike.length < 0.5 * enclosed.length || behindThem.length > 0.3 * alike.length) return false

  const fill = new Uint8Array(alpha.length)
  for (const at of alike) fill[at] = 1
  const beside = distance(fill, w, h)
  // Between fill and rim the two mix.
  for (const at of enclosed) if (beside[at]! <= 2) alpha[at] = 1
  return true
}

/** Whether nearly all pieces go around something, as rims do. Of thin letters only some do: an O, but no C. */
function areClosed(covers: Uint8Array, isEnclosed: Uint8Array, { w, h }: Area): boolean {
  const { label, sizes } = pieces(covers, w, h)
  const beside = distance(isEnclosed, w, h)
  const isClosed = new Uint8Array(sizes.length)
  for (let at = 0; at < label.length; at++) if (beside[at]! < 2) isClosed[label[at]!] = 1
  const closed = sizes.reduce((sum, size, piece) => sum + (piece > 0 && isClosed[piece] ? size : 0), 0)
  return closed > 0.8 * count(covers)
}

/** Clears specks, and pieces that lie mostly off the element's own shape: they belong to somebody else. */
function dropStrangers(alpha: Float32Array, { mine }: Asked, leastShare: number, { w, h }: Area) {
  const { label, sizes } = pieces(above(alpha, 0.35), w, h)
  const own = new Uint32Array(sizes.length)
  for (let at = 0; at < label.length; at++) if (mine[at]) own[label[at]!]!++
  const isOwn = sizes.map((size, number) => number > 0 && own[number]! > 0.6 * size)
  const largest = sizes.reduce((most, size, number) => (isOwn[number] ? Math.max(most, size) : most), 1)
  const least = Math.max(3, largest * leastShare)
  const isKept = sizes.map((size, number) => isOwn[number]! && size >= least)

  const besideKept = (at: number) => {
    const x = at % w
    const y = (at - x) / w
    for (let row = Math.max(0, y - 2); row <= Math.min(h - 1, y + 2); row++) {
      for (let column = Math.max(0, x - 2); column <= Math.min(w - 1, x + 2); column++)
        if (isKept[label[row * w + column]!]) return true
    }
    return false
  }
  for (let at = 0; at < alpha.length; at++) {
    if (alpha[at]! === 0 || isKept[label[at]!]) continue
    if (label[at] !== 0 || !besideKept(at)) alpha[at] = 0
  }
}
