// Which copy of the application runs, and what follows from it.

import { join } from 'node:path'

export type AppKind = 'dev' | 'release' | 'local'
type App = { name: string; packaged: boolean }
type Env = Record<string, string | undefined>

// Packaged copies are built with the address of the service that they belong to.
const PRODUCTION_SERVER = 'https://lumaquill.example'
const DEVELOPMENT_SERVER = 'http://127.0.0.1:8800'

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

/** 1.4.0 is shown as 1.4; everything else as it is. */
export const shortVersion = (version: string) => version.replace(/^(\d+\.\d+)\.0$/, '$1')
