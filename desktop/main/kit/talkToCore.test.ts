/*
 * Checks the exchange of messages between a running command and the other side, with plain arrays
 * and mocks in place of a real connection. Requests go out with numbers, answers come back by
 * number, and the last message tells how the command ended.
 */
import { expect, test, vi } from 'vitest'
import { openPage } from './link'
import type { KitMessage } from './protocol'
import { talkToCore } from './talkToCore'

const settings = { appDir: '/app', fontDirs: [] }

test('answers in any order reach those who asked', async () => {
  const said: KitMessage[] = []
  const commands = {
    async both() {
      const pages = await Promise.all([openPage({}), openPage({})])
      return Promise.allSettled(pages.map(page => page.evaluate('')))
    },
  }
  const take = talkToCore(commands, message => said.push(message))
  take({ start: { settings, command: 'both', args: null } })
  await vi.waitFor(() => expect(said).toHaveLength(2))
  take({ answer: 2, value: 'k2' })
  // A second answer to the same request must change nothing: the page keeps the id k2.
  take({ answer: 2, value: 'again' })
  take({ answer: 1, value: 'k1' })
  await vi.waitFor(() =>
    expect(said.slice(2)).toMatchObject([{ args: { id: 'k1' } }, { args: { id: 'k2' } }]),
  )
  take({ answer: 4, value: 'two' })
  // An error outweighs a value that comes with it, so this request is rejected.
  take({ answer: 3, value: 'one', error: 'it broke' })
  await vi.waitFor(() =>
    expect(said.at(-1)).toEqual({
      done: [
        { status: 'rejected', reason: new Error('it broke') },
        { status: 'fulfilled', value: 'two' },
      ],
    }),
  )
})

test('whatever a command throws is its last message', async () => {
  const commands = {
    atOnce() {
      throw 'a text'
    },
  }
  // Every plain object inherits `toString`, so a command must be the object's own to count.
  for (const [command, text] of [
    ['atOnce', 'a text'],
    ['toString', 'the kit has no command toString'],
  ] as const) {
    const send = vi.fn()
    talkToCore(commands, send)({ start: { settings, command, args: null } })
    await vi.waitFor(() => expect(send.mock.calls).toEqual([[{ failed: text }]]))
  }
})
