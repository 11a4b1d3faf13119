// Files appear whole or not at all. What is not finished has the name of what it will be with ".part" added: whoever
// lists files knows leftovers of a crash by it, and the next write replaces them.

import { chmodSync, mkdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'

export const unfinished = (path: string) => `${path}.part`
export const isUnfinished = (name: string) => name.endsWith('.part')

/**
 * A failure reaches the caller and leaves the old content. With `flush` the new one survives a power cut too; that
 * takes time, and is for what would cost the member work.
 */
export function writeAtomic(
  file: string,
  data: string | Uint8Array,
  { flush = false, mode }: { flush?: boolean; mode?: number } = {},
) {
  const partFile = unfinished(file)
  // What lies there may be a link, and a write would follow it into somebody else's file.
  rmSync(partFile, { force: true })
  try {
    writeFileSync(partFile, data, { flush, mode, flag: 'wx' })
    const before = statSync(file, { throwIfNoEntry: false })
    if (before) chmodSync(partFile, before.mode & 0o7777) // a script stays one that can be run
    renameSync(partFile, file)
  } catch (error) {
    rmSync(partFile, { force: true })
    throw error
  }
}

/** For files that take a while. `write` has to name the format to programs that tell it by a file's ending. */
export async function wholeFile(
  file: string,
  write: (partFile: string) => Promise<unknown>,
): Promise<string> {
  const partFile = unfinished(file)
  mkdirSync(dirname(file), { recursive: true })
  await rm(partFile, { force: true })
  try {
    await write(partFile)
    await rename(partFile, file)
    return file
  } finally {
    await rm(partFile, { force: true })
  }
}
