/*
 * Checks that a cut counts whole signs, so joined emoji and flags stay unbroken.
 */
import { expect, test } from 'vitest'
import { firstLetters } from './cutText'

test.each([
  ['beach🎉 with us', 6, 'beach🎉'],
  ['go 👩‍👧🇫🇷!', 5, 'go 👩‍👧🇫🇷'],
  ['short', 6, 'short'],
  ['plain words', 5, 'plain'],
])('%s, up to letter %i', (text, count, cut) => expect(firstLetters(text, count)).toBe(cut))
