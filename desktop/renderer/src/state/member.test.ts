// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ServerAnswer } from '../../../bridge/account'
import { api } from './api'
import { getState, setState } from './appState'
import { KEPT, readKept, writeKept } from './kept'
import { askMe, forgetMember, keptMember, memberIs, onForgotten, watchServer } from './member'
import { createServerWatch } from './serverWatch'
import { fakeBridge } from './testPage'

/**
 * Checks who counts as signed in and when the server counts as out of reach, on a fake clock and a
 * faked bridge. The first table runs `createServerWatch` alone. The other tests go through
 * `askMe`, `memberIs` and `forgetMember` and read the result from the shared store and local
 * storage. Both outlive a single test, so each one ends by forgetting the member.
 */
const ann = { id: 'ann', name: 'Ann' }
const ben = { id: 'ben', name: 'Ben' }

let stopWatching: () => void
beforeEach(() => {
  // Faked before the watching starts, so that its retries wait until a test moves the clock.
  vi.useFakeTimers()
  stopWatching = watchServer()
})
afterEach(() => {
  stopWatching()
  forgetMember(null)
  vi.useRealTimers()
})

/**
 * A number moves the clock on by that many milliseconds.
 */
type Step = 'miss' | 'answer' | 'retry now' | number
// A wait's edge is tested from both sides: nothing after 999 ms, 'asks' one millisecond later. In
// the first row the answer comes at 900 ms, so the retry due at 1000 never asks. Five misses in a
// row log no 'offline', as only a miss after the retry counts as the second.
test.each<{ name: string; steps: Step[]; log: string[] }>([
  {
    name: 'one miss is no news',
    steps: ['miss', 900, 'answer', 60_000],
    log: [],
  },
  {
    name: 'waits of 1, 5, 10, 30 and 30 s between misses, offline from the second on',
    steps: [
      'miss',
      999,
      1,
      'miss',
      5000,
      'miss',
      10_000,
      'miss',
      30_000,
      'miss',
      29_999,
      1,
      'answer',
      'answer',
    ],
    log: ['asks', 'offline', 'asks', 'asks', 'asks', 'asks', 'reached', 'back', 'back too'],
  },
  {
    name: 'calls that fail together are one miss',
    steps: ['miss', 'miss', 'miss', 'miss', 'miss', 1000, 'answer'],
    log: ['asks'],
  },
  {
    name: 'a waiting retry comes forward, once',
    steps: ['retry now', 'miss', 'retry now', 'retry now', 60_000],
    log: ['asks'],
  },
])('server watch: $name', ({ steps, log }) => {
  const heard: string[] = []
  const watch = createServerWatch({
    askAgain: () => heard.push('asks'),
    showOffline: offline => heard.push(offline ? 'offline' : 'reached'),
  })
  // The callback added during the telling isn't called in that round, nor by the second answer:
  // 'added while told' is in no log.
  watch.onBack(() => {
    heard.push('back')
    watch.onBack(() => heard.push('added while told'))
  })
  watch.onBack(() => heard.push('back too'))
  for (const step of steps) {
    if (step === 'miss') watch.reached(false)
    else if (step === 'answer') watch.reached(true)
    else if (step === 'retry now') watch.retryNow()
    else vi.advanceTimersByTime(step)
  }
  expect(heard).toEqual(log)
})

test.each<{ name: string; signedIn: boolean; answer: ServerAnswer; after: object }>([
  {
    name: 'the member with details',
    signedIn: true,
    answer: { status: 200, json: { member: { ...ann, uid: '7' } } },
    after: { member: { ...ann, uid: '7' }, notice: null },
  },
  {
    name: 'nobody: signed out without a notice',
    signedIn: true,
    answer: { status: 200, json: {} },
    after: { member: null, notice: null, draft: '' },
  },
  {
    name: 'signed in elsewhere',
    signedIn: true,
    answer: { status: 401, json: { code: 'signed-out:elsewhere' } },
    after: { member: null, notice: 'elsewhere', draft: '' },
  },
  {
    name: 'a session that ended',
    signedIn: true,
    answer: { status: 401, json: {} },
    after: { member: null, notice: 'expired', draft: '' },
  },
  {
    name: 'a refusal while nobody is signed in',
    signedIn: false,
    answer: { status: 401, json: {} },
    after: { member: null, notice: null },
  },
  {
    name: 'a broken server',
    signedIn: true,
    answer: { status: 500, json: {} },
    after: { member: ann, draft: 'unsent' },
  },
])('asking who is signed in: $name', async ({ signedIn, answer, after }) => {
  if (signedIn) memberIs(ann)
  // The draft shows whether a sign-out happened: it empties the draft, while a 500 leaves 'unsent'
  // and the member in place.
  setState({ draft: 'unsent' })
  writeKept(KEPT.drafts, {})
  fakeBridge({ api: async () => answer })
  await askMe()
  expect(getState()).toMatchObject(after)
  expect(keptMember()).toEqual(getState().member)
  // Kept drafts go only when a member was signed in and now isn't. A 401 with nobody signed in
  // leaves them.
  expect(readKept(KEPT.drafts) === undefined).toBe(getState().member === null && signedIn)
})

test('an answer from before a sign-in or sign-out changes nothing', async () => {
  // Holds the open calls, so the test decides when each is answered.
  const answers: ((answer: ServerAnswer) => void)[] = []
  fakeBridge({ api: () => new Promise(resolve => answers.push(resolve)) })
  const forgotten = vi.fn()
  const stop = onForgotten(forgotten)

  memberIs(ann)
  const asked = askMe()
  forgetMember(null)
  answers[0]!({ status: 200, json: { member: ann } })
  await asked
  expect(getState().member).toBeNull()

  const askedSignedOut = askMe()
  memberIs(ben)
  // An answer without a member means that nobody is signed in. Taken as current, it would sign Ben
  // out and raise the count below to 2.
  answers[1]!({ status: 200, json: {} })
  await askedSignedOut
  expect(getState().member).toEqual(ben)
  expect(forgotten).toHaveBeenCalledTimes(1)
  stop()
})

test('signing out while offline leaves no notice once the server refuses the missing session', async () => {
  memberIs(ann)
  fakeBridge({ api: async () => ({ status: 0, json: {} }) })
  await askMe()
  forgetMember(null)
  fakeBridge({ api: async () => ({ status: 401, json: {} }) })
  // The miss planned a retry after one second. It gets the 401 when nobody is signed in any more.
  await vi.advanceTimersByTimeAsync(1000)
  await api('GET', '/api/projects').catch(() => {})
  expect(getState().notice).toBeNull()
})

test('the window brings the question forward: on focus when signed in, and while a retry waits', async () => {
  const call = vi.fn(async () => ({ status: 200, json: { member: ann } }))
  fakeBridge({ api: call })
  dispatchEvent(new Event('focus'))
  dispatchEvent(new Event('online'))
  expect(call).toHaveBeenCalledTimes(0)
  // Two events make one miss: a retry now waits, but `offline` stays false.
  dispatchEvent(new Event('offline'))
  dispatchEvent(new Event('offline'))
  expect(getState().offline).toBe(false)
  dispatchEvent(new Event('online'))
  expect(call).toHaveBeenCalledTimes(1)
  // Moves no time, but lets the answer arrive. Ann is then signed in, so the next focus asks.
  await vi.advanceTimersByTimeAsync(0)
  dispatchEvent(new Event('focus'))
  expect(call).toHaveBeenCalledTimes(2)
})

test('a new version demand opens its dialog once', async () => {
  const answer = (update?: string) => {
    fakeBridge({ api: async () => ({ status: 200, json: { member: ann, update } }) })
    return askMe()
  }
  await answer('2.0.0')
  expect(getState()).toMatchObject({ update: '2.0.0', updateOpen: true })
  setState({ updateOpen: false })
  await answer('2.0.0')
  expect(getState().updateOpen).toBe(false)
  // A higher version doesn't open the dialog again either: it opens when a demand appears where
  // there was none.
  await answer('2.1.0')
  expect(getState().updateOpen).toBe(false)
  // Opened by hand, so the last step can show that it closes when the demand is gone.
  setState({ updateOpen: true })
  await answer()
  expect(getState()).toMatchObject({ update: null, updateOpen: false })
})
