/*
 * Covers the two halves of trusting a page's own drawing: the memory of which features were
 * compared, and the pixel comparison that tolerates smoothed edges.
 */
import { expect, test } from 'vitest'
import { createProof, looksSame } from './proofs'

test('each new feature is looked at once, before anything drawn with it leaves', async () => {
  const proof = createProof()
  const compared: string[] = []
  const holds = (features: string[], answer: boolean) =>
    proof.holds(features, async () => {
      compared.push(features.join())
      return answer
    })
  // The second call finds the first one's pending answer under the same feature, so its own
  // comparison, which would say false, does not run.
  expect(await Promise.all([holds(['color'], true), holds(['color'], false)])).toEqual([true, true])
  // Just the feature that is new here takes the blame: color has held before and stays usable.
  expect(await holds(['color', 'filter'], false)).toBe(false)
  expect([await holds(['filter'], true), await holds(['color'], false)]).toEqual([false, true])
  expect(compared).toEqual(['color', 'color,filter'])
  expect(proof.wrong()).toEqual(['filter'])
  // A page that broke off in the middle told nothing.
  const broken = proof.holds(['mask'], () => Promise.reject(new Error('gone')))
  await expect(broken).rejects.toThrow('gone')
  // A failed comparison is forgotten, so the feature counts as new and is compared again.
  expect(await holds(['mask'], true)).toBe(true)
  // Features that a page makes up are not all remembered.
  const madeUp = Array.from({ length: 5000 }, (_, index) => `made-up-${index}`)
  // 5000 names exceed the limit of 2000, so the answer is false without a comparison, and none of
  // them is listed as wrong.
  expect([await holds(madeUp, false), proof.wrong()]).toEqual([false, ['filter']])
})

test('a cut corner is another picture, the smoothing of an edge is not', () => {
  const square = new Uint8Array(32 * 32 * 4)
  for (let y = 4; y < 28; y++) square.fill(255, (y * 32 + 4) * 4, (y * 32 + 28) * 4)
  const changed = (size: number, to: number) => {
    const picture = square.slice()
    for (let y = 4; y < 4 + size; y++) picture.fill(to, (y * 32 + 4) * 4, (y * 32 + 4 + size) * 4)
    return looksSame(32, square, picture)
  }
  // A cell's summed difference may reach 6 × 64 = 384. One pixel going from 255 to 180 adds about
  // 128 to a colour channel, while 16 cleared pixels, all in the first cell, add 4080.
  expect([changed(0, 0), changed(1, 180), changed(4, 0)]).toEqual([true, true, false])
})
