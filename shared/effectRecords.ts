// How the JSON files of an effect folder are read, whoever reads them: core, page, tools and server. An effect that
// one of them takes for healthy must not be broken to another.

import { type Cue, type EffectProblem, isCue, jsonProblem } from './effectFormat'
import { asList, isRecord, type JsonRecord } from './narrow'

export type EffectFile = { value: unknown; text: string } | { problem: EffectProblem }

export function parseEffectFile(file: string, written: string): EffectFile {
  const text = written.replace(/^\ufeff/, '') // some editors begin files with a mark
  try {
    return { value: JSON.parse(text), text }
  } catch (error) {
    return { problem: jsonProblem(file, text, error) }
  }
}

/** Null for what is missing, broken or no record. */
export const recordOf = (file: EffectFile | null): JsonRecord | null =>
  file && 'value' in file && isRecord(file.value) ? file.value : null

export const recordIn = (text: string | null | undefined): JsonRecord | null =>
  recordOf(parseEffectFile('', text ?? ''))

/** What the record of content.json holds of appearances. */
export const cuesIn = (content: JsonRecord | null): Cue[] => asList(content?.cues).filter(isCue)
