// Which numbers of a template the fit may move, and by how much at a time.

import { isNumber, isRecord, type JsonRecord } from '../../../../shared/narrow'
import type { Drawing } from './cuePage'
import { keyOf, readValue, stylesOf, type ValuePath } from './valuePaths'

export type FitValue = {
  path: ValuePath
  /** As the template has it. */
  start: number
  step: number
  /** The frames that are drawn with it. */
  frames: number[]
}

/** These say nothing about where something lies. */
const SKIP = /seed|chance|probab|random|opacity|fps|duration/i
/** Counted in frames: there is nothing between two of them. */
const DISCRETE = /(^|-)frames?(-|$)/i
const FRAME_UNIT = /^(帧|frames?)$/

/**
 * `smooth` can take any value, `whole` only whole ones. `off` holds the frames to mend: what none of them is drawn with
 * stays as it is.
 */
export function fittedValues(
  template: JsonRecord,
  drawings: ReadonlyMap<number, Drawing>,
  { off, perPixel }: { off: ReadonlySet<number>; perPixel: number },
): { smooth: FitValue[]; whole: FitValue[] } {
  const readers = new Map<ValuePath, number[]>()
  for (const [frame, { reads }] of drawings) {
    if ('failed' in reads) continue
    for (const path of reads) readers.set(path, [...(readers.get(path) ?? []), frame])
  }
  const smooth: FitValue[] = []
  const whole: FitValue[] = []
  for (const [path, frames] of readers) {
    const [part = '', property = ''] = keyOf(path)
    const start = readValue(template, path)
    const styles = stylesOf(template, part) ?? {}
    const isPlaced = 'font-family' in styles || 'background' in styles
    if (!isNumber(start) || !isPlaced || SKIP.test(property)) continue
    if (!frames.some(frame => off.has(frame))) continue
    const unit = unitOf(template, property)
    const value = { path, start, frames, step: stepOf(start, unit, perPixel) }
    if (!DISCRETE.test(property) && !FRAME_UNIT.test(unit)) smooth.push(value)
    else if (Number.isInteger(start)) whole.push(value)
  }
  return { smooth, whole }
}

function unitOf({ properties }: JsonRecord, property: string): string {
  const known = isRecord(properties) && Object.hasOwn(properties, property) ? properties[property] : null
  return isRecord(known) && typeof known.unit === 'string' ? known.unit : ''
}

/** A step that can be seen in a small drawing, of which one pixel stands for `perPixel` of the canvas. */
export function stepOf(value: number, unit: string, perPixel: number): number {
  const size = Math.abs(value)
  if (unit === 'px' || size >= 10) return Math.max(2, perPixel)
  if (/倍字号|em|font size/.test(unit)) return 0.004
  return size <= 4 ? 0.01 : 0.5
}

/** As it is written into the template, or null for a change that cannot be seen. */
export function roundedChange({ start, step }: FitValue, value: number): number | null {
  const digits = step < 0.1 ? 4 : step < 1 ? 2 : 1
  const rounded = Math.round(value * 10 ** digits) / 10 ** digits
  return Math.abs(rounded - start) < step / 10 ? null : rounded
}
