// The credits of each member are the sum of their ledger. Work first holds what it may cost; when it ends, the same
// row takes the final amount, so that a member reads one line for one piece of work.

import { join } from 'node:path'
import type { LedgerRow } from '../shared/server/credits'
import { openRecords, type Rising } from './files'
import { Refusal } from './refusal'
import type { Routes } from './routes'

type Ledger = { id: string; rows: LedgerRow[] }

const maxRowsShown = 100
const hourMs = 3_600_000

const seedRows: (Omit<LedgerRow, 'id' | 'at'> & { hoursAgo: number })[] = [
  { hoursAgo: 72, kind: 'grant', label: '', reason: '', amount: 500 },
  { hoursAgo: 50, kind: 'adjust', label: '', reason: 'Thanks for the bug report', amount: 40 },
  { hoursAgo: 26, kind: 'charge', label: '', reason: '', amount: -18 },
  { hoursAgo: 25, kind: 'refund', label: '', reason: 'the effect did not build', amount: 18 },
]

export type Credits = ReturnType<typeof createCredits>

export function createCredits(dataDir: string, rising: Rising) {
  const ledgers = openRecords<Ledger>(join(dataDir, 'credits'))

  function ledgerOf(member: string): Ledger {
    const ledger = ledgers.get(member)
    if (ledger) return ledger
    const rows = seedRows.map(({ hoursAgo, ...row }) => {
      const at = rising()
      return { ...row, id: `c_${at.toString(36)}`, at: at - hoursAgo * hourMs }
    })
    return ledgers.put({ id: member, rows })
  }

  const balance = (member: string) => ledgerOf(member).rows.reduce((sum, { amount }) => sum + amount, 0)

  function add(member: string, row: Omit<LedgerRow, 'id' | 'at'>): string {
    const ledger = ledgerOf(member)
    const at = rising()
    const id = `c_${at.toString(36)}`
    ledger.rows.push({ ...row, id, at })
    ledgers.put(ledger)
    return id
  }

  // What ran when the server stopped did not end: its credits go back.
  for (const ledger of ledgers.all()) {
    const lost = ledger.rows.filter(row => row.state === 'running')
    for (const row of lost)
      Object.assign(row, { state: 'failed', amount: 0, reason: 'the server was restarted' })
    if (lost.length > 0) ledgers.put(ledger)
  }

  const routes: Routes = {
    member: {
      'GET /api/credits': ({ member }) => ({
        balance: balance(member.id),
        ledger: ledgerOf(member.id).rows.slice(-maxRowsShown).reverse(),
      }),
    },
  }

  return {
    routes,
    balance,
    add,

    /** Answers the row's id for `settle`. Refused when the balance does not reach. */
    hold(member: string, label: string, amount: number): string {
      if (balance(member) < amount) throw new Refusal(402, 'credits', '点数不够了，请联系管理员。')
      return add(member, { kind: 'hold', state: 'running', label, reason: '', amount: -amount })
    },

    /** Work that did not end well costs nothing. */
    settle(
      member: string,
      rowId: string,
      end: { state: 'done'; amount: number } | { state: 'failed' | 'stopped'; reason?: string },
    ) {
      const ledger = ledgerOf(member)
      const row = ledger.rows.find(one => one.id === rowId)
      if (row?.state !== 'running') return
      row.state = end.state
      row.amount = end.state === 'done' ? -end.amount : 0
      if (end.state !== 'done') row.reason = end.reason ?? ''
      ledgers.put(ledger)
    },
  }
}
