// Which pixels of a picture each of its elements covers, and how much of them. Each is looked at once, whoever asks.

import type { RgbaImage } from '../../../shell/shell'
import type { Area, Rgb } from '../video/colorAreas'
import {
  above,
  areaOf,
  clamp,
  eachCommon,
  holds,
  inRect,
  maskAt,
  meet,
  notAbove,
  type SubjectMask,
} from './areas'
import { behind } from './behind'
import { enclosed } from './components'
import { distance } from './distances'
import { boundsOf, edge, largestOf } from './edge'
import { createRims } from './elementRims'
import { type CutterElement, shapeOf, shapesIn } from './elementShapes'
import { createSubjects } from './elementSubjects'
import { apart, FAR, NEAR } from './paint'
import { type ElementCover, farFromBack, paintCover } from './paintCover'
import { type Ground, isPlain, withPainted } from './plainGround'
import { smallArea, smallPicture } from './smallPicture'
import { shaded, wordsIn } from './wordsIn'

/** So many pixels beside letters their colour still mixes with what lies behind them. */
const SOFT = 3
/** Of the words' shorter side: so far beyond their corners hardly a letter reaches. */
const BEYOND = 0.15

/** A picture with its elements, back to front, and the subjects that the system found in all of it and around them. */
export type CutterInput = {
  picture: RgbaImage
  elements: readonly CutterElement[]
  /**
   * These masks are compared by identity further down, so a copy of one would count as another
   * mask.
   */
  whole: readonly SubjectMask[]
  around: Readonly<Record<string, readonly SubjectMask[]>>
}

export type Covers = ReturnType<typeof createCovers>

/** `known` are the covers of all elements, if somebody has found them already. */
export function createCovers(
  { picture, elements, whole, around }: CutterInput,
  known: readonly ElementCover[] = [],
) {
  const shapes = shapesIn(picture, elements)
  const shapeAt = (index: number) => shapeOf(shapes[index]!, picture)
  const { maskOf, subjectOf, isSubjectBehind } = createSubjects(shapes, shapeAt, whole, around)
  const { outlined, sidesOf, othersIn } = createRims(picture, shapes)
  const covers = new Map(known.entries())
  const { width, data } = picture

  /** A solid element in whose box the background shows inside the rim is no panel or photo, but paint. */
  function isBare(index: number, shape: Uint8Array): boolean {
    const { element, rect, area, isSolid } = shapes[index]!
    if (!isSolid || (element.outline && element.outline.length > 4) || subjectOf(index)) return false
    if (sidesOf(index).sides) return false
    // An element that holds this one entirely is left out of the others: its colour is what lies
    // behind and may be sampled.
    const others = shapes.filter((other, k) => k !== index && !holds(other.rect, rect))
    const isFree = (_: number, x: number, y: number) =>
      !inRect(rect, x, y) && !others.some(other => inRect(other.rect, x, y))
    const back = behind(picture, area, isFree)
    const { w, h } = area
    const outside = notAbove(shape, 0)
    // The border of the area counts as outside too, so that depth is also measured from there
    // where the shape runs up to it.
    for (let x = 0; x < w; x++) outside[x] = outside[(h - 1) * w + x] = 1
    for (let y = 0; y < h; y++) outside[y * w] = outside[y * w + w - 1] = 1
    const into = distance(outside, w, h)
    // The band that is looked at is 6% of the shorter side deep, but at least two pixels: for a
    // box of 200 by 100 it is 6.
    const deep = Math.max(2, 0.06 * Math.min(rect.w, rect.h))
    let rim = 0
    let like = 0
    for (let at = 0; at < into.length; at++) {
      if (!shape[at] || into[at]! < 1 || into[at]! > deep) continue
      rim++
      if (farFrom(back, at, pixelOf(area, at)) <= (NEAR + FAR) / 2) like++
    }
    // More than 60% of the band has to look like the background. A shape without any pixel in the
    // band is not bare.
    return rim > 0 && like > 0.6 * rim
  }

  // Answers an offset into the picture's bytes, not a pixel number. With a picture 100 wide and an
  // area 20 wide at (10, 5), 43 is column 3 of row 2, so pixel 713 and offset 2852.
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

  // Keeps each cover by the element's index. `known` fills the same map, so it has to be in the
  // order of `elements`. Finding a cover asks only for those of elements further back, which is
  // why this cannot run in a circle.
  function coverOf(index: number): ElementCover {
    const known = covers.get(index)
    if (known) return known
    const cover = findCover(index)
    covers.set(index, cover)
    return cover
  }

  function findCover(index: number): ElementCover {
    const { element, rect, area, isSolid } = shapes[index]!
    const shape = shapeAt(index)
    const { w, h } = area
    const size = Math.max(3, Math.min(rect.w, rect.h))
    const countsAsSolid = isSolid && !isBare(index, shape)
    const mask = countsAsSolid ? maskOf(index, shape) : null
    // A mask from the whole picture is taken with its own bounds and soft alpha. It is not cut to
    // the element's area, so the cover's area can differ from the shape's.
    if (mask && whole.includes(mask)) {
      const bounds = boundsOf(mask, area)
      const alpha = new Float32Array(bounds.w * bounds.h)
      eachCommon(bounds, areaOf(mask), (at, inMask) => {
        alpha[at] = mask.data[inMask]! / 255
      })
      return { area: bounds, alpha, paint: null }
    }
    const beside = distance(shape, w, h)
    if (element.words) return wordsCover(index, beside, size)
    // With neither an outline nor a mask there is no form to follow, so the colours around the
    // element have to tell it apart, as they do for all that does not count as solid.
    if (!countsAsSolid || !(element.outline || mask))
      return paintOf(index, beside, size, { countsAsSolid }).byPaint().cover

    const others = othersIn(index, picture, area)
    const rim = clamp(0.02 * size, 2, 6)
    if (!mask) return { area, alpha: outlined(index, shape, size, rim, others), paint: null }
    // A mask may go a tenth of the size beyond the shape, and never less than three pixels: with a
    // size of 50 that is 5.
    const off = Math.max(3, 0.1 * size)
    const { inReach, isTaken } = withinReach(index, mask, beside, off)
    // Once pixels had to be taken away, the mask's own alpha no longer fits, and the edge is found
    // anew from the picture. Otherwise the soft alpha is kept below.
    if (!isTaken)
      return { area, alpha: largestOf(edge(picture, area, inReach, rim, { others }), area), paint: null }
    const alpha = new Float32Array(w * h)
    eachCommon(area, areaOf(mask), (at, inMask) => {
      if (beside[at]! <= off) alpha[at] = mask.data[inMask]! / 255
    })
    return { area, alpha: largestOf(alpha, area), paint: null }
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
    // Less than 6% of the mask may lie out of reach: of 1000 pixels, 59 are fine and 60 are not. A
    // mask with nothing on here is not taken either.
    let isTaken = beyond < 0.06 * on
    // Only painted elements further back can have leaked into the mask. Where one covers a pixel
    // by more than 0.6, the pixel is dropped, unless it lies within the element's own shape.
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

  function wordsCover(index: number, beside: Float32Array, size: number): ElementCover {
    const { element, rect, area } = shapes[index]!
    const { outline = [], lines = 1 } = element
    // The height of one line, unless the box is narrower: 90 pixels with 3 lines give 30. It never
    // falls below 3.
    const lineSize = Math.max(3, Math.min(rect.w, rect.h / Math.max(1, lines)))
    const smallOf = (times: number) => smallPicture(picture, times, smallArea(area, times))
    const { words: found, ground: sign } = wordsIn(picture, { outline, area, size, lineSize }, smallOf)
    const { byPaint, groundOf } = paintOf(index, beside, size, { sign })
    if (found?.isSure) {
      const { wear, color } = found
      const isWorn = wear.shadow !== null || wear.rims.length > 0
      // Words that wear a shadow or rims are cut out with them, while `worn` keeps the bare
      // letters apart. Their cover then has no single paint, as it holds several colours.
      const searched = isWorn ? found.whole() : found.letters()
      const ground = groundOf(searched)
      const alpha = isPlain(ground, searched) ? withPainted(searched, byPaint().cover, ground) : searched
      if (!isWorn) return shaded(picture, { area, alpha, paint: color }, lineSize)
      const worn = { wear, letters: found.letters(), ink: wear.shadow ? null : color }
      return shaded(picture, { area, alpha, paint: null, worn }, lineSize)
    }
    // When the search is unsure or found nothing, the cover by paint is the rule, and the letters
    // replace only its alpha if they are the likelier ones.
    const { cover, hasPaint } = byPaint()
    const letters = found?.letters()
    if (letters && areLikelier(letters, cover.alpha, { hasPaint })) {
      const ground = groundOf(letters)
      const alpha = isPlain(ground, letters) ? withPainted(letters, cover, ground) : letters
      return shaded(picture, { ...cover, alpha }, lineSize)
    }
    return hasPaint ? shaded(picture, cover, lineSize) : cover
  }

  /** Tells an element from the colours around it. `sign` is the ground of a small sign that words stand on. */
  function paintOf(
    index: number,
    beside: Float32Array,
    size: number,
    { countsAsSolid = false, sign = null }: { countsAsSolid?: boolean; sign?: Uint8Array | null },
  ) {
    const { element, rect, area } = shapes[index]!
    // Words get a wider margin than other elements: with a size of 40 it is 12 pixels against 5.6.
    const reach = Math.max(4, size * (element.words ? 0.3 : 0.14))
    const free = notAbove(beside, reach)
    // Around a small sign the picture has other colours than behind its words.
    const held = sign && enclosed(sign, area.w, area.h)
    // Pixels that are neither on the sign nor enclosed by it are no longer free. The enclosed ones
    // stay, since the letters are the holes in its ground.
    if (held) for (let at = 0; at < free.length; at++) if (!held[at] && !sign[at]) free[at] = 0
    const strangers = whole.filter(mask => !isSubjectBehind(mask, index))
    if (!countsAsSolid) {
      for (const mask of strangers) {
        eachCommon(area, areaOf(mask), (at, inMask) => {
          if (mask.data[inMask]! > 127) free[at] = 0
        })
      }
    }
    const others = shapes.filter((other, k) => k !== index && !holds(other.rect, rect) && !subjectOf(k))
    const estimate = (paint: Rgb | null, covered?: Float32Array) => {
      // Without a cover the whole box is kept out of the estimate. With one, the background may
      // also be sampled between the letters, from more than `SOFT` pixels beside them.
      const besideIt = covered && distance(above(covered, 0.2), area.w, area.h)
      return behind(picture, area, (pixel, x, y) => {
        const at = (y - area.y) * area.w + x - area.x
        if (sign) return sign[at]! > 0
        const isInIt = besideIt ? besideIt[at]! <= SOFT : inRect(rect, x, y)
        if (isInIt || data[pixel * 4 + 3]! <= 127) return false
        if (paint) {
          const [r, g, b] = [data[pixel * 4]!, data[pixel * 4 + 1]!, data[pixel * 4 + 2]!]
          if (apart(r, g, b, ...paint) < FAR) return false
        }
        return (
          !strangers.some(mask => maskAt(mask, x, y) > 8) && !others.some(other => inRect(other.rect, x, y))
        )
      })
    }
    const mine = notAbove(beside, Math.max(2, 0.05 * size))
    const counted = { words: element.words, solid: countsAsSolid }
    const coverOver = (back: Float32Array) =>
      paintCover(picture, { element: counted, rect, area, back, free, mine })
    const byPaint = () => {
      // The first pass looks only outside the box to find the paint. The second leaves out pixels
      // near that paint, which would pull the background towards the element's own colour. Without
      // a paint the first result stands.
      const first = coverOver(estimate(null))
      const cover = first.paint
        ? coverOver(estimate(first.paint, element.words ? first.alpha : undefined))
        : first
      return { cover: { area, ...cover }, hasPaint: first.paint !== null }
    }
    const groundOf = (letters: Float32Array): Ground => {
      const back = estimate(null, letters)
      // This is a copy because `byPaint` still needs `free` as it is, and it may run after this.
      const seen = free.slice()
      for (const other of others) {
        eachCommon(area, other.rect, at => {
          seen[at] = 0
        })
      }
      const off = farFromBack(picture, { area, back })
      return { area, off, seen, around: above(beside, BEYOND * size) }
    }
    return { byPaint, groundOf }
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
    // The element's own subject is no veil over it, nor is one that lies behind it.
    const own = subjectOf(index)
    for (const mask of whole) if (mask !== own && !isSubjectBehind(mask, index)) raise(veil, area, mask)
    return veil
  }

  function raise(map: Float32Array, area: Area, mask: SubjectMask) {
    eachCommon(area, areaOf(mask), (at, inMask) => {
      // Overlapping veils do not add up, the stronger one counts: 0.5 and 0.5 stay 0.5.
      map[at] = Math.max(map[at]!, mask.data[inMask]! / 255)
    })
  }

  return { shapes, coverOf, shapeAt, isBare, subjectOf, veilOf, raise }
}

/** Whether letters that the search is not sure of are the words, rather than what their paint covers. */
function areLikelier(letters: Float32Array, painted: Float32Array, { hasPaint }: { hasPaint: boolean }) {
  // Above 1 the paint covers more than the letters: 170 pixels against 100 give 1.7, which speaks
  // for the letters only if no paint was found. Two empty maps give NaN, fail the next test and
  // pass the last one as 0 >= 0.
  const more = coveredBy(painted) / coveredBy(letters)
  // Over a rough picture nearly everything is off the colours behind the words.
  if (more >= 0.9) return !hasPaint && more > 1.6
  // Beside a sign's border too little is. But what lacks most of the paint is the sign itself, between thin letters.
  return coveredBy(letters.map((part, at) => Math.min(part, painted[at]!))) >= 0.5 * coveredBy(painted)
}

const coveredBy = (map: ArrayLike<number>) => {
  let sum = 0
  // A pixel counts when more than half covered; exactly 0.5 does not.
  for (let at = 0; at < map.length; at++) if (map[at]! > 0.5) sum++
  return sum
}
