/*
 * Feeds made-up letter arrivals, with a known pace and a slight wobble, to the functions that tell
 * typed writing from writing that comes as a whole.
 */
import { expect, test } from 'vitest'
import { type Arrival, comesAsOne, typedOrder } from './pieces'

const stepSeconds = 0.04
const moments = Array.from({ length: 60 }, (_, frame) => 1 + frame * stepSeconds)
/** Each letter fades in from its own frame on, while what moves behind it disturbs the eye a little. */
const letters = (text: string, startOf: (letter: number) => number, frames: number): Arrival[] =>
  [...text.matchAll(/\S/g)].map(({ index }, place) => ({
    word: text.slice(0, index).split(' ').length - 1,
    letter: index,
    seen: moments.map((_, frame) => {
      const share = Math.min(1, Math.max(0, (frame - startOf(index)) / frames))
      return Math.min(1, Math.max(0, share + 0.08 * Math.sin(frame * 2.3 + place)))
    }),
  }))

test.each([
  { way: 'typed', every: 2, frames: 1 },
  { way: 'fading in one after the other', every: 2, frames: 8 },
])('letters $way keep their pace', ({ every, frames }) => {
  // `letter` is the place in the text, blank included, so the second word begins at letter 9, in
  // frame 10 + 9 * 2 = 28.
  const order = typedOrder(
    letters('Midnight dinner', letter => 10 + letter * every, frames),
    moments,
    stepSeconds,
  )!
  expect(order).toMatchObject({ by: 'letter', every: expect.closeTo(every * stepSeconds, 2) })
  expect(order.startSeconds).toBeCloseTo(moments[10]!, 0)
  expect(Math.abs(order.enter.fadeSeconds - (frames > 2 ? frames * stepSeconds : 0))).toBeLessThan(0.1)
})

test('a title that fades in as a whole does not come piece by piece', () => {
  // Half is reached at frame 14, and the wobble of 0.08 is less than the 0.125 gained per frame,
  // so all arrivals fall on 14 or 15.
  const whole = letters('Midnight dinner', () => 10, 8)
  expect(comesAsOne(whole)).toBe(true)
  expect(typedOrder(whole, moments, stepSeconds)).toBeNull()
})
