import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type EffectFile, parseEffectFile, recordOf } from '../effectRecords'
import type { JsonRecord } from '../narrow'

/** Null when the file cannot be read. */
export function readEffectFile(folder: string, file: string): EffectFile | null {
  let text: string
  try {
    text = readFileSync(join(folder, file), 'utf8')
  } catch {
    return null
  }
  return parseEffectFile(file, text)
}

/** The record that a file holds, for those who need no reason when there is none. */
export const readRecord = (folder: string, file: string): JsonRecord | null =>
  recordOf(readEffectFile(folder, file))
