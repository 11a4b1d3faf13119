// How well a drawing agrees with the frame of the video that it should look like, by the colours of the effect.

import type { Rgb } from '../video/colorAreas'
import { blur, coverage, type Grid, half, halfGrid } from './coverage'
import type { Drawing } from './cuePage'

/** The original as far as the effect has to do with it. */
export type Aim = {
  size: Grid
  radius: number
  /** What probably lies behind the effect. */
  behind: Uint8Array
  /** The colours that the original has where the effect draws. */
  colors: Rgb[]
  target: Float32Array[]
  /** 1 in the cells that count, around the drawing. */
  weight: Float32Array
}

const DRAWN_ALPHA = 40
/** How far around a drawing the original is looked at, on half its size. */
const ROOM = 7
const NEAR = 0.01
/** Below this the drawing leaves a cell empty. */
const INSIDE = 0.1
const LEAST_COLOR = 4
const MOST_OUTSIDE = 0.45
/** Differences far above this count little: they are no matter of a few pixels. */
const SOFT = 0.04

/** With a larger radius the two agree from further away, and less exactly. */
export function aimAt(
  original: Uint8Array,
  drawing: Drawing,
  size: Grid,
  colors: readonly Rgb[],
  radius: number,
): Aim {
  const grid = halfGrid(size)
  const inside = half(size, pixel => (drawing.pixels[pixel * 4 + 3]! > DRAWN_ALPHA ? 1 : 0))
  const room = blur(inside, grid, ROOM)
  const weight = room.map(near => (near > NEAR ? 1 : 0))
  const targets = coverage(original, size, colors).map(map => blur(map, grid, radius))
  const used = targets.map(target => {
    let [sum, outside] = [0, 0]
    for (let cell = 0; cell < target.length; cell++) {
      if (weight[cell] === 0) continue
      sum += target[cell]!
      if (room[cell]! < INSIDE) outside += target[cell]!
    }
    return sum > LEAST_COLOR && outside < MOST_OUTSIDE * sum
  })
  return {
    size,
    radius,
    behind: filledIn(original, size, room),
    colors: colors.filter((_, index) => used[index]),
    target: targets.filter((_, index) => used[index]),
    weight,
  }
}

/** Beyond this the letters are hardly there, and what else has their colour would be raised with them. */
const MOST_RAISED = 4

/**
 * Thin letters are paler in a film than drawn anew: its pictures are blurred. They would agree best where least of them
 * is drawn, so the originals are raised to the strength of the drawings, all by the same: one that fades in stays pale.
 */
export function raisePale(aims: ReadonlyMap<number, Aim>, drawings: ReadonlyMap<number, Drawing>) {
  const sums = new Map<Rgb, { wanted: number; drawn: number }>()
  for (const [frame, { size, behind, colors, target, weight }] of aims) {
    const drawn = coverage(laidOver(drawings.get(frame)!.pixels, behind), size, colors)
    for (const [index, color] of colors.entries()) {
      const sum = sums.get(color) ?? { wanted: 0, drawn: 0 }
      for (let cell = 0; cell < weight.length; cell++) {
        if (weight[cell] === 0) continue
        sum.wanted += target[index]![cell]!
        sum.drawn += drawn[index]![cell]!
      }
      sums.set(color, sum)
    }
  }
  for (const { colors, target } of aims.values()) {
    for (const [index, color] of colors.entries()) {
      const { wanted, drawn } = sums.get(color)!
      const times = Math.min(MOST_RAISED, drawn / wanted)
      if (times > 1) target[index] = target[index]!.map(value => value * times)
    }
  }
}

/** The picture with the parts in and close to the drawing filled in from around them. */
function filledIn(original: Uint8Array, size: Grid, room: Float32Array): Uint8Array {
  const grid = halfGrid(size)
  const open = room.map(near => (near < 0.25 ? 1 : 0))
  const share = blur(open, grid, ROOM)
  const count = Math.max(
    1,
    open.reduce((sum, one) => sum + one, 0),
  )
  const behind = new Uint8Array(original.length)
  for (let channel = 0; channel < 3; channel++) {
    const shown = half(size, pixel => original[pixel * 3 + channel]!).map(
      (value, cell) => value * open[cell]!,
    )
    const mean = shown.reduce((sum, value) => sum + value, 0) / count
    const filled = blur(shown, grid, ROOM).map((sum, cell) =>
      share[cell]! > 0.01 ? sum / share[cell]! : mean,
    )
    for (let y = 0; y < size.height; y++) {
      const row = Math.min(y >> 1, grid.height - 1) * grid.width
      for (let x = 0; x < size.width; x++) {
        behind[(y * size.width + x) * 3 + channel] = filled[row + (x >> 1)]!
      }
    }
  }
  return behind
}

/** Cell by cell and colour by colour how much more of it the drawing has. Null for a frame that was not drawn. */
export function residualOf(aim: Aim, { pixels, reads }: Drawing): Float32Array | null {
  if ('failed' in reads) return null
  const { size, radius, colors, target, weight } = aim
  const grid = halfGrid(size)
  const cells = weight.length
  const residual = new Float32Array(cells * colors.length)
  for (const [index, map] of coverage(laidOver(pixels, aim.behind), size, colors).entries()) {
    const spread = blur(map, grid, radius)
    const wanted = target[index]!
    for (let cell = 0; cell < cells; cell++) {
      if (weight[cell] === 1) residual[index * cells + cell] = spread[cell]! - wanted[cell]!
    }
  }
  return residual
}

/** An edge of the original is mixed from both sides: so must be that of the drawing. */
function laidOver(pixels: Uint8Array, behind: Uint8Array): Uint8Array {
  const over = new Uint8Array(behind)
  for (let from = 0, to = 0; to < over.length; from += 4, to += 3) {
    const alpha = pixels[from + 3]!
    if (alpha === 0) continue
    const share = alpha / 255
    over[to]! += (pixels[from]! - over[to]!) * share
    over[to + 1]! += (pixels[from + 1]! - over[to + 1]!) * share
    over[to + 2]! += (pixels[from + 2]! - over[to + 2]!) * share
  }
  return over
}

export function costOf(residual: Float32Array | null): number {
  if (!residual) return Number.POSITIVE_INFINITY
  let cost = 0
  for (const difference of residual) {
    const squared = difference * difference
    cost += squared / (1 + squared / SOFT)
  }
  return cost
}

/** What each cell of a residual counts in the equations. */
export const trustIn = (residual: Float32Array): Float32Array =>
  residual.map(difference => 1 / (1 + (difference * difference) / SOFT) ** 2)
