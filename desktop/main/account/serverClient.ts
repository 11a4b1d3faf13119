import { isRecord, type JsonRecord } from '../../../shared/narrow'
import type { ServerAnswer } from '../../bridge/account'
import { reportUnless } from '../base/report'
import type { SendRequest } from '../base/serverCall'
import type { ServerTransport } from './serverTransport'
import type { Session } from './session'

const GET_TIMEOUT_MS = 60_000
const CHANGE_TIMEOUT_MS = 300_000

const noAnswer = (): ServerAnswer => ({ status: 0, json: {} })

export function createServerClient({
  transport: { serverFetch, serverHeaders },
  session,
  answerHere,
  signedInAs,
  updateRequired,
}: {
  transport: ServerTransport
  session: Pick<Session, 'token' | 'refused'>
  /** Answers the calls about projects that the server does not know. */
  answerHere: (method: string, path: string, body: unknown) => ServerAnswer | undefined
  signedInAs: (member: unknown) => void
  updateRequired: () => void
}) {
  // Why the member was signed out. Often a call behind the page's back learns it first, and a page that is loaded
  // again has forgotten it: so it counts until somebody signs in or out.
  let refusalCode: string | null = null

  function refuse(token: string | null, json: JsonRecord): boolean {
    if (!session.refused(token)) return false
    refusalCode = typeof json.code === 'string' ? json.code : null
    return true
  }

  const callServer: SendRequest = async (method, path, body) => {
    const own = answerHere(method, path, body)
    if (own) return own
    const token = session.token()
    let status: number
    let json: JsonRecord
    try {
      const response = await serverFetch(path, {
        method,
        headers: {
          ...serverHeaders(token),
          ...(body === undefined ? {} : { 'content-type': 'application/json' }),
        },
        body: body === undefined ? undefined : JSON.stringify(body),
        signal: AbortSignal.timeout(method === 'GET' ? GET_TIMEOUT_MS : CHANGE_TIMEOUT_MS),
      })
      status = response.status
      json = await jsonOf(response)
    } catch (error) {
      reportUnless('offline', 'Calling the server', error)
      return noAnswer()
    }

    if (json.code === 'update-required') updateRequired()
    const signedOut = status === 401 && refuse(token, json)
    const tokenNow = session.token()
    const stale = !signedOut && token !== tokenNow
    if (stale && status === 401 && tokenNow) return noAnswer()
    if (method === 'GET' && path === '/api/me' && status === 200 && !stale) signedInAs(json.member)
    else if (signedOut) signedInAs(null)
    return { status, json }
  }

  async function uploadServer(
    path: string,
    bytes: Uint8Array,
    contentType: string,
    extraHeaders?: Record<string, string>,
    signal?: AbortSignal,
  ): Promise<ServerAnswer> {
    const token = session.token()
    try {
      const response = await serverFetch(path, {
        method: 'PUT',
        headers: { ...serverHeaders(token), 'content-type': contentType, ...extraHeaders },
        body: bytes,
        signal,
      })
      const json = await jsonOf(response)
      if (response.status === 401) refuse(token, json)
      return { status: response.status, json }
    } catch (error) {
      reportUnless('offline', 'Calling the server', error)
      return noAnswer()
    }
  }

  async function serverFile(path: string, signal?: AbortSignal): Promise<Response | null> {
    try {
      return await serverFetch(path, { headers: serverHeaders(session.token()), signal })
    } catch (error) {
      reportUnless('offline', 'Fetching a file of the server', error)
      return null
    }
  }

  return {
    callServer,
    uploadServer,
    serverFile,

    /** A call in the page's name. It never sees a token, and reads why it was signed out. */
    async callForPage(method: string, path: string, body: unknown): Promise<ServerAnswer> {
      const wasSignedIn = session.token() !== null
      const answer = await callServer(method, path, body)
      const { token: _token, ...json } = answer.json
      if (answer.status !== 401) return { ...answer, json }
      const code = wasSignedIn ? null : refusalCode
      return { ...answer, json: code ? { ...json, code } : json }
    },

    /** The member signed in or out by choice: an older refusal no longer explains anything. */
    forgetRefusal() {
      refusalCode = null
    },
  }
}

// A connection that breaks in the middle of the body fails; a body that is no JSON record counts as empty.
async function jsonOf(response: Response): Promise<JsonRecord> {
  const text = await response.text()
  try {
    const json: unknown = JSON.parse(text)
    return isRecord(json) ? json : {}
  } catch {
    return {}
  }
}
