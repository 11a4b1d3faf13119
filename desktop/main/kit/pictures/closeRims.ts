import type { RgbaImage } from '../../../shell/shell'
import type { Area } from '../video/colorAreas'
import { areaOf, type CutImage, clamp, eachCommon, eachCommonRow, grown, notAbove } from './areas'
import { stepsFrom } from './distances'
import { runInto } from './pour'

/** A solid one has colours of its own, any other is painted. */
export type PlacedCut = { cut: CutImage; solid: boolean }

/** Smaller differences of a channel are none. */
const SAME = 12
const DIFFERENT = 30
const CLEARLY_OFF = 45
/** So many pixels are up to two steps away from one, with itself. */
const AROUND = 25

type Colors = Uint8Array | Float32Array
/** A cut-out of one flat colour. `shown` is its alpha before any change. */
type Paint = { cut: CutImage; rgb: Float32Array; shown: Uint8Array }

/**
 * Gives the soft rims of solid cut-outs, which come back to front, the alpha with which they are the picture again when
 * laid back over the background. Where paint behind such a rim explains the picture better, the paint takes the pixel.
 */
export function closeRims(picture: RgbaImage, background: RgbaImage, cuts: readonly PlacedCut[]): CutImage[] {
  const { width, height } = picture
  const all: Area = { x: 0, y: 0, w: width, h: height }
  const reach = Math.max(2, Math.round(0.005 * Math.max(width, height)))
  /** What lies under the next cut-out: the background with all before it. */
  const under = new Float32Array(width * height * 3)
  for (let from = 0, to = 0; to < under.length; from += 4, to += 3) {
    under[to] = background.data[from]!
    under[to + 1] = background.data[from + 1]!
    under[to + 2] = background.data[from + 2]!
  }
  /** Where solid ones before it are opaque. */
  const body = new Uint8Array(width * height)
  const paints = cuts.map(({ cut, solid }) => (solid ? null : paintOf(cut)))

  return cuts.map(({ cut, solid }, index) => {
    const closed = solid ? close(cut, index) : cut
    layOver(closed)
    if (solid) {
      eachCommon(all, areaOf(closed), (pixel, at) => {
        if (closed.data[at * 4 + 3]! > 204) body[pixel] = 1
      })
    }
    return closed
  })

  function layOver({ data, ...place }: CutImage) {
    eachCommonRow(all, areaOf(place), (pixel, at, length) => {
      for (let to = pixel * 3, from = at * 4; to < (pixel + length) * 3; to += 3, from += 4) {
        const alpha = data[from + 3]! / 255
        if (alpha === 0) continue
        under[to] = data[from]! * alpha + under[to]! * (1 - alpha)
        under[to + 1] = data[from + 1]! * alpha + under[to + 1]! * (1 - alpha)
        under[to + 2] = data[from + 2]! * alpha + under[to + 2]! * (1 - alpha)
      }
    })
  }

  function close(cut: CutImage, index: number): CutImage {
    const area = grown(areaOf(cut), reach, picture)
    const { w, h } = area
    const data = new Uint8Array(w * h * 4)
    const on = new Uint8Array(w * h)
    eachCommonRow(area, areaOf(cut), (at, inCut, length) =>
      data.set(cut.data.subarray(inCut * 4, (inCut + length) * 4), at * 4),
    )
    for (let at = 0; at < on.length; at++) if (data[at * 4 + 3]! > 127) on[at] = 1
    const veil = new Uint8Array(w * h)
    for (const later of cuts.slice(index + 1)) {
      eachCommon(area, areaOf(later.cut), (at, inCut) => {
        if (later.cut.data[inCut * 4 + 3]! > 12) veil[at] = 1
      })
    }
    const beside = stepsFrom(on, w, h)
    const off = notAbove(on, 0)
    const inside = stepsFrom(off, w, h)
    const front = stepsFrom(veil, w, h)
    const behind = paints.slice(0, index).reverse()
    const rim = rimColors(data, beside, [w, h], reach)

    eachCommon(area, all, (at, pixel) => {
      if (beside[at]! > reach || inside[at]! > reach || front[at]! <= reach) return
      if (picture.data[pixel * 4 + 3]! < 250) return
      const old = data[at * 4 + 3]! / 255
      const miss = missOf(data, at, old, pixel)
      if (miss < SAME) return
      const isOutside = beside[at]! > 0
      if (isOutside && body[pixel] && (miss < CLEARLY_OFF || !standsOut(pixel))) return

      // In a rough picture the background is a little off anywhere: that is no rim.
      const isRim = beside[at]! <= 1 && isMix(pixel, rim, at * 3)
      if (isOutside && !isRim && !standsOut(pixel)) return

      let least = Math.max(old, needOf(pixel, under, pixel * 3))
      const paint = isOutside && behind.find(other => other && shownAround(other, pixel) >= 8)
      if (paint) {
        least = takenBy(paint, paint.rgb, 0, 255, pixel, least)
        // Amid letters it would leave a hole.
        const isAtEdge = shownAround(paint, pixel) < AROUND
        if (isAtEdge) least = takenBy(paint, background.data, pixel * 4, 0, pixel, least)
      }
      const alpha = Math.ceil(Math.min(1, least) * 255)
      data[at * 4 + 3] = alpha
      if (alpha === 0) return
      for (let channel = 0; channel < 3; channel++) {
        const below = under[pixel * 3 + channel]!
        const value = below + (picture.data[pixel * 4 + channel]! - below) / (alpha / 255)
        data[at * 4 + channel] = clamp(Math.round(value), 0, 255)
      }
    })
    return { x: area.x, y: area.y, width: w, height: h, data }
  }

  /** How far the cut-out over what lies under it is off the picture. */
  function missOf(data: Uint8Array, at: number, alpha: number, pixel: number): number {
    let most = 0
    for (let channel = 0; channel < 3; channel++) {
      const value = data[at * 4 + channel]! * alpha + under[pixel * 3 + channel]! * (1 - alpha)
      most = Math.max(most, Math.abs(value - picture.data[pixel * 4 + channel]!))
    }
    return most
  }

  /** Whether the picture has there what lies under it, mixed with this colour. */
  function isMix(pixel: number, colors: Float32Array, from: number): boolean {
    let along = 0
    let long = 0
    for (let channel = 0; channel < 3; channel++) {
      const step = colors[from + channel]! - under[pixel * 3 + channel]!
      along += step * (picture.data[pixel * 4 + channel]! - under[pixel * 3 + channel]!)
      long += step * step
    }
    const part = clamp(along / Math.max(1, long), 0, 1)
    for (let channel = 0; channel < 3; channel++) {
      const below = under[pixel * 3 + channel]!
      const mix = below + (colors[from + channel]! - below) * part
      if (Math.abs(picture.data[pixel * 4 + channel]! - mix) > 2 * SAME) return false
    }
    return true
  }

  /** The least alpha with which any colour over this one can give the picture. */
  function needOf(pixel: number, colors: Colors, from: number): number {
    let need = 0
    for (let channel = 0; channel < 3; channel++) {
      const below = colors[from + channel]!
      const gap = picture.data[pixel * 4 + channel]! - below
      if (Math.abs(gap) < SAME) continue
      need = Math.max(need, gap > 0 ? gap / Math.max(1, 255 - below) : -gap / Math.max(1, below))
    }
    return need
  }

  /** Whether most neighbours too show something else than what lies under them. */
  function standsOut(pixel: number): boolean {
    const x = pixel % width
    const y = (pixel - x) / width
    let count = 0
    for (let row = Math.max(0, y - 1); row <= Math.min(height - 1, y + 1); row++) {
      for (let column = Math.max(0, x - 1); column <= Math.min(width - 1, x + 1); column++) {
        const next = row * width + column
        if (next === pixel) continue
        const isDifferent = [0, 1, 2].some(
          channel => Math.abs(picture.data[next * 4 + channel]! - under[next * 3 + channel]!) > DIFFERENT,
        )
        if (isDifferent) count++
      }
    }
    return count >= 6
  }

  /** Gives the pixel of a painted cut-out that colour when less is then left for the rim to explain. */
  function takenBy(paint: Paint, colors: Colors, from: number, alpha: number, pixel: number, least: number) {
    const need = needOf(pixel, colors, from)
    if (need >= least) return least
    const { cut } = paint
    const to = placeIn(cut, pixel) * 4
    for (let channel = 0; channel < 3; channel++) {
      const value = Math.round(colors[from + channel]!)
      under[pixel * 3 + channel] = value
      cut.data[to + channel] = value
    }
    cut.data[to + 3] = alpha
    return need
  }

  function placeIn(cut: CutImage, pixel: number): number {
    const x = (pixel % width) - cut.x
    const y = Math.floor(pixel / width) - cut.y
    return x < 0 || y < 0 || x >= cut.width || y >= cut.height ? -1 : y * cut.width + x
  }

  /** Of the pixel and those up to two steps away. */
  function shownAround({ cut, shown }: Paint, pixel: number): number {
    const at = placeIn(cut, pixel)
    if (at < 0) return 0
    const x = at % cut.width
    const y = (at - x) / cut.width
    let count = 0
    for (let row = Math.max(0, y - 2); row <= Math.min(cut.height - 1, y + 2); row++) {
      for (let column = Math.max(0, x - 2); column <= Math.min(cut.width - 1, x + 2); column++)
        if (shown[row * cut.width + column]! > 200) count++
    }
    return count
  }
}

/** The colours of the opaque pixels, run out over the rim around them. */
function rimColors(data: Uint8Array, beside: Uint8Array, size: [w: number, h: number], reach: number) {
  const colors = new Float32Array(beside.length * 3)
  const opaque = new Uint8Array(beside.length)
  const rim = new Uint8Array(beside.length)
  for (let at = 0; at < beside.length; at++) {
    if (data[at * 4 + 3]! > 242) opaque[at] = 1
    else if (beside[at]! <= reach) rim[at] = 1
    for (let channel = 0; channel < 3; channel++) colors[at * 3 + channel] = data[at * 4 + channel]!
  }
  runInto(colors, rim, opaque, size, reach + 1)
  return colors
}

function paintOf(cut: CutImage): Paint | null {
  const { data } = cut
  const shown = new Uint8Array(data.length / 4)
  const rgb = new Float32Array(3)
  let count = 0
  for (let at = 0; at < shown.length; at++) {
    shown[at] = data[at * 4 + 3]!
    if (shown[at]! <= 250) continue
    count++
    for (let channel = 0; channel < 3; channel++)
      rgb[channel]! += (data[at * 4 + channel]! - rgb[channel]!) / count
  }
  let different = 0
  for (let at = 0; at < shown.length; at++) {
    if (shown[at]! <= 250) continue
    if ([0, 1, 2].some(channel => Math.abs(data[at * 4 + channel]! - rgb[channel]!) > DIFFERENT)) different++
  }
  return different < 0.2 * count ? { cut, rgb, shown } : null
}
