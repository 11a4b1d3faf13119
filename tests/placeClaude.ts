import { mkdirSync, symlinkSync } from 'node:fs'
import { join, resolve } from 'node:path'

/** Puts our stand-in where the application looks for Claude Code. */
export function placeClaude(userDataDir: string) {
  const programs = join(userDataDir, '../../.local/bin')
  mkdirSync(programs, { recursive: true })
  symlinkSync(resolve('tests/standInClaude.mjs'), join(programs, 'claude'))
}
