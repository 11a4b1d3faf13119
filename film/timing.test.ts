/*
 * Holds the motion helpers to results that come from elsewhere than their own formulas. Springs
 * are checked against a weight moved step by step, where `at` counts in frames and the simulation
 * in seconds, so both have to use 30 frames a second. Interpolation, easings and seeded random
 * numbers are checked against fixed values, their ends or their spread.
 */
import { expect, test } from 'vitest'
import { Easing, interpolate, measureSpring, random, spring } from './remotion'

const at = (frame: number, damping: number, stiffness: number, mass = 1) =>
  spring({ frame, fps: 30, config: { damping, stiffness, mass } })

/** The same weight, moved in tiny steps: slow, but with no formula to get wrong. */
function simulated(seconds: number, damping: number, stiffness: number, mass: number): number {
  const step = 1e-5
  let [place, speed] = [0, 0]
  for (let passed = 0; passed < seconds; passed += step) {
    // The pull towards 1 changes the speed first, and the place then moves with the new speed.
    // With the old one a swinging weight would slowly gain energy.
    speed += ((stiffness * (1 - place) - damping * speed) / mass) * step
    place += speed * step
  }
  return place
}

// Damping over twice the root of stiffness times mass picks the branch of the formula: 0.5 and
// about 0.16 swing, 20 / (2 * 10) = 1 is the border, about 1.04 and 10 creep.
test.each([
  { name: 'swinging', damping: 10, stiffness: 100, mass: 1 },
  { name: 'heavy', damping: 5, stiffness: 80, mass: 3 },
  { name: 'just not swinging', damping: 20, stiffness: 100, mass: 1 },
  { name: 'creeping', damping: 14, stiffness: 45, mass: 1 },
  { name: 'creeping very slowly', damping: 200, stiffness: 100, mass: 1 },
])('a $name spring moves as a weight does', ({ damping, stiffness, mass }) => {
  for (const frame of [2, 9, 30]) {
    expect(at(frame, damping, stiffness, mass)).toBeCloseTo(
      simulated(frame / 30, damping, stiffness, mass),
      3,
    )
  }
})

test('a spring rests until its time has come, and fits a given length', () => {
  expect([at(-5, 14, 45), at(0, 10, 100)]).toEqual([0, 0])
  const stretched = (frame: number, more = {}) =>
    spring({ frame, fps: 30, from: 10, to: 20, durationInFrames: 40, delay: 5, ...more })
  expect([stretched(5), stretched(45)]).toEqual([10, 20])
  // Reversed, the time left counts: 40 - (5 - 5) = 40 gives the end, 40 - (45 - 5) = 0 the start.
  expect(stretched(5, { reverse: true })).toBe(20)
  expect(stretched(45, { reverse: true })).toBe(10)
  const frames = measureSpring({ fps: 30 })
  expect(Math.abs(1 - at(frames, 10, 100))).toBeLessThan(0.005)
  // One frame earlier the spring is still outside the threshold, so the measured length is the
  // shortest that fits.
  expect(Math.abs(1 - at(frames - 1, 10, 100))).toBeGreaterThan(0.005)
  expect(() => at(1, 0, 100)).toThrow('damping')
})

// Outside the ranges the nearest slope goes on: 500 + (30 - 20) * 40 = 900.
test.each([
  { input: 5, options: {}, output: 50 },
  { input: 15, options: {}, output: 300 },
  { input: -10, options: {}, output: -100 },
  { input: -10, options: { extrapolateLeft: 'clamp' }, output: 0 },
  { input: 40, options: { extrapolateRight: 'identity' }, output: 40 },
  { input: 30, options: { extrapolateLeft: 'clamp' }, output: 900 }, // each side for itself
  { input: 5, options: { easing: Easing.quad }, output: 25 },
] as const)('interpolate $input with $options', ({ input, options, output }) => {
  expect(interpolate(input, [0, 10, 20], [0, 100, 500], options)).toBeCloseTo(output)
})

test('ranges that make no sense are refused', () => {
  expect(() => interpolate(1, [0, 1], [0])).toThrow('same length')
  expect(() => interpolate(1, [0, 0], [0, 1])).toThrow('strictly increasing')
  expect(() => interpolate(1, [0, Number.NaN], [0, 1])).toThrow('finite')
  expect(() => interpolate(Number.NaN, [0, 1], [0, 1])).toThrow('no number')
})

test('every easing begins at 0 and ends at 1', () => {
  const { step0, step1, linear, ease, quad, cubic, sin, circle, bounce } = Easing
  const all = [step0, step1, linear, ease, quad, cubic, sin, circle, bounce, Easing.elastic(), Easing.back()]
  for (const easing of all.flatMap(one => [one, Easing.out(one), Easing.inOut(one)])) {
    expect(easing(0)).toBeCloseTo(0)
    expect(easing(1)).toBeCloseTo(1)
  }
  expect(Easing.bezier(0.25, 0.1, 0.25, 1)(0.5)).toBeCloseTo(0.8024, 3) // the "ease" of CSS
})

test('random numbers repeat for a seed and are spread', () => {
  expect(random('a')).toBe(random('a'))
  const numbers = Array.from({ length: 1000 }, (_, seed) => random(seed))
  expect(numbers.reduce((sum, number) => sum + number) / 1000).toBeCloseTo(0.5, 1)
  // Ten different tenths mean that none stays empty; a number of 1 or below 0 would add an
  // eleventh.
  expect(new Set(numbers.map(number => Math.floor(number * 10))).size).toBe(10)
})
