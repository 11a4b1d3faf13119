/*
 * Runs the transport, the session and the client together against a real HTTP server on this
 * computer. A test puts answers into `answers` by path, makes calls through a client from `frame`,
 * and then looks at what the call returned, what `seen` recorded and which token the session still
 * holds. Every client that a test makes shares one temporary folder, so whatever the session wrote
 * there reaches the next client too. The server has to listen before `frame` is called, because
 * the transport is given its address then.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createAccount } from './account'
import { createServerClient } from './serverClient'
import { createServerTransport } from './serverTransport'
import { createSession } from './session'

// The server of these tests: each path's answer, changed as the test goes on.
type Answer = { status: number; json?: unknown; headers?: Record<string, string> }
/**
 * A function as the answer runs while the client is still waiting, which lets a test change the
 * session in the middle of a call.
 */
let answers: Map<string, Answer | ((request: IncomingMessage) => Promise<Answer>)>
let seen: { path: string; headers: IncomingMessage['headers']; body: string }[]
let address = ''
let dir = ''
const server = createServer(async (request, response) => {
  let body = ''
  for await (const part of request) body += part
  // Recorded before the answer is looked up, so requests that end in an error count in `seen` as
  // well.
  seen.push({ path: request.url!, headers: request.headers, body })
  const found = answers.get(request.url!)
  // A path without an entry answers 404.
  const answer = typeof found === 'function' ? await found(request) : (found ?? { status: 404 })
  response.writeHead(answer.status, answer.headers)
  // Without `json` the body is text that does not parse, like an error page from something between
  // client and server.
  response.end(answer.json === undefined ? '<html>' : JSON.stringify(answer.json))
})

beforeEach(async () => {
  answers = new Map()
  seen = []
  dir = mkdtempSync(join(tmpdir(), 'lumaquill-'))
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>(listening => server.listen(0, '127.0.0.1', listening))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterEach(async () => {
  rmSync(dir, { recursive: true, force: true })
  await new Promise(closed => server.close(closed))
})

// Readable neither as the text nor as its bytes, which is all that the session may rely on.
const secrets = {
  available: () => true,
  encrypt: (text: string) => Buffer.from(`!${Buffer.from(text).toString('base64')}`),
  decrypt: (bytes: Buffer) => {
    // 33 is the byte of the `!` that `encrypt` puts first; bytes that begin otherwise throw.
    if (bytes[0] !== 33) throw new Error('not ours')
    return Buffer.from(bytes.toString().slice(1), 'base64').toString()
  },
}

/**
 * Calling it twice in one test stands for two runs of the application: the session is new, but its
 * two files are the same.
 */
function frame() {
  const transport = createServerTransport({
    server: address,
    version: '0.1.0',
    kind: 'local',
    deviceId: () => 'd-1',
  })
  const session = createSession({
    tokenFile: join(dir, 'session.bin'),
    signedOutFile: join(dir, 'signed-out.bin'),
    secrets,
    // True means that the server needs no further telling. A 404 counts as that; a 503 or a broken
    // connection gives false, and the session keeps the sign-out for later.
    endOnServer: async token => {
      const sent = transport.serverFetch('/api/logout', {
        method: 'POST',
        headers: transport.serverHeaders(token),
      })
      return sent.then(
        response => response.status < 500,
        () => false,
      )
    },
  })
  const signedInAs = vi.fn()
  const updateRequired = vi.fn()
  // Undefined sends the call on to the server. This path has no entry in `answers`, so a 200 for
  // it can only have come from here.
  const answerHere = (_method: string, path: string) =>
    path === '/api/projects/here' ? { status: 200, json: { here: true } } : undefined
  const client = createServerClient({ transport, session, answerHere, signedInAs, updateRequired })
  return { session, client, signedInAs, updateRequired }
}

test('a call carries the headers and tells who is signed in; the page gets no token', async () => {
  const { session, client, signedInAs } = frame()
  session.set('token-a')
  answers.set('/api/me', { status: 200, json: { member: { id: 'm1' }, token: 'secret' } })
  expect(await client.callForPage('GET', '/api/me', undefined)).toEqual({
    status: 200,
    json: { member: { id: 'm1' } },
  })
  expect(seen[0]!.headers).toMatchObject({
    'x-lumaquill-client': 'desktop',
    'x-lumaquill-build': 'local',
    'x-lumaquill-device': 'd-1',
    'x-lumaquill-session': 'token-a',
  })
  expect(signedInAs).toHaveBeenCalledWith({ id: 'm1' })
  // Holds because `secrets` writes base64; a session that stored the token past `encrypt` would
  // fail here.
  expect(readFileSync(join(dir, 'session.bin'), 'utf8')).not.toContain('token-a')
})

// The cases run from an answer with a meaning of its own, 426, to none at all.
test('what is no usable answer', async () => {
  const { client, updateRequired } = frame()
  answers.set('/api/old', { status: 426, json: { code: 'update-required' } })
  answers.set('/api/moved', { status: 302, headers: { location: '/api/old' } })
  expect(await client.callServer('GET', '/api/old')).toMatchObject({ status: 426 })
  expect(updateRequired).toHaveBeenCalledOnce()
  // The redirect is not followed: otherwise the answer would be the 426 of `/api/old`. The body
  // does not parse, which gives an empty record.
  expect(await client.callServer('GET', '/api/moved')).toEqual({ status: 302, json: {} })
  expect(await client.callServer('GET', '/api/projects/here')).toEqual({ status: 200, json: { here: true } })
  // With the server closed the connection fails, and the caller gets status 0 instead of an
  // exception.
  await new Promise(closed => server.close(closed))
  expect(await client.callServer('POST', '/api/old', { a: 1 })).toEqual({ status: 0, json: {} })
  expect(await client.serverFile('/api/old')).toBeNull()
  server.listen(0)
})

// The call leaves with `token-a`, and `token-b` is stored before the 401 arrives. That refusal
// speaks of a token no longer in use, so the caller gets status 0, and nobody is reported as
// signed out.
test('a refusal of an old token leaves the new one alone', async () => {
  const { session, client, signedInAs } = frame()
  session.set('token-a')
  answers.set('/api/slow', async () => {
    session.set('token-b')
    return { status: 401, json: { code: 'signed-out:elsewhere' } }
  })
  expect(await client.callServer('GET', '/api/slow')).toEqual({ status: 0, json: {} })
  expect(session.token()).toBe('token-b')
  expect(signedInAs).not.toHaveBeenCalled()
})

// The first refusal drops the token, and the server then knows only the plain `signed-out`. The
// client therefore keeps the first code and gives it to the page at each reading, until
// `forgetRefusal` lets the server's own answer through.
test('the page reads why it was signed out although another call learned it first', async () => {
  const { session, client, signedInAs } = frame()
  session.set('token-a')
  answers.set('/api/outbox', { status: 401, json: { code: 'signed-out:elsewhere' } })
  answers.set('/api/me', { status: 401, json: { code: 'signed-out' } })
  await client.callServer('POST', '/api/outbox', {})
  expect(session.token()).toBeNull()
  expect(signedInAs).toHaveBeenCalledWith(null)
  const code = async () => (await client.callForPage('GET', '/api/me', undefined)).json.code
  expect([await code(), await code()]).toEqual(['signed-out:elsewhere', 'signed-out:elsewhere'])
  client.forgetRefusal()
  expect(await code()).toBe('signed-out')
})

// The 503 makes `endOnServer` answer false, yet the member is signed out here at once. The
// undelivered token waits in the folder that both clients share.
test('a sign-out that the server misses is delivered by a later run', async () => {
  const first = frame()
  first.session.set('token-a')
  answers.set('/api/logout', { status: 503 })
  await first.session.signOut()
  expect(first.session.token()).toBeNull()
  await first.session.signOut() // signed out already: nothing more to deliver
  expect(seen).toHaveLength(1)

  answers.set('/api/logout', { status: 404 })
  // Has no token set, so the `token-a` that the server sees next can only come from the file of
  // the first run.
  const second = frame()
  await second.session.flush()
  expect(seen.at(-1)!.headers['x-lumaquill-session']).toBe('token-a')
  await second.session.flush()
  // The 404 settled it: the second `flush` finds nothing left to send.
  expect(seen).toHaveLength(2)
})

test('the account note belongs to one token', () => {
  const { session } = frame()
  const file = join(dir, 'account.json')
  // `session.token` is passed without its object, so it must work without `this`. The account
  // calls it anew at each question, which is how it notices a changed token.
  const account = createAccount(file, session.token)
  account.note({ id: 'm1' })
  expect(account.member()).toBeNull() // nobody is signed in
  session.set('token-a')
  account.note({ id: 'm1' })
  // A new account reads the note from the file, so this shows that it was saved and not just
  // remembered.
  expect(createAccount(file, session.token).member()).toBe('m1')
  session.set('token-b')
  // The note still names `m1`, but with the digest of `token-a`, which no longer matches.
  expect(account.member()).toBeNull()
})
