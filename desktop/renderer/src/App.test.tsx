// @vitest-environment happy-dom
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ServerAnswer } from '../../bridge/account'
import { setState } from './state/appState'
import { KEPT, writeKept } from './state/kept'
import { forgetMember } from './state/member'
import { startPage } from './state/startPage'
import { fakeBridge, show } from './state/testPage'

// Mounts App with both its screens replaced by plain words, so that the text of the body tells
// which one is shown. Each test goes through start, which puts a fake bridge in place, starts the
// page, renders App and hands back the mocked call so that requests can be counted. Member, ready
// flag and timers are shared between tests, so the hooks around them reset these.
vi.mock('./layout/Shell', () => ({ Shell: () => 'shell' }))
vi.mock('./sign-in/Login', () => ({ Login: () => 'sign-in' }))
const { App } = await import('./App')

const ann = { id: 'ann', name: 'Ann' }
let stop = () => {}
const start = async (api: () => Promise<ServerAnswer>, isSignedIn = true) => {
  const call = vi.fn(api)
  fakeBridge({
    api: call,
    isSignedIn: async () => isSignedIn,
    prefs: async () => ({
      lang: 'en',
      theme: 'dark',
      askBeforeCommands: true,
      systemLang: 'en',
      version: '1.4',
      server: '',
      website: '',
    }),
  })
  stop = startPage()
  await show(<App />)
  return call
}
const shown = () => document.body.textContent

beforeEach(() => {
  vi.useFakeTimers()
  forgetMember(null)
  setState({ ready: false })
})
afterEach(() => {
  stop()
  vi.useRealTimers()
})

// The promise never settles, so the shell can only come from the kept member; the one call counted
// is still open.
test('a kept member sees the shell without waiting for the server', async () => {
  writeKept(KEPT.member, ann)
  const call = await start(() => new Promise(() => {}))
  expect([shown(), call.mock.calls.length]).toEqual(['shell', 1])
})

test('a member whom the server names is asked for twice; one who signed in elsewhere is out', async () => {
  // The mock reads this variable at each call, so giving it a new value changes what the question
  // sent on focus gets.
  let answer: ServerAnswer = { status: 200, json: { member: ann } }
  const call = await start(async () => answer)
  expect([shown(), call.mock.calls.length]).toEqual(['shell', 2])
  answer = { status: 401, json: { code: 'signed-out:elsewhere' } }
  await act(async () => {
    dispatchEvent(new Event('focus'))
  })
  expect(shown()).toBe('sign-in')
})

test('where nobody is signed in, the sign-in screen does not wait for the server', async () => {
  await start(() => new Promise(() => {}), false)
  expect(shown()).toBe('sign-in')
})

test('a network that swallows calls leaves the window empty for seconds, and its late answer still counts', async () => {
  // Holds the resolver of the latest call, which lets the test answer after the sign-in screen has
  // already taken the place of the empty window.
  let answer!: (answer: ServerAnswer) => void
  await start(() => new Promise(resolve => (answer = resolve)))
  expect(shown()).toBe('')
  await act(() => vi.advanceTimersByTimeAsync(3000))
  expect(shown()).toBe('sign-in')
  await act(async () => answer({ status: 200, json: { member: ann } }))
  expect(shown()).toBe('shell')
})
