import { asString, isRecord, type JsonRecord } from '../../../shared/narrow'

export type AgentTask = {
  id: string
  run: string
  tool: string
  input: JsonRecord
  /** "chat:12": names the backups that take what the task changes. */
  turn: string
}
export type FileChange = {
  path: string
  change: 'created' | 'modified' | 'trashed' | 'copied' | 'moved'
  from?: string
}
export type ToolPicture = { type: string; data: string; label: string }
export type ToolAnswer = {
  ok: boolean
  text?: string
  json?: unknown
  images?: ToolPicture[]
  changes?: FileChange[]
  error?: string
}
export type LookedAt = { effect: string | null; project: string | null }

export type Tool = {
  /** The inputs that may name a place inside an effect that changes: how it was is kept first. */
  writes: readonly string[]
  /** `root` is the real path of the projects root. What this throws is told to the agent. */
  run: (root: string, task: AgentTask) => Promise<ToolAnswer>
}

/** Foreign: from the server, or from a file. */
export function taskOf(raw: unknown): AgentTask | null {
  if (!isRecord(raw) || typeof raw.id !== 'string' || typeof raw.run !== 'string') return null
  const input: JsonRecord = isRecord(raw.input) ? raw.input : {}
  return { id: raw.id, run: raw.run, tool: asString(raw.tool), input, turn: asString(raw.turn) }
}
