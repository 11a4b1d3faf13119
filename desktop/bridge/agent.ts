// The hands of the server's agent on this computer, and the effects that it makes with them.

import type { Cue } from '../../shared/effectFormat'
import type { AiPick } from '../../shared/server/aiChoices'
import type { NamesLanguage } from './account'
import { call, pushed } from './call'
import type { QueueAnswer } from './exports'

export type CommandAsk = { task: string; run: string; command: string; cwd: string }

/** `lost`: files that changed before any copy of them could be kept. The member has to hear their names. */
export type Undone = { ok: boolean; lost: string[] }

export const agentCalls = {
  agentAsks: call<() => CommandAsk[]>(),
  agentAnswer: call<(task: string, allow: boolean) => void>(),
  agentRestore: call<(path: string, message: number, turn: string) => Undone>(),
  makeEffect:
    call<
      (
        id: string,
        style: string,
        title: string,
        names: NamesLanguage,
        words: string,
        ai: AiPick | null,
      ) => QueueAnswer
    >(),
  extractVideo: call<(run: string, build: number) => { cues: Cue[] | null } | null>(),
}

export const agentPushes = {
  agentAsks: pushed<CommandAsk[]>(),
}
