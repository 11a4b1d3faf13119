/*
 * Checks which places of an effect get a pick colour and which values are replaced by it. planOf
 * builds a template and a cue, turns them into rows with valueRows and hands both to pickPlan.
 */
import { expect, test } from 'vitest'
import type { Cue } from '../../../../shared/effectFormat'
import { pickPlan } from './pickPlan'
import { valueRows } from './valueRows'

const planOf = (raw: object, fields: object) => {
  const template = { name: 'Card', raw: { ...raw } }
  const cue: Cue = { id: 'a', class: 'c', start: 0, end: 3, ...fields }
  return pickPlan(template, valueRows(template, cue, 'c'))
}

test('each place that holds a colour gets one of its own, also where a token holds it', () => {
  const template = {
    tokens: { ink: { value: '#ff0000' } },
    parts: { title: { styles: { fill: '$ink', x: 4 } } },
    effects: [{ class: 'c', parts: ['title'] }],
  }
  // The first line holds no colour and uses up no number, so the second gets 00 and the part 01.
  expect(planOf(template, { lines: [{ at: 1 }, { color: '#111' }] })).toEqual({
    places: ['cue:lines[1]', 'part:title'],
    styles: [{ part: 'title', property: 'fill', value: '#FE01FD' }],
    cue: [{ cue: ['lines', 1, 'color'], value: '#FE00FD' }],
  })
})

test('only so many places get a colour', () => {
  const lines = Array.from({ length: 300 }, () => ({ text: 't', colors: ['#111', 4] }))
  const plan = planOf({}, { lines })
  expect(plan.places.length).toBe(256)
  expect(plan.cue.at(-1)!.value).toEqual(['#FEFFFD', 4])
})
