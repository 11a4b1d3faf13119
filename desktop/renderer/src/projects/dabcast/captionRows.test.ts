/*
 * Checks where captionRows ends its rows for short, spaced, overlong and Chinese text.
 */
import { expect, test } from 'vitest'
import { captionRows } from './captionRows'

test.each([
  { text: 'Short one', rows: ['Short one'] },
  { text: 'and then the dog ran off again', rows: ['and then the dog', 'ran off again'] },
  { text: 'an Unbelievablystraightforward word', rows: ['an Unbelievablystr', 'aightforward word'] },
  { text: '今天我教你们做面包，需要五百克面粉。', rows: ['今天我教你们做面包，', '需要五百克面粉。'] },
])('$text', ({ text, rows }) => {
  // Signs beyond U+2E80 count two, so ten of them fill the 20.
  const widthOf = (piece: string) => [...piece].reduce((sum, sign) => sum + (sign > '\u2E80' ? 2 : 1), 0)
  expect(captionRows(text, 20, widthOf)).toEqual(rows)
})
