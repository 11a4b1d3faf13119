/*
 * Checks how the texts of a cue are listed as fields and how typed texts are written back into a
 * new cue. Every cue comes from cueWith, which freezes it to its depths, so code that wrote into
 * the given cue would throw here.
 */
import { expect, test } from 'vitest'
import type { Cue } from '../../../../shared/effectFormat'
import { textFields, withField, withTyped, wordCount } from './cueText'

const freeze = <T>(value: T): T => {
  if (typeof value === 'object' && value !== null) Object.values(Object.freeze(value)).forEach(freeze)
  return value
}
const cueWith = (fields: object): Cue => freeze({ id: 'a', class: 'c', start: 0, end: 3, ...fields })

test('every text of a cue is a field, in order', () => {
  // The properties stand in another order than the expected fields, so the order must come from
  // textFields. The row without a text gives no field, yet rows keep their index in the key.
  const cue = cueWith({
    counter: { from: 0, to: 12.5 },
    title: 'T',
    ring: ' Go   Go   ',
    lines: ['plain', { text: 'row' }, { label: 'no text' }],
    words: [
      ['Hi', 0],
      ['there', 1],
    ],
  })
  expect(textFields(cue).map(({ key, value, line }) => [key, value, line])).toEqual([
    ['words', 'Hi there', undefined],
    ['line-0', 'plain', 1],
    ['line-1', 'row', 2],
    ['ring', 'Go', undefined],
    ['title', 'T', undefined],
    ['counter-from', '0', undefined],
    ['counter-to', '12.5', undefined],
  ])
})

const three = [
  ['a', 1],
  ['b', 1.2],
  ['c', 2.9],
]
// Three words keep the three old times. Two are spread from the first time to the cue's end: the
// step is (3 - 1) / 2 = 1, giving 1 and 2.
test.each([
  {
    typed: ' x  y z ',
    words: [
      ['x', 1],
      ['y', 1.2],
      ['z', 2.9],
    ],
  }, // prettier-ignore
  {
    typed: 'x y',
    words: [
      ['x', 1],
      ['y', 2],
    ],
  }, // prettier-ignore
  { typed: '  ', words: [] },
])('typing "$typed" over three words', ({ typed, words }) =>
  expect(withField(cueWith({ words: three }), 'words', typed).words).toEqual(words),
)

// Number() alone would read "0x10" as 16 and an empty text as 0, so the pattern refuses them
// first. "1e999" passes the pattern but is infinite, and the old 7 stays.
test.each([
  ['12.5', 12.5],
  ['-3e2', -300],
  ['0x10', 7],
  ['', 7],
  [' ', 7],
  ['many', 7],
  ['1e999', 7],
])('the counter takes "%s" as %s', (typed, to) =>
  expect(withField(cueWith({ counter: { from: 0, to: 7 } }), 'counter-to', typed).counter).toEqual({
    from: 0,
    to,
  }),
)

// The ring is trimmed before it is split, so the gap at its end does not count as a fourth phrase.
test('a ring repeats its new phrase as often as the old one', () =>
  expect(withField(cueWith({ ring: 'A   A   A   ' }), 'ring', 'so  good').ring).toBe('so good   '.repeat(3)))

test('a row remembers the text it was measured with until that is typed again', () => {
  const row = { text: 'Hi there', words: [0, 1], x: 4 }
  const typed = (text: string, from: Cue = cueWith({ lines: ['a', row] })) => withField(from, 'line-1', text)
  expect(typed('Oh well').lines).toEqual(['a', { ...row, text: 'Oh well', refText: 'Hi there' }])
  // One word no longer matches the two measured word times, so words is dropped; "Oh well" has two
  // and keeps them.
  expect(typed('Oh').lines).toEqual(['a', { x: 4, text: 'Oh', refText: 'Hi there' }])
  expect(typed('Hi there', typed('Oh well')).lines).toEqual(['a', row])
})

test('typed texts apply in their order, and unknown fields change nothing', () => {
  const cue = cueWith({ name: 'A' })
  expect(withTyped(cue, { name: 'B', ring: 'x', 'line-0': 'y', other: 'z' })).toEqual({ ...cue, name: 'B' })
  expect(withTyped(cue)).toBe(cue)
})

// Without spaces, CJK text counts by character and any other text as one word, even an empty one.
test.each([
  ['hello world', 2],
  ['你好世界', 4],
  ['hello', 1],
  ['', 1],
])('"%s" counts as %i', (text, count) => expect(wordCount(text)).toBe(count))
