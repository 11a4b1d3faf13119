/*
 * Checks word by word which zeros become the letter O and which stay digits.
 */
import { expect, test } from 'vitest'
import { withoutZeros } from './readLines'

test('a zero among capitals is a letter, and a zero of a number stays', () => {
  expect(withoutZeros('50% 0FF, B0SS 0K')).toBe('50% OFF, BOSS OK')
  const right = 'A0 100K 007 R2D20 Level 0'
  expect(withoutZeros(right)).toBe(right)
})
