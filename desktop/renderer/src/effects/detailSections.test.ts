/*
 * Runs made-up templates and cues through valueRows and then detailSections, so the expected lines
 * depend on both. Small helpers build the inputs: a fixed set of words, a cue from 0 to 3 seconds
 * and a template. Name grouping and number runs are checked directly, without rows.
 */
import { expect, test } from 'vitest'
import type { Cue } from '../../../../shared/effectFormat'
import { type DetailWords, detailSections, groupOf, numbersOf } from './detailSections'
import { valueRows } from './valueRows'

const words: DetailWords = {
  items: (_list, _label, indices) => `Line ${numbersOf(indices)}`,
  maxSize: value => `up to ${value}`,
  whole: 'Whole effect',
  cueNames: { start: 'Start', end: 'End' },
}
const cueWith = (fields: object): Cue => ({ id: 'a', class: 'c', start: 0, end: 3, ...fields })
const templateWith = (raw: object) => ({ name: 'Card', raw: { ...raw } })

// Case matters for motion names: "duration" is motion, yet "Duration" falls through to "more".
test.each([
  ['stroke-color', 'color'],
  ['font-size', 'font'],
  ['exitAt', 'motion'],
  ['duration', 'motion'],
  ['Duration', 'more'],
  ['fade-in-speed', 'motion'],
  ['blur', 'more'],
])('%s is about %s', (property, group) => expect(groupOf(property)).toBe(group))

test('runs of numbers are joined', () => expect(numbersOf([4, 0, 1, 2, 1])).toBe('1–3, 5'))

test('a value of a token shows the token, and tells where both stand', () => {
  const template = templateWith({
    tokens: { ink: { value: '#ff0000', name: 'Ink' } },
    parts: { title: { name: 'Title', styles: { fill: '$ink', x: 4, y: 5 } } },
    properties: { x: 'Position X (px)', y: { name: 'Position Y' } },
    effects: [{ class: 'c', name: 'Card', parts: ['title', 'gone'] }],
  })
  const rows = valueRows(template, cueWith({}), 'c')
  const { color, more, time } = detailSections(rows, words)
  expect(color).toMatchObject([
    { label: 'Title', shared: true, swatches: [{ color: '#ff0000', name: 'Ink' }] },
  ])
  expect(color[0]!.keys[0]).toEqual({
    name: 'title.fill',
    where: 'template.json → parts.title.styles.fill = "$ink" → tokens.ink.value',
    value: 'Ink #ff0000',
  })
  // x and y merge into one "Position" line with both values, and the hint keeps the full name of
  // x.
  expect(more).toMatchObject([
    { thing: 'Title', lines: [{ label: 'Position', value: '4, 5', hint: 'Position X (px)' }] },
  ])
  expect(time).toMatchObject([{ label: 'Start / End', value: '0 – 3' }])
})

test('rows of a list that look alike share a colour line', () => {
  const lines = ['#111', '#111', '#111', '#222'].map((color, at) => ({ text: 't', refText: 'r', color, at }))
  const rows = valueRows(templateWith({}), cueWith({ lines, counter: { from: 1 }, text: 'x' }), 'c')
  const { color, more } = detailSections(rows, words)
  expect(color.map(({ label, places }) => [label, places.length])).toEqual([
    ['Line 1–3', 3],
    ['Line 4', 1],
  ])
  // Only colours are grouped across the list; the other values stay under their own line.
  expect(more.map(({ thing }) => thing)).toEqual(['Whole effect', 'lines 1', 'lines 2', 'lines 3', 'lines 4'])
  // A line that is a plain string adds no rows.
  expect(valueRows(templateWith({}), cueWith({ lines: ['plain'] }), 'c').length).toBe(2)
})
