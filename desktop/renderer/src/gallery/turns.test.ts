/*
 * Asks for nine turns on fake timers and records the order in which they start, as turns end by
 * hand and then by timeout.
 */
import { expect, test, vi } from 'vitest'
import { takeTurn } from './turns'

test('four have their turn; who ends it, gives up or takes too long makes room for one', () => {
  vi.useFakeTimers()
  const started: number[] = []
  const ends = Array.from({ length: 9 }, (_, index) => takeTurn(() => started.push(index)))
  expect(started).toEqual([0, 1, 2, 3])
  ends[4]!() // gives up before its turn
  ends[0]!()
  // Ending the same turn twice frees one place, so 5 starts and 6 still waits.
  ends[0]!()
  expect(started).toEqual([0, 1, 2, 3, 5])
  vi.advanceTimersByTime(3000)
  expect(started).toEqual([0, 1, 2, 3, 5, 6, 7, 8])
  vi.useRealTimers()
})
