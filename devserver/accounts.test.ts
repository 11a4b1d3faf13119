/*
 * Runs the account routes over HTTP against a development server, with clients that stand for
 * separate computers. The tests follow a session from browser sign-in or password to its end, and
 * check which status and code each refusal carries. Steps within a test build on each other: codes
 * get used up and sessions displaced, so their order matters.
 */
import { createHash, randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import { clientOf, withServer } from './testServer'

test('browser sign-in: proof checked, code once, one live session, sessions survive a restart', () =>
  withServer(async server => {
    const laptop = clientOf(server, 'laptop')
    const desktop = clientOf(server, 'desktop')
    const verifier = randomBytes(32).toString('base64url')
    // The server sees this hash at the start and the verifier only at the exchange, where it
    // hashes it again and compares.
    const challenge = createHash('sha256').update(verifier).digest('base64url')
    const ask = async () => {
      const begun = await laptop.post('/api/auth/desktop/begin', { challenge, state: verifier, app: 'dev' })
      expect(begun.json.minutes).toBeGreaterThan(1)
      return String(begun.json.request)
    }
    const approve = (request: string, account: string) =>
      fetch(`${server.address}/desktop`, {
        method: 'POST',
        body: new URLSearchParams({ request, account, lang: 'en' }),
      })
    // Undefined when the page shows no code, as after a refusal.
    const codeIn = async (page: Response) => /id="code">([\w-]{20,100})</.exec(await page.text())?.[1]

    const request = await ask()
    const form = await fetch(`${server.address}/desktop?request=${request}&lang=en`)
    expect(await form.text()).toContain('mei@lumaquill.example')
    // The second approval of the same request overwrites the first code's hash. The lost code then
    // matches nothing, and trying it does not use up the request.
    const lostCode = await codeIn(await approve(request, 'm_ada'))
    const code = await codeIn(await approve(request, 'm_mei'))
    expect((await laptop.post('/api/auth/desktop/exchange', { code: lostCode, verifier })).status).toBe(400)

    const exchanged = await laptop.post('/api/auth/desktop/exchange', { code, verifier })
    expect(exchanged).toMatchObject({ status: 200, json: { member: { id: 'm_mei', uid: '100248' } } })
    // The successful exchange removed the sign-in, so the same code finds nothing.
    expect(await laptop.post('/api/auth/desktop/exchange', { code, verifier })).toMatchObject({
      status: 400,
      json: { code: 'signin-expired' },
    })

    // For the same reason the request can no longer be approved.
    expect((await approve(request, 'm_mei')).status).toBe(410)

    const otherCode = await codeIn(await approve(await ask(), 'm_mei'))
    // The verifier has a valid length but another hash, so the code alone is not enough.
    const guessed = await laptop.post('/api/auth/desktop/exchange', {
      code: otherCode,
      verifier: 'x'.repeat(43),
    })
    expect(guessed.json.code).toBe('signin-expired')

    // Approval does not look at whether the account is disabled; the exchange does, and answers
    // 403 instead of 400.
    const disabledCode = await codeIn(await approve(await ask(), 'm_otto'))
    expect((await laptop.post('/api/auth/desktop/exchange', { code: disabledCode, verifier })).status).toBe(
      403,
    )

    laptop.token = String(exchanged.json.token)
    // The token must still work afterwards, so sessions have to come back from disk.
    await server.restart()
    expect((await laptop.get('/api/me')).json.member).toMatchObject({ name: 'Mei Lin' })

    // A sign-in from another device displaces the laptop's session. Logging out later ends the
    // desktop's own, which gets the plain code.
    await desktop.signIn('mei')
    expect(await laptop.get('/api/me')).toMatchObject({ status: 401, json: { code: 'signed-out:elsewhere' } })
    expect((await desktop.post('/api/logout')).status).toBe(200)
    expect(await desktop.get('/api/me')).toMatchObject({ status: 401, json: { code: 'signed-out' } })
  }))

test('a new password ends the session; a closed account cannot sign in', () =>
  withServer(async server => {
    const client = clientOf(server)
    await client.signIn('mei')
    const send = (fields: Record<string, string>) =>
      fetch(`${server.address}/account`, {
        method: 'POST',
        body: new URLSearchParams({ login: 'mei', ...fields }),
      })
    expect((await send({ password: 'wrong', next: 'long enough', do: 'change' })).status).toBe(403)
    expect((await send({ password: 'lumaquill', next: 'long enough', do: 'change' })).status).toBe(200)
    // Changing the password ended the session opened with the old one.
    expect((await client.get('/api/me')).status).toBe(401)
    await client.signIn('mei', 'long enough')
    expect((await send({ password: 'long enough', do: 'close' })).status).toBe(200)
    // The password is right, so the refusal is 403 for the closed account and not 401.
    expect((await client.post('/api/login', { login: 'mei', password: 'long enough' })).status).toBe(403)
  }))

test('the switches work for programs on this computer and for no web page', () =>
  withServer(async server => {
    const client = clientOf(server)
    await client.signIn('mei')
    // The fault is good for one request: the first gets 503, the next goes through.
    await server.control('fault', { match: 'GET /api/*', times: 1, status: 503, code: 'busy' })
    expect(await client.get('/api/credits')).toMatchObject({ status: 503, json: { code: 'busy' } })
    expect((await client.get('/api/credits')).status).toBe(200)

    await server.control('settings', { minimumVersion: '1.10.0' })
    // Versions compare by number: as text, 1.10.0 would sort before 1.9.2.
    expect((await client.get('/api/me')).json.update).toBe('1.10.0') // the client says 1.9.2

    await server.control('end-session', { account: 'mei', how: 'elsewhere' })
    expect((await client.get('/api/me')).json.code).toBe('signed-out:elsewhere')

    // Browsers set these headers themselves, so either one marks a request as coming from a web
    // page.
    for (const name of ['origin', 'sec-fetch-site']) {
      const headers = { [name]: 'https://example.com' }
      const answer = await fetch(`${server.address}/control/clear-faults`, {
        method: 'POST',
        headers,
        body: '{}',
      })
      expect(answer.status).toBe(403)
    }
  }))
