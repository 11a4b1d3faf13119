// Effects hold fonts and films of many megabytes, and every start asks whether any of them changed. So the digest of a
// large file is kept, and the file is read only once, wherever it is moved.

import { createHash } from 'node:crypto'
import { closeSync, openSync, readSync, statSync } from 'node:fs'
import { asList } from '../../../../shared/narrow'
import { writeAtomic } from '../../../../shared/node/wholeFile'
import { readJson } from '../../base/jsonFiles'
import { report } from '../../base/report'

const LARGE = 256 * 1024
const MOST = 10_000
const SAVE_MS = 2000

/** By the file's place on the disk, its size and its time; the last used are last. */
const known = new Map<string, string>()
let saveSoon = () => {}

/** Fails when the file cannot be read. */
export function digestOf(file: string): string {
  const { ino, size, mtimeMs } = statSync(file)
  if (size < LARGE) return read(file)
  const key = `${ino} ${size} ${mtimeMs}`
  const before = known.get(key)
  const digest = before ?? read(file)
  known.delete(key)
  known.set(key, digest)
  if (!before) saveSoon()
  return digest
}

const block = Buffer.alloc(1024 * 1024)

function read(file: string): string {
  const hash = createHash('sha256')
  const opened = openSync(file, 'r')
  const next = () => readSync(opened, block, 0, block.length, null)
  try {
    for (let length = next(); length > 0; length = next()) hash.update(block.subarray(0, length))
  } finally {
    closeSync(opened)
  }
  return hash.digest('hex')
}

/** Keeps what is known in this file, from start to start. Answers how to end that. */
export function keepDigests(memory: string): () => void {
  for (const entry of asList(readJson(memory))) {
    const [key, digest] = asList(entry)
    if (typeof key === 'string' && typeof digest === 'string') known.set(key, digest)
  }
  let timer: NodeJS.Timeout | null = null
  function save() {
    timer = null
    try {
      writeAtomic(memory, JSON.stringify([...known].slice(-MOST)))
    } catch (error) {
      report('Keeping the digests of effect files', error) // they are read again
    }
  }
  saveSoon = () => {
    timer ??= setTimeout(save, SAVE_MS).unref()
  }
  return () => {
    saveSoon = () => {}
    if (!timer) return
    clearTimeout(timer)
    save()
  }
}
