import { type Area, distance, type Rgb } from '../video/colorAreas'
import { eachPixel, type FlatColor, flatColors } from '../video/flatColors'
import type { RgbFrame } from '../video/readFrames'

/** Letters and what is behind them differ by at least so much. */
const APART = 60
/** Colours of a filmed background spread; what is this close counts as the same. */
export const ALIKE = 40
const RIM_PX = 2
const LEAST_SHARE = 0.02
const MOST_INKS = 4
/** Of the border: less may be a letter that reaches it. */
const LEAST_BACK = 0.05

/**
 * The colours of a box with some room round a line of text: those behind it, the most frequent first, and what may be
 * letters, the most likely first. Null when nothing stands out.
 */
export function inkOfLine(frame: RgbFrame, width: number, box: Area): { backs: Rgb[]; inks: Rgb[] } | null {
  const rim = rimColors(frame, width, box)
  const back = rim[0]?.rgb
  if (!back) return null
  const inks = flatColors(frame, width, box)
    .filter(({ rgb }) => distance(rgb, back) >= APART)
    .map(({ rgb, share }) => ({ rgb, weight: inkWeight(rgb, share - shareOf(rgb, rim)) }))
    .filter(({ weight }) => weight >= LEAST_SHARE)
    .sort((a, b) => b.weight - a.weight)
    .slice(0, MOST_INKS)
    .map(({ rgb }) => rgb)
  const backs = [back, ...rim.slice(1).flatMap(({ rgb, share }) => (share >= LEAST_BACK ? [rgb] : []))]
  if (inks.length === 0) inks.push(...(inkOfThin(frame, width, box, backs) ?? []))
  return inks.length > 0 ? { backs, inks } : null
}

/** No pixel of thin letters is all theirs: their colour is that of those which are least like what is behind. */
function inkOfThin(frame: RgbFrame, width: number, box: Area, backs: readonly Rgb[]): [Rgb] | null {
  const found: { at: number; apart: number }[] = []
  eachPixel(width, box, at => {
    const rgb: Rgb = [frame[at]!, frame[at + 1]!, frame[at + 2]!]
    const apart = Math.min(...backs.map(back => distance(rgb, back)))
    if (apart >= APART) found.push({ at, apart })
  })
  if (found.length < LEAST_SHARE * box.w * box.h) return null
  const clearest = found.sort((a, b) => b.apart - a.apart).slice(0, Math.ceil(found.length / 4))
  const mean = (channel: number) =>
    Math.round(clearest.reduce((sum, { at }) => sum + frame[at + channel]!, 0) / clearest.length)
  return [[mean(0), mean(1), mean(2)]]
}

/** Dark outlines often cover more than the thin bright letters inside of them. */
const inkWeight = (rgb: Rgb, share: number) => (Math.max(...rgb) < 70 ? 0.45 * share : share)

const shareOf = (rgb: Rgb, colors: FlatColor[]) =>
  colors.filter(color => distance(color.rgb, rgb) < ALIKE).reduce((sum, { share }) => sum + share, 0)

/** The colours along the border of the box, where no letters are. */
function rimColors(frame: RgbFrame, width: number, { x, y, w, h }: Area): FlatColor[] {
  const rows = (from: number, count: number, left: number, length: number) =>
    Array.from({ length: count }, (_, row) => {
      const at = ((from + row) * width + left) * 3
      return frame.subarray(at, at + length * 3)
    })
  const rim = Buffer.concat([
    ...rows(y, RIM_PX, x, w),
    ...rows(y + h - RIM_PX, RIM_PX, x, w),
    ...rows(y, h, x, RIM_PX),
    ...rows(y, h, x + w - RIM_PX, RIM_PX),
  ])
  const pixels = rim.length / 3
  return flatColors(rim, pixels, { x: 0, y: 0, w: pixels, h: 1 })
}
