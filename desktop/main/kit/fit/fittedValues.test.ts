/*
 * Checks which template numbers the fit may move, how large a step each gets and which changes
 * count, then tries the solver on a system with an empty equation. No page is opened: hand-made
 * drawings list the values read for each frame, and the selection goes by those lists.
 */
import { expect, test } from 'vitest'
import { fittedValues, roundedChange, stepOf } from './fittedValues'
import { solve } from './solve'

const drawing = (...reads: string[]) => ({
  pixels: new Uint8Array(),
  reads: reads.map(name => name.replaceAll('.', '\u0001')),
})

test('the fit moves what places text and boxes, and leaves the rest', () => {
  const text = {
    'font-family': 'Anton',
    x: 10,
    'start-frame': 3,
    'in-time': 2.5,
    seed: 7,
    opacity: 1,
    pad: [4, 5],
  }
  const template = {
    parts: {
      title: { styles: text },
      line: { styles: { x: 10 } },
      box: { styles: { background: '#fff', width: 50 } },
    },
    properties: { 'in-time': { name: 'In', unit: '帧' } },
  }
  const all = ['x', 'start-frame', 'in-time', 'seed', 'opacity', 'pad.1'].map(name => `title.${name}`)
  // Frame 9 reads title.x alone, so mending only that frame leaves every other value out.
  const drawings = new Map([
    [0, drawing(...all, 'line.x', 'box.width')],
    [9, drawing('title.x')],
  ])
  const names = (off: number[]) => {
    const { smooth, whole } = fittedValues(template, drawings, { off: new Set(off), perPixel: 4 })
    return [smooth, whole].map(values => values.map(({ path }) => path.replaceAll('\u0001', '.')))
  }
  // The unit of in-time makes it a frame count, but 2.5 is not whole, so neither list takes it.
  // line.x is missing because its styles have neither font-family nor background.
  expect(names([0])).toEqual([['title.x', 'title.pad.1', 'box.width'], ['title.start-frame']])
  expect(names([9])).toEqual([['title.x'], []])
})

test.each([
  { value: 300, unit: '', perPixel: 4, step: 4 },
  { value: 3, unit: 'px', perPixel: 8, step: 8 },
  { value: 0.05, unit: '× font size', perPixel: 4, step: 0.004 },
  { value: 3, unit: '', perPixel: 4, step: 0.01 },
  { value: -7, unit: '', perPixel: 4, step: 0.5 },
])('$value $unit moves by $step', ({ value, unit, perPixel, step }) =>
  expect(stepOf(value, unit, perPixel)).toBe(step),
)

test('a change that nobody sees is none', () => {
  const value = { path: '', start: 0.05, step: 0.004, frames: [] }
  // A step of 0.004 keeps four digits and ignores moves under 0.0004; 0.0503 is only 0.0003 away.
  expect([roundedChange(value, 0.0503), roundedChange(value, 0.06123)]).toEqual([null, 0.0612])
})

test('an unknown without equations stays where it is', () => {
  const a = [
    [2, 0, 1],
    [0, 0, 0],
    [1, 0, 3],
  ]
  const [x, y, z] = solve(a, [5, 0, 10], 0)
  expect([x, z].map(value => value!.toFixed(4))).toEqual(['1.0000', '3.0000'])
  expect(y).toBe(0)
})
