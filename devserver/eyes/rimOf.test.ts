/*
 * Checks the rim of an L-shaped set of pixels with a hole inside.
 */
import { expect, test } from 'vitest'
import { rimOf } from './rimOf'

test('the rim keeps the dent of a shape, and none of the holes in it', () => {
  const isOn = (x: number, y: number) => (x < 20 || y >= 20) && !(x > 5 && x < 9 && y > 5 && y < 9)
  const shape = Array.from({ length: 40 * 30 }, (_, pixel) => pixel).filter(pixel =>
    isOn(pixel % 40, Math.floor(pixel / 40)),
  )
  const corners = rimOf(shape, 40).map(String)
  // Compared as sets, since the loop may start at any corner.
  expect(new Set(corners)).toEqual(new Set(['0,0', '20,0', '20,20', '40,20', '40,30', '0,30']))
})
