/*
 * Checks that quadAround frames two slanted lines in one parallelogram that keeps the first one's
 * slant.
 */
import { expect, test } from 'vitest'
import { type Quad, quadAround } from './raster'

test('slanted lines of writing stay slanted together', () => {
  const line = (x: number, y: number, width: number): Quad => [
    [x, y],
    [x + width, y + width / 5],
    [x + width, y + width / 5 + 0.1],
    [x, y + 0.1],
  ]
  const corners = quadAround(line(0.2, 0.2, 0.5), line(0.1, 0.34, 0.4))
  // At x = 0.1 the first line's upper edge, carried on leftwards, lies at 0.2 - 0.1 / 5 = 0.18.
  const wanted = [
    [0.1, 0.18],
    [0.7, 0.3],
    [0.7, 0.56],
    [0.1, 0.44],
  ]
  expect(corners.flat().map(value => Math.round(value * 1000) / 1000)).toEqual(wanted.flat())
})
