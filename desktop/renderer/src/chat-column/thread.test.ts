// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { ChatScope } from '../chat/scopes'
import { fakeBridge } from '../state/testPage'
import { createThread } from './thread'

const scope: ChatScope = { key: 'pack:a', chat: { about: 'packs', id: 'a' }, notReady: null, focus: {} }
const read = (...texts: string[]) => ({
  status: 200,
  json: { messages: texts.map((text, id) => ({ id, role: 'user', text, status: 'done' })) },
})

test('what was said shows in the end, whichever reads fail or come late', async () => {
  vi.useFakeTimers()
  const late = new Promise<ReturnType<typeof read>>(resolve => setTimeout(() => resolve(read()), 3000))
  const answers = [late, { status: 500, json: {} }, read('Make it red')]
  fakeBridge({ api: async () => answers.shift()! })
  const thread = createThread(scope, null, () => {})
  const close = thread.open()
  await thread.readNews()
  expect(thread.get().messages).toEqual([])
  await vi.advanceTimersByTimeAsync(4000)
  expect(thread.get().messages.map(({ text }) => text)).toEqual(['Make it red'])
  close()
  vi.useRealTimers()
})
