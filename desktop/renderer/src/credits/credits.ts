// The member's credits, as the server last told them.
import { isNumber } from '../../../../shared/narrow'
import type { AnswerOf } from '../../../../shared/server/contract'
import type { LedgerRow } from '../../../../shared/server/credits'
import { api } from '../state/api'
import { getState } from '../state/appState'
import { createStore } from '../state/createStore'
import type { Strings } from '../words/tables'

export type CreditsState = {
  balance: number | null
  ledger: LedgerRow[]
  /** The last change of a known balance; the key tells one change from the next. */
  delta: { amount: number; key: number } | null
}

const unknown: CreditsState = { balance: null, ledger: [], delta: null }
const store = createStore<CreditsState>(unknown)
export const { set: setCredits, use: useCredits } = store
export const useBalance = () => useCredits(({ balance }) => balance)
export const forgetCredits = () => setCredits(unknown)

let lastAsked = 0
let lastTold = 0

/** A failed call changes nothing. */
export async function refreshCredits() {
  const asked = ++lastAsked
  const memberId = getState().member?.id
  let answer: Partial<AnswerOf<'GET /api/credits'>>
  try {
    answer = await api('GET', '/api/credits')
  } catch {
    return
  }
  const { balance } = answer
  if (!isNumber(balance)) return // something between here and the server answered
  // Neither another member's credits nor older ones than those on show.
  if (getState().member?.id !== memberId || asked < lastTold) return
  lastTold = asked
  const ledger = Array.isArray(answer.ledger) ? answer.ledger : []
  setCredits(({ balance: before, delta }) => ({
    balance,
    ledger,
    delta: before === null || before === balance ? delta : { amount: balance - before, key: Date.now() },
  }))
}

/** What a row of the ledger was for. */
export function rowText(t: Strings, { kind, state, label, reason }: LedgerRow): string {
  if (!state) return kind === 'refund' ? t.refunded(reason) : reason || t.ledgerKind[kind]
  const name = label || t.ledgerKind.charge
  return state === 'done' ? name : t.ledgerState[state](name, reason)
}
