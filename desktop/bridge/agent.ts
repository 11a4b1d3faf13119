// The hands of the server's agent on this computer, and the effects that it makes with them.

import type { Cue } from '../../shared/effectFormat'
import type { NamesLanguage } from './account'
import type { AiPick } from './ai'
import { call, pushed } from './call'
import type { QueueAnswer } from './exports'

export type CommandAsk = { task: string; run: string; command: string; cwd: string }

export const agentCalls = {
  agentAsks: call<() => CommandAsk[]>(),
  agentAnswer: call<(task: string, allow: boolean) => void>(),
  agentRestore: call<(path: string, message: number, turn: string) => boolean>(),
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
