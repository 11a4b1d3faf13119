// What of a picture has the colour of its words and looks like letters: each is even, ends all around at once, and lies
// within the words' corners. A white wall behind white letters is none of this.

import type { RgbaImage } from '../../../shell/shell'
import type { Area } from '../video/colorAreas'
import { clamp, notAbove, where } from './areas'
import { pieces } from './components'
import { distance } from './distances'
import { type Ink, inkAt, inksIn, type WordsPlace } from './inks'
import { apart, NEAR } from './paint'
import { withoutSigns } from './signs'

/** Further off is no longer the same ink, not even at the rim of a letter. */
const INKED = 1.2 * NEAR
/** In parts of the words' shorter side: how far ink may lie off the words' corners. */
const BESIDE = 0.1
/** The corners are only estimated: so far may a letter reach that stands clear, and lies mostly within them. */
const REACHING = 0.25
const MOSTLY = 0.6
const LEAST_CLEAR = 0.4
/** Of the usual thickness. What is thinner may be a bit of a cloud, and must be as clear again. */
const SMALL = 0.5
/** In pixels, to the middle of a stroke. Among letters as thin as this, the stem of an i has no inside at all. */
const THIN = 2.5

/** Photos have few places that are as even as ink. */
const EVEN = 12
/** Letters of another colour stand on their own, unlike rims and what is within an O. */
const CLOSE = 4

export type Lettering = {
  /** A byte for each pixel of the area. */
  letters: Uint8Array
  /** The ink of the first ones. */
  ink: Ink
  isOneInk: boolean
  /** Whether nothing but ink looks like that. */
  isEven: boolean
}

/** What may be the words' letters, the likeliest first: those of one ink with those of others that stand beside them. */
export function letteringsIn(
  picture: RgbaImage,
  place: WordsPlace,
): { letterings: Lettering[]; ground: Uint8Array | null } {
  const inked = inksIn(picture, place).map(ink => ({ ink, ...letterPieces(picture, place, ink) }))
  const { words: found, ground } = withoutSigns(inked, place)
  const letterings = found.map(first => {
    const joined = [first]
    for (const other of first.isEven ? found : []) {
      if (other.isEven && joined.every(one => one !== other && standApart(one, other, place.area)))
        joined.push(other)
    }
    const letters = where(first.letters, (_, at) => joined.some(one => one.letters[at]! > 0))
    return { letters, ink: first.ink, isOneInk: joined.length === 1, isEven: first.isEven }
  })
  return { letterings, ground }
}

/** Whether hardly anything of either's rim runs along the other, and their strokes are much as thick. */
function standApart(one: Pieces, other: Pieces, { w, h }: Area): boolean {
  const thicker = one.thickness / other.thickness
  if (!(thicker > 0.4 && thicker < 2.5)) return false
  const [offOne, offOther] = [distance(one.letters, w, h), distance(other.letters, w, h)]
  const sharesLittle = (own: Float32Array, others: Float32Array) => {
    let [rim, shared] = [0, 0]
    for (let at = 0; at < own.length; at++) {
      if (own[at] !== 1) continue
      rim++
      if (others[at]! <= CLOSE) shared++
    }
    return shared < 0.3 * rim
  }
  return sharesLittle(offOne, offOther) && sharesLittle(offOther, offOne)
}

type Pieces = Pick<Lettering, 'letters' | 'isEven'> & { thickness: number }

function letterPieces(picture: RgbaImage, place: WordsPlace, ink: Ink): Pieces {
  const { w, h } = place.area
  const off = offInk(picture, place, ink)
  const most = evenness(off.filter((_, at) => place.beside[at]! <= BESIDE * place.size))
  const first = lookAt(notAbove(off, most), off, most, place)
  const { kept, thickness } = first
  // White letters run into a white cloud, but it is seldom as even as they are.
  let { runOut } = first
  for (let limit = most / 2; limit >= 1 && runOut.includes(1); limit /= 2) {
    const even = where(runOut, (on, at) => on > 0 && off[at]! <= limit)
    const next = lookAt(even, off, limit, place, thickness)
    for (let at = 0; at < kept.length; at++) if (next.kept[at]) kept[at] = 1
    runOut = next.runOut
  }
  const near = distance(kept, w, h)
  return {
    letters: where(off, (value, at) => value < INKED && near[at]! <= (first.runOut[at] ? 1 : 2)),
    isEven: most <= EVEN,
    thickness,
  }
}

/** Which pieces of the ink look like letters, and which ones may hold some, but go on beyond the words. */
function lookAt(core: Uint8Array, off: Float32Array, most: number, place: WordsPlace, thickness?: number) {
  const { area, size } = place
  const { w, h } = area
  const { label, sizes } = pieces(core, w, h)
  const within = distance(notAbove(core, 0), w, h)
  const beside = distance(core, w, h)
  const [around, clear, inWords] = [0, 1, 2].map(() => new Uint32Array(sizes.length))
  const thick = new Float32Array(sizes.length)
  const furthest = new Float32Array(sizes.length)
  for (let y = 3; y < h - 3; y++) {
    for (let x = 3, at = y * w + x; x < w - 3; x++, at++) {
      const own = label[at]!
      if (own > 0) {
        thick[own] = Math.max(thick[own]!, within[at]!)
        if (place.beside[at] === 0) inWords![own]!++
        furthest[own] = Math.max(furthest[own]!, place.beside[at]!)
      } else if (Math.round(beside[at]!) === 3) {
        for (const next of [at - 3, at + 3, at - 3 * w, at + 3 * w]) {
          const piece = label[next]!
          if (piece === 0) continue
          around![piece]!++
          if (off[at]! > Math.max(most + 3, INKED)) clear![piece]!++
        }
      }
    }
  }
  const usual = thickness ?? usualThickness(thick, sizes)
  const isClear = (piece: number, times: number) => clear![piece]! > times * LEAST_CLEAR * around![piece]!
  const near = BESIDE * size - 2
  // Words too small for even that are left to their paint.
  const reach = near < 0 ? near : REACHING * size - 2
  const endsNear = (piece: number) =>
    furthest[piece]! <= near ||
    (furthest[piece]! <= reach && inWords![piece]! > MOSTLY * sizes[piece]! && isClear(piece, 2))
  const isKept = sizes.map(
    (count, piece) =>
      piece > 0 &&
      count > 3 &&
      endsNear(piece) &&
      thick[piece]! > Math.max(usual < THIN ? 0 : 1, 0.12 * usual) &&
      thick[piece]! < 3 * usual &&
      isClear(piece, thick[piece]! < SMALL * usual ? 2 : 1),
  )
  const isRunOut = sizes.map(
    (_, piece) => piece > 0 && !isKept[piece] && thick[piece]! > 0.5 * usual && inWords![piece]! > usual ** 2,
  )
  return {
    kept: where(core, (_, at) => isKept[label[at]!]!),
    runOut: where(core, (_, at) => isRunOut[label[at]!]!),
    thickness: usual,
  }
}

function offInk({ width, data }: RgbaImage, place: WordsPlace, ink: Ink): Float32Array {
  const { area, beside, size } = place
  const colorAt = inkAt(ink, place)
  const off = new Float32Array(beside.length).fill(255)
  for (let y = 0, at = 0; y < area.h; y++) {
    let pixel = ((area.y + y) * width + area.x) * 4
    for (const end = at + area.w; at < end; at++, pixel += 4) {
      if (beside[at]! <= REACHING * size)
        off[at] = apart(data[pixel]!, data[pixel + 1]!, data[pixel + 2]!, ...colorAt(at))
    }
  }
  return off
}

/** Up to where pixels belong to the many of nearly one colour: a clean picture tells letters from what is a bit darker. */
function evenness(off: Float32Array): number {
  const counts = new Uint32Array(Math.ceil(INKED))
  for (const value of off) if (value < counts.length) counts[Math.floor(value)]!++
  const fullest = counts.indexOf(Math.max(...counts))
  let end = fullest
  while (end < counts.length && counts[end]! > counts[fullest]! / 8) end++
  return clamp(end + 3, 4, INKED)
}

/** Of the pieces that most of the ink lies in. */
function usualThickness(thick: Float32Array, sizes: readonly number[]): number {
  const order = [...sizes.keys()].slice(1).sort((a, b) => thick[a]! - thick[b]!)
  let left = order.reduce((sum, piece) => sum + sizes[piece]!, 0) / 2
  for (const piece of order) {
    left -= sizes[piece]!
    if (left <= 0) return thick[piece]!
  }
  return 0
}
