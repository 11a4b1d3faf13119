// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { ChatMessage } from '../../../../shared/server/chat'
import { onlyNews } from '../../../main/start/onlyNews'
import type { ChatScope } from '../chat/scopes'
import { forgetMember } from '../state/member'
import { fakeBridge } from '../state/testPage'
import { createThread } from './thread'

const scope: ChatScope = { key: 'pack:a', chat: { about: 'packs', id: 'a' }, notReady: null, focus: {} }
/**
 * Nothing counts as known here, so an answer made this way carries its messages in full.
 */
const read = (...texts: string[]) => ({
  status: 200,
  json: onlyNews({ messages: texts.map((text, id) => ({ id, role: 'user', text, status: 'done' })) }, []),
})

test('what was said shows in the end, whichever reads fail or come late', async () => {
  vi.useFakeTimers()
  const late = new Promise<ReturnType<typeof read>>(resolve => setTimeout(() => resolve(read()), 3000))
  // The read that `open` starts takes the late answer, and the one asked by `readNews` takes the
  // 500. That failure leaves the news outstanding, so the poll reads again after 1500 ms and gets
  // the text. The late answer arrives at 3000 ms as read 1, older than read 3, and is dropped
  // instead of emptying the conversation.
  const answers = [late, { status: 500, json: {} }, read('Make it red')]
  fakeBridge({ readTalk: async () => answers.shift()! })
  const thread = createThread(scope, null, () => {})
  const close = thread.open()
  await thread.readNews()
  expect(thread.get().messages).toEqual([])
  await vi.advanceTimersByTimeAsync(4000)
  expect(thread.get().messages.map(({ text }) => text)).toEqual(['Make it red'])
  close()
  vi.useRealTimers()
})

test('the page shows what the server has, whatever happens to talk, page and member', async () => {
  type Talks = Record<'a' | 'b', ChatMessage[]>
  const said = (id: number, text: string): ChatMessage => ({ id, role: 'ai', text, status: 'done' })
  const mei: Talks = { a: [said(1, 'Red'), said(2, 'Big')], b: [said(1, 'Red'), said(2, 'Blue')] }
  const ada: Talks = { a: [said(1, 'Big'), said(2, 'Red')], b: [] }
  let talks = mei
  let isAway = false
  // The most messages that a single read of the step carried in full; the others came as marks
  // alone.
  let brought = 0
  fakeBridge({
    readTalk: async (path, known) => {
      if (isAway) return { status: 0, json: {} }
      const json = onlyNews({ messages: talks[path.includes('/a/') ? 'a' : 'b'] }, known)
      brought = Math.max(brought, json.messages.filter(({ message }) => message).length)
      // The round trip through JSON gives the thread its own copies, so a later change to `talks`
      // cannot reach what it holds.
      return { status: 200, json: JSON.parse(JSON.stringify(json)) }
    },
  })
  const open = (id: 'a' | 'b') => {
    const thread = createThread({ ...scope, key: id, chat: { about: 'packs', id } }, null, () => {})
    return { id, thread, close: thread.open() }
  }
  let shown = open('a')
  const turnTo = (id: 'a' | 'b') => {
    shown.close()
    shown = open(id)
  }
  // `news` is how many messages the thread cannot know yet. Going back to `a` costs 1, since its
  // first three were remembered; `b` costs 2 in spite of the equal first message, because what is
  // known is kept per conversation. After `forgetMember` the whole talk comes anew: 2 for `ada`,
  // and 3 for `mei`, whose first message is gone by then.
  const steps: { what: string; news: number; happens: () => void }[] = [
    { what: 'opened again', news: 0, happens: () => turnTo('a') },
    { what: 'no news', news: 0, happens: () => {} },
    { what: 'an answer more', news: 1, happens: () => mei.a.push(said(3, 'Fast')) },
    { what: 'a turn undone', news: 1, happens: () => (mei.a[1] = { ...mei.a[1]!, undone: true }) },
    { what: 'the undone turn done again', news: 1, happens: () => (mei.a[1] = said(2, 'Big')) },
    { what: 'another talk, with the same first message', news: 2, happens: () => turnTo('b') },
    {
      what: 'the first one again, grown meanwhile',
      news: 1,
      happens: () => {
        mei.a.push(said(4, 'Round'))
        turnTo('a')
      },
    },
    { what: 'the first message gone', news: 0, happens: () => mei.a.shift() },
    {
      what: 'another member',
      news: 2,
      happens: () => {
        talks = ada
        forgetMember(null)
        turnTo('a')
      },
    },
    {
      what: 'the first member again',
      news: 3,
      happens: () => {
        talks = mei
        forgetMember(null)
        turnTo('a')
      },
    },
  ]
  // Fills the memory of `a` before the loop, or the first step would bring two messages instead of
  // none.
  await shown.thread.readNews()
  for (const { what, news, happens } of steps) {
    brought = 0
    happens()
    // A failed read goes between the change and the good ones. If it cleared what is known, the
    // next read would bring more than `news` allows.
    isAway = true
    await shown.thread.readNews()
    isAway = false
    // Two reads under way at once know the same messages.
    await Promise.all([shown.thread.readNews(), shown.thread.readNews()])
    expect(shown.thread.get().messages, what).toEqual(talks[shown.id])
    expect(brought, what).toBe(news)
  }
  shown.close()
})
