/*
 * Checks how a text is cut into rows of about equal length, and how pieces of it get their spoken
 * times when their letters match the spoken words.
 */
import { expect, test } from 'vitest'
import { pieceTimes, rowsOf } from './textRows'

test.each([
  { text: 'Short', count: 2, rows: ['Short'] },
  { text: 'one two three four', count: 2, rows: ['one two', 'three four'] },
  { text: 'a b', count: 0, rows: [] },
  { text: '  ', count: 3, rows: [] },
  { text: '中文字幕，也一样可以用。', count: 2, rows: ['中文字幕，也', '一样可以用。'] },
])('"$text" in $count rows', ({ text, count, rows }) => expect(rowsOf(text, count)).toEqual(rows))

test('spoken times only count when the words are the same', () => {
  const spoken = [
    { w: 'Hello', s: 1 },
    { w: 'world', s: 2 },
  ]
  // The empty piece takes the time of the letter that follows it.
  expect(pieceTimes(['Hel', 'lo', '', 'world'], spoken)).toEqual([1, 1, 2, 2])
  expect(pieceTimes(['Hallo', 'world'], spoken)).toBeNull()
  expect(pieceTimes(['Hello'], undefined)).toBeNull()
})
