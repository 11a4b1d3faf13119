// The words of an element's effect, as one text to type in.
import type { Cue } from '../../../../../shared/effectFormat'
import { asString, isRecord } from '../../../../../shared/narrow'

/** Null for a cue whose words cannot be changed yet. */
export const wordsOf = (cue: Cue | null): string | null =>
  Array.isArray(cue?.lines) ? cue.lines.map(textOf).join('\n') : null
const textOf = (line: unknown) => asString(isRecord(line) ? line.text : line)

/** The element's words as the finder read them. */
export const foundWords = (text: string) =>
  text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)
    .join('\n')

/** The cue keeps its lines: those that were typed beyond them go on in the last one. */
export function withWords(cue: Cue, text: string): Cue {
  const lines = Array.isArray(cue.lines) ? cue.lines : []
  const typed = text.split('\n').map(line => line.trim())

  const last = lines.length - 1
  return {
    ...cue,
    lines: lines.map((line, index) => ({
      ...(isRecord(line) && line),
      text: index === last ? typed.slice(index).join(' ').trim() : (typed[index] ?? ''),
    })),
  }
}
