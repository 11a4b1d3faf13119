/*
 * Holds the readers of effect records to their rule for unfit data: a bad version, id or origin
 * rejects the whole record, while other unfit fields just drop out. Cues are taken or refused
 * whole. The place of a JSON error and the name and frame of a still are worked out from plain
 * values.
 */
import { expect, test } from 'vitest'
import {
  infoOf,
  isCue,
  jsonProblem,
  linkedEffect,
  metaOf,
  narrowWords,
  originOf,
  stillFile,
  stillFrame,
} from './effectFormat'

const meta = { lumaquill: 1, id: '0123456789', origin: { kind: 'new' } }

test.each([
  { ...meta, lumaquill: 2 },
  { ...meta, id: '012345678' },
  { ...meta, id: '01234567AB' },
  { ...meta, origin: { kind: 'library', pack: 'x', hash: '' } },
  [meta],
])('%j is no effect record', raw => expect(metaOf(raw)).toBeNull())

test('a record keeps what fits, in its own order', () => {
  const raw = { unsaved: true, tags: ['x'], base: 'b', junk: 1, unfinished: 'yes', ...meta }
  // Compared as text because toEqual ignores the order of fields.
  expect(JSON.stringify(metaOf(raw))).toBe(
    '{"lumaquill":1,"id":"0123456789","origin":{"kind":"new"},"base":"b","unsaved":true,"tags":["x"]}',
  )
  // A numeric run is left out without costing the origin its other fields.
  expect(originOf({ kind: 'made', project: 'p', run: 1, style: 's' })).toEqual({
    kind: 'made',
    project: 'p',
    style: 's',
  })
})

test('keywords take the place of a description, blank ones do not', () => {
  const raw = { description: 'd', tags: ['a'], kind: 'square', section: 'subtitle' }
  expect(infoOf({ ...raw, keywords: ['x'] })).toEqual({ keywords: ['x'], section: 'subtitle' })
  expect(infoOf({ ...raw, keywords: [' '] })).toEqual({ description: 'd', tags: ['a'], section: 'subtitle' })
  // The part after # may hold no blank, and the part before it must be an id.
  expect(infoOf({ formerly: ['0123456789#title', '0123456789#two words', 'xyz#a', 4] })).toEqual({
    formerly: ['0123456789#title'],
  })
})

test('effect words', () => {
  expect(narrowWords('text')).toBeUndefined()
  expect(narrowWords({ zh: 'text' })).toEqual({})
  expect(narrowWords({ en: { ' ': 'x', a: ' y ', b: 3, ['k'.repeat(1001)]: 'z' } })).toEqual({
    en: { a: 'y' },
  })
})

test('cues', () => {
  const cue = { id: 'a', class: 'b', start: 0, end: 1 }
  expect(isCue({ ...cue, text: 'x'.repeat(90_000) })).toBe(true)
  expect(isCue({ ...cue, end: 0 })).toBe(false)
  // The limit counts the cue's whole JSON, so the text must stay below 100,000 by the length of
  // the other fields.
  expect(isCue({ ...cue, text: 'x'.repeat(100_000) })).toBe(false)
  expect([linkedEffect('fx:0123456789#a'), linkedEffect('fx:012345678#a'), linkedEffect(null)]).toEqual([
    '0123456789',
    null,
    null,
  ])
})

test.each([
  { message: 'Expected a comma in JSON at position 6', line: 3 },
  { message: 'Expected a comma in JSON at position 6 (line 9 column 2)', line: 9 },
  { message: `Unexpected token 'l', "{line 5" is not valid JSON`, line: null }, // the text itself, quoted
])('$message: line $line', ({ message, line }) => {
  expect(jsonProblem('a.json', '{\n\n  1x', new Error(message))).toEqual({ file: 'a.json', line, message })
})

test('stills', () => {
  expect([stillFile('标题 1/2'), stillFile('')]).toEqual(['标题_1_2.png', '_.png'])
  // For 90 frames, 70% is 63, before the exit at 74. For 10 the exit is -6, so half, 5, wins.
  expect([stillFrame(90, 30, false), stillFrame(10, 30, false), stillFrame(90, 30, true)]).toEqual([63, 5, 0])
})
