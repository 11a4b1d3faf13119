import { type Stats, statSync } from 'node:fs'

/** Null for what is not there, and for what lies in a folder that may not be entered. */
export function statsOf(file: string): Stats | null {
  try {
    return statSync(file, { throwIfNoEntry: false }) ?? null
  } catch {
    return null
  }
}
