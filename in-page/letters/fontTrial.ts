// Lays letters in one font onto those of a line, and tells how much of both lies on one another.

import { climb } from './climb'
import { familyAt } from './loadFonts'
import { createPen, type InkBox, inkBox, type Pen, pixelsOf } from './pen'
import type { TargetLetters } from './targetLetters'

export type FontAxes = Record<string, [number, number]>
/** `index` is the font's place in the list. */
export type Setting = { index: number; wght: number; stretch: string; wdth: number }
/**
 * Of the drawn ink, counted from the seen letters' top left corner: its middle, its width, and the baseline. Without
 * a width the letters stand as the font sets them.
 */
type Place = { size: number; middle: number; width: number | null; baseline: number }
export type Trial = Setting & {
  /** The part of the seen and drawn letters that lies on one another, up to 1. */
  score: number
  /** In pixels, as the next two. */
  size: number
  spacing: number
  baseline: number
  /** The middle of the line without the room after its last letter. */
  center: number
  place: Place
  /** How far the drawn letters are from the seen ones. Unlike the score, it minds soft rims. */
  gap: number
}

export type Sheet = {
  pen: Pen
  axes: readonly FontAxes[]
  /**
   * For the look at all fonts letters are measured once and scaled. Browsers set them a little apart in each size.
   */
  isScaled: boolean
  /** What was measured before, in em. */
  inks: Map<string, InkBox>
}

const EM = 200
const MOST_SPACING_EM = 0.3

/** Large enough for each of the lines. */
export function createSheet(lines: readonly TargetLetters[], axes: readonly FontAxes[]): Sheet {
  const most = (side: 'w' | 'h') => Math.max(...lines.map(line => line[side] + 2 * line.room))
  const pen = createPen(most('w'), most('h'))
  pen.fillStyle = '#fff'
  pen.fontKerning = 'normal'
  return { pen, axes, isScaled: true, inks: new Map() }
}

export const better = (a: Trial, b: Trial) => b.score - a.score
export const isTrial = (trial: Trial | null): trial is Trial => trial !== null

/** In the letters' whole height and width. */
export function fitWhole(sheet: Sheet, setting: Setting, seen: TargetLetters, factor = 1): Trial | null {
  const em = inkOf(sheet, setting, seen.text, EM).height
  if (!(em > 0)) return null
  const size = (seen.h / em) * factor
  const { ascent, height } = inkOf(sheet, setting, seen.text, size)
  const baseline = ascent * size + (seen.h - height * size) / 2
  return fitAt(sheet, setting, seen, { size, middle: seen.w / 2, width: seen.w, baseline })
}

/** The seen letters end at whole pixels, the real ones anywhere: looks for the place between them. */
export function settled(sheet: Sheet, found: Trial, seen: TargetLetters): Trial {
  // In their real size letters jump from pixel to pixel. Scaled ones lead past the places where that holds a look up.
  const smooth = settle({ ...sheet, isScaled: true }, { ...found, gap: Number.POSITIVE_INFINITY }, seen)
  const real = { ...sheet, isScaled: false }
  // With any spacing at all letters don't join, and the font's own distances are lost.
  const set = { ...smooth.place, width: null }
  const size = seen.w / inkOf(real, found, seen.text, set.size).width
  return [found.place, smooth.place, set, { ...set, size }]
    .map(place => fitAt(real, found, seen, place))
    .filter(isTrial)
    .map(start => settle(real, start, seen))
    .sort((a, b) => a.gap - b.gap)[0]!
}

function settle(sheet: Sheet, found: Trial, seen: TargetLetters): Trial {
  const strides = [0.5, 0.25, 0.12].map(
    (step): Record<keyof Place, number> => ({
      middle: step,
      width: step,
      size: (step * found.size) / seen.h,
      baseline: 1,
    }),
  )
  return climb(found, strides, (from, measure, by) => {
    const before = from.place[measure]
    const next = before !== null && fitAt(sheet, from, seen, { ...from.place, [measure]: before + by })
    return next && next.gap < from.gap ? next : null
  })
}

function fitAt(sheet: Sheet, setting: Setting, seen: TargetLetters, place: Place): Trial | null {
  const { size } = place
  const { text, count, room } = seen
  const baseline = Math.round(place.baseline) // as browsers do
  const ink = inkOf(sheet, setting, text, size)
  const width = place.width ?? ink.width * size
  const spacing = count > 1 ? (width - ink.width * size) / (count - 1) : 0
  if (Math.abs(spacing) > MOST_SPACING_EM * size) return null
  const start = place.middle - width / 2 + ink.left * size
  const scale = size / take(sheet, setting, size)
  sheet.pen.letterSpacing = `${spacing / scale}px`
  const placed = { x: room + start, y: room + baseline, scaleX: scale, scaleY: scale }
  const drawn = pixelsOf(sheet.pen, text, placed, seen.w + 2 * room, seen.h + 2 * room)
  const length = ink.advance * size + spacing * (count - 1)
  const { index, wght, stretch, wdth } = setting
  return {
    index,
    wght,
    stretch,
    wdth,
    ...agreement(drawn, seen.cover),
    place,
    size,
    spacing,
    baseline: seen.y + baseline,
    center: seen.x + start + length / 2,
  }
}

function agreement(drawn: Uint8ClampedArray, seen: Uint8Array): Pick<Trial, 'score' | 'gap'> {
  let [both, either, gap] = [0, 0, 0]
  for (let pixel = 0; pixel < seen.length; pixel++) {
    const letter = drawn[pixel * 4 + 3]!
    const covered = seen[pixel]!
    either += Math.max(letter, covered)
    both += Math.min(letter, covered)
    gap += (letter - covered) ** 2
  }
  return { score: either > 0 ? both / either : 0, gap }
}

/** Sets the pen's font for letters of that size, and answers the size that the pen has. */
function take({ pen, axes, isScaled }: Sheet, { index, wght, stretch }: Setting, size: number): number {
  const em = isScaled && !axes[index]!.opsz ? EM : size
  pen.font = `${stretch} ${wght} ${em}px ${familyAt(index)}`
  return em
}

/** In em. */
function inkOf(sheet: Sheet, setting: Setting, text: string, size: number): InkBox {
  const em = take(sheet, setting, size)
  const key = `${setting.stretch} ${setting.wght} ${em} ${setting.index} ${text}`
  const known = sheet.inks.get(key)
  if (known) return known
  sheet.pen.letterSpacing = '0px'
  const { left, ascent, width, height, advance } = inkBox(sheet.pen, text)
  const ink = {
    left: left / em,
    ascent: ascent / em,
    width: width / em,
    height: height / em,
    advance: advance / em,
  }
  sheet.inks.set(key, ink)
  return ink
}
