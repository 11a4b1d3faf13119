/*
 * Checks `localResult` on small hand-made lists, without a video or a server. The first test
 * follows stills and titles into styles; the second follows spoken lines to the style that lies
 * over them.
 */
import { expect, test } from 'vitest'
import type { ChosenSegment, ResultLine } from '../../../shared/server/finder'
import { localResult } from './localResult'

const segment = (title: string, from: number, to: number, kind: ChosenSegment['kind'] = 'regular') => ({
  title,
  kind,
  spans: [{ from, to }],
})
const line = (id: string, start: number, end: number): ResultLine => ({ id, start, end, text: id })

test('each chosen segment becomes a style with a title of its own and the still in its middle', () => {
  // Index and time differ on purpose: `i` runs from 5 and `t` from 0, so mixing them up would
  // show.
  const stills = [5, 6, 7, 8, 9].map((i, at) => ({ i, t: at }))
  const chosen = [
    segment('Title', 0, 2),
    segment('Title', 2, 3),
    segment('Title', 20, 21),
    segment('Title 2', 0, 9),
  ]
  const { styles, times } = localResult({ chosen, lines: [], stills, language: 'en' })
  expect(styles.map(({ id, title, frame, frames }) => [id, title, frame, frames])).toEqual([
    ['S1', 'Title', 6, [5, 6, 7]],
    ['S2', 'Title 2', 8, [7, 8]],
    ['S3', 'Title 3', null, []],
    ['S4', 'Title 2 2', 7, [5, 6, 7, 8, 9]],
  ])
  expect(times).toEqual({ 5: 0, 6: 1, 7: 2, 8: 3, 9: 4 })
})

test('a line has the style that covers most of it; on a tie the first chosen; never one of kind "other"', () => {
  const chosen = [segment('Logo', 0, 100, 'other'), segment('A', 0, 2), segment('B', 2, 5, 'flower')]
  // L01 has 1 s in A and 1 s in B, so A stays. L05 only touches B at 5, an overlap of 0, and gets
  // null.
  const lines = [line('L01', 1, 3), line('L04', 1.5, 4), line('L05', 5, 8), line('L06', 50, 51)]
  expect(localResult({ chosen, lines, stills: [], language: 'zh' }).lineStyles).toEqual({
    L01: 'S2',
    L04: 'S3',
    L05: null,
    L06: null,
  })
})
