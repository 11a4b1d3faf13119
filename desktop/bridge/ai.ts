// Which AI works for the member: the one picked for a run, and the member's own on this computer.

import { call, pushed } from './call'

export type LocalAiState = { on: boolean; installed: boolean; ready: boolean }

export const aiCalls = {
  localAi: call<() => LocalAiState | null>(),
  setLocalAi: call<(on: boolean) => LocalAiState | null>(),
  localMakeReady: call<() => boolean>(),
}

export const aiPushes = {
  localAiChanged: pushed<void>(),
}
