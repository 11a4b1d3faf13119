// The session token lives in a file that only this user on this computer can decrypt, and in no variable: whatever
// wrote the file last is seen at once.

import { existsSync, readFileSync } from 'node:fs'
import { asList } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import type { Secrets } from '../../shell/shell'
import { report } from '../base/report'

const RETRY_MS = 60_000

export type Session = ReturnType<typeof createSession>

export function createSession({
  tokenFile,
  signedOutFile,
  secrets,
  endOnServer,
}: {
  tokenFile: string
  signedOutFile: string
  secrets: Secrets
  /** Whether the server has ended the token, or never knew it. */
  endOnServer: (token: string) => Promise<boolean>
}) {
  let pass: Promise<void> | null = null
  let retry: NodeJS.Timeout | null = null

  function read(file: string): string | null {
    if (!existsSync(file) || !secrets.available()) return null
    try {
      const kept = readFileSync(file)
      return kept.length > 0 ? secrets.decrypt(kept) : null
    } catch (error) {
      report('Reading a kept session', error)
      return null
    }
  }
  const write = (file: string, text: string) => writeAtomic(file, text ? secrets.encrypt(text) : '')

  function waiting(): string[] {
    try {
      return asList(JSON.parse(read(signedOutFile) ?? '[]')).filter(token => typeof token === 'string')
    } catch (error) {
      report('Reading the signed-out sessions', error)
      return []
    }
  }
  const keepWaiting = (tokens: string[]) =>
    write(signedOutFile, tokens.length > 0 ? JSON.stringify(tokens) : '')

  const token = () => read(tokenFile)
  const set = (next: string | null | undefined) => write(tokenFile, next ?? '')

  async function endAll() {
    for (const given of waiting())
      if (await endOnServer(given)) keepWaiting(waiting().filter(other => other !== given))
    if (waiting().length === 0 || retry) return
    retry = setTimeout(() => {
      retry = null
      flush().catch(error => report('Ending signed-out sessions', error))
    }, RETRY_MS)
    retry.unref()
  }

  /** Ends on the server every session that was given up here. */
  function flush(): Promise<void> {
    pass ??= endAll().finally(() => {
      pass = null
    })
    return pass
  }

  /** For a token that nothing uses any more. */
  async function endToken(given: string) {
    keepWaiting([...waiting(), given])
    // That one may have begun before this token was waiting. How it ends is told to those who began it.
    await pass?.catch(() => {})
    await flush()
  }

  return {
    token,
    set,
    flush,

    /** The server no longer takes this token. False when another one is stored by now. */
    refused(given: string | null): boolean {
      if (!given || token() !== given) return false
      set(null)
      return true
    },

    endToken,

    /** Forgets the token in the same turn; resolves once the server was told or cannot be reached. */
    async signOut() {
      const given = token()
      set(null)
      if (given) await endToken(given)
    },
  }
}
