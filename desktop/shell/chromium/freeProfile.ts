import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, readlinkSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'

/**
 * Readies a profile that a crashed run may have left locked. Its browser ends by itself soon after the core; only
 * then may another one write the same storage. The caller holds the user-data folder, so no other run uses it.
 */
export async function freeProfile(profileDir: string) {
  mkdirSync(profileDir, { recursive: true, mode: 0o700 })
  if (process.platform === 'win32') return // the lock is an open file there and ends with its process
  const lock = join(profileDir, 'SingletonLock')
  const pid = Number(readLink(lock)?.split('-').at(-1))
  for (let tries = 0; pid && holdsProfile(pid, profileDir); tries++) {
    if (tries === 30) process.kill(pid, 'SIGKILL')
    await wait(100)
  }
  for (const name of ['SingletonLock', 'SingletonCookie', 'SingletonSocket'])
    rmSync(join(profileDir, name), { force: true })
}

function readLink(path: string): string | null {
  try {
    return readlinkSync(path)
  } catch {
    return null
  }
}

function holdsProfile(pid: number, profileDir: string): boolean {
  try {
    const args =
      process.platform === 'linux'
        ? readFileSync(`/proc/${pid}/cmdline`, 'utf8')
        : execFileSync('ps', ['-o', 'args=', '-ww', '-p', String(pid)], { encoding: 'utf8' })
    return args.includes(profileDir)
  } catch {
    return false // no such process
  }
}
