import { createHash, randomBytes } from 'node:crypto'
import { isNumber } from '../../../shared/narrow'
import type { NamesLanguage, ServerAnswer } from '../../bridge/account'
import { type AppKind, LINK_SCHEMES } from '../base/appKind'
import { report } from '../base/report'
import type { CallServer } from '../base/serverCall'

type Waiting = { verifier: string; state: string; request: string; untilMs: number }

const CODE = /^[\w-]{20,100}$/
const LEAST_LEFT_MS = 60_000
const stale = (): ServerAnswer => ({ status: 400, json: { code: 'signin-expired' } })
const secret = () => randomBytes(32).toString('base64url')

/** Members sign in in their browser; a code that only this copy can redeem comes back by link or by hand. */
export function createWebSignIn({
  kind,
  server,
  callServer,
  openInBrowser,
  complete,
  drop,
  now = Date.now,
}: {
  kind: AppKind
  server: string
  callServer: CallServer
  openInBrowser: (address: string) => unknown
  complete: (token: string, member: unknown) => void
  /** Ends a session that came after the member had cancelled. */
  drop: (token: string) => void
  now?: () => number
}) {
  let waiting: Waiting | null = null
  /** What the server is asked before a cancel no longer counts after it. */
  let cancels = 0

  const show = (request: string, lang: NamesLanguage) =>
    openInBrowser(`${server}/desktop?${new URLSearchParams({ request, lang })}`)

  async function exchange(code: string): Promise<ServerAnswer> {
    const used = waiting
    if (!used) return stale()
    const asked = cancels
    const { status, json } = await callServer('POST', '/api/auth/desktop/exchange', {
      code,
      verifier: used.verifier,
    })
    // Without an answer the same code may still be tried again.
    if (status !== 0 && waiting === used) waiting = null
    const { token, ...rest } = json
    if (status !== 200 || typeof token !== 'string') return { status, json: rest }
    if (asked !== cancels) {
      drop(token)
      return stale()
    }
    try {
      complete(token, rest.member)
      return { status, json: rest }
    } catch (error) {
      report('A new session could not be kept', error)
      return { status: 500, json: {} }
    }
  }

  return {
    async start(lang: NamesLanguage): Promise<ServerAnswer> {
      if (waiting && waiting.untilMs > now() + LEAST_LEFT_MS) {
        show(waiting.request, lang)
        return { status: 200, json: {} }
      }
      const verifier = secret()
      const state = secret()
      const begunMs = now()
      const asked = cancels
      const { status, json } = await callServer('POST', '/api/auth/desktop/begin', {
        challenge: createHash('sha256').update(verifier).digest('base64url'),
        state,
        app: kind,
      })
      if (asked !== cancels) return stale()
      const { request, minutes } = json
      if (status !== 200 || typeof request !== 'string' || !isNumber(minutes))
        return { status: status === 200 ? 502 : status, json }
      waiting = { verifier, state, request, untilMs: begunMs + minutes * 60_000 }
      show(request, lang)
      return { status: 200, json: {} }
    },

    cancel() {
      cancels++
      waiting = null
    },

    /** Null for a link that is not the answer to the sign-in under way. */
    async link(raw: string): Promise<ServerAnswer | null> {
      if (!URL.canParse(raw)) return null
      const { protocol, host, searchParams } = new URL(raw)
      if (protocol !== `${LINK_SCHEMES[kind]}:` || host !== 'auth') return null
      const code = searchParams.get('code') ?? ''
      if (!waiting || searchParams.get('state') !== waiting.state || !CODE.test(code)) return null
      return exchange(code)
    },

    async paste(raw: unknown): Promise<ServerAnswer> {
      const code = typeof raw === 'string' ? raw.trim() : ''
      return CODE.test(code) ? exchange(code) : stale()
    },
  }
}

/** The link among the arguments of a start, if there is one for this kind of copy. */
export const linkIn = (args: string[], kind: AppKind): string | null =>
  args.find(arg => arg.startsWith(`${LINK_SCHEMES[kind]}://`)) ?? null
