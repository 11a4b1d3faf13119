// Which style draws each line, as far as the member has chosen. The page shows a choice at once; the server is told
// behind it.
import { isRecord } from '../../../../../shared/narrow'
import { pathTo } from '../../../../../shared/server/pathTo'
import type { Choices } from '../../../../../shared/server/projects'
import { ApiError, api } from '../../state/api'
import { bridge } from '../../state/bridge'
import { createStore } from '../../state/createStore'
import { onBack, onForgotten } from '../../state/member'
import { rememberChoices } from '../result/readResult'
import { type Latest, latest, type Sent } from './latest'

export const choicesOf = (value: unknown): Choices => ({
  regular: isRecord(value) && typeof value.regular === 'string' ? value.regular : null,
  lines: isRecord(value) && isRecord(value.lines) ? (value.lines as Choices['lines']) : {},
})

const senders = new Map<string, Latest<Choices>>()
const puts = new Map<string, { count: number; choices: Choices }>()
const store = createStore({ turn: 0 })
onBack(() => {
  for (const { flush } of senders.values()) flush()
})
onForgotten(() => {
  senders.clear()
  puts.clear()
})

async function send(id: string, choices: Choices): Promise<Sent> {
  try {
    await api('PATCH', pathTo('/api/projects/:id/choices', { id }), choices)
    return 'saved'
  } catch (error) {
    return error instanceof ApiError && error.status >= 400 && error.status < 500 ? 'refused' : 'lost'
  }
}

/** The window may close while the server does not answer, and the computer stop. */
function keepUnsent(id: string, choices: Choices | null) {
  bridge()
    .keepUnsentChoices(id, choices)
    .catch(() => {}) // they are sent all the same
}

export function saveChoices(id: string, choices: Choices) {
  rememberChoices(id, choices)
  puts.set(id, { count: (puts.get(id)?.count ?? 0) + 1, choices })
  const sender: Latest<Choices> =
    senders.get(id) ??
    latest<Choices>(
      value => send(id, value),
      () => {
        if (!sender.isWaiting()) keepUnsent(id, null)
        store.set(({ turn }) => ({ turn: turn + 1 }))
      },
    )
  senders.set(id, sender)
  keepUnsent(id, choices)
  sender.put(choices)
}

/**
 * Called when the server is asked for a project. With its answer, tells the choices that this cannot know of: those of
 * since then, or on their way at either moment.
 */
export async function choicesSince(id: string): Promise<() => Choices | undefined> {
  const left = senders.has(id)
    ? null
    : await bridge()
        .unsentChoices(id)
        .catch(() => null)
  if (left && !senders.has(id)) saveChoices(id, left)
  const isWaiting = () => senders.get(id)?.isWaiting() ?? false
  const count = puts.get(id)?.count
  const wasWaiting = isWaiting()
  return () => {
    const put = puts.get(id)
    return put?.count !== count || wasWaiting || isWaiting() ? put?.choices : undefined
  }
}

export function useChoicesTrouble(id: string): 'retrying' | 'refused' | null {
  store.use()
  const sender = senders.get(id)
  if (!sender?.hasFailed()) return null
  return sender.isWaiting() ? 'retrying' : 'refused'
}
