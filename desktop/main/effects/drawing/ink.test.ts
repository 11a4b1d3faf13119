/*
 * Checks the ink format from both ends: laid out as frames by one reused canvas, and handed by
 * number to whoever waits for it.
 */
import { expect, test } from 'vitest'
import { createCanvas, createInkInbox, inkOf, NO_INK } from './ink'

test('ink fills whole frames, and leaves nothing in the next', () => {
  const paint = createCanvas(4, 2)
  const pixels = (frame: Buffer) => [...new Uint32Array(frame.buffer, frame.byteOffset, 8)]
  // Empty, three of one colour, and two of their own.
  const ink = Uint32Array.of(1, 2 * 3 + 1, 7, 2 * 2, 8, 9)
  expect(pixels(paint(ink))).toEqual([0, 7, 7, 7, 8, 9, 0, 0])
  // The ink before covered pixels 1 to 5, and all of them have to be cleared although this one
  // sets just pixel 5.
  expect(pixels(paint(Uint32Array.of(5, 2 * 1, 5)))).toEqual([0, 0, 0, 0, 0, 5, 0, 0])
  expect(pixels(paint(NO_INK))).toEqual(Array(8).fill(0))
  const data = Uint8Array.from({ length: 32 }, (_, index) => index)
  expect([...paint(inkOf({ width: 4, height: 2, data }))]).toEqual([...data])
  const part = { width: 2, height: 2, data: new Uint8Array(Uint32Array.of(1, 2, 3, 4).buffer) }
  // Between the rows inkOf puts a run of 4 - 2 = 2 empty pixels, so 3 lands at index 5, right
  // below 1.
  expect(pixels(paint(inkOf(part, { x: 1, y: 0 }, 4)))).toEqual([0, 1, 2, 0, 0, 3, 4, 0])
})

test('a picture finds whoever waits for it by its number', async () => {
  const inbox = createInkInbox()
  const [one, two] = [inbox.take(1), inbox.take(2)]
  // Out of order on purpose, and nobody waits for number 3, so its picture is dropped.
  for (const words of [
    [2, 5, 6],
    [3, 0],
    [1, 0],
  ])
    inbox.onMessage(Buffer.from(Uint32Array.from(words).buffer))
  expect([[...(await one)], [...(await two)]]).toEqual([[0], [5, 6]])
})
