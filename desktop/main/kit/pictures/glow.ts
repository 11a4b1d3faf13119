// A glow is light around words: strongest beside the letters, and less with every pixel further off. All pixels at one
// distance together tell how much, whatever lies behind them.

import type { RgbaImage } from '../../../shell/shell'
import type { Area, Rgb } from '../video/colorAreas'
import { clamp } from './areas'

/** Of the words' shorter side. */
const REACH = 0.3
/** The light behind words changes along them: each stretch is compared with itself. */
const STRETCHES = 8
/** In pixels from the letters: nearer, they mix with it themselves. */
const FIRST = 2
const LEAST_OPACITY = 0.25
/** The difference of a glow's largest and smallest channel. */
const LEAST_COLOR = 70

/** In pixels. `shade` is how much of each it covers. */
export type Glow = { color: Rgb; x: 0; y: 0; blur: number; opacity: number; shade: Float32Array }

/** `far` tells how far each pixel of the area lies from the words with their rims. */
export function glowAround(picture: RgbaImage, area: Area, far: Float32Array, size: number): Glow | null {
  const reach = Math.floor(REACH * size)
  if (reach < 8) return null
  const rings = ringsAround(picture, area, far, reach)
  const meanOf = (stretch: number, from: number, to: number): Rgb | null => {
    const sum = [0, 0, 0, 0]
    for (let ring = from; ring <= to; ring++)
      for (let channel = 0; channel < 4; channel++)
        sum[channel]! += rings[(stretch * (reach + 1) + ring) * 4 + channel]!
    return sum[3]! > 0 ? (sum.slice(0, 3).map(value => value / sum[3]!) as Rgb) : null
  }
  const stretches = Array.from({ length: STRETCHES }, (_, stretch) => {
    const ground = meanOf(stretch, Math.floor(0.8 * reach), reach)
    const near = meanOf(stretch, FIRST, FIRST + 1)
    return ground && near ? [{ stretch, ground, near }] : []
  }).flat()
  if (stretches.length < STRETCHES / 2) return null

  // Light has one channel at its full: that tells how much of it there is.
  const [ground, near] = (['ground', 'near'] as const).map(key =>
    [0, 1, 2].map(channel => stretches.reduce((sum, of) => sum + of[key][channel]!, 0) / stretches.length),
  ) as [Rgb, Rgb]
  const opacity = Math.max(
    ...near.map((value, channel) => {
      const below = ground[channel]!
      return value > below ? (value - below) / (255 - below) : (below - value) / Math.max(1, below)
    }),
  )
  if (opacity < LEAST_OPACITY) return null
  const color = near.map((value, channel) =>
    clamp(ground[channel]! + (value - ground[channel]!) / opacity, 0, 255),
  ) as Rgb
  if (Math.max(...color) - Math.min(...color) < LEAST_COLOR || Math.max(...color) < 160) return null

  /** How much of the way from the ground to the colour a mean has gone. */
  const shareOf = (mean: Rgb, from: Rgb) => {
    let [along, long] = [0, 0]
    for (let channel = 0; channel < 3; channel++) {
      const step = color[channel]! - from[channel]!
      along += (mean[channel]! - from[channel]!) * step
      long += step * step
    }
    return along / Math.max(1, long)
  }
  const isEverywhere =
    stretches.filter(of => shareOf(of.near, of.ground) > 0.5 * opacity).length > 0.75 * stretches.length
  if (!isEverywhere) return null
  const profile = new Float32Array(reach + 1)
  let most = 1
  for (let ring = FIRST; ring <= reach; ring++) {
    const shares = stretches.flatMap(of => {
      const mean = meanOf(of.stretch, ring, ring)
      return mean ? [shareOf(mean, of.ground)] : []
    })
    if (shares.length > 0)
      most = clamp(shares.reduce((sum, share) => sum + share, 0) / shares.length, 0, most)
    profile[ring] = most
  }
  profile.fill(profile[FIRST]!, 0, FIRST)
  const ringWhere = (share: number) => profile.findIndex(value => value < share * profile[0]!)
  const [strong, half, weak] = [ringWhere(0.8), ringWhere(0.5), ringWhere(0.2)]
  // A rim ends all at once.
  if (weak < 0 || weak - strong < Math.max(4, 0.03 * size)) return null
  const partAt = (stretch: number, pixel: Rgb) => {
    const of = stretches.find(other => other.stretch === stretch)
    return of ? shareOf(pixel, of.ground) / shareOf(of.near, of.ground) : null
  }
  if (hasEdge(picture, area, far, half, partAt)) return null

  const shade = new Float32Array(far.length)
  for (let at = 0; at < far.length; at++) {
    const ring = Math.floor(far[at]!)
    if (ring >= reach) continue
    const part = far[at]! - ring
    shade[at] = profile[ring]! * (1 - part) + profile[ring + 1]! * part
  }
  // Blurred letters have half their colour at their own edge, and a quarter at two thirds of the blur.
  return { color, x: 0, y: 0, blur: half / 0.67, opacity: Math.min(1, 2 * profile[0]!), shade }
}

/** For each stretch and each distance the sums of the three channels, and the count. */
function ringsAround({ width, data }: RgbaImage, area: Area, far: Float32Array, reach: number): Float64Array {
  const rings = new Float64Array(STRETCHES * (reach + 1) * 4)
  for (let y = 0, at = 0; y < area.h; y++) {
    for (let x = 0; x < area.w; x++, at++) {
      const ring = Math.round(far[at]!)
      if (ring < FIRST || ring > reach) continue
      const pixel = ((area.y + y) * width + area.x + x) * 4
      const to = (stretchAt(x, area) * (reach + 1) + ring) * 4
      for (let channel = 0; channel < 3; channel++) rings[to + channel]! += data[pixel + channel]!
      rings[to + 3]!++
    }
  }
  return rings
}

/** At half its strength a glow is on all pixels in part. A panel behind words is there, or it is not. */
function hasEdge(
  { width, data }: RgbaImage,
  area: Area,
  far: Float32Array,
  ring: number,
  shareAt: (stretch: number, color: Rgb) => number | null,
): boolean {
  let [all, certain] = [0, 0]
  for (let y = 0, at = 0; y < area.h; y++) {
    for (let x = 0; x < area.w; x++, at++) {
      if (Math.round(far[at]!) !== ring) continue
      const pixel = ((area.y + y) * width + area.x + x) * 4
      const share = shareAt(stretchAt(x, area), [data[pixel]!, data[pixel + 1]!, data[pixel + 2]!])
      if (share === null) continue
      all++
      if (Math.abs(share - 0.5) > 0.25) certain++
    }
  }
  return certain > 0.7 * all
}

const stretchAt = (x: number, { w }: Area) => Math.floor((x * STRETCHES) / w)
