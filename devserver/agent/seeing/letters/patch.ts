// A line of a frame, turned upright, and how much each of its pixels looks like ink.

import type { LetterLine, PageFrame } from './letterAsk'

export type Patch = {
  width: number
  height: number
  perPx: number
  likeness: Float32Array
  /** Of the likeness, and of its squares. */
  sum: number
  squares: number
  rgb: Uint8ClampedArray
}

/** The line turned upright, with room around it. */
export function patchOf(frame: PageFrame, line: LetterLine, linePx: number): Patch {
  const perPx = Math.min(1.5, linePx / line.height)
  const width = Math.ceil((line.length + line.height) * perPx)
  const height = Math.ceil(line.height * 1.7 * perPx)
  const rgb = new Uint8ClampedArray(width * height * 3)
  const [cos, sin] = [Math.cos(line.turn), Math.sin(line.turn)]
  // Smaller patches average over what they leave out.
  const reach = Math.max(1, Math.round(1 / perPx))
  for (let v = 0; v < height; v++) {
    for (let u = 0; u < width; u++) {
      const sum = [0, 0, 0]
      let count = 0
      for (let part = 0; part < reach * reach; part++) {
        const across = (u + ((part % reach) + 0.5) / reach - width / 2) / perPx
        const down = (v + (Math.floor(part / reach) + 0.5) / reach - height / 2) / perPx
        const x = line.x + across * cos - down * sin - frame.x0 - 0.5
        const y = line.y + across * sin + down * cos - frame.y0 - 0.5
        const [left, top] = [Math.floor(x), Math.floor(y)]
        if (left < 0 || top < 0 || left + 1 >= frame.width || top + 1 >= frame.height) continue
        const [right, below] = [x - left, y - top]
        const at = (top * frame.width + left) * 4
        const next = at + frame.width * 4
        for (let channel = 0; channel < 3; channel++) {
          sum[channel]! +=
            frame.data[at + channel]! * (1 - right) * (1 - below) +
            frame.data[at + 4 + channel]! * right * (1 - below) +
            frame.data[next + channel]! * (1 - right) * below +
            frame.data[next + 4 + channel]! * right * below
        }
        count++
      }
      for (let channel = 0; channel < 3; channel++) {
        rgb[(v * width + u) * 3 + channel] = sum[channel]! / Math.max(1, count)
      }
    }
  }
  return { width, height, perPx, rgb, likeness: new Float32Array(width * height), sum: 0, squares: 0 }
}

/** `second`: the colour of some words. `isOutlined`: what has the ink's colour beyond the outline is no ink. */
export type Paint = { second: number[] | null; isOutlined: boolean }
export const PLAIN: Paint = { second: null, isOutlined: false }

/** How much each pixel looks like the ink, which may change from top to bottom. */
export function compareTo(
  patch: Patch,
  inkAt: (row: number) => number[],
  { second, isOutlined }: Paint = PLAIN,
) {
  const { width, height, rgb, likeness } = patch
  for (let y = 0; y < height; y++) {
    const ink = inkAt(y / height)
    for (let x = 0; x < width; x++) {
      const at = y * width + x
      const gapTo = (one: number[]) =>
        Math.max(
          Math.abs(rgb[at * 3]! - one[0]!),
          Math.abs(rgb[at * 3 + 1]! - one[1]!),
          Math.abs(rgb[at * 3 + 2]! - one[2]!),
        )
      const gap = second ? Math.min(gapTo(ink), gapTo(second)) : gapTo(ink)
      likeness[at] = Math.max(0, 1 - gap / 110)
    }
  }
  if (isOutlined) clearAround(patch)
  sumUp(patch)
}

function sumUp(patch: Patch) {
  const { likeness } = patch
  patch.sum = likeness.reduce((sum, value) => sum + value, 0)
  patch.squares = likeness.reduce((sum, value) => sum + value * value, 0)
}

/**
 * Where an even colour surrounds the letters, a pixel at their edge is as much letter as it has of the ink. Without that
 * letters with an outline seem thinner than they are, and lie a little aside. `letters`: as drawn where they seem to be.
 */
export function compareEdges(
  patch: Patch,
  inkAt: (row: number) => number[],
  { second }: Paint,
  letters: Uint8ClampedArray,
) {
  const { width, height, rgb, likeness } = patch
  const away = [0, 1, 2, 3].map(reach => [-reach, reach, -reach * width, reach * width])
  /** Pixels to the letters: -1 for those that lie further off. */
  const apart = Int8Array.from({ length: width * height }, (_, pixel) =>
    away.findIndex(steps => steps.some(step => letters[(pixel + step) * 4 + 3]! > 128)),
  )
  const around = [...apart.keys()].filter(pixel => apart[pixel]! > 1 && letters[pixel * 4 + 3] === 0)
  const beside = [0, 1, 2].map(channel => {
    const values = around.map(pixel => rgb[pixel * 3 + channel]!).sort((a, b) => a - b)
    return values[values.length >> 1] ?? 0
  })
  const isBeside = (pixel: number) =>
    beside.every((value, channel) => Math.abs(rgb[pixel * 3 + channel]! - value) < SAME_GROUND)
  if (around.filter(isBeside).length < around.length * 0.6) return
  const ground = lightOf(beside)
  for (let pixel = 0; pixel < apart.length; pixel++) {
    if (apart[pixel]! < 0) continue
    const ink = inkAt(Math.floor(pixel / width) / height)
    const spans = (second ? [ink, second] : [ink]).map(one => lightOf(one) - ground)
    if (spans.some(span => Math.abs(span) < LEAST_SPAN)) continue
    const light = lightOf(rgb, pixel * 3) - ground
    likeness[pixel] = Math.min(1, Math.max(0, ...spans.map(span => light / span)))
  }
  sumUp(patch)
}
const SAME_GROUND = 52
const LEAST_SPAN = 50

/** Videos keep the light of every pixel, but only one colour for four of them. */
const lightOf = (rgb: ArrayLike<number>, at = 0) => 0.3 * rgb[at]! + 0.59 * rgb[at + 1]! + 0.11 * rgb[at + 2]!

/** Takes away what can be reached from the edges of the patch without crossing an outline. */
function clearAround({ width, height, likeness }: Patch) {
  const edges = [...likeness.slice(0, width), ...likeness.slice(-width)].sort((a, b) => a - b)
  // Thin outlines are mixed with what is beside them, and seem the lighter the lighter that is.
  const least = Math.max(LEAST_LIKE, 0.3 * edges[width]!)
  const open: number[] = []
  const reach = (pixel: number) => {
    if (likeness[pixel]! < least) return
    likeness[pixel] = 0
    open.push(pixel)
  }
  for (let x = 0; x < width; x++) for (const y of [0, height - 1]) reach(y * width + x)
  for (let y = 0; y < height; y++) for (const x of [0, width - 1]) reach(y * width + x)
  for (let pixel = open.pop(); pixel !== undefined; pixel = open.pop()) {
    const x = pixel % width
    if (x > 0) reach(pixel - 1)
    if (x < width - 1) reach(pixel + 1)
    if (pixel >= width) reach(pixel - width)
    if (pixel + width < width * height) reach(pixel + width)
  }
}
const LEAST_LIKE = 0.05
