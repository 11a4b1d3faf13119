import { lstatSync, type Stats, statSync } from 'node:fs'

// Null for what is not there, and for what lies in a folder that may not be entered.

export const statsOf = (path: string) => statsBy(statSync, path)

/** Of a link itself, not of what it leads to. */
export const ownStatsOf = (path: string) => statsBy(lstatSync, path)

function statsBy(read: typeof statSync | typeof lstatSync, path: string): Stats | null {
  try {
    return read(path, { throwIfNoEntry: false }) ?? null
  } catch {
    return null
  }
}
