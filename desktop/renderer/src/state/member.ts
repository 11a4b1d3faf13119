// Who is signed in. The server is asked; the member it named last is kept, so that the next start need not wait.
import { isRecord } from '../../../../shared/narrow'
import type { Member } from '../../../../shared/server/accounts'
import type { AnswerOf } from '../../../../shared/server/contract'
import { ApiError, api, setReachedHandler, setSignedOutHandler } from './api'
import { type AppState, getState, setState } from './appState'
import { dropKept, KEPT, readKept, writeKept } from './kept'
import { createServerWatch } from './serverWatch'

const ELSEWHERE = 'signed-out:elsewhere'

/** Grows with every sign-in and sign-out. What the server was asked in an earlier turn no longer counts. */
let turn = 0
const forgetters = new Set<() => void>()

const serverWatch = createServerWatch({
  askAgain: () => void askMe(),
  showOffline: offline => setState({ offline }),
})
export const { onBack } = serverWatch

export const asMember = (value: unknown): Member | null =>
  isRecord(value) && typeof value.id === 'string' && typeof value.name === 'string' ? (value as Member) : null

/** What the member signs in with. Only a missing value passes on to the next. */
export const loginOf = ({ email, phone, username }: Member) => email ?? phone ?? username ?? ''

export const keptMember = () => asMember(readKept(KEPT.member))

export function memberIs(member: Member) {
  turn++
  writeKept(KEPT.member, member)
  setState({ member, notice: null })
}

/** Whatever holds data of the signed-in member lets go of it here. Answers the way to stop listening. */
export function onForgotten(listener: () => void) {
  forgetters.add(listener)
  return () => {
    forgetters.delete(listener)
  }
}

export function forgetMember(notice: AppState['notice']) {
  turn++
  dropKept(...Object.values(KEPT))
  for (const forget of [...forgetters]) forget()
  const member = { member: null, notice, chips: [], draft: '', images: [] }
  // The next member may have neither this project nor these pages.
  const place = { project: '', renamingProject: null, adminPage: null }
  setState(({ tab }) => ({
    ...member,
    ...place,
    tab: tab === 'project' || tab === 'admin' ? 'explore' : tab,
  }))
}

/** Asks the server who is signed in and what version it wants. Never fails. */
export async function askMe() {
  const turnAsked = turn
  let answer: Partial<AnswerOf<'GET /api/me'>>
  try {
    answer = await api('GET', '/api/me')
  } catch (error) {
    // With a member signed in the handler of refused calls has already acted on this one.
    if (turn === turnAsked && error instanceof ApiError && error.code === ELSEWHERE) forgetMember('elsewhere')
    return
  }
  if (turn !== turnAsked) return

  const member = asMember(answer.member)
  if (member) {
    writeKept(KEPT.member, member)
    setState({ member })
  } else if (getState().member) {
    forgetMember(null)
  } else {
    dropKept(...Object.values(KEPT))
  }
  const update = typeof answer.update === 'string' ? answer.update : null
  setState(({ update: before, updateOpen }) => ({
    update,
    updateOpen: update !== null && (before === null || updateOpen),
  }))
}

/** Follows the page's server calls and the window's focus and network. Answers the way to stop. */
export function watchServer() {
  setReachedHandler(serverWatch.reached)
  setSignedOutHandler(code => {
    // Without a member there is no session to lose: a start without a sign-in leaves no notice.
    if (getState().member) forgetMember(code === ELSEWHERE ? 'elsewhere' : 'expired')
  })

  const onFocus = () => {
    if (!serverWatch.retryNow() && getState().member) void askMe()
  }
  const onOnline = () => void serverWatch.retryNow()
  const onOffline = () => serverWatch.reached(false)
  addEventListener('focus', onFocus)
  addEventListener('online', onOnline)
  addEventListener('offline', onOffline)
  return () => {
    removeEventListener('focus', onFocus)
    removeEventListener('online', onOnline)
    removeEventListener('offline', onOffline)
  }
}
