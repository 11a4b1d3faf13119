// Where Claude Code is on this computer, and the surroundings it is started in.

import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { IS_WINDOWS } from '../../../shared/node/platform'
import { childEnv } from '../base/childEnv'

/** The program, or null where it is not installed. */
export function claudeCommand(home = homedir()): string | null {
  const name = IS_WINDOWS ? 'claude.exe' : 'claude'
  const own = [join(home, '.local', 'bin', name), join(home, '.claude', 'local', name)]
  const shared = IS_WINDOWS ? [] : ['/opt/homebrew/bin/claude', '/usr/local/bin/claude']
  return [...own, ...shared].find(existsSync) ?? null
}

// It signs in by itself: a key that stands here by chance would be billed instead. The others are set inside of
// another Claude Code, which this one would take itself for a part of.
const NOT_HANDED_ON = [
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_BASE_URL',
  'CLAUDECODE',
  'CLAUDE_CODE_ENTRYPOINT',
]

export function claudeEnv(
  command: string,
  extra: Record<string, string> = {},
  env: Record<string, string | undefined> = process.env,
) {
  const path = [dirname(command), env.PATH ?? '/usr/bin:/bin'].join(delimiter)
  const all = childEnv({ PATH: path, ...extra }, env)
  return Object.fromEntries(Object.entries(all).filter(([name]) => !NOT_HANDED_ON.includes(name)))
}
