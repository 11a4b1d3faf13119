/*
 * Checks which effect a moment of the track belongs to, first for lines that `onFrames` has
 * snapped to the frame grid, then for overlapping ones, and that bad track entries are refused.
 */
import { expect, test } from 'vitest'
import { isTrackEffect, shownAt } from './drawTrack'
import { onFrames } from './exportEffects'

const line = (id: string, at: number, seconds: number) => ({
  pack: '0123456789',
  at,
  cue: { id, class: 'a', start: 5, end: 5 + seconds },
})

test('lines start on frames, and neighbours never share one', () => {
  // The first ends at 1.03 s, snapped to frame 31, where the second starts. The second is shorter
  // than a frame and is given one.
  const lines = [line('one', 0.5, 0.53), line('two', 1.02, 0.001)].map(one => onFrames(one, 30))
  expect(lines.map(({ at }) => at)).toEqual([15 / 30, 31 / 30])
  const shown = Array.from({ length: 34 }, (_, frame) => shownAt(lines, frame / 30)?.cue.id)
  expect([14, 15, 30, 31, 32].map(frame => shown[frame])).toEqual([undefined, 'one', 'one', 'two', undefined])
})

test('of overlapping effects the later start is seen', () => {
  const effects = [line('long', 0, 10), line('short', 2, 1)]
  expect([1.9, 2, 2.9, 3].map(at => shownAt(effects, at)?.cue.id)).toEqual(['long', 'short', 'short', 'long'])
  expect(isTrackEffect(line('a', -0.1, 1))).toBe(false)
  expect(isTrackEffect({ ...line('a', 1, 1), pack: '../0123456' })).toBe(false)
})
