// Follows something drawn over a video through small frames: how large it is at each moment, how far from its place,
// how turned, and how much can be seen through it.

import { pixelGap, type Raster } from '../../../eyes/raster'

export type Pose = { scale: number; x: number; y: number; turn: number }
/** `x` and `y` in pixels of the frames, `turn` in radians. `sure` is 1 for a perfect likeness. */
export type Moment = Pose & { seconds: number; opacity: number; sure: number }
export type SmallFrame = { seconds: number; picture: Raster }

export const atRest: Pose = { scale: 1, x: 0, y: 0, turn: 0 }

const mostPoints = 900
const leastSure = 0.45
const clearlySure = 0.75
/**
 * In the thing's size. Over a film, something else often looks like what is faint or has just gone, but nothing goes as
 * far from one frame to the next.
 */
const leastJump = 0.05
const longestJump = 0.2

export type Thing = {
  /** Places in the settled frame, with what is there and what was there without it. */
  points: Float32Array
  count: number
  /** Places close around it, where nothing of it may be. */
  around: [number, number][]
  middle: { x: number; y: number }
  half: { x: number; y: number }
  /** How much the thing differs from what lies behind it. */
  energy: number
  size: number
}

/** What stands at the marked pixels of a frame, against a frame without it. */
export function thingAt(settled: Raster, empty: Raster, marks: readonly number[]): Thing | null {
  const { widthPx } = settled
  const step = Math.max(1, marks.length / mostPoints)
  const kept: number[] = []
  for (let index = 0; index < marks.length; index += step) kept.push(marks[Math.floor(index)]!)
  const points = new Float32Array(kept.length * 8)
  let [left, right, top, bottom, energy] = [widthPx, 0, settled.heightPx, 0, 0]
  for (const [index, pixel] of kept.entries()) {
    const [x, y] = [pixel % widthPx, Math.floor(pixel / widthPx)]
    left = Math.min(left, x)
    right = Math.max(right, x + 1)
    top = Math.min(top, y)
    bottom = Math.max(bottom, y + 1)
    points.set([x, y], index * 8)
    for (let channel = 0; channel < 3; channel++) {
      const value = settled.rgb[pixel * 3 + channel]!
      points[index * 8 + 2 + channel] = value
      energy += (value - empty.rgb[pixel * 3 + channel]!) ** 2
    }
  }
  if (kept.length < 12 || energy / kept.length < 250) return null
  const middle = { x: (left + right) / 2, y: (top + bottom) / 2 }
  const half = { x: (right - left) / 2, y: (bottom - top) / 2 }
  const around = placesAround(settled, empty, marks, { left, right, top, bottom })
  return {
    points,
    count: kept.length,
    around,
    middle,
    half,
    energy,
    size: Math.max(right - left, bottom - top),
  }
}

type Edges = { left: number; right: number; top: number; bottom: number }

function placesAround(
  { widthPx, heightPx, rgb }: Raster,
  empty: Raster,
  marks: readonly number[],
  { left, right, top, bottom }: Edges,
): [number, number][] {
  const own = new Set(marks)
  const room = Math.max(3, Math.max(right - left, bottom - top) * 0.12)
  const isFree = (pixel: number) => !own.has(pixel) && pixelGap(rgb, pixel * 3, empty.rgb) < 16
  const places: [number, number][] = []
  const [height, width] = [bottom - top + 2 * room, right - left + 2 * room]
  const step = Math.max(1, Math.sqrt((width * height) / mostPoints))
  for (let y = Math.max(0, top - room); y < Math.min(heightPx, bottom + room); y += step) {
    for (let x = Math.max(0, left - room); x < Math.min(widthPx, right + room); x += step) {
      if (isFree(Math.floor(y) * widthPx + Math.floor(x))) places.push([Math.floor(x), Math.floor(y)])
    }
  }
  return places
}

/** The part of it that is on the picture in that pose. */
export function visiblePart({ middle, half }: Thing, { widthPx, heightPx }: Raster, pose: Pose): number {
  const along = (centre: number, reach: number, length: number) =>
    Math.max(0, Math.min(length, centre + reach) - Math.max(0, centre - reach)) / Math.max(1e-6, 2 * reach)
  return (
    along(middle.x + pose.x, half.x * pose.scale, widthPx) *
    along(middle.y + pose.y, half.y * pose.scale, heightPx)
  )
}

/** How much of the change in a frame the thing explains when it is in that pose, and how opaque it is then. */
export function likeness(
  thing: Thing,
  frame: Raster,
  empty: Raster,
  pose: Pose,
): { sure: number; opacity: number; inside: number } {
  const { points, count, middle } = thing
  const { widthPx, heightPx, rgb } = frame
  const [cos, sin] = [Math.cos(pose.turn) * pose.scale, Math.sin(pose.turn) * pose.scale]
  let [both, own, seen, inside] = [0, 0, 0, 0]
  for (let index = 0; index < count; index++) {
    const at = index * 8
    const [across, down] = [points[at]! - middle.x, points[at + 1]! - middle.y]
    const x = middle.x + pose.x + across * cos - down * sin
    const y = middle.y + pose.y + across * sin + down * cos
    const [left, top] = [Math.floor(x), Math.floor(y)]
    if (left < 0 || top < 0 || left + 1 >= widthPx || top + 1 >= heightPx) continue
    inside++
    const [right, below] = [x - left, y - top]
    const pixel = (top * widthPx + left) * 3
    const next = pixel + widthPx * 3
    for (let channel = 0; channel < 3; channel++) {
      const here =
        (rgb[pixel + channel]! * (1 - right) + rgb[pixel + 3 + channel]! * right) * (1 - below) +
        (rgb[next + channel]! * (1 - right) + rgb[next + 3 + channel]! * right) * below
      const behind = empty.rgb[pixel + channel]!
      const wanted = points[at + 2 + channel]! - behind
      const found = here - behind
      both += wanted * found
      own += wanted * wanted
      seen += found * found
    }
  }
  for (const [placeX, placeY] of thing.around) {
    const [across, down] = [placeX - middle.x, placeY - middle.y]
    const x = Math.round(middle.x + pose.x + across * cos - down * sin)
    const y = Math.round(middle.y + pose.y + across * sin + down * cos)
    if (x < 0 || y < 0 || x >= widthPx || y >= heightPx) continue
    const pixel = (y * widthPx + x) * 3
    for (let channel = 0; channel < 3; channel++)
      seen += (rgb[pixel + channel]! - empty.rgb[pixel + channel]!) ** 2
  }
  if (inside < count * 0.12 || own === 0) return { sure: 0, opacity: 0, inside: 0 }
  const opacity = Math.min(1, Math.max(0, both / own))
  // What is left unexplained counts against it, what has nothing to do with it as well.
  const left = seen - 2 * opacity * both + opacity * opacity * own
  const sure = 1 - left / Math.max(seen, own * 0.02)
  return { sure: sure * insideTrust(inside / count), opacity, inside: inside / count }
}

const insideTrust = (inside: number) => Math.min(1, inside + 0.1)

type Found = { pose: Pose } & ReturnType<typeof likeness>

const allWays = ['x', 'y', 'scale', 'turn'] as const

function search(
  thing: Thing,
  frame: Raster,
  empty: Raster,
  starts: Pose[],
  ways: readonly (keyof Pose)[] = allWays,
): Found {
  const judge = (pose: Pose): Found => ({ pose, ...likeness(thing, frame, empty, pose) })
  const worth = ({ sure, opacity }: Found) => sure * Math.min(1, 0.5 + opacity)
  const better = (one: Found, other: Found) => (worth(other) > worth(one) + 1e-4 ? other : one)
  let best = starts.map(judge).reduce(better)
  const steps = { x: thing.size * 0.06, y: thing.size * 0.06, scale: 0.08, turn: 0.06 }
  for (let round = 0; round < 14; round++) {
    const before = best
    for (const name of ways) {
      const from = best
      for (const way of [1, -1]) {
        // Back from a better place lies the one that was left.
        if (best !== from) continue
        const value = best.pose[name] + way * steps[name]
        if (name === 'scale' && value < 0.05) continue
        best = better(best, judge({ ...best.pose, [name]: value }))
      }
    }
    if (best !== before) continue
    for (const name of ways) steps[name] /= 2
  }
  return best
}

/** Follows the thing from where it rests through the frames, until it cannot be found any more. */
export function follow(
  thing: Thing,
  frames: readonly SmallFrame[],
  empty: Raster,
  /** Something that looks much the same is near: what is lost must not be looked for elsewhere. */
  { hasTwins = false } = {},
): Moment[] {
  const moments: Moment[] = []
  let pose = atRest
  let speed: Pose = { scale: 0, x: 0, y: 0, turn: 0 }
  let opacity = 1
  let faintest = 1
  let misses = 0
  for (const { seconds, picture } of frames) {
    const ahead: Pose = {
      scale: Math.max(0.05, pose.scale + speed.scale),
      x: pose.x + speed.x,
      y: pose.y + speed.y,
      turn: pose.turn + speed.turn,
    }
    // Most things only move. On an even plate a change of size would seem to explain that as well.
    let found = search(thing, picture, empty, [pose, ahead], ['x', 'y'])
    // Between two letters lies a place that fits better than those around it.
    if (found.sure < 0.9)
      found = better(found, search(thing, picture, empty, placesBeside(thing, ahead), ['x', 'y']))
    if (found.sure < 0.97) found = search(thing, picture, empty, [found.pose, pose, ahead])
    if (found.sure < 0.75)
      found = [
        found,
        search(thing, picture, empty, hasTwins ? otherSizes(ahead) : wideStarts(thing, ahead)),
      ].sort((a, b) => b.sure * b.opacity - a.sure * a.opacity)[0]!
    if (found.inside < 0.97) {
      // Of what is cut off by the edge, nobody can tell whether it is small or far out.
      const asBefore = { ...found.pose, scale: ahead.scale, turn: ahead.turn }
      found = search(thing, picture, empty, [ahead, asBefore], ['x', 'y'])
    }
    // On its way out of the picture it is as sure as the part of it that can still be seen.
    const sure =
      found.inside > 0.15 && found.inside < 0.97 ? found.sure / insideTrust(found.inside) : found.sure
    // The fainter it is, the more the picture behind it counts.
    const jump =
      Math.hypot(found.pose.x - ahead.x, found.pose.y - ahead.y) / thing.size +
      Math.abs(found.pose.scale - ahead.scale) / 2
    const isElsewhere = jump > longestJump && (sure < clearlySure || opacity < 0.5)
    // What fades away does not shine up again beside its place: that is scenery.
    const isOther = jump > leastJump && faintest < 0.8 && found.opacity > faintest + 0.02
    const isGone =
      isElsewhere || isOther || sure < leastSure * Math.min(1, 0.3 + found.opacity) || found.opacity < 0.06
    moments.push({
      ...(isGone ? pose : found.pose),
      seconds,
      sure: isGone ? 0 : sure,
      opacity: isGone ? 0 : found.opacity,
    })
    misses = isGone ? misses + 1 : 0
    if (misses >= 3) break
    if (isGone) continue
    opacity = found.opacity
    faintest = Math.min(faintest, opacity)
    speed = {
      scale: found.pose.scale - pose.scale,
      x: found.pose.x - pose.x,
      y: found.pose.y - pose.y,
      turn: found.pose.turn - pose.turn,
    }
    pose = found.pose
  }
  return moments
}

const better = (one: Found, other: Found) => (other.sure > one.sure ? other : one)

const placesBeside = ({ size }: Thing, from: Pose): Pose[] =>
  Array.from({ length: 17 }, (_, index) => (index - 8) * size * 0.025).flatMap(away => [
    { ...from, x: from.x + away },
    { ...from, y: from.y + away },
  ])

const otherSizes = (from: Pose): Pose[] =>
  [1, 0.94, 1.06, 0.87, 1.13, 0.8, 0.6, 0.4, 1.25].map(scale => ({ ...from, scale: from.scale * scale }))

function wideStarts({ size }: Thing, from: Pose): Pose[] {
  const starts = otherSizes(from)
  for (const turn of [0.08, -0.08, 0.17, -0.17]) starts.push({ ...from, turn: from.turn + turn })
  for (const away of [0.1, 0.25, 0.45]) {
    for (const [x, y] of [
      [1, 0],
      [-1, 0],
      [0, 1],
      [0, -1],
    ] as const) {
      starts.push({ ...from, x: from.x + x * away * size, y: from.y + y * away * size })
    }
  }
  return starts
}

/** The pixels in which something was laid over a picture. */
export function changedPixels(settled: Raster, empty: Raster, within?: Uint8Array): number[] {
  const pixels: number[] = []
  for (let pixel = 0; pixel < settled.widthPx * settled.heightPx; pixel++) {
    if (within && within[pixel]! < 100) continue
    if (pixelGap(settled.rgb, pixel * 3, empty.rgb) > 24) pixels.push(pixel)
  }
  return pixels
}
