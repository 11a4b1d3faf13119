import { readFileSync } from 'node:fs'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { reportUnless } from './report'

// Reading is lenient (a missing or damaged file is simply absent), writing is not: a failure reaches the caller.
export function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch (error) {
    reportUnless('gone', 'Reading a record', error)
    return null
  }
}

export const prettyJson = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`

/** For what the member made: whole or not at all, also when the power goes. */
export const writeJson = (file: string, value: unknown) =>
  writeAtomic(file, prettyJson(value), { flush: true })
