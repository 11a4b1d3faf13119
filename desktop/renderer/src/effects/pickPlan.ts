// The colours by which the picker tells the effect's things apart: each place is drawn in one of its own.

import type { PackTemplate } from '../player/pack'
import type { PickPlan } from '../player/picks'
import { isColor, recordAt, type ValueRow } from './valueRows'

const PICK_LIMIT = 256
/**
 * The index fills the two middle digits, so 1 gives #FE01FD and 255, the last below the limit,
 * #FEFFFD.
 */
const pickColor = (index: number) =>
  `#FE${Math.min(255, Math.max(0, index)).toString(16).toUpperCase().padStart(2, '0')}FD`

export function pickPlan(
  { raw }: Pick<PackTemplate, 'raw'>,
  rows: readonly ValueRow[],
): Pick<PickPlan, 'places' | 'styles' | 'cue'> {
  const tokens = recordAt(raw, 'tokens')
  const plan: Pick<PickPlan, 'places' | 'styles' | 'cue'> = { places: [], styles: [], cue: [] }
  const indices = new Map<string, number>()

  /** The value in the colour, or nothing when it holds no colour. */
  const dyed = (value: unknown, color: string): unknown => {
    // A list counts as coloured when one entry does; the others keep their values, so ['#111', 4]
    // becomes [color, 4].
    if (Array.isArray(value)) {
      const entries = value.map(entry => dyed(entry, color))
      if (entries.every(entry => entry === undefined)) return undefined
      return entries.map((entry, index) => entry ?? value[index])
    }
    if (typeof value !== 'string') return undefined
    // An unknown token reads as an empty record, whose missing value is no colour.
    const stored = value.startsWith('$') ? recordAt(tokens, value.slice(1)).value : value
    return isColor(stored) ? color : undefined
  }

  for (const { place, spot } of rows) {
    // A new place takes up its number only once a colour is found in it.
    const index = indices.get(place) ?? plan.places.length
    // Skips rather than stops, since later rows may belong to a place that has its number already.
    if (index >= PICK_LIMIT) continue
    const value = dyed(spot.value, pickColor(index))
    if (value === undefined) continue
    if (!indices.has(place)) {
      indices.set(place, index)
      plan.places.push(place)
    }
    if ('cue' in spot) plan.cue.push({ cue: spot.cue, value })
    else plan.styles.push({ part: spot.part, property: spot.property, value })
  }
  return plan
}
