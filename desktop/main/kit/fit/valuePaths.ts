// Numbers of a template by the way to them: a part's name and the keys below its styles.

import { isRecord, type JsonRecord } from '../../../../shared/narrow'

/** Its names are joined by a character that no name holds. */
export type ValuePath = string
const JOINT = '\u0001'

export const keyOf = (path: ValuePath): string[] => path.split(JOINT)

export function stylesOf(template: JsonRecord, part: string): JsonRecord | null {
  const parts = isRecord(template.parts) ? template.parts : {}
  const found = Object.hasOwn(parts, part) ? parts[part] : null
  return isRecord(found) && isRecord(found.styles) ? found.styles : null
}

/** What holds the value, and the last key to it. */
function placeOf(template: JsonRecord, path: ValuePath): { holder: JsonRecord; key: string } | null {
  const [part = '', ...keys] = keyOf(path)
  const key = keys.pop()
  let holder: unknown = stylesOf(template, part)
  for (const step of keys) holder = Object(holder)[step]
  return key === undefined || typeof holder !== 'object' || !holder
    ? null
    : { holder: holder as JsonRecord, key }
}

export function readValue(template: JsonRecord, path: ValuePath): unknown {
  const place = placeOf(template, path)
  return place?.holder[place.key]
}

export function writeValue(template: JsonRecord, path: ValuePath, value: number) {
  const place = placeOf(template, path)
  if (!place) throw new Error('the template has no such value')
  place.holder[place.key] = value
}
