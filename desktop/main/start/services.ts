// What every subject of the core is started with: who is signed in, the way to the server, and where files go.

import { join } from 'node:path'
import { isRecord } from '../../../shared/narrow'
import type { PathFor } from '../../../shared/server/contract'
import type { ServerAnswer } from '../../bridge/account'
import type { Shell } from '../../shell/shell'
import { createAccount } from '../account/account'
import type { createPreferences } from '../account/preferences'
import { createServerClient } from '../account/serverClient'
import { createServerTransport } from '../account/serverTransport'
import { createSession } from '../account/session'
import { createWebSignIn } from '../account/webSignIn'
import type { AppKind } from '../base/appKind'
import { report, reportUnless } from '../base/report'

const LOGOUT_TIMEOUT_MS = 20_000

type Preferences = ReturnType<typeof createPreferences>
type AnswerHere = (method: string, path: string, body: unknown) => ServerAnswer | undefined
export type Services = ReturnType<typeof createServices>

/**
 * Builds the shared services in the order in which they need each other: the session ends tokens
 * through the transport, the account reads the session's token, and the client and the web sign-in
 * build on those. Features join later through the two listener lists and setAnswerHere.
 */
export function createServices(
  shell: Shell,
  place: { kind: AppKind; server: string; userDataDir: string; preferences: Preferences },
) {
  const { kind, server, userDataDir, preferences } = place
  const inUserData = (name: string) => join(userDataDir, name)
  const memberListeners: ((member: unknown) => void)[] = []
  const signInListeners: (() => void)[] = []

  const transport = createServerTransport({
    server,
    kind,
    version: shell.app.version,
    deviceId: () => preferences.current().deviceId,
  })
  const session = createSession({
    tokenFile: inUserData('session.bin'),
    signedOutFile: inUserData('signed-out.bin'),
    secrets: shell.secrets,
    // Tells the session whether the server is done with a token. Any status below 500 counts, so
    // 204 and 401 both give true; a 503, a timeout or no connection gives false.
    endOnServer: async token => {
      try {
        const { status, body } = await transport.serverFetch('/api/logout' satisfies PathFor<'POST'>, {
          method: 'POST',
          headers: transport.serverHeaders(token),
          signal: AbortSignal.timeout(LOGOUT_TIMEOUT_MS),
        })
        await body?.cancel()
        return status < 500
      } catch (error) {
        reportUnless('offline', 'Ending a session', error)
        return false
      }
    },
  })
  const account = createAccount(inUserData('account.json'), session.token)

  // The account notes the member before any listener runs, and gets the value as it came, while
  // listeners see a record or null.
  function signedInAs(member: unknown) {
    account.note(member)
    for (const listener of memberListeners) listener(isRecord(member) ? member : null)
  }

  // Answers nothing until a feature sets it, so the client can be made before that feature exists.
  let answerHere: AnswerHere = () => undefined
  const client = createServerClient({
    transport,
    session,
    // Wrapped, so the variable is read at each call; passing it directly would keep the empty
    // answer for good.
    answerHere: (...call) => answerHere(...call),
    signedInAs,
    updateRequired: () => shell.bridge.push('updateRequired', undefined),
  })
  const webSignIn = createWebSignIn({
    kind,
    server,
    callServer: client.callServer,
    openInBrowser: shell.openInBrowser,
    drop: token => void session.endToken(token).catch(error => report('Ending a cancelled sign-in', error)),
    complete(token, member) {
      // The token is set before the listeners run, so a listener that calls the server already
      // does so as the new member. Member listeners come before sign-in listeners.
      session.set(token)
      client.forgetRefusal()
      signedInAs(member)
      for (const listener of signInListeners) listener()
    },
  })

  return {
    shell,
    ...place,
    session,
    account,
    client,
    webSignIn,
    signedInAs,
    /** Calls that never reach the server. */
    setAnswerHere(answer: AnswerHere) {
      // There is one place for this: a second call replaces the first answer.
      answerHere = answer
    },
    /** Told of every member that the server names, and of null at a sign-out. */
    onMember: (listener: (member: unknown) => void) => void memberListeners.push(listener),
    // Listeners run in the order they were added and cannot be taken out again.
    onSignIn: (listener: () => void) => void signInListeners.push(listener),
  }
}
