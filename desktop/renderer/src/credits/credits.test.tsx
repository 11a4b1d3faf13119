// @vitest-environment happy-dom

import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { LedgerRow } from '../../../../shared/server/credits'
import type { ServerAnswer } from '../../../bridge/account'
import { setState } from '../state/appState'
import { control, fakeBridge, isShown, show } from '../state/testPage'
import { en } from '../words/tables'
import { CreditsButton } from './CreditsButton'
import { forgetCredits, refreshCredits, rowText } from './credits'

const ann = { id: 'ann', name: 'Ann' }
// The store belongs to the module and outlives a page, so a balance left by one test would turn
// the next test's first answer into a change.
beforeEach(forgetCredits)
// Runs after a failed expectation too, so faked time does not reach the next test.
afterEach(() => {
  vi.useRealTimers()
})

const answerWith = (balance: number): ServerAnswer => ({ status: 200, json: { balance, ledger: [] } })
/**
 * Swaps the bridge for one with this answer, then asks once more through the real refreshCredits.
 */
const refresh = (answer: ServerAnswer) => {
  fakeBridge({ api: async () => answer })
  return act(refreshCredits)
}

test('a change of the balance shows for three seconds, the first answer not at all', async () => {
  // Vitest fakes Date as well, so the keys made from Date.now() move with the advanced time.
  vi.useFakeTimers()
  setState({ member: ann })
  fakeBridge({ api: async () => answerWith(25) })
  await show(<CreditsButton />)
  expect([control('credits').textContent, isShown('credits-delta')]).toEqual(['25', false])

  await refresh(answerWith(20))
  expect(control('credits-delta').textContent).toBe('−5')
  await act(async () => vi.advanceTimersByTime(2000))
  // 22 - 20 = 2, with a new key two seconds after the first change. Had the old timer run on, the
  // notice would go after one more second instead of three.
  await refresh(answerWith(22))
  expect(control('credits-delta').textContent).toBe('+2')
  await act(async () => vi.advanceTimersByTime(2999))
  expect(isShown('credits-delta')).toBe(true)
  await act(async () => vi.advanceTimersByTime(1))
  expect(isShown('credits-delta')).toBe(false)

  // Neither answer brings a numeric balance, so 22 stays.
  await refresh({ status: 0, json: {} })
  await refresh({ status: 200, json: {} }) // a hotel's network answered
  expect(control('credits').textContent).toBe('22')
})

test("another member's answer and an overtaken one never reach the page", async () => {
  const answers: ((answer: ServerAnswer) => void)[] = []
  // Calls stay open until the test answers them, and the index is the order in which they were
  // asked.
  fakeBridge({ api: () => new Promise(resolve => answers.push(resolve)) })
  setState({ member: ann })
  await show(<CreditsButton />)
  // The mount made call 0 and this is call 1, both asked while Ann was the member.
  const asked = refreshCredits()
  await act(async () => setState({ member: { id: 'ben', name: 'Ben' } }))
  // The member is Ben by now, so Ann's 500 is dropped and the button stays away.
  await act(async () => answers[0]!(answerWith(500)))
  expect(isShown('credits')).toBe(false)

  const later = refreshCredits()
  await act(async () => answers[2]!(answerWith(7)))
  // Call 1 is older than call 2, which has been shown already, and it was Ann's.
  await act(async () => answers[1]!(answerWith(9)))
  await Promise.all([asked, later])
  // No delta, since the balance before 7 was unknown.
  expect([control('credits').textContent, isShown('credits-delta')]).toEqual(['7', false])
})

// Each case is laid over a plain 'hold' row. Without a state the kind or the reason gives the
// text; with one the state does, and a done row without a label reads as a charge, 'Used'.
test.each<[Partial<LedgerRow>, string]>([
  [{ kind: 'refund' }, 'Refunded'],
  [{ kind: 'refund', reason: 'lost' }, 'Refunded: lost'],
  [{ kind: 'grant' }, 'Gift'],
  [{ kind: 'adjust', reason: 'Workshop' }, 'Workshop'],
  [{ state: 'done', label: 'Find effects · Trip' }, 'Find effects · Trip'],
  [{ state: 'done' }, 'Used'],
  [{ state: 'running', label: 'Trip' }, 'Trip · in progress, on hold'],
  [{ state: 'failed', label: 'Trip', reason: 'busy' }, 'Trip · failed, not charged (busy)'],
])('ledger row %o reads "%s"', (row, text) =>
  expect(rowText(en, { id: '', at: 0, kind: 'hold', label: '', reason: '', amount: 0, ...row })).toBe(text),
)
