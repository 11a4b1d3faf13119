// Words typed into a picture's element until they are saved, by its effect. A save may fail, and the window may close.
import { isRecord } from '../../../../../shared/narrow'
import { KEPT, readKept, writeKept } from '../../state/kept'

function all(): Record<string, unknown> {
  const kept = readKept(KEPT.elementWords)
  return isRecord(kept) ? kept : {}
}

export function unsavedWords(effect: string): string | null {
  const text = all()[effect]
  return typeof text === 'string' ? text : null
}

export const keepWords = (effect: string, text: string) =>
  writeKept(KEPT.elementWords, { ...all(), [effect]: text })

export function dropWords(effect: string) {
  const { [effect]: dropped, ...others } = all()
  if (dropped !== undefined) writeKept(KEPT.elementWords, others)
}
