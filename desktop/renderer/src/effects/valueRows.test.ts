/*
 * Checks the text helpers behind the rows: what counts as a colour, how long values are cut and
 * how a part's name is shortened.
 */
import { expect, test } from 'vitest'
import { isColor, shortName, shown } from './valueRows'

test.each([
  [' #ABCDEF ', true],
  ['#abcde', false],
  ['RGBA(0,0,0,.5)', true],
  ['red', false],
])('"%s" is a colour: %s', (text, is) => expect(isColor(text)).toBe(is))

test('long values are cut', () => {
  expect(shown('x'.repeat(81))).toBe(`${'x'.repeat(77)}…`)
  expect(shown({ a: 1 })).toBe('{"a":1}')
})

// The cases: text after a colon, a sibling's name, the rest after the type's name, the last word
// if nothing remains, the whole name.
test.each([
  { part: 'main', parts: { main: { name: 'Title：Main' } }, name: 'Main' },
  { part: 'card-title', parts: { 'card-title': {}, title: { name: 'Headline' } }, name: 'Headline' },
  { part: 'bar', parts: { bar: { name: 'Big Card shadow (soft)' } }, name: 'shadow' },
  { part: 'bar', parts: { bar: { name: 'Big Card' } }, name: 'Card' },
  { part: 'bar', parts: { bar: { name: 'Bird' } }, name: 'Bird' },
])('the part $part is called $name', ({ part, parts, name }) =>
  expect(shortName(parts, part, 'Big Card')).toBe(name),
)
