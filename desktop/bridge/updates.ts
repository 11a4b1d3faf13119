// New versions of the application, from the server or built from its source.

import { call, pushed } from './call'

export type OnlineUpdateStatus =
  | { kind: 'idle' }
  | { kind: 'downloading'; version: string; percent: number | null }
  | { kind: 'ready'; version: string }
  | { kind: 'manual'; version: string }
  | { kind: 'failed'; version: string; message: string }
export type UpdateCheckResult =
  | { kind: 'status'; status: OnlineUpdateStatus }
  | { kind: 'latest'; version: string }
  | { kind: 'available'; version: string; canInstall: boolean }
  | { kind: 'failed'; message: string }
export type SelfBuildState = {
  notice: 'rebuild' | null
  running: boolean
  changes: string[]
  server: { changes: string[]; unknown: boolean } | null
  step: 'rebuild' | 'deploy' | null
  /** `merge`: nothing failed, but what others sent in does not fit the commits here and is left out. */
  error: { step: 'deploy' | 'rebuild' | 'merge'; text: string } | null
}

export const updateCalls = {
  updateStatus: call<() => OnlineUpdateStatus>(),
  installUpdate: call<() => void>(),
  checkUpdate: call<() => UpdateCheckResult>(),
  openUpdateDownload: call<() => void>(),
  sourceUpdateStatus: call<() => SelfBuildState>(),
  runSourceUpdate: call<() => void>(),
}

export const updatePushes = {
  updateChanged: pushed<void>(),
  updateRequired: pushed<void>(),
}
