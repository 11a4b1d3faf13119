import { type Area, distance, type Rgb } from '../video/colorAreas'
import { type FlatColor, flatColors } from '../video/flatColors'
import type { RgbFrame } from '../video/readFrames'

/** Letters and what is behind them differ by at least so much. */
const APART = 60
/** Colours of a filmed background spread; what is this close counts as the same. */
const ALIKE = 40
const RIM_PX = 2
const LEAST_SHARE = 0.02
const MOST_INKS = 4

/**
 * The colours of a box with some room round a line of text: what is behind it, and what may be letters, the most likely
 * first. Null when nothing stands out.
 */
export function inkOfLine(frame: RgbFrame, width: number, box: Area): { back: Rgb; inks: Rgb[] } | null {
  const rim = rimColors(frame, width, box)
  const back = rim[0]?.rgb
  if (!back) return null
  const inks = flatColors(frame, width, box)
    .filter(({ rgb }) => distance(rgb, back) >= APART)
    .map(({ rgb, share }) => ({ rgb, weight: inkWeight(rgb, share - shareOf(rgb, rim)) }))
    .filter(({ weight }) => weight >= LEAST_SHARE)
    .sort((a, b) => b.weight - a.weight)
    .slice(0, MOST_INKS)
  return inks.length > 0 ? { back, inks: inks.map(({ rgb }) => rgb) } : null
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
