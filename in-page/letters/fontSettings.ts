// The weights and widths in which a font may be set.

import { better, type FontAxes, fitWhole, isTrial, type Setting, type Sheet, type Trial } from './fontTrial'
import type { TargetLetters } from './targetLetters'

const WEIGHTS = [300, 400, 500, 600, 700, 800, 900, 1000]
const STRETCHES: [string, number][] = [
  ['condensed', 75],
  ['semi-condensed', 87.5],
  ['normal', 100],
  ['semi-expanded', 112.5],
  ['expanded', 125],
  ['extra-expanded', 150],
]
/**
 * Factors on the size at which the drawn ink is as tall as the seen letters.
 */
const SIZES = [0.985, 0.99, 0.995, 1, 1.005, 1.01]

/**
 * A font without a weight axis is tried at 400 only, and one without a width axis at normal only.
 * With weights from 400 to 700 and no widths that makes four settings.
 */
export function settingsOf(index: number, { wght, wdth }: FontAxes): Setting[] {
  const within = (axis: [number, number], value: number) => value >= axis[0] && value <= axis[1]
  const weights = wght ? WEIGHTS.filter(value => within(wght, value)) : [400]
  const stretches = STRETCHES.filter(([name, value]) => (wdth ? within(wdth, value) : name === 'normal'))
  return stretches.flatMap(([stretch, width]) =>
    weights.map(weight => ({ index, wght: weight, stretch, wdth: width })),
  )
}

/** Looks round a setting for the size and weight that fit best. */
export function sharpen(
  sheet: Sheet,
  found: Trial,
  seen: TargetLetters,
  weights = weightsAround(found, sheet.axes[found.index]!),
): Trial {
  // Weights held within the axis can coincide: 900 on an axis ending there gives 850, 875 and
  // three times 900, so duplicates are dropped before the costly drawing.
  const trials = [...new Set(weights)].flatMap(wght =>
    SIZES.map(factor => fitWhole(sheet, { ...found, wght }, seen, factor)),
  )
  // Without any trial that fits, the found one stays, with its own weight even if others were
  // asked for.
  return trials.filter(isTrial).sort(better)[0] ?? found
}

function weightsAround({ wght }: Setting, { wght: axis }: FontAxes): number[] {
  const within = (weight: number) => (axis ? Math.min(axis[1], Math.max(axis[0], weight)) : wght)
  return [-50, -25, 0, 25, 50].map(step => within(wght + step))
}
