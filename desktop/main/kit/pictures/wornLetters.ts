// Words over a photo seldom stand bare: they wear rims and a shadow, so that they can be read. What belongs to them is
// told by the letters: around these a rim has one colour at every distance, up to where it ends all at once.

import type { RgbaImage } from '../../../shell/shell'
import { type Area, type Rgb, rgbHex } from '../video/colorAreas'
import { notAbove, where } from './areas'
import { pieces } from './components'
import { distance } from './distances'
import type { Wear } from './elementFolder'
import { glowAround } from './glow'
import { BOXES, boxOf, type WordsPlace } from './inks'
import { type Lettering, letteringsIn } from './letterPieces'
import { apart, FAR, median, NEAR } from './paint'
import { columnsOf, count, MOST_COLUMNS } from './signs'
import { softShadow } from './softShadow'

/** Of the shorter side of the words: thicker than that is a panel behind them. */
const THICKEST = 0.16
/** Of the same: thinner strokes are what a soft shadow has at one distance. */
const THINNEST = 0.035
/** Of all with the letters' colour. The ground within round letters is rimmed, too, but never that much. */
const LEAST_KEPT = 0.3
/** How much of what lies around the letters has one colour. */
const DOUBTFUL = 0.5
const CLEAR = 0.78
const CERTAIN = 0.95
/** Of the words' columns. What covers less is a part of them. */
const LEAST_COLUMNS = 0.5
const MOST_RIMS = 3
/** So many rings are looked at beyond a rim's end. */
const BEYOND = 8
/** So many times as much as just beyond it the light changes at a rim's end. */
const AT_ONCE = 2.5
const SHADOW_REACH = 0.14
const SHADOW_SAMPLES = 4000
/** How much of what lies beside a shadow may look like it. */
const MOST_BEYOND = 0.35

export type WornLetters = {
  wear: Wear
  /** Null where there are several. */
  color: Rgb | null
  /** Whether they are the words for certain, and all of them. */
  isSure: boolean
  letters: Uint8Array
  /** With all they wear. */
  whole: Uint8Array
}

/** No words where they cannot be told from what lies around them. `ground` is that of a small sign. */
export function wornLetters(
  picture: RgbaImage,
  place: WordsPlace,
): { words: WornLetters | null; ground: Uint8Array | null } {
  const { letterings, ground } = letteringsIn(picture, place)
  let best: (WornLetters & { share: number }) | null = null
  let isBestInk = false
  for (const lettering of letterings) {
    const found = dressed(picture, place, lettering)
    // A lake between white letters has gaps of one colour, too, and white around them. But ink is more even.
    const isInk = lettering.isEven && found?.isSure === true
    if (found && (isInk === isBestInk ? found.share > (best?.share ?? 0) : isInk))
      [best, isBestInk] = [found, isInk]
    if (best && best.share > CERTAIN) break
  }
  return { words: best, ground }
}

function dressed(picture: RgbaImage, place: WordsPlace, lettering: Lettering) {
  const { ink, isOneInk } = lettering
  const { area, lineSize } = place
  const { w, h } = area
  const { data } = picture
  const pixelOf = pixelsOf(picture, area)
  const isLike = (at: number, color: Rgb, most: number) => {
    const pixel = pixelOf(at)
    return apart(data[pixel]!, data[pixel + 1]!, data[pixel + 2]!, ...color) < most
  }
  // Letters that were photographed stand on signs, whose ground ends near them, too.
  const mostBeyond = lettering.isEven ? 0.72 : 0.25
  let bare = lettering.letters
  let far = distance(bare, w, h)
  let { rims, isEven } = rimsAround(far, picture, place, DOUBTFUL, mostBeyond)
  // Over an even photo the darkest part of a halo looks like a rim.
  const isSoft = rims[0] && lettering.isEven && fadesAt(rims[0].widthPx, far, picture, area)
  if (isSoft && softShadow(picture, area, far, lineSize)) rims = []
  if (rims[0]) {
    const { inner } = rims[0]
    if (apart(...inner, ...ink[0]!) < FAR) return null
    // What lies around the words may have their colour, but nothing puts a rim around it.
    const kept = rimmedPieces(bare, far, area, at => isLike(at, inner, FAR))
    const offKept = distance(kept, w, h)
    const isMost = count(kept) >= LEAST_KEPT * count(bare)
    const second = isMost
      ? rimsAround(offKept, picture, place, CLEAR, mostBeyond)
      : { rims: [], isEven: false }
    // A shadow to one side looks like a rim at first, and letters with less of it around them are left out.
    if (second.rims.length > 0) [bare, far] = [kept, offKept]
    ;({ rims, isEven } = second)
  }
  const columns = columnsOf(bare, place)
  if (thickness(bare, far) < THINNEST * lineSize || columns < LEAST_COLUMNS) return null
  const outermost = rims.at(-1)
  if (outermost) {
    // A label that just holds the words ends all at once, too, but fills the gaps between them.
    const reach = Math.SQRT2 * rims.reduce((sum, rim) => sum + rim.widthPx, 0) + 1.5
    const gaps = where(far, (off, at) => off > reach && place.beside[at] === 0)
    const filled = where(gaps, (isGap, at) => isGap > 0 && isLike(at, outermost.color, 1.5 * NEAR))
    if (count(gaps) > 0.02 * count(bare) && count(filled) > 0.8 * count(gaps)) [rims, isEven] = [[], true]
  }
  // The brightest part of a glow looks like a rim.
  if (rims.length > 0 && glowAround(picture, area, far, lineSize)) rims = []
  const widthPx = rims.reduce((sum, rim) => sum + rim.widthPx, 0)
  const shadow = shadowBehind(far, widthPx, picture, place)

  const reach = widthPx + 0.3
  const whole = notAbove(far, reach)
  const outer = rims.at(-1)
  // Rims may have corners.
  for (let at = 0; outer && at < whole.length; at++)
    if (far[at]! > reach && far[at]! <= Math.SQRT2 * widthPx + 1 && isLike(at, outer.color, NEAR))
      whole[at] = 1
  for (let at = 0; shadow && at < whole.length; at++) {
    const [x, y] = [(at % w) - shadow.x, Math.floor(at / w) - shadow.y]
    if (x >= 0 && y >= 0 && x < w && y < h && far[y * w + x]! <= reach) whole[at] = 1
  }
  const wear: Wear = {
    rims: rims.map(({ color, widthPx: width }) => ({ color: hexOf(color), width })),
    shadow: shadow && { color: hexOf(shadow.color), x: shadow.x, y: shadow.y, blur: 0, opacity: 1 },
  }
  const isBare = rims.length === 0 && !shadow
  // Of bare words the largest part is taken, unless all of it stands on one ground: then that is a label's.
  const bareShare = isEven ? 0.2 : ((lettering.isEven ? 0.1 : 0.05) * count(bare)) / bare.length
  const share = isBare ? bareShare : Math.max(rims[0]?.share ?? 0, shadow?.share ?? 0)
  const isSure = !isBare || (lettering.isEven && (isEven || columns > MOST_COLUMNS))
  const isFlat = isOneInk && ink.every(color => apart(...color, ...ink[0]!) < NEAR / 2)
  return { wear, letters: bare, whole, color: isFlat ? ink[ink.length >> 1]! : null, isSure, share }
}

export const hexOf = (color: Rgb) => rgbHex(color.map(Math.round)).toLowerCase()

/** Of the strokes, on the whole. */
function thickness(bare: Uint8Array, far: Float32Array): number {
  let [on, rim] = [0, 0]
  for (let at = 0; at < bare.length; at++) {
    if (bare[at]) on++
    else if (far[at]! === 1) rim++
  }
  return (2 * on) / Math.max(1, rim)
}

const pixelsOf =
  ({ width }: Pick<RgbaImage, 'width'>, { x, y, w }: Area) =>
  (at: number) =>
    ((y + Math.floor(at / w)) * width + x + (at % w)) * 4

/** The pieces around which most of what is near has the rim's colour. */
function rimmedPieces(
  bare: Uint8Array,
  far: Float32Array,
  { w, h }: Area,
  isRim: (at: number) => boolean,
): Uint8Array {
  const { label, sizes } = pieces(bare, w, h)
  const isKept = new Uint8Array(sizes.length)
  // JPEG lets colours run over a rim's first pixels, but a thin one has no more.
  for (const away of [2, 3]) {
    const around = new Uint32Array(sizes.length)
    const rimmed = new Uint32Array(sizes.length)
    for (let y = away; y < h - away; y++) {
      for (let x = away, at = y * w + x; x < w - away; x++, at++) {
        if (Math.round(far[at]!) !== away) continue
        for (const next of [at - away, at + away, at - away * w, at + away * w]) {
          const piece = label[next]!
          if (piece === 0) continue
          around[piece]!++
          if (isRim(at)) rimmed[piece]!++
        }
      }
    }
    for (const [piece, size] of sizes.entries())
      if (piece > 0 && size > 3 && rimmed[piece]! > 0.6 * around[piece]!) isKept[piece] = 1
  }
  return where(bare, (_, at) => isKept[label[at]!]! > 0)
}

/** Whether the light comes back by and by at this distance from the letters. At the end of a rim it changes at once. */
function fadesAt(widthPx: number, far: Float32Array, picture: RgbaImage, area: Area): boolean {
  const pixelOf = pixelsOf(picture, area)
  const [sums, counts] = [new Float64Array(widthPx + 6), new Uint32Array(widthPx + 6)]
  for (let at = 0; at < far.length; at++) {
    const ring = Math.round(far[at]!)
    if (ring >= sums.length) continue
    const pixel = pixelOf(at)
    sums[ring]! += picture.data[pixel]! + picture.data[pixel + 1]! + picture.data[pixel + 2]!
    counts[ring]!++
  }
  const riseAt = (ring: number) => sums[ring + 2]! / counts[ring + 2]! - sums[ring]! / counts[ring]!
  return [widthPx, widthPx + 1].every(ring => Math.abs(riseAt(ring)) < AT_ONCE * riseAt(ring + 2))
}

/** `inner` is its colour beside the letters. */
type Rim = { color: Rgb; inner: Rgb; widthPx: number; share: number }

/** Colours that lie around the letters and end all at once; or one that does not end, as on a panel. */
function rimsAround(
  far: Float32Array,
  picture: RgbaImage,
  { area, lineSize }: WordsPlace,
  least: number,
  mostBeyond: number,
): { rims: Rim[]; isEven: boolean } {
  const most = Math.ceil(THICKEST * lineSize)
  const pixelOf = pixelsOf(picture, area)
  const pixels: number[][] = Array.from({ length: 2 * (most + BEYOND) }, () => [])
  for (let at = 0; at < far.length; at++) pixels[Math.round(far[at]!)]?.push(pixelOf(at))
  const shareOf = (ring: number, [r, g, b]: Rgb) => {
    let on = 0
    for (const pixel of pixels[ring]!)
      if (
        apart(picture.data[pixel]!, picture.data[pixel + 1]!, picture.data[pixel + 2]!, r, g, b) <
        1.8 * NEAR
      )
        on++
    return on / Math.max(1, pixels[ring]!.length)
  }
  const common = pixels.map(of => commonColor(picture, of))
  const rims: Rim[] = []
  // The first ring is half letter, and often the next.
  const isSoft = shareOf(3, common[3]!) > shareOf(2, common[2]!) + 0.1
  for (let start = isSoft ? 3 : 2, before = 0; start < most && rims.length < MOST_RIMS; ) {
    const share = Math.max(shareOf(start, common[start]!), shareOf(start + 1, common[start + 1]!))
    if (share < least) break
    let end = start
    // In a JPEG colours run into each other, so that a rim changes a little across its width.
    const goesOn = (ring: number) =>
      apart(...common[ring]!, ...common[ring - 1]!) < 1.5 * NEAR &&
      shareOf(ring, common[ring]!) > 0.75 * share
    while (end - before < most && goesOn(end + 1)) end++
    const color = common[(start + end + 1) >> 1]!
    // A single ring may lie on the joints of a wall.
    const rings = Array.from({ length: BEYOND - 1 }, (_, at) => shareOf(end + 2 + at, color))
    const beyond = Math.max(Math.min(rings[0]!, rings[1]!), median(rings))
    // A panel's light changes across it, so that one colour ends and comes again.
    const comesAgain = rings.at(-1)! > rings[0]! + 0.4
    if (end - before >= most || comesAgain || beyond > mostBeyond * shareOf(Math.max(start, end - 1), color))
      return { rims, isEven: rims.length === 0 && end >= most && share > CERTAIN }
    rims.push({ color, inner: common[start]!, widthPx: end - before, share })
    before = end
    start = end + 2
  }
  return { rims, isEven: false }
}

/** The mean of the pixels in the fullest box of colours. */
function commonColor({ data }: RgbaImage, pixels: readonly number[]): Rgb {
  const counts = new Uint32Array(BOXES)
  let fullest = 0
  for (const pixel of pixels) {
    const box = boxOf(data, pixel)
    if (++counts[box]! > counts[fullest]!) fullest = box
  }
  const sum = [0, 0, 0]
  for (const pixel of pixels)
    if (boxOf(data, pixel) === fullest)
      for (let channel = 0; channel < 3; channel++) sum[channel]! += data[pixel + channel]!
  return sum.map(value => value / Math.max(1, counts[fullest]!)) as Rgb
}

/** The same letters once more, a little aside and in one colour. */
function shadowBehind(far: Float32Array, widthPx: number, picture: RgbaImage, place: WordsPlace) {
  const pixelOf = pixelsOf(picture, place.area)
  const near: number[] = []
  for (let at = 0; at < far.length; at++)
    if (far[at]! > widthPx + 1.5 && far[at]! <= widthPx + 3.5) near.push(pixelOf(at))
  const color = commonColor(picture, near)
  // Of a narrow one less is seen around the letters than of an even ground.
  const others = near.filter(pixel => {
    const [r, g, b] = picture.data.subarray(pixel, pixel + 3)
    return apart(r!, g!, b!, ...color) > FAR
  })
  return (
    shadowOf(color, far, widthPx, picture, place) ??
    (others.length > 0.25 * near.length
      ? shadowOf(commonColor(picture, others), far, widthPx, picture, place)
      : null)
  )
}

function shadowOf(
  color: Rgb,
  far: Float32Array,
  widthPx: number,
  picture: RgbaImage,
  { area, lineSize }: WordsPlace,
) {
  const { w, h } = area
  const reach = Math.ceil(SHADOW_REACH * lineSize)
  const pixelOf = pixelsOf(picture, area)
  const isLike = (at: number) => {
    const pixel = pixelOf(at)
    const [r, g, b] = [picture.data[pixel]!, picture.data[pixel + 1]!, picture.data[pixel + 2]!]
    return apart(r, g, b, ...color) < 1.5 * NEAR
  }
  const beside: number[] = []
  for (let at = 0; at < far.length; at++)
    if (far[at]! > widthPx + 1.5 && far[at]! <= widthPx + reach) beside.push(at)
  const step = Math.max(1, Math.ceil(beside.length / SHADOW_SAMPLES))
  const seen = beside
    .filter((_, index) => index % step === 0)
    .map(at => ({ x: at % w, y: Math.floor(at / w), isShadow: isLike(at) }))
  const dark = seen.reduce((count, { isShadow }) => count + Number(isShadow), 0)
  /** How far a pixel lies from the words, moved aside. */
  const farFrom = (pixel: { x: number; y: number }, x: number, y: number) => {
    const [left, top] = [pixel.x - x, pixel.y - y]
    return left < 0 || top < 0 || left >= w || top >= h ? Number.POSITIVE_INFINITY : far[top * w + left]!
  }
  let best = { color, x: 0, y: 0, share: 0 }
  const scoreAt = (x: number, y: number) => {
    let both = 0
    let covered = 0
    for (const pixel of seen) {
      if (farFrom(pixel, x, y) > widthPx + 0.3) continue
      covered++
      if (pixel.isShadow) both++
    }
    const share = (2 * both) / Math.max(1, covered + dark)
    if (share > best.share) best = { color, x, y, share }
  }
  const stride = Math.max(1, Math.round(reach / 10))
  for (let y = -reach; y <= reach; y += stride) for (let x = -reach; x <= reach; x += stride) scoreAt(x, y)
  const { x: coarseX, y: coarseY } = best
  for (let y = -stride; y <= stride; y++)
    for (let x = -stride; x <= stride; x++) scoreAt(coarseX + x, coarseY + y)
  const isShadow = best.share > 0.8 && Math.hypot(best.x, best.y) >= 2 && endsAtOnce()
  return isShadow ? best : null

  /** Of an even sky behind the words, too, much has their shape. But it goes on. */
  function endsAtOnce(): boolean {
    let [around, alike] = [0, 0]
    for (let y = 0, at = 0; y < h; y++) {
      for (let x = 0; x < w; x++, at++) {
        const off = farFrom({ x, y }, best.x, best.y)
        if (off <= widthPx + 2 || off >= widthPx + 6 || far[at]! <= widthPx + 1.5) continue
        around++
        if (isLike(at)) alike++
      }
    }
    return alike <= MOST_BEYOND * around
  }
}
