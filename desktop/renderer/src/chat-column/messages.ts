// Conversations and runs as the server tells them.
import type { RecorderWords } from '../../../../kits/chat-view/turnRecorder'
import type { AgentFacts, ChatMessage } from '../../../../shared/server/chat'
import { langNow } from '../state/lang'
import { failureText, stringsFor } from '../words/useStrings'

export const commandCount = ({ commands }: AgentFacts) =>
  Array.isArray(commands) ? commands.length : (commands ?? 0)
export const isRunning = ({ role, status }: ChatMessage) => role === 'user' && status === 'running'

const live = () => stringsFor(langNow()).chatLive
/** They follow the language by themselves, so that rows need not be folded anew for it. */
export const recorderWords: RecorderWords = {
  rowTitle: kind => (live().rows as Record<string, string>)[kind] ?? kind,
  stepTitle: () => live().step,
  retrying: ({ attempt, seconds }) => live().retrying(attempt, seconds),
  retried: attempts => live().retried(attempts),
}

/** What a failure that streams in is called. */
export const failureWords = (code: string) =>
  failureText(langNow(), code, null, stringsFor(langNow()).chatFailed)

/**
 * The new record with everything of the old one in it that has not changed. A conversation is read over and over while
 * an answer is written, and only what is news may be drawn again.
 */
export function withOld<Value>(after: Value, before: unknown): Value {
  if (after === before || typeof after !== 'object' || after === null) return after
  if (typeof before !== 'object' || before === null || Array.isArray(after) !== Array.isArray(before))
    return after
  const old = before as Record<string, unknown>
  const keys = Object.keys(after)
  let isSame = keys.length === Object.keys(old).length
  const merged = (Array.isArray(after) ? [] : {}) as Record<string, unknown>
  for (const key of keys) {
    merged[key] = withOld((after as Record<string, unknown>)[key], old[key])
    if (merged[key] !== old[key] || !(key in old)) isSame = false
  }
  return (isSame ? before : merged) as Value
}
