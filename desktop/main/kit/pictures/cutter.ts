// Cuts the elements of a picture out of it. They come back to front. A solid one (a photo, a sticker, a panel) keeps
// its own colours; a painted one (words, flat shapes) is one paint over the background.

import type { Box } from '../../../bridge/found'
import type { RgbaImage } from '../../../shell/shell'
import type { Area, Rgb } from '../video/colorAreas'
import {
  above,
  areaOf,
  type CutImage,
  clamp,
  common,
  cropped,
  eachCommon,
  grown,
  holds,
  inRect,
  marginOf,
  maskAt,
  meet,
  notAbove,
  rectOf,
  type SubjectMask,
  where,
} from './areas'
import { behind } from './behind'
import { dropSpecks, pieces } from './components'
import { distance } from './distances'
import { boundsOf, edge, largestOf } from './edge'
import type { Outline } from './elementFolder'
import { fillHole } from './fillHole'
import { filled, inside } from './outlines'
import { apart, FAR, NEAR, ramp } from './paint'
import { paintCover } from './paintCover'
import { pour, runInto } from './pour'
import { enlarged, smallArea, smallPicture } from './smallPicture'

export type CutterElement = {
  id: string
  /** Whether it carries a text. */
  words: boolean
  solid: boolean
  box: Box
  outline?: Outline
}

type ElementCover = { area: Area; alpha: Float32Array; paint: Rgb | null }

/** The place of an element that something in front covers in part. */
export type HiddenBox = { x: number; y: number; width: number; height: number; dark: boolean }

/** Nothing in `cut` asks how far a front element lies away beyond this. */
const FRONT_REACH = 26
/** Twice this many pixels across, an element is looked at in a smaller picture first. */
const LARGE = 600

export function createCutter(
  picture: RgbaImage,
  elements: readonly CutterElement[],
  whole: readonly SubjectMask[] = [],
  around: Readonly<Record<string, readonly SubjectMask[]>> = {},
) {
  const shapes = elements.map(element => {
    const rect = rectOf(element.box, picture)
    const area = grown(rect, marginOf(rect), picture)
    return { element, rect, area, isSolid: element.solid && !element.words }
  })
  const covers = new Map<number, ElementCover>()
  const smallPictures = new Map<number, RgbaImage>()
  const subjects = new Map<number, SubjectMask | null>()
  const { width, data } = picture

  function shapeOf(index: number): Uint8Array {
    const { element, rect, area } = shapes[index]!
    if (element.outline && element.outline.length > 2) return inside(element.outline, picture, area)
    const shape = new Uint8Array(area.w * area.h)
    eachCommon(area, rect, at => {
      shape[at] = 1
    })
    return shape
  }

  /** The subject that lies on the element's shape and hardly elsewhere. */
  function maskOf(index: number, shape: Uint8Array): SubjectMask | null {
    const { element, area, isSolid } = shapes[index]!
    const masks = [...whole, ...(around[element.id] ?? [])]
    if (!isSolid || masks.length === 0) return null
    const step = Math.max(1, Math.floor(Math.sqrt((area.w * area.h) / 200_000)))
    let best: SubjectMask | null = null
    let most = element.outline ? 0.6 : 0.5
    for (const mask of masks) {
      let [total, size, both, beyond] = [0, 0, 0, 0]
      for (let y = 0; y < area.h; y += step) {
        for (let x = 0; x < area.w; x += step) {
          const isShape = shape[y * area.w + x]! > 0
          const isMask = maskAt(mask, area.x + x, area.y + y) >= 128
          total += Number(isShape)
          size += Number(isMask)
          both += Number(isShape && isMask)
        }
      }
      for (let y = 0; y < mask.height; y += step) {
        for (let x = 0; x < mask.width; x += step)
          if (mask.data[y * mask.width + x]! > 127 && !inRect(area, mask.x + x, mask.y + y)) beyond++
      }
      const score = both / Math.max(1, total + size + beyond - both)
      if (score <= most) continue
      most = score
      best = mask
    }
    return best
  }

  /** The element's mask if it is one of the whole picture. */
  function subjectOf(index: number): SubjectMask | null {
    if (whole.length === 0) return null
    if (!subjects.has(index)) {
      const mask = maskOf(index, shapeOf(index))
      subjects.set(index, mask && whole.includes(mask) ? mask : null)
    }
    return subjects.get(index)!
  }
  const isSubjectBehind = (mask: SubjectMask, index: number) =>
    shapes.some((_, other) => other < index && subjectOf(other) === mask)

  /** A solid element in whose box the background shows inside the rim is no panel or photo, but paint. */
  function isBare(index: number, shape: Uint8Array): boolean {
    const { element, rect, area, isSolid } = shapes[index]!
    if (!isSolid || (element.outline && element.outline.length > 4) || subjectOf(index)) return false
    const others = shapes.filter((other, k) => k !== index && !holds(other.rect, rect))
    const isFree = (_: number, x: number, y: number) =>
      !inRect(rect, x, y) && !others.some(other => inRect(other.rect, x, y))
    const back = behind(picture, area, isFree)
    const { w, h } = area
    const outside = notAbove(shape, 0)
    for (let x = 0; x < w; x++) outside[x] = outside[(h - 1) * w + x] = 1
    for (let y = 0; y < h; y++) outside[y * w] = outside[y * w + w - 1] = 1
    const into = distance(outside, w, h)
    const deep = Math.max(2, 0.06 * Math.min(rect.w, rect.h))
    let rim = 0
    let like = 0
    for (let at = 0; at < into.length; at++) {
      if (!shape[at] || into[at]! < 1 || into[at]! > deep) continue
      rim++
      if (farFrom(back, at, pixelOf(area, at)) <= (NEAR + FAR) / 2) like++
    }
    return rim > 0 && like > 0.6 * rim
  }

  const pixelOf = (area: Area, at: number) =>
    ((area.y + Math.floor(at / area.w)) * width + area.x + (at % area.w)) * 4
  const farFrom = (colors: Float32Array, at: number, pixel: number) =>
    apart(
      data[pixel]!,
      data[pixel + 1]!,
      data[pixel + 2]!,
      colors[at * 3]!,
      colors[at * 3 + 1]!,
      colors[at * 3 + 2]!,
    )

  function coverOf(index: number): ElementCover {
    const known = covers.get(index)
    if (known) return known
    const cover = findCover(index)
    covers.set(index, cover)
    return cover
  }

  function findCover(index: number): ElementCover {
    const { element, rect, area, isSolid } = shapes[index]!
    const shape = shapeOf(index)
    const { w, h } = area
    const size = Math.max(3, Math.min(rect.w, rect.h))
    const countsAsSolid = isSolid && !isBare(index, shape)
    const mask = countsAsSolid ? maskOf(index, shape) : null
    if (mask && whole.includes(mask)) {
      const bounds = boundsOf(mask, area)
      const alpha = new Float32Array(bounds.w * bounds.h)
      eachCommon(bounds, areaOf(mask), (at, inMask) => {
        alpha[at] = mask.data[inMask]! / 255
      })
      return { area: bounds, alpha, paint: null }
    }
    const beside = distance(shape, w, h)
    if (!countsAsSolid || !(element.outline || mask)) return paintedCover(index, beside, size, countsAsSolid)

    const off = Math.max(3, 0.1 * size)
    let rough: Uint8Array
    if (mask) {
      const { inReach, isTaken } = withinReach(index, mask, beside, off)
      if (isTaken) {
        const alpha = new Float32Array(w * h)
        eachCommon(area, areaOf(mask), (at, inMask) => {
          if (beside[at]! <= off) alpha[at] = mask.data[inMask]! / 255
        })
        return { area, alpha: largestOf(alpha, area), paint: null }
      }
      rough = inReach
    } else rough = above(roughEdge(index, shape, size), 0.5)
    const others = othersIn(index, picture, area)
    const alpha = largestOf(edge(picture, area, rough, clamp(0.02 * size, 2, 6), others), area)
    return { area, alpha, paint: null }
  }

  /** Where the outline's rim really runs. For a large element a smaller picture tells it as well, and much sooner. */
  function roughEdge(index: number, shape: Uint8Array, size: number): Float32Array {
    const { element, area } = shapes[index]!
    const band = clamp(0.1 * size, 3, 40)
    const times = Math.min(4, Math.floor(size / LARGE))
    if (times < 2 || element.outline!.length < 3)
      return edge(picture, area, shape, band, othersIn(index, picture, area))
    const small = smallPictures.get(times) ?? smallPicture(picture, times)
    smallPictures.set(times, small)
    const within = smallArea(area, times)
    const rim = inside(element.outline!, small, within)
    return enlarged(
      edge(small, within, rim, band / times, othersIn(index, small, within)),
      within,
      area,
      times,
    )
  }

  /** A bit for each solid element that lies on a pixel of the area, but for those that carry this one. */
  function othersIn(index: number, seen: RgbaImage, area: Area): Uint32Array | null {
    const { rect, area: own } = shapes[index]!
    const beside = shapes.filter(
      ({ isSolid, element, rect: other }, k) =>
        k !== index &&
        isSolid &&
        (element.outline?.length ?? 0) > 2 &&
        meet(other, own) &&
        !holds(other, rect),
    )
    if (beside.length === 0) return null
    const others = new Uint32Array(area.w * area.h)
    for (const [bit, { element }] of beside.slice(0, 32).entries()) {
      const shape = inside(element.outline!, seen, area)
      for (let at = 0; at < shape.length; at++) if (shape[at]) others[at]! |= 1 << bit
    }
    return others
  }

  /** The mask near the element's shape without the paint of others, and whether that is the mask itself. */
  function withinReach(index: number, mask: SubjectMask, beside: Float32Array, off: number) {
    const { area } = shapes[index]!
    const inReach = new Uint8Array(beside.length)
    let on = 0
    let beyond = 0
    eachCommon(area, areaOf(mask), (at, inMask) => {
      if (mask.data[inMask]! < 128) return
      on++
      if (beside[at]! <= off) inReach[at] = 1
      else beyond++
    })
    let isTaken = beyond < 0.06 * on
    for (let k = 0; k < index; k++) {
      const other = shapes[k]!
      if (other.isSolid || !meet(other.rect, area)) continue
      const cover = coverOf(k)
      if (!cover.paint) continue
      eachCommon(area, cover.area, (at, inCover) => {
        if (beside[at] === 0 || cover.alpha[inCover]! <= 0.6 || !inReach[at]) return
        inReach[at] = 0
        isTaken = false
      })
    }
    return { inReach, isTaken }
  }

  function paintedCover(index: number, beside: Float32Array, size: number, countsAsSolid: boolean) {
    const { element, rect, area } = shapes[index]!
    const reach = Math.max(4, size * (element.words ? 0.3 : 0.14))
    const free = notAbove(beside, reach)
    const strangers = whole.filter(mask => !isSubjectBehind(mask, index))
    if (!countsAsSolid) {
      for (const mask of strangers) {
        eachCommon(area, areaOf(mask), (at, inMask) => {
          if (mask.data[inMask]! > 127) free[at] = 0
        })
      }
    }
    const others = shapes.filter((other, k) => k !== index && !holds(other.rect, rect) && !subjectOf(k))
    const estimate = (paint: Rgb | null) =>
      behind(picture, area, (pixel, x, y) => {
        if (inRect(rect, x, y) || data[pixel * 4 + 3]! <= 127) return false
        if (paint) {
          const [r, g, b] = [data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!]
          if (apart(r, g, b, ...paint) < FAR) return false
        }
        return (
          !strangers.some(mask => maskAt(mask, x, y) > 8) && !others.some(other => inRect(other.rect, x, y))
        )
      })
    const mine = notAbove(beside, Math.max(2, 0.05 * size))
    const counted = { words: element.words, solid: countsAsSolid }
    const coverOver = (back: Float32Array) =>
      paintCover(picture, { element: counted, rect, area, back, free, mine })
    const first = coverOver(estimate(null))
    return { area, ...(first.paint ? coverOver(estimate(first.paint)) : first) }
  }

  /** What lies in front of an element, over an area. */
  function veilOf(index: number, area: Area): Float32Array {
    const veil = new Float32Array(area.w * area.h)
    for (let k = index + 1; k < shapes.length; k++) {
      if (!meet(shapes[k]!.rect, area)) continue
      const cover = coverOf(k)
      eachCommon(area, cover.area, (at, inCover) => {
        veil[at] = Math.max(veil[at]!, cover.alpha[inCover]!)
      })
    }
    const own = subjectOf(index)
    for (const mask of whole) if (mask !== own && !isSubjectBehind(mask, index)) raise(veil, area, mask)
    return veil
  }

  function raise(map: Float32Array, area: Area, mask: SubjectMask) {
    eachCommon(area, areaOf(mask), (at, inMask) => {
      map[at] = Math.max(map[at]!, mask.data[inMask]! / 255)
    })
  }

  const indexOf = (id: string) => elements.findIndex(element => element.id === id)

  function hidden(id: string): HiddenBox | null {
    const index = indexOf(id)
    // What keeps its own colours has no paint: finding its cover would be for nothing.
    if (index < 0 || (shapes[index]!.isSolid && !isBare(index, shapeOf(index)))) return null
    const { area, alpha, paint } = coverOf(index)
    if (!paint) return null
    const near = distance(above(veilOf(index, area), 0.5), area.w, area.h)
    let touching = 0
    for (let at = 0; at < alpha.length; at++)
      if (alpha[at]! > 0.5 && near[at]! > 0 && near[at]! <= 2.5) touching++
    const { rect } = shapes[index]!
    if (touching < Math.max(12, 0.25 * Math.min(rect.w, rect.h))) return null
    const dark = 0.3 * paint[0] + 0.6 * paint[1] + 0.1 * paint[2] < 128
    return { x: area.x, y: area.y, width: area.w, height: area.h, dark }
  }

  /** `missing` are polygons of what lies hidden, in pixels of the picture. */
  function cut(id: string, missing: Outline[] = []): CutImage | null {
    const index = indexOf(id)
    if (index < 0) return null
    const { element, isSolid } = shapes[index]!
    const cover = coverOf(index)
    const { area, paint } = cover
    const { w, h } = area
    const alpha = cover.alpha.slice()
    const colors = new Float32Array(w * h * 3)
    for (let y = 0, at = 0; y < h; y++) {
      let pixel = ((area.y + y) * width + area.x) * 4
      for (const end = at + w; at < end; at++, pixel += 4) {
        if (paint && alpha[at]! <= 0.97) colors.set(paint, at * 3)
        else for (let channel = 0; channel < 3; channel++) colors[at * 3 + channel] = data[pixel + channel]!
      }
    }

    const front = takeFront(index, alpha, colors)
    if (!element.solid || element.words) {
      const owned = new Set(shapes.map((_, k) => subjectOf(k)))
      for (const mask of whole) if (!owned.has(mask)) raise(front, area, mask)
    }
    for (let at = 0; at < alpha.length; at++)
      if (front[at]! > 0.15) alpha[at]! *= 1 - ramp(front[at]!, 0.15, 0.75)
    if (missing.length > 0) complete(index, alpha, colors, missing)

    const components = pieces(above(alpha, 0.2), w, h)
    const largest = Math.max(...components.sizes)
    const least = Math.max(3, largest * (element.words ? 0.005 : 0.004))
    dropSpecks(alpha, components, size => size >= least, [w, h])
    if (!paint) {
      const rim = where(alpha, value => value > 0 && value < 0.95)
      runInto(
        colors,
        rim,
        where(alpha, value => value >= 0.95),
        [w, h],
        6,
      )
    }
    return trimmed(picture, area, alpha, colors)

    /**
     * Takes out of the element what lies in front of it. Where a solid one shows how it goes on underneath, it is
     * painted there and stays whole.
     */
    function takeFront(self: number, own: Float32Array, paints: Float32Array): Float32Array {
      const taken = new Float32Array(w * h)
      let lain: Uint8Array | null = null
      for (let k = self + 1; k < shapes.length; k++) {
        if (!meet(shapes[k]!.rect, area)) continue
        const other = coverOf(k)
        let total = 0
        let on = 0
        for (const value of other.alpha) if (value > 0.5) total++
        eachCommon(area, other.area, (at, inOther) => {
          if (other.alpha[inOther]! > 0.5 && own[at]! > 0.5) on++
        })
        if (on === 0) continue
        const window = common(area, grown(other.area, FRONT_REACH, picture))
        const over = new Float32Array(window.w * window.h)
        eachCommon(window, other.area, (at, inOther) => {
          if (other.alpha[inOther]! >= 0.02) over[at] = other.alpha[inOther]!
        })
        const wide = distance(above(over, 0.4), window.w, window.h)
        const reach = shapes[k]!.element.words ? 2.5 : 2
        for (let at = 0; at < over.length; at++)
          if (wide[at]! <= reach) over[at] = Math.max(over[at]!, 1 - Math.max(0, wide[at]! - reach + 1))
        const local = cropped(own, area, window)
        const before = cropped(taken, area, window)
        const full = where(over, (value, at) => value > 0.05 && local[at]! > 0.2)

        if (isSolid) {
          const around = cropped(paints, area, window, 3)
          const isRim = (at: number) =>
            !full[at] && local[at]! > 0.95 && wide[at]! < reach + 4 && before[at]! <= 0.1
          if (isFlat(around, isRim)) {
            const source = where(local, (value, at) => value > 0.95 && before[at]! < 0.1)
            pour(around, full, source, window.w, window.h)
            eachCommon(area, window, (at, inWindow) => {
              if (full[inWindow]) paints.set(around.subarray(inWindow * 3, inWindow * 3 + 3), at * 3)
            })
            continue
          }
          if (total - on < 0.1 * on) {
            const { rect } = shapes[k]!
            const skirt = clamp(0.06 * Math.min(rect.w, rect.h), 4, 24)
            lain ??= new Uint8Array(w * h)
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
      if (lain) paintOver(lain, own, taken, paints)
      return taken
    }

    function paintOver(lain: Uint8Array, own: Float32Array, taken: Float32Array, paints: Float32Array) {
      const pixels = new Uint8Array(w * h * 4)
      const source = new Uint8Array(w * h)
      for (let at = 0; at < lain.length; at++) {
        for (let channel = 0; channel < 3; channel++)
          pixels[at * 4 + channel] = clamp(Math.round(paints[at * 3 + channel]!), 0, 255)
        pixels[at * 4 + 3] = 255
        if (!lain[at] && own[at]! > 0.95 && taken[at]! < 0.1) source[at] = 1
      }
      fillHole(pixels, lain, source, { w, h })
      for (let at = 0; at < lain.length; at++)
        if (lain[at]) paints.set(pixels.subarray(at * 4, at * 4 + 3), at * 3)
    }
  }

  /** Puts pieces in where something lies in front, and closes the gaps between them and what is seen. */
  function complete(index: number, alpha: Float32Array, colors: Float32Array, missing: Outline[]) {
    const { area, paint } = coverOf(index)
    const { w, h } = area
    const near = distance(above(veilOf(index, area), 0.3), w, h)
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
      if (near[at]! > 4) continue
      // Thin remains beside the veil are its own soft rim.
      if (thick[at]! > 3.5) alpha[at] = 0
      alpha[at] = Math.max(alpha[at]!, put[at]!)
      if (paint) colors.set(paint, at * 3)
    }
    const out = distance(above(alpha, 0.5), w, h)
    const closed = distance(above(out, 2), w, h)
    for (let at = 0; at < alpha.length; at++) if (near[at]! <= 7 && closed[at]! > 2.5) alpha[at] = 1
  }

  return { cut, hidden }
}

/** Whether more than a few pixels pass and have nearly one colour. */
function isFlat(colors: Float32Array, passes: (at: number) => boolean): boolean {
  const found: number[] = []
  const sum = [0, 0, 0]
  for (let at = 0; at < colors.length / 3; at++) {
    if (!passes(at)) continue
    found.push(at)
    for (let channel = 0; channel < 3; channel++) sum[channel]! += colors[at * 3 + channel]!
  }
  if (found.length <= 8) return false
  const [r, g, b] = sum.map(value => value / found.length) as Rgb
  let off = 0
  for (const at of found) off += apart(colors[at * 3]!, colors[at * 3 + 1]!, colors[at * 3 + 2]!, r, g, b)
  return off / found.length < NEAR
}

function trimmed(
  { width, data }: RgbaImage,
  area: Area,
  alpha: Float32Array,
  colors: Float32Array,
): CutImage | null {
  let [left, top, right, bottom] = [area.w, area.h, -1, -1]
  for (let y = 0, at = 0; y < area.h; y++) {
    for (let x = 0; x < area.w; x++, at++) {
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
      pixels[to + 3] = Math.round(clamp(alpha[at]!, 0, 1) * own)
    }
  }
  return { x: area.x + left, y: area.y + top, ...size, data: pixels }
}
