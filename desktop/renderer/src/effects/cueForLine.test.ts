/*
 * Checks how a sample cue is refitted to a line, mostly by comparing whole results. The samples
 * start at 1 and end at 5 unless a test says otherwise, so expected times are the line's own
 * offsets plus 1. Samples are deeply frozen, which turns a write to one of them into a thrown
 * error. The last test covers the choice between a pack's own cue and a fitted sample.
 */
import { expect, test } from 'vitest'
import type { Cue } from '../../../../shared/effectFormat'
import { cueForLine, cueOfType, type FitLine, samplesOf } from './cueForLine'

const freeze = <T>(value: T): T => {
  if (typeof value === 'object' && value !== null) Object.values(Object.freeze(value)).forEach(freeze)
  return value
}

const sampleWith = (fields: object): Cue => freeze({ id: 's', class: 'c', start: 1, end: 5, ...fields })

const lineOf = (text: string, start: number, end: number, words?: FitLine['words']): FitLine => ({
  id: '7',
  start,
  end,
  text,
  words,
})

test('words take their spoken times, and else are spread over the line', () => {
  const sample = sampleWith({ words: [['x', 1]], exitAt: 4.5 })
  const spoken = [
    { w: 'Go', s: 10.25 },
    { w: 'now', s: 11 },
  ]
  expect(cueForLine(sample, lineOf('Go now', 10, 12, spoken))).toEqual({
    id: 's@7',
    class: 'c',
    start: 1,
    end: 3,
    exitAt: 2.5,
    words: [
      ['Go', 1.25],
      ['now', 2],
    ],
  })
  // The spoken "now" does not match "on", so two words share 2 s evenly, one second apart.
  expect(cueForLine(sample, lineOf('Go on', 10, 12, spoken)).words).toEqual([
    ['Go', 1],
    ['on', 2],
  ])
})

test.each([
  { seconds: 12, end: 13, at: 3 }, // longer lines keep the sample's times
  { seconds: 1, end: 2, at: 1.5 },
  { seconds: 0.1, end: 1.2, at: 1.1 },
])('a line of $seconds s ends at $end', ({ seconds, end, at }) => {
  const cue = cueForLine(sampleWith({ lines: [{ text: 'a', at: 3 }] }), lineOf('Yes', 20, 20 + seconds))
  expect(cue).toMatchObject({ end, lines: [{ text: 'Yes', at, refText: 'a' }] })
})

test('a row without text goes, a name takes the text and its title is emptied', () => {
  expect(cueForLine(sampleWith({ lines: ['one', 'two'] }), lineOf('Word', 0, 1)).lines).toEqual(['Word'])
  expect(cueForLine(sampleWith({ name: 'N', title: 'T' }), lineOf('Ada', 0, 1))).toMatchObject({
    name: 'Ada',
    title: '',
  })
})

const counting = {
  counter: { from: 0, to: 128, x: 100, y: 700, boxW: 450, size: 300, at: 1.2, until: 2.2 },
  lines: [
    { text: '%', x: 600, y: 900, at: 2 },
    { text: 'more views', x: 100, y: 1100, at: 1.5 },
  ],
}

test('the text around a number goes into the rows around the counter', () => {
  const spoken = ['We', 'got', '42', 'likes'].map((w, index) => ({ w, s: index }))
  const cue = cueForLine(sampleWith(counting), lineOf('We got 42 likes', 0, 4, spoken))
  // The box narrows by 150, and the row beside it moves left as far, from 600 to 450.
  expect(cue.counter).toMatchObject({ from: 0, to: 42, boxW: 300, size: 300, at: 3, until: 4 })
  expect(cue.lines).toEqual([
    { text: 'We got', refText: '%', x: 450, y: 900, at: 1 },
    { text: 'likes', refText: 'more views', x: 100, y: 1100, at: 4 },
  ])
})

test('without a number the counter hides and its neighbours take its place', () => {
  const cue = cueForLine(sampleWith(counting), lineOf('No number', 0, 4))
  expect(cue.counter).toMatchObject({ at: 6, until: 7, hideAt: 8 })
  expect(cue.lines).toMatchObject([
    { text: 'No', x: 100 },
    { text: 'number', x: 100 },
  ])
  // With no times to push past the end, the counter has to go altogether.
  const { at, until, ...alwaysThere } = counting.counter
  expect(
    cueForLine(sampleWith({ ...counting, counter: alwaysThere }), lineOf('No', 0, 4)),
  ).not.toHaveProperty('counter')
})

test('the pack’s own cue of a line wins over the fitted sample', () => {
  // Both ends are 0.04 s off the line at 10; for the line at 10.02 the start is 0.06 s off, beyond
  // the limit.
  const cues = [sampleWith({ text: 'sample' }), sampleWith({ id: 'own', start: 9.96, end: 12.04 })]
  const samples = samplesOf(JSON.stringify({ cues }))
  expect(cueOfType(cues, samples, 'c', lineOf('Hi', 10, 12))).toBe(cues[1])
  expect(cueOfType(cues, samples, 'c', lineOf('Hi', 10.02, 12))?.text).toBe('Hi')
  expect(cueOfType(cues, samples, 'other', lineOf('Hi', 10, 12))).toBeNull()
})
