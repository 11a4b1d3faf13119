/*
 * Drives the sending with fake timers and a server that only records, to show which lists go out
 * and which are dropped. Each step builds on the list accepted before it, so their order matters.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createEffectListSending } from './sendEffectList'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('the server hears of every member’s effects, once for each change', async () => {
  let member: string | null = 'mei'
  let status = 200
  const sent: unknown[] = []
  const { sendList } = createEffectListSending({
    member: () => member,
    callServer: async (method: string, path: string, body?: unknown) => {
      sent.push([method, path, member, body])
      return { status, json: {} }
    },
  })
  const put = (who: string, ...effects: object[]) => ['PUT', '/api/me/effects', who, { effects }]
  const [one, two] = [{ id: '1' }, { id: '2' }]
  const listed = async (...effects: object[]) => {
    sendList(effects)
    await vi.advanceTimersByTimeAsync(1600)
    return sent.splice(0)
  }

  sendList([one])
  expect(await listed(one, two)).toEqual([put('mei', one, two)])
  expect(await listed(one, two)).toEqual([])
  // A list answered with 500 does not count as taken, so the same one goes out again below.
  status = 500
  expect(await listed(one)).toEqual([put('mei', one)])
  status = 200
  expect(await listed(one)).toEqual([put('mei', one)])

  sendList([two])
  expect(await listed(one)).toEqual([]) // taken back in time

  sendList([two])
  member = 'ada' // signed in before the list went out
  await vi.advanceTimersByTimeAsync(1600)
  expect(sent).toEqual([])
  // The taken list is remembered together with its member, so the same effects are sent anew for
  // ada.
  expect(await listed(one)).toEqual([put('ada', one)])
  member = null
  expect(await listed(two)).toEqual([])
})
