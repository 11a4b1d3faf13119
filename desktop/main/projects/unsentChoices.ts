// Dabcast choices until the server has them. The page could keep them itself, but its browser writes to the disk only
// seconds later, and the computer may stop before.

import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import type { Choices } from '../../../shared/server/projects'
import { readJson } from '../base/jsonFiles'

const fileIn = (workDir: string) => join(workDir, 'unsent-choices.json')

export function readUnsentChoices(workDir: string): Choices | null {
  const kept = readJson(fileIn(workDir))
  return isRecord(kept) && isRecord(kept.lines) ? (kept as Choices) : null
}

export function keepUnsentChoices(workDir: string, choices: unknown) {
  if (!isRecord(choices)) return rmSync(fileIn(workDir), { force: true })
  mkdirSync(workDir, { recursive: true })
  writeAtomic(fileIn(workDir), JSON.stringify(choices), { flush: true })
}
