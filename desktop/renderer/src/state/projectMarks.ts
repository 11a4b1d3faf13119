// What the page remembers of a project beyond its own life.
import { isNumber, isRecord } from '../../../../shared/narrow'
import type { Span } from '../../../../shared/server/finder'
import { dropKept, readKept, writeKept } from './kept'

const ovenKey = (id: string) => `lumaquill.oven.${id}`
const partKey = (id: string) => `lumaquill.part.${id}`

/** Lit while effects are made for a member who asked for them here; their end is worth a cheer. */
export const lightOven = (id: string) => writeKept(ovenKey(id), 1)
export const putOutOven = (id: string) => dropKept(ovenKey(id))
export const ovenLit = (id: string) => readKept(ovenKey(id)) === 1

/** The part of the video that the member chose: null is the whole video, undefined is never chosen. */
export function readPart(id: string): Span | null | undefined {
  const kept = readKeptText(partKey(id))
  if (kept === null) return undefined
  const part = readKept(partKey(id))
  const isPart = isRecord(part) && isNumber(part.from) && isNumber(part.to) && part.to > part.from
  return isPart ? { from: part.from as number, to: part.to as number } : null
}
export const keepPart = (id: string, part: Span | null) => writeKept(partKey(id), part)
export const dropPart = (id: string) => dropKept(partKey(id))

// The whole video is kept as null, which `readKept` cannot tell from nothing.
function readKeptText(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}
