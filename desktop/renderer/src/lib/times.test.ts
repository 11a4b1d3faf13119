/*
 * Checks clock and date texts where rounding carries into the next unit, negative times stop at
 * zero and single digits are padded.
 */
import { expect, test } from 'vitest'
import { clockHundredths, clockTenths, clockWhole, dateFull } from './times'

test.each([
  [clockTenths(59.96), '1:00.0'],
  [clockTenths(-3), '0:00.0'],
  [clockTenths(605.25), '10:05.3'],
  [clockHundredths(75.5), '1:15.50'],
  [clockWhole(59.4), '0:59'],
  [clockWhole(3599.6), '1:00:00'],
  [dateFull(new Date(2026, 2, 5, 9, 7).getTime()), '2026-03-05 09:07'],
])('%s', (text, expected) => expect(text).toBe(expected))
