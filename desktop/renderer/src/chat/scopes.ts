// What a conversation is about, and how anything on the page says something in it.
import type { AiPick } from '../../../../shared/server/aiChoices'
import type { ChatChip, Said } from '../../../../shared/server/chat'
import { pathTo } from '../../../../shared/server/pathTo'
import type { Project } from '../../../../shared/server/projects'
import { api } from '../state/api'
import { setState } from '../state/appState'
import { langNow } from '../state/lang'
import { onForgotten } from '../state/member'

export type ChatScope = {
  key: string
  /** Under which address the server keeps the conversation. */
  chat: { about: 'projects' | 'packs'; id: string }
  /** Why nothing can be said yet, by its word. */
  notReady: 'chatNeedsResult' | 'chatPackNotHere' | null
  /** What the agent looks at first. */
  focus: { folder?: string; type?: string | null }
  name?: string
}

export const projectScope = ({
  id,
  status,
  hasResult,
}: Pick<Project, 'id' | 'status' | 'hasResult'>): ChatScope => ({
  key: `project:${id}`,
  chat: { about: 'projects', id },
  notReady: status === 'done' && hasResult ? null : 'chatNeedsResult',
  focus: {},
})

type PackPlace = { name: string; group?: string | null }
export function packScope(
  item: PackPlace & { id: string; installed: boolean; local?: (PackPlace & { legacy: boolean }) | null },
  type: string | null,
): ChatScope {
  const { name, group } = item.local ?? item
  return {
    key: `pack:${item.id}`,
    chat: { about: 'packs', id: item.id },
    notReady: item.installed && !item.local?.legacy ? null : 'chatPackNotHere',
    focus: { folder: `Effects/${group ? `${group}/` : ''}${name}`, type },
    name,
  }
}

const MAX_LABEL = 120
const MAX_TEXT = 4000

/** A message as the server takes it. */
export const agentBody = (
  scope: ChatScope,
  text: string,
  chips: readonly ChatChip[],
  more: Pick<Said, 'ai' | 'images' | 'session'>,
): Said => ({
  text,
  chips: chips.map(({ kind, id, label }) => ({ kind, id, label })),
  agent: 1,
  names: langNow(),
  focus: {
    ...scope.focus,
    locations: chips.flatMap(({ kind, label, text }) =>
      kind === 'location' && text
        ? [{ label: label.slice(0, MAX_LABEL), text: text.slice(0, MAX_TEXT) }]
        : [],
    ),
  },
  ...(scope.name && { name: scope.name }),
  ...more,
})

/** The chat that the member began anew, by scope; without one the newest counts. */
export const started = new Map<string, number>()
/** Conversations on show, which read again when something was said in them from elsewhere. */
const readers = new Map<string, Set<() => void>>()
onForgotten(() => started.clear())

export function onSaid(key: string, read: () => void) {
  const reading = readers.get(key) ?? new Set()
  readers.set(key, reading.add(read))
  return () => void reading.delete(read)
}

/** Fails with the server's refusal. */
export async function sendToChat(scope: ChatScope, text: string, ai?: AiPick | null) {
  const session = started.get(scope.key)
  await api(
    'POST',
    pathTo('/api/:about/:id/chat', scope.chat),
    agentBody(scope, text, [], { ...(ai && { ai }), ...(session && { session }) }),
  )
  setState({ chatOpen: true })
  for (const read of readers.get(scope.key) ?? []) read()
}
