/*
 * Feeds small SubRip texts through the parser and compares them as start, end and text, then
 * checks the time writer and the line search on their own. Damaged input has to give fewer or
 * uncleaned lines, not an exception or a long wait.
 */
import { expect, test } from 'vitest'
import { lineAt, parseSrt, srtTime } from './subtitles'

const cuesOf = (...rows: string[]) =>
  parseSrt(rows.join('\n')).map(({ start, end, text }) => [start, end, text])

test.each([
  { time: '1:2:3.5 --> 1:2:4', start: 3723.5, end: 3724 },
  { time: '1:02,5-->1:03,05 X1:40 X2:600', start: 62.5, end: 63.05 },
  { time: '00:00:01,000   -->   00:00:02,250', start: 1, end: 2.25 },
])('reads the times of "$time"', ({ time, start, end }) => {
  expect(cuesOf(time, 'Hi')).toEqual([[start, end, 'Hi']])
})

test('rows are cleaned, and cues are found without blank rows between them', () => {
  const rows = [
    '\uFEFF1',
    '0:01 --> 0:02',
    '<i>Hi</i> {\\an8}there ',
    '{\\an8}',
    '42',
    'a < b',
    '2',
    '0:03 --> 0:04',
    '<b>',
    '3',
    '0:05 --> 0:05',
    'no length',
    '4',
    '0:06 --> 0:07',
    'last',
  ]
  // 42 stays text because no time row follows it. 2, 3 and 4 stand before one, so they end the cue
  // above; cue 2 holds just a tag and cue 3 has no length, so both vanish.
  const expected = [
    [1, 2, 'Hi there\n42\na < b'],
    [6, 7, 'last'],
  ]
  expect(cuesOf(...rows)).toEqual(expected)
  expect(parseSrt(rows.join('\r\n'))).toEqual(parseSrt(rows.join('\r')))
})

test('cues are sorted and do not overlap', () => {
  const cues = cuesOf('0:05 --> 0:09', 'c', '', '0:01 --> 0:06', 'a', '', '0:01,03 --> 0:04', 'b')
  // b starts 0.03 s after a, under the limit of 0.05, and is dropped; c cuts a off at 5.
  expect(cues).toEqual([
    [1, 5, 'a'],
    [5, 9, 'c'],
  ])
})

test('a damaged file of one endless row is read at once', () => {
  expect(parseSrt(`${'1'.repeat(2_000_000)}-->`)).toEqual([])
  expect(cuesOf('0:01 --> 0:02', '<a'.repeat(1_000_000))).toHaveLength(1)
})

// Rounding comes before splitting, so 59.9996 carries into the minute.
test.each([
  [0.5, '00:00:00,500'],
  [3725.25, '01:02:05,250'],
  [-1, '00:00:00,000'],
  [360_000, '100:00:00,000'],
  [59.9996, '00:01:00,000'],
])('writes %d s as %s', (time, text) => expect(srtTime(time)).toBe(text))

test('finds the line of a time', () => {
  const lines = [
    { start: 1, end: 2 },
    { start: 2, end: 3 },
    { start: 4, end: 5 },
  ]
  expect([0, 1, 2, 3, 3.9, 4.5, 5].map(time => lineAt(lines, time))).toEqual([-1, 0, 1, -1, -1, 2, -1])
})
