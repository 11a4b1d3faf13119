/*
 * Checks both ways a draft disappears: withoutSaved drops texts equal to the saved ones, and
 * openDrafts drops drafts that would leave their cue as it is.
 */
import { expect, test } from 'vitest'
import type { Cue } from '../../../../shared/effectFormat'
import { openDrafts, withoutSaved } from './drafts'

const cue = (more: object): Cue => ({ id: 'a', class: 'x', start: 0, end: 1, ...more })

test('a save takes its own texts out of the drafts, and none that were typed since', () => {
  const saved = cue({ name: 'Ada', title: 'Countess', lines: ['one'] })
  const typed = { name: 'Ada', title: 'Countess of', 'line-0': 'one ' }
  const left = { title: 'Countess of', 'line-0': 'one ' }
  expect(withoutSaved({ a: typed, b: { name: 'Ada' } }, saved)).toEqual({ a: left, b: { name: 'Ada' } })
  expect(withoutSaved({ a: { name: 'Ada' } }, saved)).toEqual({})
})

test('what changes nothing is no draft', () => {
  // Spaces around a name make no change, and "gone" has no cue to belong to, so both drafts go.
  const drafts = { a: { name: ' Ada ' }, gone: { name: 'Grace' } }
  expect(openDrafts(drafts, [cue({ name: 'Ada' })])).toEqual({})
  expect(openDrafts({ a: { name: 'Ada' } }, [cue({ name: 'Grace' })])).toEqual({ a: { name: 'Ada' } })
})
