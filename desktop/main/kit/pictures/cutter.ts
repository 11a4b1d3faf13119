// Cuts the elements of a picture out of it. They come back to front. A solid one (a photo, a sticker, a panel) keeps
// its own colours; a painted one (words, flat shapes) is one paint over the background.

import type { RgbaImage } from '../../../shell/shell'
import { type Area, hexRgb, type Rgb } from '../video/colorAreas'
import { above, areaOf, type CutImage, clamp, eachCommon, type SubjectMask, where } from './areas'
import { dropSpecks, enclosed, pieces } from './components'
import { type CutterInput, createCovers } from './covers'
import { distance } from './distances'
import type { Outline } from './elementFolder'
import { filled } from './outlines'
import { ramp } from './paint'
import type { ElementCover } from './paintCover'
import { runInto } from './pour'
import type { ElementCutOut } from './shades'
import { takeFront } from './takeFront'

/** The place of an element that something in front covers in part. */
export type HiddenBox = { x: number; y: number; width: number; height: number; dark: boolean }

/** As a part of the widest stroke's half. */
const SLIT = 0.15

/**
 * Holds the covers that `cut` and `hidden` share, so both judge an element by the same shape and
 * paint. An id that is not among the elements gives null from either of them.
 */
export function createCutter(input: CutterInput, known?: readonly ElementCover[]) {
  const { picture, whole } = input
  const { width, data } = picture
  const { shapes, coverOf, shapeAt, isBare, subjectOf, veilOf, raise } = createCovers(input, known)

  const indexOf = (id: string) => shapes.findIndex(({ element }) => element.id === id)

  function hidden(id: string): HiddenBox | null {
    const index = indexOf(id)
    // What keeps its own colours has no paint: finding its cover would be for nothing.
    if (index < 0 || (shapes[index]!.isSolid && !isBare(index, shapeAt(index)))) return null
    const { area, alpha, paint: flat, worn } = coverOf(index)
    const paint = flat ?? worn?.ink
    if (!paint) return null
    const near = distance(above(veilOf(index, area), 0.5), area.w, area.h)
    let touching = 0
    // Counts paint that is seen right beside the veil, at most 2.5 pixels from it. Paint that goes
    // on under something must touch it along its edge.
    for (let at = 0; at < alpha.length; at++)
      if (alpha[at]! > 0.5 && near[at]! > 0 && near[at]! <= 2.5) touching++
    const { rect } = shapes[index]!
    // A few touching pixels are no proof of a hidden part. With a place of 400 by 50 the limit is
    // 12.5, so 13 are needed; small places need at least 12.
    if (touching < Math.max(12, 0.25 * Math.min(rect.w, rect.h))) return null
    // Weighs the channels by how bright they look: a paint of 17, 17, 17 gives 17 and is dark,
    // white gives 255 and is not.
    const dark = 0.3 * paint[0] + 0.6 * paint[1] + 0.1 * paint[2] < 128
    return { x: area.x, y: area.y, width: area.w, height: area.h, dark }
  }

  /** `missing` are polygons of what lies hidden, in pixels of the picture. */
  function cut(id: string, missing: Outline[] = []): ElementCutOut | null {
    const index = indexOf(id)
    if (index < 0) return null
    const { element } = shapes[index]!
    const cover = coverOf(index)
    const { area, paint } = cover
    const { w, h } = area
    // A copy, because the steps below change it while the cover is still used for other elements.
    const alpha = cover.alpha.slice()
    const colors = new Float32Array(w * h * 3)
    for (let y = 0, at = 0; y < h; y++) {
      let pixel = ((area.y + y) * width + area.x) * 4
      for (const end = at + w; at < end; at++, pixel += 4) {
        // Pixels that are not quite full are mixed with what lies behind, so they take the pure
        // paint. Fuller ones keep their own colour, and without a paint all do.
        const isPaint = paint !== null && alpha[at]! <= 0.97
        colors[at * 3] = isPaint ? paint[0] : data[pixel]!
        colors[at * 3 + 1] = isPaint ? paint[1] : data[pixel + 1]!
        colors[at * 3 + 2] = isPaint ? paint[2] : data[pixel + 2]!
      }
    }

    const front = takeFront({ shapes, coverOf, picture }, index, alpha, colors)
    // A found subject that belongs to no element, such as a hand, still covers words and painted
    // shapes. Solid things without words are left as they are.
    if (!element.solid || element.words) {
      const owned = new Set(shapes.map((_, k) => subjectOf(k)))
      for (const mask of whole) if (!owned.has(mask)) raise(front, area, mask)
    }
    // The letters without their rims. They fade by the same factor as `alpha`, so both lose the
    // same places.
    const bare = cover.worn?.letters.slice()
    for (let at = 0; at < alpha.length; at++) {
      if (front[at]! <= 0.15) continue
      const seen = 1 - ramp(front[at]!, 0.15, 0.75)
      alpha[at]! *= seen
      if (bare) bare[at]! *= seen
    }
    if (missing.length > 0) {
      // With rims, the pieces complete only the letters, and `wrap` then derives the rims from
      // them. This has to come before specks are dropped, since a piece can join remains that
      // would be too small alone.
      if (bare && cover.worn?.ink) {
        complete(index, bare, colors, missing, cover.worn.ink)
        wrap({ alpha, colors, letters: bare }, cover.worn, veilOf(index, area), [w, h])
      } else complete(index, alpha, colors, missing, paint)
    }

    const components = pieces(above(alpha, 0.2), w, h)
    const largest = Math.max(...components.sizes)
    // Relative to the largest piece: if that has a size of 10,000, words keep pieces from 50 and
    // other things from 40. The limit never falls below 3.
    const least = Math.max(3, largest * (element.words ? 0.005 : 0.004))
    dropSpecks(alpha, components, size => size >= least, [w, h])
    if (!paint) {
      // Without a paint, the colours of soft edge pixels still contain what was behind them. They
      // are replaced from the nearly opaque pixels beside them.
      const rim = where(alpha, value => value > 0 && value < 0.95)
      runInto(
        colors,
        rim,
        where(alpha, value => value >= 0.95),
        [w, h],
        6,
      )
    }
    const image = trimmed(picture, area, alpha, colors)
    const { worn } = cover
    if (!image || !worn) return image
    const letters = new Uint8Array(image.width * image.height)
    eachCommon(areaOf(image), area, (at, inArea) => {
      // The smaller value counts, so letters vanish wherever `alpha` lost a speck.
      letters[at] = Math.round(255 * Math.min(bare![inArea]!, alpha[inArea]!))
    })
    const { wear } = worn
    const shade =
      worn.shade && wear.shadow ? { ...maskOf(worn.shade, area), rgb: hexRgb(wear.shadow.color) } : undefined
    return { ...image, worn: { wear, letters, shade } }
  }

  /** Puts pieces in where something lies in front, and closes the gaps between them and what is seen. */
  function complete(
    index: number,
    alpha: Float32Array,
    colors: Float32Array,
    missing: Outline[],
    paint: Rgb | null,
  ) {
    const { area } = coverOf(index)
    const { w, h } = area
    const near = distance(above(veilOf(index, area), 0.3), w, h)
    // How deep each pixel lies in what is seen. Measured before pieces are put in, so `stroke`
    // below tells the width of the real strokes.
    const into = distance(
      where(alpha, value => value < 0.5),
      w,
      h,
    )
    const thick = distance(
      where(into, value => value >= 2.5),
      w,
      h,
    )
    const put = filled(missing, area)
    for (let at = 0; at < alpha.length; at++) {
      // Pieces matter only under the veil and up to 4 pixels beside it. Farther away the picture
      // itself is right.
      if (near[at]! > 4) continue
      // Thin remains beside the veil are its own soft rim.
      if (thick[at]! > 3.5) alpha[at] = 0
      alpha[at] = Math.max(alpha[at]!, put[at]!)
      if (paint) colors.set(paint, at * 3)
    }
    // Closes narrow gaps by growing and shrinking again. Four rows between straight edges have
    // distances 1, 2, 2, 1, none above 2, and are filled. Five rows reach 3 in the middle and stay
    // for `closeSlits`.
    const out = distance(above(alpha, 0.5), w, h)
    const closed = distance(above(out, 2), w, h)
    for (let at = 0; at < alpha.length; at++) if (near[at]! <= 7 && closed[at]! > 2.5) alpha[at] = 1
    const stroke = into.reduce((most, depth) => Math.max(most, depth), 0)
    // For a bar 50 high the half stroke is 25, so slits up to a depth of 3.75 close. A gap of five
    // rows is 3 deep and goes.
    closeSlits(alpha, [w, h], { mostDepth: SLIT * stroke, isSeam: at => near[at]! <= 7 })
  }

  return { coverOf, cut, hidden }
}

/** Puts rims around letters again where something lies in front of them. */
function wrap(
  { alpha, colors, letters }: { alpha: Float32Array; colors: Float32Array; letters: Float32Array },
  { wear: { rims }, ink }: NonNullable<ElementCover['worn']>,
  veil: Float32Array,
  [w, h]: [w: number, h: number],
) {
  const near = distance(above(veil, 0.3), w, h)
  const far = distance(above(letters, 0.5), w, h)
  let end = 0
  const bands = rims.map(({ color, width }) => {
    // Widths add up from the letters outwards: rims of 8 and 4 end at 8 and 12.
    end += width
    return { rgb: hexRgb(color), end }
  })
  for (let at = 0; at < alpha.length; at++) {
    if (near[at]! > 7) continue
    // The first pixel beside the letters is one away from them.
    const covered = (to: number) => clamp(to + 1 - far[at]!, 0, 1)
    let color = bands.at(-1)!.rgb
    // From the outermost rim to the innermost, so that each covers the one outside it; the ink
    // comes on top. There must be at least one rim, which gives the first colour.
    for (const band of bands.toReversed()) color = between(color, band.rgb, covered(band.end))
    colors.set(between(color, ink!, letters[at]!), at * 3)
    alpha[at] = Math.max(letters[at]!, covered(end))
  }
}

const between = (from: Rgb, to: Rgb, part: number) =>
  from.map((value, channel) => value + (to[channel]! - value) * part) as Rgb

/** What is seen and what was put in seldom meet exactly. A hole of the thing itself is as wide as its strokes. */
function closeSlits(
  alpha: Float32Array,
  [w, h]: [w: number, h: number],
  { mostDepth, isSeam }: { mostDepth: number; isSeam: (at: number) => boolean },
) {
  const { label, sizes } = pieces(enclosed(above(alpha, 0.5), w, h), w, h)
  const depth = distance(above(alpha, 0.5), w, h)
  const isSlit = new Uint8Array(sizes.length)
  // One pixel at the seam makes a hole a candidate. The next loop must come after this one, as a
  // single pixel that is too deep rules the whole hole out.
  for (let at = 0; at < alpha.length; at++) if (label[at] && isSeam(at)) isSlit[label[at]!] = 1
  for (let at = 0; at < alpha.length; at++) if (depth[at]! > mostDepth) isSlit[label[at]!] = 0
  const slits = distance(
    Uint8Array.from(label, piece => isSlit[piece]!),
    w,
    h,
  )
  // Goes 2 pixels beyond the slit, so its soft edges become opaque, too.
  for (let at = 0; at < alpha.length; at++) if (slits[at]! <= 2) alpha[at] = 1
}

const maskOf = (map: Float32Array, { x, y, w, h }: Area): SubjectMask => ({
  x,
  y,
  width: w,
  height: h,
  data: Uint8Array.from(map, value => Math.round(255 * value)),
})

function trimmed(
  { width, data }: RgbaImage,
  area: Area,
  alpha: Float32Array,
  colors: Float32Array,
): CutImage | null {
  // Starts inside out. If no pixel widens it, `right` stays at -1 and there is no image.
  let [left, top, right, bottom] = [area.w, area.h, -1, -1]
  for (let y = 0, at = 0; y < area.h; y++) {
    for (let x = 0; x < area.w; x++, at++) {
      // Such faint pixels do not widen the bounds, but they are still written where they lie
      // within them.
      if (alpha[at]! <= 0.02) continue
      if (x < left) left = x
      if (x > right) right = x
      if (y < top) top = y
      bottom = y
    }
  }
  if (right < 0) return null
  const size = { width: right - left + 1, height: bottom - top + 1 }
  const pixels = new Uint8Array(size.width * size.height * 4)
  for (let y = top, to = 0; y <= bottom; y++) {
    for (let x = left, at = y * area.w + left; x <= right; x++, at++, to += 4) {
      for (let channel = 0; channel < 3; channel++)
        pixels[to + channel] = clamp(Math.round(colors[at * 3 + channel]!), 0, 255)
      const own = data[((area.y + y) * width + area.x + x) * 4 + 3]!
      // What was half clear in the picture stays so: an own alpha of 128 under a cover of 0.5
      // gives 64.
      pixels[to + 3] = Math.round(clamp(alpha[at]!, 0, 1) * own)
    }
  }
  return { x: area.x + left, y: area.y + top, ...size, data: pixels }
}
