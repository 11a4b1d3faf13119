/*
 * Checks how values that belong together are found, named and joined. The first two tables try the
 * partner and label rules on bare strings; the last test builds real rows from a cue with
 * valueRows and merges those of one place.
 */
import { expect, test } from 'vitest'
import type { Cue } from '../../../../shared/effectFormat'
import { mergePairs, pairLabel, partnerOf } from './mergePairs'
import { valueRows } from './valueRows'

test.each([
  ['a-x', 'a-y'],
  ['width', 'height'],
  ['enter-speed', 'exit-speed'],
  ['a-in-b-in', 'a-in-b-out'],
  ['fade-in-time', 'fade-out-time'],
  ['begin', undefined],
])('%s goes with %s', (property, partner) => expect(partnerOf(property)?.property).toBe(partner))

test.each([
  ['位置横向', '位置纵向', '位置'],
  ['Offset X', 'Offset Y', 'Offset'],
  ['x', 'y', 'x / y'],
  ['Width', 'Height', 'Width / Height'],
])('%s and %s', (first, second, label) => expect(pairLabel(first, second)).toBe(label))

test('a pair stands once, where the first of the two stood; colours stay apart', () => {
  const cue: Cue = {
    id: 'a',
    class: 'c',
    start: 0,
    end: 3,
    box: { y: 2, color: '#fff', x: 1 },
    tint: { x: '#111111', y: '#222222' },
  }
  const rows = valueRows({ name: 'Card', raw: {} }, cue, 'c')
  const merged = mergePairs(rows.filter(({ place }) => place === 'cue:box'))
  // x finds y, so the value reads 1 before 2, while the row takes y's place ahead of the colour.
  expect(merged.map(({ value }) => value)).toEqual(['1, 2', '#fff'])
  expect(mergePairs(rows.filter(({ place }) => place === 'cue:tint')).length).toBe(2)
})
