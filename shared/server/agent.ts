// The server's agent and its runs. Its tools work on the member's computer, which fetches each call and posts what
// came of it.

import type { JsonRecord } from '../narrow'

export type ChatEvent = { kind: string; text: string }
export type LiveEvent = ChatEvent & { seq: number }
export type FileChange = { path: string; change: string; from?: string }

export type AgentCalls = {
  /** `have`: the tasks that the computer works on, separated by commas. */
  'GET /api/agent/next': {
    query: { platform: string; have: string }
    answer: {
      task: { id: string; run: string; tool: string; input: JsonRecord; turn: string } | null
      runs: { run: string }[]
    }
  }
  'POST /api/agent/tasks/:task': {
    body: {
      ok: boolean
      text?: string
      json?: unknown
      images?: { type: string; data: string; label: string }[]
      changes?: FileChange[]
      error?: string
    }
  }
  'GET /api/agent/:run': {
    answer: {
      status: 'running' | 'done' | 'stopped' | 'failed'
      phase: string
      effect?: { id: string; folder: string; class?: string; words?: string }
      code?: string
      error?: string
    }
  }
  'GET /api/agent/:run/images/:number': { answer: 'file' }
  /** `after`: the number of the last live event that is known. */
  'GET /api/runs/:run': {
    query: { after: number }
    answer: { run: { state: string; kind: string }; events: ChatEvent[]; live: LiveEvent[] }
  }
  'GET /api/runs/:run/images/:number': { answer: 'file' }
  'GET /api/runs/:run/images/still/:number': { answer: 'file' }
}
