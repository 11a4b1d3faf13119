// The conversations about projects and effects.

import type { Language } from '../vocabulary'
import type { ChatEvent, FileChange, LiveEvent } from './agent'
import type { AiPick } from './aiChoices'
import type { Span } from './finder'

/** What a message points at. */
export type ChatChip = {
  kind: 'location' | 'line' | 'regular' | 'style' | 'element'
  id: string
  label: string
  text?: string
}
export type AgentFacts = {
  /** The name under which the member's computer keeps what the turn changed. */
  turn?: string
  /** The member took it back, and the files still have to be. */
  restore?: boolean
  attached?: { id: string; name: string }[]
  canUndo?: boolean
  changes?: FileChange[]
  /** How many, or which. */
  commands?: number | string[]
  /** Earlier tries of the same message. */
  tries?: string[]
  events?: ChatEvent[]
  /** The events are not all there. */
  cut?: boolean
  run?: string
  end?: string
  effect?: { id: string; folder: string }
}
export type ChatMessage = {
  id: number
  role: 'user' | 'ai'
  text: string
  chips?: ChatChip[]
  status: string
  live?: { run: string; events: LiveEvent[] }
  endReason?: 'stopped' | 'lost'
  errorCode?: string
  error?: string
  credits?: number
  canUndo?: boolean
  undone?: boolean
  agent?: AgentFacts
}

/** What a member says. */
export type Said = {
  text: string
  chips: Pick<ChatChip, 'kind' | 'id' | 'label'>[]
  agent: 1
  names: Language
  /** What the agent looks at first. */
  focus: { folder?: string; type?: string | null; locations: { label: string; text: string }[] }
  /** The effect's, in a conversation about one. */
  name?: string
  ai?: AiPick | null
  images?: { type: string; data: string; name: string }[]
  session?: number
}
/** Makes an effect of a style of the project's result. */
type MakeWish = {
  text: string
  agent: 1
  preset: 'make-effect'
  kit: 1
  /** The AI on the member's computer shall make it. */
  local: boolean
  style: string
  names: Language
  video: object
  spans: Span[]
  ai?: AiPick
  /** The application's task, and the effect's number in it. */
  task?: string
  part?: number
}

/** `:about` is "projects" or "packs". */
export type ChatCalls = {
  /** Without a `session` the newest; `after` as of a run. */
  'GET /api/:about/:id/chat': {
    query: { session?: number; after?: number }
    answer: { session: number; latest: number; messages: ChatMessage[] }
  }
  'POST /api/:about/:id/chat': { body: Said | MakeWish; answer: { message: { id: number; run: string } } }
  'POST /api/:about/:id/chat/:message/stop': object
  'POST /api/:about/:id/chat/:message/retry': object
  /** Answers the turn whose files the member's computer shall put back. */
  'POST /api/:about/:id/chat/:message/undo': { answer: { restore: { turn: string } } }
  'POST /api/:about/:id/chat/:message/restored': object
  'GET /api/chat/images/:image': { answer: 'file' }
}
