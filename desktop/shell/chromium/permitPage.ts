import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, type JsonRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { readRecord } from '../instance'

const PERMITTED = ['notifications', 'clipboard', 'cookies']
const [ALLOW, BLOCK] = [1, 2]

/**
 * Lets the page show notices, use the clipboard and store things, as if the member had said so in the browser's
 * settings. What is granted over the debugging pipe counts for the effects within the page too.
 *
 * Effects store nothing, for which browsers have the name of cookies. They have other addresses with every start, so
 * that nobody would ever find it again, and one of them could fill the disk.
 */
export function permitPage(profileDir: string, origin: string) {
  const dir = join(profileDir, 'Default')
  const file = join(dir, 'Preferences')
  const preferences = readRecord(file) ?? {}
  inner(inner(preferences, 'profile'), 'default_content_setting_values').cookies = BLOCK
  const exceptions = ['profile', 'content_settings', 'exceptions'].reduce(inner, preferences)
  for (const name of PERMITTED) inner(exceptions, name)[`${origin},*`] = { setting: ALLOW }
  mkdirSync(dir, { recursive: true })
  writeAtomic(file, JSON.stringify(preferences), { mode: 0o600 })
  // Here lies what effects of earlier versions left. The page's own storage has another place.
  rmSync(join(dir, 'WebStorage'), { recursive: true, force: true })
}

function inner(record: JsonRecord, name: string): JsonRecord {
  const found = record[name]
  if (isRecord(found)) return found
  const made: JsonRecord = {}
  record[name] = made
  return made
}
