import { randomBytes } from 'node:crypto'
import { linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isRecord, type JsonRecord } from '../../shared/narrow'

// One running copy for each user-data folder. The copy that runs is the one named in running.json which also answers
// with the key written there: a file left by a crash names nobody, and whoever took over its port does not know the key.

export type Running = { pid: number; port: number; key: string }
type HandedOver = 'taken' | 'ending' | 'nobody'

const fileOf = (userDataDir: string) => join(userDataDir, 'running.json')

export function readRunning(userDataDir: string): Running | null {
  const running = readRecord(fileOf(userDataDir))
  return typeof running?.port === 'number' ? (running as Running) : null
}

export function readRecord(file: string): JsonRecord | null {
  try {
    const value: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isRecord(value) ? value : null
  } catch {
    return null
  }
}

/** Null when another copy runs and took the arguments; it may have something to tell. */
export async function claimInstance(options: {
  userDataDir: string
  args: string[]
  port: number
  tell: (text: string) => void
}): Promise<Running | null> {
  const { userDataDir, port } = options
  const file = fileOf(userDataDir)
  mkdirSync(userDataDir, { recursive: true, mode: 0o700 })
  const own: Running = { pid: process.pid, port, key: randomBytes(24).toString('hex') }
  const ownFile = `${file}.${own.key.slice(0, 8)}`
  writeFileSync(ownFile, JSON.stringify(own), { mode: 0o600 })
  try {
    for (;;) {
      try {
        linkSync(ownFile, file) // unlike a plain write, only one can succeed, and the file is never half there
        return own
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      }
      const other = readRunning(userDataDir)
      const answer = other ? await handOver(other, options.args, options.tell) : 'nobody'
      if (answer === 'taken') return null
      if (answer === 'ending') await wait(100)
      else removeStale(file, other)
    }
  } finally {
    rmSync(ownFile, { force: true })
  }
}

export function leaveInstance(userDataDir: string, own: Running) {
  if (readRunning(userDataDir)?.key === own.key) rmSync(fileOf(userDataDir), { force: true })
}

async function handOver(other: Running, args: string[], tell: (text: string) => void): Promise<HandedOver> {
  try {
    const response = await fetch(`http://127.0.0.1:${other.port}/start`, {
      method: 'POST',
      headers: { authorization: other.key },
      body: JSON.stringify(args),
      signal: AbortSignal.timeout(10_000),
    })
    const answer: unknown = response.ok ? await response.json() : null
    if (!isRecord(answer)) return 'nobody'
    if (answer.ending) return 'ending'
    if (typeof answer.text === 'string') tell(answer.text)
    return 'taken'
  } catch (error) {
    if ((error as Error).name !== 'TimeoutError' || !isAlive(other.pid)) return 'nobody'
    tell(`Lumaquill runs already but does not answer (process ${other.pid}).`)
    return 'taken'
  }
}

function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

// Two starts may find the same stale file: the slower one must not remove what the faster has written since.
function removeStale(file: string, stale: Running | null) {
  const aside = `${file}.old-${randomBytes(4).toString('hex')}`
  try {
    renameSync(file, aside)
  } catch {
    return // gone already
  }
  const moved = readRecord(aside)
  if (moved && moved.key !== stale?.key) {
    try {
      linkSync(aside, file)
    } catch {
      // A third start holds the place now.
    }
  }
  rmSync(aside, { force: true })
}
