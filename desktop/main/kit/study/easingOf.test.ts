/*
 * Feeds easingOf a rising and a falling list, one that hardly moves and an empty one, and compares
 * the whole guess, label included.
 */
import { expect, test } from 'vitest'
import { easingOf } from './easingOf'

test.each([
  {
    values: [0, 0, 50, 80, 95, 100, 100],
    found: { start: 1, end: 5, progress: 0.8, kind: '先快后慢（ease-out）' },
  },
  {
    values: [400, 398, 380, 320, 200],
    found: { start: 1, end: 4, progress: 0.25, kind: '先慢后快（ease-in）' },
  },
  { values: [0, 5, 11], found: null }, // hardly a movement
  { values: [], found: null },
])('$values', ({ values, found }) => expect(easingOf(values)).toEqual(found))
