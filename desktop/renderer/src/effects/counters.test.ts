/*
 * Checks the two steps that put the number of a line into a counter: numberIn finds the number and
 * the text around it, or null, and counterFor fits the start, the end and the box of a counter to
 * it.
 */
import { expect, test } from 'vitest'
import { counterFor, numberIn } from './counters'

test.each([
  ['Numbers like 2026, 4444 and 99.5% work.', 4444, 'Numbers like 2026,', 'and 99.5% work.'],
  ['since 1999', 1999, 'since', ''],
  ['1,500 people', 1500, '', 'people'],
  ['5k fans', 5, '', 'k fans'],
  ['10x', 10, '', 'x'],
  ['第 3 名！', 3, '第', '名！'],
])('the number of "%s" is %i', (text, value, before, after) =>
  expect(numberIn(text)).toMatchObject({ value, before, after }),
)

// Among these, 1234567 fails for its length alone, as six digits are the limit; the commas of
// 1,234,567 don't help it.
test.each([
  ...['$100', '100€', '# 3', '10-20', '3-year', "90's", '10kg', '1234567', '1,234,567', 'v2', '10:30', '1/2'],
])('"%s" has no number to count to', text => expect(numberIn(text)).toBeNull())

// From 10 of 100, 42 starts at 4.2, rounded to 4. From 90 of 100, 5 would start at 4.5, rounded to
// 5, so it is held one below the value. Counting down keeps the distance: 7 + 100 = 107.
test.each([
  { counter: { from: 0, to: 100 }, value: 42, counts: [0, 42] },
  { counter: { from: 10, to: 100 }, value: 42, counts: [4, 42] },
  { counter: { from: 90, to: 100 }, value: 5, counts: [4, 5] },
  { counter: { from: 100, to: 0 }, value: 7, counts: [107, 7] },
])('$counter fitted to $value counts $counts', ({ counter, value, counts }) => {
  const fitted = counterFor(counter, value).counter
  expect([fitted.from, fitted.to]).toEqual(counts)
})

// Six digits keep the width of three and halve the size, 200 * 3 / 6 = 100. One digit needs a
// third of the width, so the shift is 100 - 300 = -200.
test.each([
  { value: 123456, boxW: 300, size: 100, shift: 0 },
  { value: 7, boxW: 100, size: 200, shift: -200 },
])('the box of a counter of 3 digits holds $value', ({ value, boxW, size, shift }) => {
  const fitted = counterFor({ from: 0, to: 100, boxW: 300, size: 200 }, value)
  expect(fitted).toMatchObject({ counter: { boxW, size }, shift })
})
