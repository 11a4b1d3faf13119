/*
 * Tests the outbox alone, with a string in place of its file and a list of statuses in place of
 * the server. Fake timers let the waits between two tries pass at once. `state` can be changed
 * during a test, so a member can sign in or out while records wait.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createOutbox, type ExportRecord } from './records'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function outboxWith({ stored = '', statuses = [] as number[] } = {}) {
  const sent: ExportRecord[][] = []
  const state = { member: 'ann' as string | null, text: stored }
  const outbox = createOutbox({
    read: () => state.text,
    write: text => {
      state.text = text
    },
    member: () => state.member,
    send: async records => {
      sent.push(records)
      // Each send uses up one status; once they are gone the server takes everything.
      return statuses.shift() ?? 200
    },
    app: '1.2.3',
  })
  return { outbox, sent, state }
}

const effects = (count: number) => Array.from({ length: count }, (_, at) => ({ id: `e${at}`, source: null }))

test('one record for each effect, one for a project without any, none without a member', async () => {
  const { outbox, sent, state } = outboxWith()
  outbox.exported(null, { format: 'mp4', effects: [], project: 'p1' })
  // Without effects and without a project there is nothing to count, so this adds no record
  // either.
  outbox.exported('ann', { format: 'effect', effects: [] })
  expect(outbox.waiting()).toEqual([])
  outbox.exported('ann', { format: 'mp4', effects: [], project: 'p1' })
  outbox.exported('ann', {
    format: 'mp4',
    effects: [{ id: 'a', source: 'root' }, effects(1)[0]!],
    project: 'p2',
  })
  // One for the project without effects and two for the effects of p2.
  expect(JSON.parse(state.text)).toHaveLength(3)
  await outbox.flush()
  expect(sent.flat()).toMatchObject([
    { member: 'ann', action: 'export', effect: null, project: 'p1', app: '1.2.3' },
    { effect: 'a', source: 'root', project: 'p2' },
    { effect: 'e0', source: null, project: 'p2' },
  ])
  expect(state.text).toBe('[]')
})

test('250 records go as 100, 100 and 50, and what another member exported waits for that member', async () => {
  const { outbox, sent, state } = outboxWith()
  // With nobody signed in the flush returns before it sends, though both exports are still
  // recorded.
  state.member = null
  outbox.exported('ann', { format: 'effects', effects: effects(250) })
  outbox.exported('bob', { format: 'effects', effects: effects(1) })
  await vi.runAllTimersAsync()
  expect(sent).toEqual([])
  state.member = 'ann'
  await outbox.flush()
  // The member is asked for before each batch, and bob's record is never part of ann's.
  expect(sent.map(batch => batch.length)).toEqual([100, 100, 50])
  expect(outbox.waiting()).toMatchObject([{ member: 'bob' }])
})

test.each([
  { status: 0, waitMs: 30_000 },
  { status: 401, waitMs: 30_000 },
  { status: 404, waitMs: 600_000 },
])('after status $status the same records go again $waitMs ms later', async ({ status, waitMs }) => {
  const { outbox, sent } = outboxWith({ statuses: [status] })
  outbox.exported('ann', { format: 'effect', effects: effects(1) })
  // One millisecond before the wait is over there has been only the first try.
  await vi.advanceTimersByTimeAsync(waitMs - 1)
  expect(sent).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(sent).toHaveLength(2)
  // The ids are made when the export is recorded, so a second try carries the same ones.
  expect(sent[1]).toEqual(sent[0])
  expect(outbox.waiting()).toEqual([])
})

test('a refused batch is dropped; old and damaged records are not read', async () => {
  const day = 24 * 3600 * 1000
  const record = { id: 'x', member: 'ann', at: Date.now() - day }
  // The second is past the 365 days that records are kept, and the third has a number for an id
  // and no member.
  const stored = JSON.stringify([record, { ...record, id: 'old', at: Date.now() - 400 * day }, { id: 7 }])
  const { outbox } = outboxWith({ stored, statuses: [413] })
  expect(outbox.waiting()).toEqual([record])
  await outbox.flush()
  expect(outbox.waiting()).toEqual([])
  expect(outboxWith({ stored: '[{"id":' }).outbox.waiting()).toEqual([])
})
