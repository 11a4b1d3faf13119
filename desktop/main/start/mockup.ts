// A development mode for unpackaged copies: the application starts signed in with a test account, under a window
// title that tells the copies of several rounds apart.

import { asString, isRecord } from '../../../shared/narrow'
import type { Session } from '../account/session'
import type { CallServer } from '../base/serverCall'

type Env = Record<string, string | undefined>

export type Mockup = { title: string; signedOut: boolean; account: string | null }

/**
 * Null outside mockup mode. Takes the test account out of the environment: it holds a password, and every child
 * program would get it.
 */
export function readMockup(env: Env, packaged: boolean): Mockup | null {
  const account = env.LUMAQUILL_MOCKUP_ACCOUNT ?? null
  delete env.LUMAQUILL_MOCKUP_ACCOUNT
  const round = env.LUMAQUILL_MOCKUP_ROUND
  if (packaged || !round) return null
  const ai = env.LUMAQUILL_MOCKUP_AI?.toLowerCase() || 'ai'
  return {
    title: `${ai}.mockup.${round}`,
    signedOut: env.LUMAQUILL_MOCKUP_SIGNED_OUT === '1',
    account,
  }
}

export async function startMockup(
  mockup: Mockup | null,
  session: Pick<Session, 'token' | 'set'>,
  callServer: CallServer,
) {
  if (!mockup) return
  if (mockup.signedOut) return session.set(null)
  if (session.token()) return
  try {
    const account: unknown = JSON.parse(mockup.account ?? 'null')
    const [login, password] = isRecord(account) ? [account.login, account.password].map(asString) : []
    if (!login || !password) return
    const { status, json } = await callServer('POST', '/api/login', { login, password })
    if (status === 200 && typeof json.token === 'string') session.set(json.token)
    else console.warn('[mockup] 测试账号无法登录本地服务器，请先写入服务器的测试数据。')
  } catch (error) {
    console.warn('[mockup] 自动登录失败：', error)
  }
}
