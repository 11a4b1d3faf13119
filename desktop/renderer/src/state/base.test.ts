// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { api, setReachedHandler, setSignedOutHandler } from './api'
import { createStore } from './createStore'
import { dropKept, readKept, writeKept } from './kept'
import { fakeBridge } from './testPage'

// Checks what the page's state is built on: how a server's answer becomes a result or an
// `ApiError`, when a store calls its listeners, and what kept values do when storage fails. The
// calls run through the real `api`, and only the bridge below it is faked.
afterEach(() => vi.restoreAllMocks())

test.each([
  { answer: { status: 204, json: {} }, told: [true], result: {} },
  { answer: { status: 0, json: {} }, told: [false], error: { status: 0, code: undefined, message: '' } },
  {
    answer: { status: 400, json: { error: 'bad path' } },
    told: [true],
    error: { status: 400, code: undefined, message: 'bad path' },
  },
  {
    answer: { status: 401, json: { code: 'signed-out:elsewhere', error: 3 } },
    told: [true, 'signed-out:elsewhere'],
    error: { status: 401, code: 'signed-out:elsewhere', message: '' },
  },
])('a server call answered with $answer.status', async ({ answer, told, result, error }) => {
  // Both handlers write into one list, so `told` checks their order as well: a 401 first reports
  // that the server was reached, then the code.
  const heard: unknown[] = []
  setReachedHandler(answered => heard.push(answered))
  setSignedOutHandler(code => heard.push(code))
  fakeBridge({ api: async () => answer })
  const call = api('GET', '/api/me')
  if (error) await expect(call).rejects.toMatchObject(error)
  else expect(await call).toEqual(result)
  expect(heard).toEqual(told)
})

test('a store is current before its listeners hear, and silent when nothing changes', () => {
  const store = createStore({ draft: '', open: false })
  const heard: string[] = []
  const stop = store.subscribe(() => heard.push(store.get().draft))
  store.set({ draft: 'a' })
  store.set(({ draft }) => ({ draft: `${draft}b` }))
  // An empty patch names no field, and `open` is false already, so neither adds to `heard`.
  store.set(() => ({}))
  store.set({ open: false })
  stop()
  store.set({ draft: 'c' })
  expect(heard).toEqual(['a', 'ab'])
})

test('kept values: missing, broken or forbidden storage is no value', () => {
  writeKept('k', { a: 1 })
  expect(readKept('k')).toEqual({ a: 1 })
  dropKept('k')
  expect(readKept('k')).toBeUndefined()
  localStorage.setItem('k', '{')
  expect(readKept('k')).toBeUndefined()
  // Reading from the missing storage throws, and `readKept` turns that into undefined.
  vi.stubGlobal('localStorage', undefined)
  expect(readKept('k')).toBeUndefined()
  expect(() => writeKept('k', 1)).not.toThrow()
  // `restoreAllMocks` doesn't bring back stubbed globals, so the test does it itself.
  vi.unstubAllGlobals()
})
