// Effects hold fonts and films of many megabytes, and every start asks whether any of them changed. So the digest of a
// large file is kept, and the file is read only once, wherever it is moved.

import { createHash } from 'node:crypto'
import { closeSync, createReadStream, openSync, readSync, type Stats, statSync } from 'node:fs'
import { asList } from '../../../../shared/narrow'
import { writeAtomic } from '../../../../shared/node/wholeFile'
import { readJson } from '../../base/jsonFiles'
import { report } from '../../base/report'

const LARGE = 256 * 1024
/** The application would stand still while such a file is read at once. */
const HUGE = 32 * 1024 * 1024
const MOST = 10_000
const SAVE_MS = 2000

/** By the file's place on the disk, its size and its time; the last used are last. */
const known = new Map<string, string>()
let saveSoon = () => {}

/** Fails when the file cannot be read. */
export function digestOf(file: string): string {
  const stats = statSync(file)
  if (stats.size < LARGE) return read(file)
  const before = known.get(keyOf(stats))
  return keep(stats, before ?? read(file), before === undefined)
}

const keyOf = ({ ino, size, mtimeMs }: Stats) => `${ino} ${size} ${mtimeMs}`

function keep(stats: Stats, digest: string, isNew: boolean): string {
  known.delete(keyOf(stats))
  known.set(keyOf(stats), digest)
  if (isNew) saveSoon()
  return digest
}

const triedAhead = new Set<string>()
export const isUnreadFilm = (stats: Stats) =>
  stats.size >= HUGE && !known.has(keyOf(stats)) && !triedAhead.has(keyOf(stats))

/** Reads a file bit by bit, so that `digestOf` knows it at once. Tried only once: what is closed to us stays so. */
export async function readAhead(file: string, stats: Stats) {
  triedAhead.add(keyOf(stats))
  const hash = createHash('sha256')
  for await (const part of createReadStream(file, { highWaterMark: block.length }))
    hash.update(part as Buffer)
  keep(stats, hash.digest('hex'), true)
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
