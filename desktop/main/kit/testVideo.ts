/*
 * Makes small test videos from painted pixels and lets a test find out later which frame it is
 * looking at. `drawVideo` pipes raw RGB frames to ffmpeg one after another. A `paint` callback can
 * pass its `fill` on to `paintNumber`, and `numberIn` reads the squares back from decoded pixels,
 * so both must agree on the size and order of the bits.
 */
import { pipeToFfmpeg } from '../media/ffmpeg'
import type { Area, Rgb } from './video/colorAreas'

type Drawn = { width: number; height: number; frames: number; rate?: string; encode?: string[] }

/** Writes a video of whatever `paint` puts on each frame's pixels. */
export async function drawVideo(
  file: string,
  { width, height, frames, rate = '30', encode = [] }: Drawn,
  paint: (fill: (area: Area, rgb: Rgb) => void, frame: number) => void,
): Promise<string> {
  const raw = ['-f', 'rawvideo', '-pix_fmt', 'rgb24', '-s', `${width}x${height}`, '-r', rate, '-i', 'pipe:0']
  const code = ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '12', '-pix_fmt', 'yuv420p']
  await pipeToFfmpeg(['-v', 'error', '-y', ...raw, ...code, ...encode, file], async write => {
    for (let frame = 0; frame < frames; frame++) {
      const pixels = Buffer.alloc(width * height * 3)
      paint(({ x, y, w, h }, rgb) => {
        const row = Buffer.alloc(w * 3, Buffer.from(rgb))
        // An area has to stay within the frame: what sticks out at the right would land at the
        // start of the next row.
        for (let line = y; line < y + h; line++) row.copy(pixels, (line * width + x) * 3)
      }, frame)
      await write(pixels)
    }
  })
  return file
}

const BIT_PX = 16
export const NUMBER_BITS = 10

/** Draws a frame's number as a row of black and white squares from the top left. */
export function paintNumber(fill: (area: Area, rgb: Rgb) => void, number: number) {
  for (let bit = 0; bit < NUMBER_BITS; bit++) {
    const white = (number >> bit) & 1 ? 255 : 0
    fill({ x: bit * BIT_PX, y: 0, w: BIT_PX, h: BIT_PX }, [white, white, white])
  }
}

export function numberIn(frame: Uint8Array, width: number): number {
  let number = 0
  for (let bit = 0; bit < NUMBER_BITS; bit++) {
    // The red byte in the centre of the square: for a width of 320 and bit 1, (320 * 8 + 16 + 8) *
    // 3 = 7752.
    const middle = (width * (BIT_PX / 2) + bit * BIT_PX + BIT_PX / 2) * 3
    if (frame[middle]! > 128) number |= 1 << bit
  }
  return number
}
