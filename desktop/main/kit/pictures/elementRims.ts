// Where a solid element ends that was drawn around by hand, told by the picture along that line.

import type { RgbaImage } from '../../../shell/shell'
import type { Area } from '../video/colorAreas'
import { above, clamp, holds, inRect, meet, notAbove, where } from './areas'
import { enclosed } from './components'
import { distance } from './distances'
import { edge, largestOf } from './edge'
import type { Outline } from './elementFolder'
import { type ElementShape, shapeOf } from './elementShapes'
import { filled, inside } from './outlines'
import { enlarged, smallArea, smallPicture } from './smallPicture'
import { straightSides } from './straightSides'

type Sides = {
  /** In pixels. */
  outline: Outline
  /** Where others lie over the element. */
  hidden: Uint8Array
  /** The four corners of a thing with straight sides. */
  sides: Outline | null
}

/** Twice this many pixels across, an element is looked at in a smaller picture first. */
const LARGE = 300

/** Whoever drew an outline of more points followed the rim closely, and knows better than colours where it runs. */
const CAREFUL = 40

/** What a thing encloses is a part of it, but not a notch that only closes where another thing lies over it. */
const holesIn = (on: Uint8Array, hidden: Uint8Array, { w, h }: Area): Uint8Array =>
  enclosed(
    where(on, (value, at) => value > 0 && !hidden[at]),
    w,
    h,
  )

/** Lines and edges of the picture behind a thing often begin at its rim, and are no part of it. */
function withoutHairs(
  rough: Uint8Array,
  { shape, hidden }: { shape: Uint8Array; hidden: Uint8Array },
  size: number,
  area: Area,
): Uint8Array {
  const { w, h } = area
  const holes = holesIn(rough, hidden, area)
  const full = where(rough, (on, at) => on > 0 || holes[at]! > 0)
  const thin = clamp(0.01 * size, 2, 6)
  const core = above(distance(notAbove(full, 0), w, h), thin)
  const beside = distance(core, w, h)
  return where(full, (on, at) => on > 0 && (shape[at]! > 0 || beside[at]! <= thin + 0.5))
}

export function createRims(picture: RgbaImage, shapes: readonly ElementShape[]) {
  const straight = new Map<number, Sides>()
  const { width } = picture

  /** How an element fills its outline. Where others lie over it, nothing can be seen: there the outline is right. */
  function outlined(
    index: number,
    shape: Uint8Array,
    size: number,
    rim: number,
    others: Uint32Array | null,
  ): Float32Array {
    const { area } = shapes[index]!
    const { outline, hidden, sides } = sidesOf(index)
    if (sides) return filled([sides], area)

    const rough = above(roughEdge(index, shape, size), 0.5)
    for (let at = 0; at < rough.length; at++) if (hidden[at]) rough[at] = shape[at]!
    const alpha = edge(picture, area, withoutHairs(rough, { shape, hidden }, size, area), rim, { others })
    const holes = holesIn(above(alpha, 0.5), hidden, area)
    for (let at = 0; at < alpha.length; at++) if (holes[at]) alpha[at] = 1
    if (hidden.includes(1)) {
      const whole = filled([outline], area)
      const near = distance(hidden, area.w, area.h)
      for (let at = 0; at < alpha.length; at++) if (near[at]! <= 2) alpha[at] = whole[at]!
    }
    return largestOf(alpha, area)
  }

  function sidesOf(index: number): Sides {
    const known = straight.get(index)
    if (known) return known
    const { element, area } = shapes[index]!
    const outline = (element.outline ?? []).map(([x, y]): Outline[0] => [x * width, y * picture.height])
    const hidden = hiddenPart(index)
    const isHidden = (x: number, y: number) =>
      inRect(area, x, y) && hidden[(Math.floor(y) - area.y) * area.w + Math.floor(x) - area.x] === 1
    const found = { outline, hidden, sides: straightSides(picture, outline, isHidden) }
    straight.set(index, found)
    return found
  }

  function hiddenPart(index: number): Uint8Array {
    const { area } = shapes[index]!
    const hidden = new Uint8Array(area.w * area.h)
    for (const later of shapes.slice(index + 1)) {
      if (!later.isSolid || !meet(later.rect, area)) continue
      const shape = shapeOf(later, picture, area)
      for (let at = 0; at < shape.length; at++) if (shape[at]) hidden[at] = 1
    }
    return hidden
  }

  /** Where the outline's rim really runs. For a large element a smaller picture tells it as well, and much sooner. */
  function roughEdge(index: number, shape: Uint8Array, size: number): Float32Array {
    const { element, area } = shapes[index]!
    const band = clamp((element.outline!.length > CAREFUL ? 0.04 : 0.1) * size, 3, 40)
    const times = Math.min(4, Math.floor(size / LARGE))
    if (times < 2 || element.outline!.length < 3)
      return edge(picture, area, shape, band, { others: othersIn(index, picture, area) })
    const within = smallArea(area, times)
    const small = smallPicture(picture, times, within)
    const rim = inside(element.outline!, small, within)
    return enlarged(
      edge(small, within, rim, band / times, { others: othersIn(index, small, within) }),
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

  return { outlined, sidesOf, othersIn }
}
