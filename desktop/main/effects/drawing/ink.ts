// Pictures as pages send them. Most of a frame is empty or of one colour, and memory that is filled, sent and read
// again costs more than to leave that out.

import type { RgbaImage } from '../../../shell/shell'

/**
 * The index of the first pixel that is not empty, and then runs of pixels: an even number tells twice how many follow
 * one by one, an odd one how often the next is repeated. Whatever no run covers is empty.
 */
export type Ink = Uint32Array

export const NO_INK: Ink = Uint32Array.of(0)

export const isSameInk = (one: Ink, other: Ink) =>
  one === other || (one.length === other.length && Buffer.compare(bytesOf(one), bytesOf(other)) === 0)
const bytesOf = ({ buffer, byteOffset, byteLength }: Ink) => new Uint8Array(buffer, byteOffset, byteLength)

/** Of a picture that stands at this place in a frame so wide. */
export function inkOf({ width, height, data }: RgbaImage, place = { x: 0, y: 0 }, frameWidth = width): Ink {
  const ink = new Uint32Array(1 + height * (width + 3))
  const bytes = new Uint8Array(ink.buffer)
  const gap = frameWidth - width
  ink[0] = place.y * frameWidth + place.x
  let to = 1
  for (let row = 0; row < height; row++) {
    if (row > 0 && gap > 0) {
      ink[to++] = 2 * gap + 1
      ink[to++] = 0
    }
    ink[to++] = 2 * width
    bytes.set(data.subarray(4 * row * width, 4 * (row + 1) * width), 4 * to)
    to += width
  }
  return ink.subarray(0, to)
}

/** Lays ink out as whole frames, in one and the same memory: each is gone when the next is asked for. */
export function createCanvas(width: number, height: number) {
  const pixels = new Uint32Array(width * height)
  const frame = Buffer.from(pixels.buffer)
  let shown = NO_INK
  let end = 0
  return function paint(ink: Ink): Buffer {
    if (ink === shown) return frame
    pixels.fill(0, shown[0], end)
    end = ink[0]!
    for (let at = 1; at < ink.length; ) {
      const run = ink[at++]!
      const start = end
      end += run >>> 1
      if (run & 1) pixels.fill(ink[at++]!, start, end)
      else {
        pixels.set(ink.subarray(at, at + (run >>> 1)), start)
        at += run >>> 1
      }
    }
    shown = ink
    return frame
  }
}

/** Takes in what a page sends: pictures that begin with their number. */
export function createInkInbox() {
  const wanted = new Map<number, (ink: Ink) => void>()
  return {
    onMessage(message: Buffer) {
      const words = new Uint32Array(message.length / 4)
      new Uint8Array(words.buffer).set(message) // which may lie at any address
      wanted.get(words[0]!)?.(words.subarray(1))
      wanted.delete(words[0]!)
    },
    take: (number: number) => new Promise<Ink>(resolve => wanted.set(number, resolve)),
    forget: (number: number) => void wanted.delete(number),
  }
}
