/*
 * Checks how mockup mode is read from the environment and how it then signs in. The table runs
 * startMockup on a session kept in one variable, with a server that answers each login with the
 * token 'new'. The number of calls and the token left at the end tell which way it went.
 */
import { expect, test, vi } from 'vitest'
import type { ServerAnswer } from '../../bridge/account'
import { readMockup, startMockup } from './mockup'

const account = JSON.stringify({ login: 'test', password: 'pw' })

test('the account with its password leaves the environment in every mode', () => {
  const env = {
    LUMAQUILL_MOCKUP_ACCOUNT: account,
    LUMAQUILL_MOCKUP_ROUND: '3',
    LUMAQUILL_MOCKUP_AI: 'Claude',
  }
  // Reading deletes the account from the object it is given, so this call gets a copy and the
  // packaged one below still has an account to remove.
  expect(readMockup({ ...env }, false)).toEqual({ title: 'claude.mockup.3', signedOut: false, account })
  expect(readMockup(env, true)).toBeNull()
  expect(env).not.toHaveProperty('LUMAQUILL_MOCKUP_ACCOUNT')
  expect(readMockup({ LUMAQUILL_MOCKUP_ROUND: '4' }, false)?.title).toBe('ai.mockup.4')
})

test.each([
  { name: 'signs in', signedOut: false, stored: null, account, calls: 1, token: 'new' },
  { name: 'keeps a stored session', signedOut: false, stored: 'old', account, calls: 0, token: 'old' },
  { name: 'starts signed out', signedOut: true, stored: 'old', account, calls: 0, token: null },
  {
    name: 'needs a password',
    signedOut: false,
    stored: null,
    account: '{"login":"x"}',
    calls: 0,
    token: null,
  },
])('$name', async ({ signedOut, stored, account, calls, token }) => {
  let current: string | null = stored
  const session = {
    token: () => current,
    set: (next: string | null | undefined) => {
      current = next ?? null
    },
  }
  const callServer = vi.fn(async (): Promise<ServerAnswer> => ({ status: 200, json: { token: 'new' } }))
  await startMockup({ title: 'ai.mockup.1', signedOut, account }, session, callServer)
  expect(callServer).toHaveBeenCalledTimes(calls)
  expect(current).toBe(token)
})
