import { expect, test } from 'vitest'
import { cutLines } from './cutLines'

test('lines are cut however they arrive, also one that is longer than all others together', () => {
  const heard: string[] = []
  const lines = cutLines(line => heard.push(line))
  for (const piece of ['a', 'b\n\nc', '\nd\ne', '']) lines.add(piece)
  expect([heard, lines.rest()]).toEqual([['ab', '', 'c', 'd'], 'e'])

  // It takes no time, or half a minute where the work grows with the square of the length.
  const piece = 'x'.repeat(500)
  for (let count = 0; count < 5000; count++) lines.add(piece)
  lines.add('\n')
  expect(heard.at(-1)).toHaveLength(1 + 5000 * 500)
}, 10_000)
