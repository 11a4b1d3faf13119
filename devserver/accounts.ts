// Accounts, their one live session each, and the browser sign-in bound to a secret that only the application holds.

import { createHash, randomBytes, scryptSync, timingSafeEqual } from 'node:crypto'
import { join } from 'node:path'
import { asString } from '../shared/narrow'
import { openKept } from './files'
import { type Account, seedPassword, seeds } from './members'
import { badRequest, Refusal } from './refusal'
import type { Routes, Visit } from './routes'
import type { Settings } from './settings'

/**
 * Holds the token's hash, so the file does not reveal the token. Without "ended" the session is
 * live; ended ones are kept so that a later request can learn why it is refused.
 */
type Session = {
  tokenHash: string
  account: string
  deviceId: string
  deviceName: string
  at: number
  ended?: 'elsewhere' | 'ended'
}

/**
 * Begins without codeHash and account; approval fills in both and extends "until". The exchange
 * removes the entry.
 */
type SignIn = {
  id: string
  challenge: string
  state: string
  scheme: string
  deviceId: string
  until: number
  codeHash?: string
  account?: string
}

const schemes = new Map([
  ['release', 'lumaquill'],
  ['dev', 'lumaquill-dev'],
  ['local', 'lumaquill-local'],
])
const signInMinutes = 10
const maxOpenSignIns = 30

/**
 * Returns the unfinished hash, so that callers choose the encoding: hex for stored tokens and
 * codes, base64url for the challenge.
 */
const sha256 = (text: string) => createHash('sha256').update(text)
const hex = (text: string) => sha256(text).digest('hex')
const secret = () => randomBytes(32).toString('base64url')

export type Accounts = ReturnType<typeof createAccounts>

/**
 * The three lists live in memory and are written to files in dataDir, so a change lasts only once
 * save is called. The seeds are cloned because update changes accounts in place. Tests can pass
 * their own clock.
 */
export function createAccounts(dataDir: string, settings: Settings, now = Date.now) {
  const accounts = openKept<Account[]>(join(dataDir, 'accounts.json'), structuredClone(seeds))
  const sessions = openKept<Session[]>(join(dataDir, 'sessions.json'), [])
  const signIns = openKept<SignIn[]>(join(dataDir, 'sign-ins.json'), [])

  const find = (id: string) => accounts.value.find(account => account.id === id)
  // Only the typed login is trimmed and lowercased: " Mei " finds "mei", but a stored name with
  // capitals would never match.
  const byLogin = (login: string) =>
    accounts.value.find(({ email, username, id }) =>
      [email, username, id].includes(login.trim().toLowerCase()),
    )

  // An account without a password of its own takes the seed password. The derived length of 32
  // bytes must equal that in changePassword, since timingSafeEqual throws on unequal lengths.
  const passwordFits = ({ password }: Account, text: string) =>
    password
      ? timingSafeEqual(Buffer.from(password.hash, 'hex'), scryptSync(text, password.salt, 32))
      : text === seedPassword

  /**
   * A new sign-in ends the account's former one, unless it stands beside it. Only another computer's copy is told that
   * it was displaced.
   */
  function openSession(account: Account, { device }: Pick<Visit, 'device'>, { beside = false } = {}): string {
    const token = secret()
    for (const session of sessions.value) {
      if (beside || session.account !== account.id || session.ended) continue
      // Signing in again on the same device marks the old session "ended"; from another device it
      // becomes "elsewhere", which signedIn reports with its own code.
      session.ended = session.deviceId === device.id ? 'ended' : 'elsewhere'
    }
    sessions.value.push({
      tokenHash: hex(token),
      account: account.id,
      deviceId: device.id,
      deviceName: device.name,
      at: now(),
    })
    // Keeps the newest 500, live or ended. A token whose entry has dropped out is answered as
    // plainly signed out.
    sessions.value = sessions.value.slice(-500)
    sessions.save()
    return token
  }

  // Sessions that already ended keep their first reason.
  function endSessions(account: string, ended: 'elsewhere' | 'ended') {
    for (const session of sessions.value) {
      if (session.account === account && !session.ended) session.ended = ended
    }
    sessions.save()
  }

  function signedIn(token: string): Account {
    const wanted = hex(token)
    const session = sessions.value.find(({ tokenHash }) => tokenHash === wanted)
    const account = session && find(session.account)
    // Comes before the general refusal, which would otherwise hide that another computer took
    // over.
    if (session?.ended === 'elsewhere') {
      throw new Refusal(401, 'signed-out:elsewhere', '你的账号已在另一台电脑上登录。')
    }
    if (!account || account.disabled || session?.ended) throw new Refusal(401, 'signed-out', '请先登录。')
    return account
  }

  function update(id: string, change: Partial<Account>) {
    const account = find(id)
    if (!account) return undefined
    Object.assign(account, change)
    accounts.save()
    // Disabling or a new password signs the member out everywhere. Other changes, enabling
    // included, leave sessions alone.
    if (change.disabled || change.password) endSessions(id, 'ended')
    return account
  }

  /** Open until its code is redeemed: a member who lost the page with the code gets another one. */
  const openSignIn = (id: string) => signIns.value.find(one => one.id === id && one.until > now())

  const routes: Routes = {
    open: {
      'POST /api/auth/desktop/begin': async visit => {
        const body = await visit.json()
        const [challenge, state] = [asString(body.challenge), asString(body.state)]
        const scheme = schemes.get(asString(body.app))
        // A SHA-256 hash in base64url without padding is exactly 43 characters long.
        if (!/^[\w-]{43}$/.test(challenge) || !/^[\w-]{8,200}$/.test(state) || !scheme) throw badRequest()
        // Expired entries go first, so they do not count towards the limit. Approved ones do not
        // count either: a device may have 30 unapproved requests, and the next gets 429.
        signIns.value = signIns.value.filter(one => one.until > now())
        const waiting = signIns.value.filter(one => one.deviceId === visit.device.id && !one.codeHash)
        if (waiting.length >= maxOpenSignIns) {
          throw new Refusal(429, 'signin-limit', '登录请求太多，请过几分钟再试。')
        }
        const signIn = { id: secret(), challenge, state, scheme, deviceId: visit.device.id }
        signIns.value.push({ ...signIn, until: now() + signInMinutes * 60_000 })
        signIns.save()
        return { request: signIn.id, minutes: signInMinutes }
      },
      'POST /api/auth/desktop/exchange': async visit => {
        const body = await visit.json()
        const codeHash = hex(asString(body.code))
        // An unknown or expired code gives undefined; the filter below then removes nothing.
        const signIn = signIns.value.find(one => one.codeHash === codeHash && one.until > now())
        // Used up by the first try, right or wrong: a stolen code cannot be tried with many verifiers.
        signIns.value = signIns.value.filter(one => one !== signIn)
        signIns.save()
        const account = signIn && find(signIn.account ?? '')
        // One answer for a bad code and a bad verifier, so the caller cannot tell which was wrong.
        if (!account || sha256(asString(body.verifier)).digest('base64url') !== signIn?.challenge) {
          throw new Refusal(400, 'signin-expired', '登录码已失效，请重新登录。')
        }
        // Asked only after the proof, so that a stranger does not learn which accounts are
        // disabled.
        if (account.disabled) throw new Refusal(403, 'disabled', '这个账号已停用。')
        return { token: openSession(account, visit), member: memberOf(account) }
      },
      'POST /api/login': async visit => {
        const body = await visit.json()
        const account = byLogin(asString(body.login))
        if (!account || !passwordFits(account, asString(body.password))) {
          throw new Refusal(401, 'wrong-login', '账号或密码不对。')
        }
        if (account.disabled) throw new Refusal(403, 'disabled', '这个账号已停用。')
        return { token: openSession(account, visit) }
      },
      'POST /api/logout': ({ headers }) => {
        const tokenHash = hex(String(headers['x-lumaquill-session'] ?? ''))
        // An ended session cannot be logged out again, so its recorded reason stays.
        const session = sessions.value.find(one => one.tokenHash === tokenHash && !one.ended)
        if (!session) throw new Refusal(401, 'signed-out', '请先登录。')
        session.ended = 'ended'
        sessions.save()
      },
    },
    member: {
      'GET /api/me': ({ member, device }) => {
        const update = settings.updateFor(device.appVersion)
        return { member: memberOf(member), ...(update && { update }) }
      },
    },
  }

  return {
    routes,
    all: () => accounts.value,
    byLogin,
    update,
    signedIn,
    openSession,
    endSessions,
    isWaiting: (request: string) => openSignIn(request) !== undefined,

    /** The member said yes in the browser: the code goes back to the application, by link or by hand. */
    approve(request: string, accountId: string): { code: string; link: string } | undefined {
      // Undefined when the request is unknown, expired or redeemed, or the account does not exist.
      const signIn = openSignIn(request)
      if (!signIn || !find(accountId)) return undefined
      const code = secret()
      // Approving again replaces the former code and starts another ten minutes. Only the hash is
      // kept, so the code can be handed out just this once.
      Object.assign(signIn, {
        codeHash: hex(code),
        account: accountId,
        until: now() + signInMinutes * 60_000,
      })
      signIns.save()
      // The state goes back as the application sent it, so it can match the link to its own
      // request.
      return { code, link: `${signIn.scheme}://auth?code=${code}&state=${encodeURIComponent(signIn.state)}` }
    },

    changePassword(account: Account, from: string, to: string): boolean {
      if (!passwordFits(account, from)) return false
      const salt = randomBytes(16).toString('hex')
      // Going through update also ends the account's sessions, the caller's included.
      update(account.id, { password: { salt, hash: scryptSync(to, salt, 32).toString('hex') } })
      return true
    },
    passwordFits,
  }
}

/** The account as the application may know it. */
export function memberOf({ disabled: _disabled, password: _password, ...member }: Account) {
  // The rest is a new object without the password's salt and hash; a private field added to
  // Account must be taken out here as well.
  return member
}
