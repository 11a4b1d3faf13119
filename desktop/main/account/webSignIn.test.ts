/*
 * Drives a browser sign-in from begin to exchange without server, browser or real clock. Each test
 * builds its own set-up, whose fakes write what they receive into one shared record, and then
 * checks that record beside the returned answers. The clock and the full disk are switched on the
 * same record, while the exchange answer is replaced through a function. A sign-in has to be
 * started before a code or link can be exchanged, so most tests begin there.
 */
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import type { JsonRecord } from '../../../shared/narrow'
import type { ServerAnswer } from '../../bridge/account'
import { createWebSignIn, linkIn } from './webSignIn'

/**
 * Twenty characters is the shortest code the pattern accepts, so cutting one off makes it invalid.
 */
const CODE = 'c'.repeat(20)

function setUp() {
  const t = {
    nowMs: 0,
    opened: [] as string[],
    calls: [] as JsonRecord[],
    completed: [] as unknown[],
    dropped: [] as string[],
    isFull: false,
  }
  let exchange: ServerAnswer = { status: 200, json: { token: 'secret', member: { id: 'm1' } } }
  const signIn = createWebSignIn({
    kind: 'local',
    server: 'http://server',
    callServer: async (_method: string, path: string, body?: unknown): Promise<ServerAnswer> => {
      t.calls.push(body as JsonRecord)
      if (path.endsWith('/exchange')) return exchange
      // The request is numbered by all calls so far, exchanges included. Ten minutes from time 0
      // means it runs out at 600,000 ms.
      return { status: 200, json: { request: `r${t.calls.length}`, minutes: 10 } }
    },
    openInBrowser: address => t.opened.push(address),
    complete(...args) {
      if (t.isFull) throw new Error('the disk is full')
      t.completed.push(args)
    },
    drop: token => t.dropped.push(token),
    now: () => t.nowMs,
  })
  const answerExchange = (answer: ServerAnswer) => {
    exchange = answer
  }
  return { t, signIn, answerExchange }
}

test('the browser page is shown again while its request lives, then a new one', async () => {
  const { t, signIn } = setUp()
  await signIn.start('en')
  // At 534,000 ms, adding the minute that must be left gives 594,000, still below 600,000, so r1
  // is shown again without a call.
  t.nowMs = 8.9 * 60_000
  await signIn.start('zh')
  expect(t.opened).toEqual([
    'http://server/desktop?request=r1&lang=en',
    'http://server/desktop?request=r1&lang=zh',
  ])
  // At 540,000 ms the sum is exactly 600,000. The comparison is strict, so a new request is begun.
  t.nowMs = 9 * 60_000
  await signIn.start('en')
  expect(t.opened[2]).toContain('request=r2')
})

test('a pasted code is exchanged with the secret behind the request; the token stays here', async () => {
  const { t, signIn } = setUp()
  await signIn.start('en')
  expect(await signIn.paste(` ${CODE}\n`)).toEqual({ status: 200, json: { member: { id: 'm1' } } })
  const [begin, exchange] = t.calls
  // The server saw only the hash at the beginning; the verifier that produces it is first sent
  // with the code.
  expect(createHash('sha256').update(String(exchange!.verifier)).digest('base64url')).toBe(begin!.challenge)
  expect(t.completed).toEqual([['secret', { id: 'm1' }]])
  expect((await signIn.paste(CODE)).json.code).toBe('signin-expired') // used up
})

test('what the server answers after a cancel signs nobody in and opens nothing', async () => {
  const { t, signIn } = setUp()
  // Not awaited on purpose: the call is already under way when the cancel raises the counter, so
  // its late answer is recognised as outdated.
  const opening = signIn.start('en')
  signIn.cancel()
  expect((await opening).status).toBe(400)
  expect(t.opened).toEqual([])
  await signIn.start('en')
  const pasting = signIn.paste(CODE)
  signIn.cancel()
  expect((await pasting).status).toBe(400)
  // The exchange did bring a token, so it must be handed to drop instead of being completed.
  expect([t.completed, t.dropped]).toEqual([[], ['secret']])
})

test('a session that cannot be kept is no success', async () => {
  const { t, signIn } = setUp()
  t.isFull = true
  await signIn.start('en')
  expect(await signIn.paste(CODE)).toEqual({ status: 500, json: {} })
})

test('only the returning link of the sign-in under way counts', async () => {
  const { t, signIn, answerExchange } = setUp()
  const link = (code: string, state: unknown, scheme = 'lumaquill-local', host = 'auth') =>
    signIn.link(`${scheme}://${host}?code=${code}&state=${state}`)
  expect(await link(CODE, undefined)).toBeNull()
  await signIn.start('en')
  const { state } = t.calls[0]!
  expect(await link(CODE, 'other')).toBeNull()
  expect(await link(CODE.slice(1), state)).toBeNull()
  expect(await link(CODE, state, 'lumaquill')).toBeNull()
  expect(await link(CODE, state, 'lumaquill-local', 'open')).toBeNull()
  // Still only the begin call: the refused links were turned away before reaching the server, and
  // none used up the sign-in.
  expect(t.calls).toHaveLength(1)

  answerExchange({ status: 0, json: {} })
  expect(await link(CODE, state)).toEqual({ status: 0, json: {} }) // offline: it may be tried again
  answerExchange({ status: 400, json: { code: 'signin-expired' } })
  expect((await link(CODE, state))?.status).toBe(400)
  expect(await link(CODE, state)).toBeNull()
})

test('a link among the arguments of a second start', () => {
  expect(linkIn(['--flag', 'lumaquill://auth?code=1', 'lumaquill-local://auth'], 'local')).toBe(
    'lumaquill-local://auth',
  )
  // A single slash after the colon does not match the required prefix.
  expect(linkIn(['lumaquill-local:/auth'], 'local')).toBeNull()
})
