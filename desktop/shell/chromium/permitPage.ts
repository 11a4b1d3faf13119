import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isRecord, type JsonRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { readRecord } from '../instance'

const PERMITTED = ['notifications', 'clipboard']

/**
 * Lets the page show notices and use the clipboard, as if the member had said so in the browser's settings. What is
 * granted over the debugging pipe counts for the effects within the page too.
 */
export function permitPage(profileDir: string, origin: string) {
  const file = join(profileDir, 'Default', 'Preferences')
  const preferences = readRecord(file) ?? {}
  const exceptions = ['profile', 'content_settings', 'exceptions'].reduce(inner, preferences)
  for (const name of PERMITTED) inner(exceptions, name)[`${origin},*`] = { setting: 1 }
  mkdirSync(dirname(file), { recursive: true })
  writeAtomic(file, JSON.stringify(preferences), { mode: 0o600 })
}

function inner(record: JsonRecord, name: string): JsonRecord {
  const found = record[name]
  if (isRecord(found)) return found
  const made: JsonRecord = {}
  record[name] = made
  return made
}
