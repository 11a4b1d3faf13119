// What the chat column does: it says things in the conversation that is on show, and takes back what came of them.
import { useCallback, useEffect, useMemo, useReducer, useRef, useState } from 'react'
import { toast } from 'sonner'
import { plainText } from '../../../../kits/chat-view/plainText'
import type { ChatMessage } from '../../../../shared/server/chat'
import { pathTo } from '../../../../shared/server/pathTo'
import { useChatAi } from '../ai/chatAi'
import { emptyBox, enterBox } from '../chat/boxes'
import { imagesAdded } from '../chat/chatImages'
import { agentBody, type ChatScope, started } from '../chat/scopes'
import { refreshCredits, useBalance } from '../credits/credits'
import { isEffectTab, loadGallery } from '../gallery/store'
import { useCopied } from '../lib/useCopied'
import { reloadProjects } from '../projects/list/loadProjects'
import { ApiError, api } from '../state/api'
import { getState } from '../state/appState'
import { useFailureOf, useStrings } from '../words/useStrings'
import { isRunning } from './messages'
import { createThread, threadKey } from './thread'

/**
 * One array for all renders, so that the list keeps its identity while there is no conversation.
 */
const NOTHING: readonly ChatMessage[] = []

/** A message was not sent: it could not be yet, or the server has refused it. */
type Problem = { kind: 'too-early' } | { kind: 'refused'; error: unknown }

/**
 * The conversation follows from the scope's key and the number in `started`; without a number it
 * is the latest one. The thread holds the messages, the app's state holds the unsent draft, and
 * this hook joins the two. `send`, `act` and `undo` change something on the server first and then
 * let the thread read what came of it. They expect a scope; only `send` checks for one itself.
 */
export function useChatThread(scope: ChatScope | null) {
  const t = useStrings()
  const failureOf = useFailureOf()
  const { choices, ai, setAi } = useChatAi()
  // Called after each change to `started`, so that the hook runs again and reads the new number.
  const [, numbered] = useReducer((count: number) => count + 1, 0)
  // The key tells which conversation the problem belongs to, so it does not show under another
  // one.
  const [problem, setProblem] = useState<(Problem & { key: string }) | null>(null)
  const [sending, setSending] = useState(false)
  const session = (scope && started.get(scope.key)) ?? null
  const key = scope ? threadKey(scope, session) : ''
  const balance = useBalance()
  // A balance that is not known yet (null) does not count as short; 0 does.
  const short = balance !== null && balance <= 0

  // A scope is made anew whenever its project or effect changes; the conversation stays the same.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the scope and the chat's number
  const thread = useMemo(
    () =>
      scope &&
      createThread(scope, session, ({ ok, lost }) => {
        // Lost files come first, since their names say more than the general failure, and they are
        // told even when `ok` is true.
        if (lost.length > 0) toast.error(t.restoreLost(lost.join(', ')))
        else if (!ok) toast.error(t.restoreFailed)
      }),
    [key],
  )
  // Stands in while there is no scope, so that the `use` hooks below run on every render. It is
  // never opened, so it reads nothing and stays empty.
  const idle = useMemo(
    () =>
      createThread({ key: '', chat: { about: 'packs', id: '' }, notReady: null, focus: {} }, null, () => {}),
    [],
  )
  const talk = thread ?? idle
  const messages = talk.use(state => state.messages)
  const shown = talk.use(state => state.session)
  const latest = talk.use(state => state.latest)
  const address = scope ? pathTo('/api/:about/:id/chat', scope.chat) : ''
  const box = `${address}|${key}|${session ?? 'null'}`
  useEffect(() => {
    // With no conversation on show the composer belongs to `next`, and what is added there joins
    // the conversation entered after it. The function that `open` returns is the cleanup, so the
    // old thread stops before the next one starts.
    enterBox(thread ? box : 'next')
    return thread?.open()
  }, [thread, box])

  const waiting = messages.some(isRunning)
  useEffect(() => {
    if (!waiting) return
    // The work is in the cleanup, so it runs when the waiting ends and not when it begins. It also
    // runs when the column goes away during a turn.
    return () => {
      void reloadProjects()
      void loadGallery()
      void refreshCredits()
    }
  }, [waiting])

  const { copied, copy } = useCopied(() => toast.error(t.chatCopyFailed))
  const copyAll = () =>
    copy(
      messages
        .map(({ role, text, chips = [] }) => {
          const author = role === 'user' ? t.chatYou : 'Claude'
          const labels = chips.map(({ label }) => `[${label}]`).join(' ')
          return `${author}:\n${labels && `${labels}\n`}${role === 'user' ? text : plainText(text)}`
        })
        .join('\n\n'),
    )

  // The first reason that holds is the one told: no scope, a scope that is not ready, a running
  // turn, then credits. Null means that a message may go.
  function reasonNotTo(): string | null {
    if (!scope) {
      const { tab } = getState()
      return isEffectTab(tab) ? t.chatNoPack : tab === 'tasks' ? t.chatNoTarget : t.chatNeedsResult
    }
    if (scope.notReady) return t[scope.notReady]
    if (waiting) return t.failures['chat-running']
    return short ? t.outOfCredits : null
  }

  async function send() {
    if (sending) return
    setSending(true)
    const tell = (what: Problem | null) => setProblem(what && { ...what, key })
    const number = shown ?? session
    try {
      await imagesAdded() // what was pasted a moment ago goes along
      // Read from the state after the wait, not from the render, so that pictures which have just
      // finished loading are included.
      const { draft, chips, images } = getState()
      const text = draft.trim()
      if (!text && images.length === 0) return
      // Only the kind is kept. The words are worked out at each render, so they change or vanish
      // together with the reason.
      if (reasonNotTo()) return tell({ kind: 'too-early' })
      tell(null)
      // Without pictures or a number the field is left out altogether. The number the server told
      // goes before the one chosen here.
      await api(
        'POST',
        pathTo('/api/:about/:id/chat', scope!.chat),
        agentBody(scope!, text, chips, {
          ai,
          ...(images.length > 0 && { images: images.map(({ type, data, name }) => ({ type, data, name })) }),
          ...(number !== null && { session: number }),
        }),
      )
      // Reached only when the server has taken the message, so a refused one stays in the
      // composer. Passing on exactly what was sent lets `emptyBox` keep whatever was typed since.
      emptyBox(box, { draft, chips, images })
      await thread!.readNews()
    } catch (error) {
      tell({ kind: 'refused', error })
    } finally {
      setSending(false)
    }
  }

  async function act(message: number, step: 'stop' | 'retry') {
    const path = pathTo(`/api/:about/:id/chat/:message/${step}`, { ...scope!.chat, message })
    await api('POST', path).catch(() => {}) // the next read shows what came of it
    await thread!.readNews()
    void reloadProjects()
  }

  /** A second press finds the button still there. */
  const takingBack = useRef(new Set<number>())
  async function takeBack({ id }: ChatMessage) {
    // A ref changes at once, while state would let a second press through until the next render.
    if (takingBack.current.has(id)) return
    takingBack.current.add(id)
    try {
      const path = pathTo('/api/:about/:id/chat/:message/undo', { ...scope!.chat, message: id })
      const { restore } = await api('POST', path)
      void thread!.readNews() // putting files back may take a while, and says so
      // The thread remembers which messages it has restored, so the files are not put back twice
      // if one of its own reads asks for the same.
      if (restore?.turn) await thread!.restore(id, restore.turn)
    } catch (error) {
      toast.error(failureOf(error, t.undoFailed))
    }
    // Reads again after success and failure alike. The id is freed only afterwards, so a press
    // before the list is up to date does nothing.
    await thread!.readNews()
    takingBack.current.delete(id)
    void reloadProjects()
  }
  // Messages that have not changed are not drawn again for a new function.
  const newestUndo = useRef(takeBack)
  newestUndo.current = takeBack
  // Keeps its identity for good and reaches the `takeBack` of the latest render through the ref.
  // Calling `takeBack` directly would tie it to the first render's scope and thread.
  const undo = useCallback((message: ChatMessage) => void newestUndo.current(message), [])

  const isResting = !waiting && !sending
  function problemWords(): string | null {
    if (problem?.key !== key) return null
    // Asks again instead of repeating the old answer: a message held back by a running turn loses
    // its notice when that turn ends.
    if (problem.kind === 'too-early') return reasonNotTo()
    const { error } = problem
    return error instanceof ApiError && error.code === 'credits'
      ? t.outOfCredits
      : failureOf(error, t.chatFailed)
  }
  return {
    messages: thread ? messages : NOTHING,
    talk,
    ready: scope !== null && scope.notReady === null,
    sending,
    waiting,
    short,
    problem: problemWords(),
    send,
    act,
    undo,
    copyAll,
    copied,
    ai,
    aiChoices: choices,
    setAi,
    canStartNew: latest !== null && messages.length > 0 && isResting,
    startNew() {
      // Nothing is created on the server here. If the latest chat is 4, the key now ends in `#5`,
      // which makes a new thread, and the number travels with the first message.
      started.set(scope!.key, latest! + 1)
      numbered()
    },
    canGoBack: session !== null && messages.length === 0 && isResting,
    goBack() {
      started.delete(scope!.key)
      numbered()
    },
  }
}
