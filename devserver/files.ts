// Everything the server remembers lies in JSON files below one data folder. Records are read once and kept in
// memory; every change is on disk, whole, before the answer that reports it goes out.

import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

export function readJson(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8'))
  } catch {
    return undefined
  }
}

export function writeJson(path: string, value: unknown) {
  const partPath = `${path}.part`
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(partPath, JSON.stringify(value))
  renameSync(partPath, path)
}

/** One value in one file. Change it in place (or replace it), then `save`. */
export type Kept<T> = { value: T; save: () => void }

export function openKept<T>(path: string, first: T): Kept<T> {
  const kept: Kept<T> = {
    value: (readJson(path) as T | undefined) ?? first,
    save: () => writeJson(path, kept.value),
  }
  return kept
}

/** A folder with one file a record, for subjects whose records are many or large. */
export type Records<T> = {
  get: (id: string) => T | undefined
  all: () => T[]
  put: (record: T) => T
  remove: (id: string) => void
}

export function openRecords<T extends { id: string }>(dir: string): Records<T> {
  mkdirSync(dir, { recursive: true })
  const records = new Map<string, T>()
  for (const name of readdirSync(dir)) {
    const record = name.endsWith('.json') ? (readJson(join(dir, name)) as T | undefined) : undefined
    if (record?.id) records.set(record.id, record)
  }
  const fileOf = (id: string) => join(dir, `${encodeURIComponent(id)}.json`)
  return {
    get: id => records.get(id),
    all: () => [...records.values()],
    put: record => {
      records.set(record.id, record)
      writeJson(fileOf(record.id), record)
      return record
    },
    remove: id => {
      records.delete(id)
      rmSync(fileOf(id), { force: true })
    },
  }
}

/**
 * Whole numbers that rise strictly and follow the clock in milliseconds. Computers keep folders under such numbers
 * for ever, so they must not start again: not after a restart, not after the data folder was emptied.
 */
export type Rising = () => number

export function openRising(path: string, now = Date.now): Rising {
  const last = openKept(path, 0)
  return () => {
    last.value = Math.max(now(), last.value + 1)
    last.save()
    return last.value
  }
}
