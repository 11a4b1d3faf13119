// One conversation: read from the server, and followed event by event while the agent works in it.
import { AgentRecorder, type Facts } from '../../../../kits/chat-view/agentRecorder'
import type { TurnView } from '../../../../kits/chat-view/turnRows'
import type { LiveEvent } from '../../../../shared/server/agent'
import type { ChatMessage } from '../../../../shared/server/chat'
import { pathTo } from '../../../../shared/server/pathTo'
import type { TalkNews } from '../../../bridge/account'
import { type ChatScope, onSaid } from '../chat/scopes'
import { answered } from '../state/api'
import { bridge } from '../state/bridge'
import { createStore } from '../state/createStore'
import { langNow } from '../state/lang'
import { onBack, onForgotten } from '../state/member'
import { stringsFor } from '../words/useStrings'
import { failureWords, isRunning, recorderWords, withOld } from './messages'

/** Between two reads: while events stream in, and while only the end is waited for. */
const LIVE_POLL_MS = 400
const POLL_MS = 1500

export type LiveView = { message: number; run: string; view: TurnView; facts: Facts }
type ThreadState = {
  messages: readonly ChatMessage[]
  /** The chat on show and the newest one, once known. */
  session: number | null
  latest: number | null
  live: LiveView | null
}
/** The messages of a talk by their marks, in their order. */
type Known = ReadonlyMap<string, ChatMessage>
type Follower = { message: number; run: string; after: number; recorder: AgentRecorder }

/** A new word changes `live` alone, so that nothing else is drawn again for it. */
const withoutLive = ({ live: _live, ...message }: ChatMessage): ChatMessage => message

/** What was read last, so that a conversation opened again shows at once. */
const seen = new Map<string, Known>()
onForgotten(() => seen.clear())

export const threadKey = (scope: ChatScope, session: number | null) => `${scope.key}#${session ?? 'latest'}`

export type Thread = ReturnType<typeof createThread>

export function createThread(
  scope: ChatScope,
  session: number | null,
  /** Told when files of an undone turn cannot be put back, or not all of them. */
  onRestored: (undone: { ok: boolean; lost: string[] }) => void,
) {
  const key = threadKey(scope, session)
  let known: Known = seen.get(key) ?? new Map()
  const store = createStore<ThreadState>({
    messages: [...known.values()].map(withoutLive),
    session: null,
    latest: null,
    live: null,
  })
  let follower: Follower | null = null
  let isOpen = false
  let reads = 0
  /** The newest read that has come back. */
  let newestRead = 0
  /** Something was done in the conversation, and no read has told yet what came of it. */
  let isNews = false
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Put back, or tried: a failure is tried again when the conversation is opened again, not at every read. */
  const restored = new Set<number>()

  async function restore(message: number, turn: string) {
    if (restored.has(message)) return
    restored.add(message)
    onRestored(
      await bridge()
        .agentRestore(pathTo('/api/:about/:id/chat', scope.chat), message, turn)
        .catch(() => ({ ok: false, lost: [] })),
    )
  }

  function follow(messages: readonly ChatMessage[]) {
    const running = messages.find(message => isRunning(message) && message.live)
    if (!running?.live) {
      follower = null
      return store.set({ live: null })
    }
    const { run, events } = running.live
    if (follower?.run !== run || follower.message !== running.id) {
      const isSuccessor = follower !== null && follower.after > 0
      follower = { message: running.id, run, after: 0, recorder: new AgentRecorder(recorderWords) }
      // The read left out what the run before it had told up to there.
      if (isSuccessor) return void load()
    }
    const fresh = events.filter(({ seq }) => seq > follower!.after)
    if (fresh.length === 0 && store.get().live) return
    for (const event of fresh) tell(follower, event)
    const { recorder } = follower
    store.set({ live: { message: running.id, run, view: recorder.view(), facts: recorder.facts } })
  }

  async function load() {
    const asked = pathTo('/api/:about/:id/chat', {
      ...scope.chat,
      session: session ?? undefined,
      after: follower?.after || undefined,
    })
    const order = ++reads
    const had = known
    let answer: TalkNews
    try {
      answer = (await answered(bridge().readTalk(asked, [...had.keys()]))) as TalkNews
    } catch {
      return // what is on show stays; the page tells when the server is out of reach
    }
    if (!isOpen || order < newestRead) return
    const isFirst = newestRead === 0
    newestRead = order
    isNews = false
    known = new Map(answer.messages.map(({ mark, message }) => [mark, message ?? had.get(mark)!]))
    seen.set(key, known)
    const messages = [...known.values()]
    const isShown = typeof answer.session === 'number' && typeof answer.latest === 'number'
    store.set({
      messages: withOld(messages.map(withoutLive), store.get().messages),
      session: isShown ? answer.session! : null,
      latest: isShown ? answer.latest! : null,
    })
    follow(messages)
    // Only once, and not under the hands of a turn that works on the same files.
    if (isFirst && !messages.some(isRunning))
      for (const { id, agent } of messages) if (agent?.restore && agent.turn) void restore(id, agent.turn)
  }

  const isWaiting = () => store.get().messages.some(isRunning)
  function poll() {
    clearTimeout(timer)
    if (!isOpen || !(isWaiting() || isNews)) return
    timer = setTimeout(() => void read(), follower ? LIVE_POLL_MS : POLL_MS)
  }
  const read = () => load().finally(poll)
  function readNews() {
    isNews = true
    return read()
  }

  return {
    key,
    use: store.use,
    get: store.get,
    readNews,
    restore,
    /** Answers the way to stop. */
    open() {
      isOpen = true
      void read()
      const stops = [onSaid(scope.key, () => void readNews()), onBack(() => void read())]
      return () => {
        isOpen = false
        clearTimeout(timer)
        for (const stop of stops) stop()
      }
    },
  }
}

function tell(follower: Follower, { kind, text, seq }: LiveEvent) {
  follower.after = seq
  if (kind === 'error') return follower.recorder.progress(kind, failureWords(text))
  if (kind !== 'status') return follower.recorder.progress(kind, text)
  const { statuses } = stringsFor(langNow()).chatLive
  if (Object.hasOwn(statuses, text)) follower.recorder.progress(kind, statuses[text as keyof typeof statuses])
}
