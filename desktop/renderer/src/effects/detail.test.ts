/*
 * Follows values from a template and a cue through rows, paired and grouped lines, and on to the
 * colours of the picker. The small name rules are checked by tables, the larger steps by effects
 * built in place. The rows of one detailRows call often feed both detailSections and pickPlan, as
 * both rely on the same place names.
 */
import { expect, test } from 'vitest'
import type { Cue } from '../../../../shared/effectFormat'
import {
  type DetailWords,
  detailRows,
  detailSections,
  groupOf,
  isColor,
  mergePairs,
  numbersOf,
  pairLabel,
  partnerOf,
  pickPlan,
  shortName,
  shown,
} from './detail'

const words: DetailWords = {
  items: (_list, _label, indices) => `Line ${numbersOf(indices)}`,
  maxSize: value => `up to ${value}`,
  whole: 'Whole effect',
  cueNames: { start: 'Start', end: 'End' },
}
/**
 * Start and end are there in each cue, so they add two rows to what a test passes in.
 */
const cueWith = (fields: object): Cue => ({ id: 'a', class: 'c', start: 0, end: 3, ...fields })
const templateWith = (raw: object) => ({ name: 'Card', raw: { ...raw } })

// The names of motion are matched by case, which is why "Duration" falls through to the last
// group.
test.each([
  ['stroke-color', 'color'],
  ['font-size', 'font'],
  ['exitAt', 'motion'],
  ['duration', 'motion'],
  ['Duration', 'more'],
  ['fade-in-speed', 'motion'],
  ['blur', 'more'],
])('%s is about %s', (property, group) => expect(groupOf(property)).toBe(group))

test.each([
  [' #ABCDEF ', true],
  ['#abcde', false],
  ['RGBA(0,0,0,.5)', true],
  ['red', false],
])('"%s" is a colour: %s', (text, is) => expect(isColor(text)).toBe(is))

// Only the last "-in" is turned, and "begin" has no hyphen before its ending, so it has no
// partner.
test.each([
  ['a-x', 'a-y'],
  ['width', 'height'],
  ['enter-speed', 'exit-speed'],
  ['a-in-b-in', 'a-in-b-out'],
  ['fade-in-time', 'fade-out-time'],
  ['begin', undefined],
])('%s goes with %s', (property, partner) => expect(partnerOf(property)?.property).toBe(partner))

// A bare "x" leaves nothing once the axis is taken away, so both labels are shown.
test.each([
  ['位置横向', '位置纵向', '位置'],
  ['Offset X', 'Offset Y', 'Offset'],
  ['x', 'y', 'x / y'],
  ['Width', 'Height', 'Width / Height'],
])('%s and %s', (first, second, label) => expect(pairLabel(first, second)).toBe(label))

test('long values are cut, runs of numbers are joined', () => {
  expect(shown('x'.repeat(81))).toBe(`${'x'.repeat(77)}…`)
  expect(shown({ a: 1 })).toBe('{"a":1}')
  // Indices count from 0 and the text from 1: 0, 1, 2 become "1–3", 4 becomes "5", and the second
  // 1 is ignored.
  expect(numbersOf([4, 0, 1, 2, 1])).toBe('1–3, 5')
})

// In order: text after a colon, the name of a shorter sibling key, the type's name cut off the
// front, its last word when nothing is left, and a name that shares too few letters to be cut.
test.each([
  { part: 'main', parts: { main: { name: 'Title：Main' } }, name: 'Main' },
  { part: 'card-title', parts: { 'card-title': {}, title: { name: 'Headline' } }, name: 'Headline' },
  { part: 'bar', parts: { bar: { name: 'Big Card shadow (soft)' } }, name: 'shadow' },
  { part: 'bar', parts: { bar: { name: 'Big Card' } }, name: 'Card' },
  { part: 'bar', parts: { bar: { name: 'Bird' } }, name: 'Bird' },
])('the part $part is called $name', ({ part, parts, name }) =>
  expect(shortName(parts, part, 'Big Card')).toBe(name),
)

test('a value of a token shows the token, and tells where both stand', () => {
  // The part "gone" is listed by the type but not defined, and must yield no rows rather than
  // fail.
  const template = templateWith({
    tokens: { ink: { value: '#ff0000', name: 'Ink' } },
    parts: { title: { name: 'Title', styles: { fill: '$ink', x: 4, y: 5 } } },
    properties: { x: 'Position X (px)', y: { name: 'Position Y' } },
    effects: [{ class: 'c', name: 'Card', parts: ['title', 'gone'] }],
  })
  const rows = detailRows(template, cueWith({}), 'c')
  const { color, more, time } = detailSections(rows, words)
  expect(color).toMatchObject([
    { label: 'Title', shared: true, swatches: [{ color: '#ff0000', name: 'Ink' }] },
  ])
  expect(color[0]!.keys[0]).toEqual({
    name: 'title.fill',
    where: 'template.json → parts.title.styles.fill = "$ink" → tokens.ink.value',
    value: 'Ink #ff0000',
  })
  expect(more).toMatchObject([
    { thing: 'Title', lines: [{ label: 'Position', value: '4, 5', hint: 'Position X (px)' }] },
  ])
  expect(time).toMatchObject([{ label: 'Start / End', value: '0 – 3' }])
  // Position values hold no colour, so they get no entry, and the fill takes the first pick
  // colour.
  expect(pickPlan(template, rows)).toEqual({
    places: ['part:title'],
    styles: [{ part: 'title', property: 'fill', value: '#FE00FD' }],
    cue: [],
  })
})

test('rows of a list that look alike share a colour line', () => {
  // Each row has another time, yet the first three still share a line because only their colours
  // are compared.
  const lines = ['#111', '#111', '#111', '#222'].map((color, at) => ({ text: 't', refText: 'r', color, at }))
  // The counter is left out as text, but the text field itself is listed, under the whole effect.
  const rows = detailRows(templateWith({}), cueWith({ lines, counter: { from: 1 }, text: 'x' }), 'c')
  const { color, more } = detailSections(rows, words)
  expect(color.map(({ label, places }) => [label, places.length])).toEqual([
    ['Line 1–3', 3],
    ['Line 4', 1],
  ])
  expect(more.map(({ thing }) => thing)).toEqual(['Whole effect', 'lines 1', 'lines 2', 'lines 3', 'lines 4'])
  // The fourth coloured place has index 3, which shows as 03 in the middle of the colour.
  expect(pickPlan(templateWith({}), rows).cue[3]).toEqual({ cue: ['lines', 3, 'color'], value: '#FE03FD' })
  expect(detailRows(templateWith({}), cueWith({ lines: ['plain'] }), 'c').length).toBe(2)
})

test('a pair stands once, where the first of the two stood; colours stay apart', () => {
  // y stands before x here, so the pair takes y's place at the front although its values read x
  // first.
  const cue = cueWith({ box: { y: 2, color: '#fff', x: 1 }, tint: { x: '#111111', y: '#222222' } })
  const rows = detailRows(templateWith({}), cue, 'c')
  const merged = mergePairs(rows.filter(({ place }) => place === 'cue:box'))
  expect(merged.map(({ value }) => value)).toEqual(['1, 2', '#fff'])
  expect(mergePairs(rows.filter(({ place }) => place === 'cue:tint')).length).toBe(2)
})

test('only so many places get a colour', () => {
  // 300 rows ask for a colour and 256 get one; the last has index 255, or FF. The 4 beside the
  // colour stays as it was.
  const lines = Array.from({ length: 300 }, () => ({ text: 't', colors: ['#111', 4] }))
  const rows = detailRows(templateWith({}), cueWith({ lines }), 'c')
  const plan = pickPlan(templateWith({}), rows)
  expect(plan.places.length).toBe(256)
  expect(plan.cue.at(-1)!.value).toEqual(['#FEFFFD', 4])
})
