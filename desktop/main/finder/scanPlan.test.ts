/*
 * Checks the arithmetic that decides how densely a video is scanned and which stills are taken
 * later. It works on plain numbers, so the expected values can be worked out by hand from the
 * limits in `scanPlan.ts`.
 */
import { expect, test } from 'vitest'
import { around, scanBudget, scanPlan, stillRuns, visualTokens } from './scanPlan'

test.each([
  { width: 1920, height: 1080, seconds: 60, every: 0.2, expected: 300 },
  { width: 1920, height: 1080, seconds: 120, every: 0.36, expected: 333 },
  { width: 1920, height: 1080, seconds: 600, every: 1.8, expected: 333 },
  { width: 640, height: 360, seconds: 120, every: 0.24, expected: 500 },
  { width: 320, height: 180, seconds: 122.9, every: 0.21, expected: 585 }, // 0.2 s would give 615 stills
])(
  '$seconds s at $width x $height: one still every $every s',
  ({ width, height, seconds, every, expected }) => {
    const plan = scanPlan({ width, height, duration: seconds }, { from: 0, to: seconds })
    expect(plan).toMatchObject({ from: 0, to: seconds, every, expected })
  },
)

test('the range is kept inside the video, but never shorter than half a second', () => {
  const video = { width: 1920, height: 1080, duration: 10 }
  expect(scanPlan(video, { from: -3, to: 50 })).toMatchObject({ from: 0, to: 10 })
  // 12 is pulled back to 10, and the end is pushed to 10.5; 0.5 s at 0.2 s holds two whole steps.
  expect(scanPlan(video, { from: 12, to: 15 })).toMatchObject({ from: 10, to: 10.5, expected: 2 })
  expect(around({ from: 1, to: 5 }, 3)).toEqual({ from: 0, to: 8 })
})

test('the budget counts tiles of the scaled picture', () => {
  // 768 x 432 gives 28 x 16 started tiles, so 448.
  expect([visualTokens(768, 432), visualTokens(640, 360), visualTokens(9000, 9000)]).toEqual([448, 299, 4784])
  expect([scanBudget(768, 432), scanBudget(640, 360), scanBudget(100, 100)]).toEqual([334, 501, 600])
})

test('only the stills around the spans are taken; one pause that is short is no reason to start anew', () => {
  const spans = [
    { from: 900, to: 903 },
    { from: 10.2, to: 11 },
    { from: 20, to: 20.6 },
    { from: 2000, to: 2001 },
  ]
  // Counted from 10 s, the two early spans give 0-3 and 19-22, close enough to join. The span at
  // 2000 s lies past the part and gives no run.
  expect(stillRuns({ from: 10, to: 1000 }, spans)).toEqual([
    { first: 0, last: 22 },
    { first: 1779, last: 1787 },
  ])
})
