/*
 * Finds the letters within an outline by their colours and tells what they wear, such as rims or a
 * shadow. Tall lines are searched in a smaller picture; the masks and lengths found there are then
 * brought back to full size, and the edges are drawn from the full picture. A soft shadow or glow
 * is looked for separately, on a cover that already exists.
 */
import type { RgbaImage } from '../../../shell/shell'
import type { Area, Rgb } from '../video/colorAreas'
import { above } from './areas'
import { distance } from './distances'
import { edge } from './edge'
import type { Outline, Wear } from './elementFolder'
import { glowAround } from './glow'
import type { WordsPlace } from './inks'
import { inside } from './outlines'
import type { ElementCover } from './paintCover'
import { enlarged, smallArea } from './smallPicture'
import { softShadow } from './softShadow'
import { inverseOf, mapOf, at as placeAt } from './squareMap'
import { hexOf, type WornLetters, wornLetters } from './wornLetters'

/** Words this many times as tall are looked at in a smaller picture: that is sooner, and edges are sharp there. */
const LARGE = 100

export type FoundWords = Pick<WornLetters, 'wear' | 'color' | 'isSure'> & {
  /** How much of each pixel the letters cover: alone, and with all they wear. */
  letters: () => Float32Array
  /**
   * Worked out anew at each call, so keep the result if it is needed twice.
   */
  whole: () => Float32Array
}

/** Looks for the words within four corners by their colours. */
export function wordsIn(
  picture: RgbaImage,
  { outline, area, size, lineSize }: { outline: Outline; area: Area; size: number; lineSize: number },
  smallOf: (times: number) => RgbaImage,
): { words: FoundWords | null; ground: Uint8Array | null } {
  // Lines below 200 stay at 1 and use the picture itself; one of 250 gives 2 and is then looked at
  // as 125 tall.
  const times = Math.max(1, Math.floor(lineSize / LARGE))
  const seen = times > 1 ? smallOf(times) : picture
  const seenArea = times > 1 ? smallArea(area, times) : area
  const place = placeIn(seen, outline, seenArea, { size: size / times, lineSize: lineSize / times })
  if (!place) return { words: null, ground: null }
  const { words: found, ground } = wornLetters(seen, place)
  // Enlarging leaves values between 0 and 1; cutting at one half makes a plain mask again.
  const full = (mask: Uint8Array) =>
    times > 1 ? above(enlarged(Float32Array.from(mask), place.area, area, times), 0.5) : mask
  const soften = (mask: Uint8Array, paint: Rgb | null = null) =>
    edge(picture, area, full(mask), times + 1, { ink: true, paint })
  const words = found && {
    color: found.color,
    isSure: found.isSure,
    wear: times > 1 ? wider(found.wear, times) : found.wear,
    letters: () => soften(found.letters, found.color),
    whole: () => soften(found.whole),
  }
  return { words, ground: ground && full(ground) }
}

function placeIn(
  seen: RgbaImage,
  outline: Outline,
  area: Area,
  sizes: Pick<WordsPlace, 'size' | 'lineSize'>,
): WordsPlace | null {
  // The corners are parts of the picture and become pixels of the one looked at. Without four
  // corners, or a map that can be turned round, no words are sought.
  const map = outline.length === 4 && mapOf(outline.map(([x, y]) => [x * seen.width, y * seen.height]))
  const back = map && inverseOf(map)
  if (!back) return null
  return {
    area,
    ...sizes,
    beside: distance(inside(outline, seen, area), area.w, area.h),
    // Measured at the middle of the pixel: in an area 50 wide, `at` 120 is column 20, row 2, so
    // 20.5 and 2.5 are added.
    depthAt: at => placeAt(back, area.x + (at % area.w) + 0.5, area.y + Math.floor(at / area.w) + 0.5)[1],
  }
}

const wider = ({ rims, shadow }: Wear, times: number): Wear => ({
  rims: rims.map(rim => ({ ...rim, width: rim.width * times })),
  shadow: shadow && { ...shadow, x: shadow.x * times, y: shadow.y * times },
})

/** The same words with their soft shadow or their glow, if they have one. */
export function shaded(picture: RgbaImage, cover: ElementCover, size: number): ElementCover {
  // A shadow already found is kept. Otherwise a glow is tried first, and a soft shadow where there
  // is none.
  const { area, alpha, worn } = cover
  if (worn?.wear.shadow) return cover
  const far = distance(above(alpha, 0.5), area.w, area.h)
  const found = glowAround(picture, area, far, size) ?? softShadow(picture, area, far, size)
  if (!found) return cover
  const { shade, color, ...shadow } = found
  const wear = { rims: worn?.wear.rims ?? [], shadow: { color: hexOf(color), ...shadow } }
  // Where nothing was worn before, the alpha is the letters themselves and is kept as such.
  return { ...cover, worn: { wear, letters: worn?.letters ?? alpha, shade, ink: worn?.ink } }
}
