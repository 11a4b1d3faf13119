// Which copy of the application runs, and what follows from it.

import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

export type AppKind = 'dev' | 'release' | 'local'
type App = { name: string; packaged: boolean }
type Env = Record<string, string | undefined>

// Packaged copies are built with the address of the service that they belong to.
const PRODUCTION_SERVER = 'https://lumaquill.example'
const DEVELOPMENT_SERVER = 'http://127.0.0.1:8800'

/** What was written into an installed copy when it was put together; a copy that runs from its source has none. */
export type CopyFacts = {
  name: string
  version: string
  /** The public half of the key that newer releases are signed with. */
  releaseKey?: string
}
export const COPY_FACTS = 'copy.json'

export function copyFacts(appDir: string): CopyFacts | null {
  const file = join(appDir, COPY_FACTS)
  return existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as CopyFacts) : null
}

export function appKind({ name, packaged }: App): AppKind {
  if (!packaged) return 'local'
  return name === 'Lumaquill Dev' ? 'dev' : 'release'
}

export const LINK_SCHEMES: Record<AppKind, string> = {
  release: 'lumaquill',
  dev: 'lumaquill-dev',
  local: 'lumaquill-local',
}

export function userDataDir({ name, packaged }: App, appDataDir: string, env: Env): string {
  if (packaged) return join(appDataDir, name)
  const chosen = env.LUMAQUILL_USER_DATA ?? ''
  return join(appDataDir, /^[\w -]{1,60}$/.test(chosen) ? chosen : 'Lumaquill Local')
}

export function serverAddress({ packaged }: App, env: Env): string {
  const address = env.LUMAQUILL_SERVER || (packaged ? PRODUCTION_SERVER : DEVELOPMENT_SERVER)
  return address.replace(/\/+$/, '')
}
