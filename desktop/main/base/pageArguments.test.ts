/*
 * Feeds the readers of the page's arguments with lists too long, wrong types and extra fields, and
 * checks what is left.
 */
import { expect, test } from 'vitest'
import { aiPickOf, chosenOf } from './pageArguments'

test('the chosen segments are reduced to what the server may get', () => {
  const span = { from: 1, to: 2, extra: true }
  const chosen = chosenOf([
    { title: 'x'.repeat(70), kind: 'regular', spans: Array(150).fill(span) },
    { title: 'backwards', kind: 'regular', spans: [{ from: 2, to: 2 }] },
    { title: 7, spans: [span] },
    null,
    { title: 'odd kind', kind: 'constructor', spans: [{ from: Number.NaN, to: 1 }, span] },
    ...Array(55).fill({ title: 'more', kind: 'flower', spans: [span] }),
  ])
  // The cut to 50 comes first: of 60 items the last ten go, and then the backwards one, the one
  // titled 7 and the null.
  expect(chosen).toHaveLength(50 - 3)
  expect(chosen[0]!.title).toHaveLength(60)
  expect(chosen[0]!.spans).toHaveLength(100)
  // The span with NaN is dropped, and `extra` with it.
  expect(chosen[1]).toEqual({ title: 'odd kind', kind: 'other', spans: [{ from: 1, to: 2 }] })
  expect(chosenOf('no list')).toEqual([])
})

test('an AI pick needs both its texts', () => {
  expect(aiPickOf({ model: 'm'.repeat(100), effort: 'high' })).toEqual({
    model: 'm'.repeat(80),
    effort: 'high',
  })
  expect(aiPickOf({ model: 'm' })).toBeNull()
})
