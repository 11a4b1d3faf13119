export type LedgerRow = {
  id: string
  at: number
  kind: 'grant' | 'adjust' | 'hold' | 'refund' | 'charge'
  /** Absent for rows that are no charge of a piece of work. */
  state?: 'running' | 'failed' | 'stopped' | 'done'
  label: string
  reason: string
  amount: number
}

export type CreditCalls = {
  'GET /api/credits': { answer: { balance: number; ledger: LedgerRow[] } }
}
