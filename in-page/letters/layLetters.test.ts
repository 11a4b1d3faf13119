/*
 * Checks that layLetters recovers the bend of a line, from upright bars that fill the font's grid
 * and the same bars shifted along a parabola.
 */
import { expect, test } from 'vitest'
import { ROWS } from './flatLetters'
import { layLetters } from './layLetters'
import { lineInk } from './lineInk'

const [wide, tall] = [240, 96]

test('letters on a flat arc are laid along it', () => {
  const isInk = (x: number) => x % 12 < 8
  const runs = Array.from({ length: wide }, (_, x) => Uint8Array.from(isInk(x) ? [0, ROWS] : []))
  const bits = Buffer.alloc(wide * tall)
  for (let x = 0; x < wide; x++) {
    const s = (x + 0.5) / wide
    // Falls from 0.4 at the ends to 0 in the middle, so ink 0.6 high stays within the grid.
    const top = Math.round((0.4 - 1.6 * s + 1.6 * s * s) * tall)
    for (let y = top; y < top + 0.6 * tall; y++) if (isInk(x)) bits[y * wide + x] = 1
  }
  const line = lineInk({ text: 'IIII', aspect: 5, bits: bits.toString('base64') }, wide, tall)
  const lay = layLetters(line, { runs, box: { left: 0, ascent: 1, width: 1, height: 1, advance: 1 } }, 0)!
  // Both edges share the bend 1.6; a precision of 0.7 digits allows about 0.1 either way.
  expect([lay.top[2], lay.bottom[2]]).toEqual([expect.closeTo(1.6, 0.7), expect.closeTo(1.6, 0.7)])
  expect(lay.score).toBeGreaterThan(0.93)
})
