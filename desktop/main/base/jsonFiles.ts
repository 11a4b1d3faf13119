import { readFileSync, renameSync, writeFileSync } from 'node:fs'

// Reading is lenient (a missing or damaged file is simply absent), writing is not: a failure reaches the caller.
export function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return null
  }
}

export const prettyJson = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`

export function writeJson(file: string, value: unknown) {
  writeFileSync(file, prettyJson(value))
}

// For files whose loss would cost the member work: a crash leaves either the old content or the new one.
export function writeAtomic(file: string, data: string | Uint8Array) {
  const partFile = `${file}.part`
  writeFileSync(partFile, data)
  renameSync(partFile, file)
}
