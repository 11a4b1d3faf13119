/*
 * Estimates the colours behind an element by measuring a coarse grid of cells where background
 * shows and letting those colours flow into the rest. A Grid carries the state between the steps:
 * gather marks cells as known, spread fills the others from them, and sampled turns the cells into
 * a value for each pixel. The order matters, because spread needs known cells and sampled reads
 * whatever spread left. The round of gather and spread runs again after the first guess, so that
 * background inside the element's rectangle can be measured too.
 */
import type { RgbaImage } from '../../../shell/shell'
import type { Area } from '../video/colorAreas'
import { clamp } from './areas'
import { apart, ByteMedian, NEAR } from './paint'

/**
 * The longer side of the area gets at most this many cells.
 */
const CELLS = 48
const SAMPLES_A_SIDE = 12
const MOST_ROUNDS = 300
/**
 * Colours run from 0 to 255, so a round that moves no channel by this much changes nothing one
 * could see.
 */
const CALM = 0.2

/**
 * The pixel is an index into the whole picture, counted in pixels and not bytes; x and y are
 * picture coordinates too, not relative to the area.
 */
type Free = (pixel: number, x: number, y: number) => boolean

/**
 * The colours behind an element, three floats for each pixel of the area around it. They are taken where the
 * background may be free to see and flow from there to where it is not, on a coarse grid.
 */
export function behind(picture: RgbaImage, area: Area, free: Free): Float32Array {
  // An area of 480 by 200 gets cells of 10 pixels, 48 by 20 of them. Up to 48 pixels a cell is a
  // single pixel.
  const size = Math.max(1, Math.ceil(Math.max(area.w, area.h) / CELLS))
  const grid = new Grid(picture, area, size)
  grid.gather(free, 0.12)
  if (!grid.spread()) {
    const { x: left, y: top, w, h } = area
    // Nothing was free, so the rim of the area stands in for the background. With a least share of
    // 0 a single rim pixel is enough for a cell, and the top left cell has one.
    grid.gather((_, x, y) => x < left + 2 || y < top + 2 || x === left + w - 1 || y === top + h - 1, 0)
    grid.spread()
  }
  // The element's own rectangle often holds background too: what looks like the first guess belongs to it.
  const first = grid.colors.slice()
  const { data } = picture
  // Only cells without a measured colour are asked again, each against its own first guess. The
  // share is higher than before, as a few pixels of the element may resemble the background by
  // chance.
  grid.gather((pixel, _x, _y, cell) => {
    const [at, color] = [pixel * 4, cell * 3]
    const [r, g, b] = [data[at]!, data[at + 1]!, data[at + 2]!]
    return apart(r, g, b, first[color]!, first[color + 1]!, first[color + 2]!) < NEAR
  }, 0.3)
  // Starts over from the known cells, so the new ones now shape the colours around them as well.
  grid.spread()
  return grid.sampled()
}

/**
 * Cells count from the area's top left, row by row. The area must lie within the picture, since
 * pixels are looked up without a check of the bounds.
 */
class Grid {
  readonly columns: number
  readonly rows: number
  readonly colors: Float32Array
  /**
   * 1 where a colour was measured in the picture. It is never taken back, and spread leaves these
   * cells as they are.
   */
  private readonly known: Uint8Array

  constructor(
    private readonly picture: RgbaImage,
    private readonly area: Area,
    private readonly size: number,
  ) {
    this.columns = Math.ceil(area.w / size)
    this.rows = Math.ceil(area.h / size)
    this.colors = new Float32Array(this.columns * this.rows * 3)
    this.known = new Uint8Array(this.columns * this.rows)
  }

  /** Gives a colour to each cell that has none yet and enough pixels that pass. */
  gather(passes: (pixel: number, x: number, y: number, cell: number) => boolean, leastShare: number) {
    const { picture, area, size } = this
    // Large cells are sampled sparsely: at 30 pixels every second one is read, 15 a side, while
    // below 24 pixels none is skipped.
    const step = Math.max(1, Math.floor(size / SAMPLES_A_SIDE))
    const medians = [new ByteMedian(), new ByteMedian(), new ByteMedian()] as const
    for (let cell = 0; cell < this.known.length; cell++) {
      if (this.known[cell]) continue
      const left = area.x + (cell % this.columns) * size
      const top = area.y + Math.floor(cell / this.columns) * size
      let seen = 0
      let passed = 0
      for (let y = top; y < Math.min(top + size, area.y + area.h); y += step) {
        for (let x = left; x < Math.min(left + size, area.x + area.w); x += step) {
          const pixel = y * picture.width + x
          seen++
          if (!passes(pixel, x, y, cell)) continue
          passed++
          for (let channel = 0; channel < 3; channel++)
            medians[channel]!.add(picture.data[pixel * 4 + channel]!)
        }
      }
      // The same three medians serve all cells in turn, so what they collected is taken even when
      // the cell is then turned down.
      const found = medians.map(median => median.take())
      // Of 100 pixels seen, a share of 0.12 asks for 12. The test for 0 is needed when the share
      // is 0, which would let an empty cell pass.
      if (passed === 0 || passed < seen * leastShare) continue
      this.colors.set(found, cell * 3)
      this.known[cell] = 1
    }
  }

  /** Lets the known colours flow into all other cells. False when there are none. */
  spread(): boolean {
    const { known, colors, columns, rows } = this
    // A copy, because cells filled here are guesses and must not count as known in a later gather.
    const filled = known.slice()
    if (!filled.includes(1)) return false
    for (;;) {
      // The whole ring is worked out before any of it is written, so colours advance one cell at a
      // time from all sides alike.
      const next = this.besideFilled(filled)
      if (next.length === 0) break
      for (const { cell, color } of next) {
        colors.set(color, cell * 3)
        filled[cell] = 1
      }
    }
    // Evens out the rings: each unknown cell becomes the mean of its direct neighbours until
    // little moves. In a row of 100, ?, ?, 160 the rings give 100 and 160, the first round 130 and
    // 145, and further rounds approach 120 and 140.
    for (let round = 0; round < MOST_ROUNDS; round++) {
      let moved = 0
      for (let cell = 0; cell < known.length; cell++) {
        if (known[cell]) continue
        const x = cell % columns
        const y = (cell - x) / columns
        for (let at = cell * 3; at < cell * 3 + 3; at++) {
          const besides = [
            x > 0 ? at - 3 : -1,
            x < columns - 1 ? at + 3 : -1,
            y > 0 ? at - columns * 3 : -1,
            y < rows - 1 ? at + columns * 3 : -1,
          ]
          let sum = 0
          let count = 0
          for (const beside of besides) {
            if (beside < 0) continue
            sum += colors[beside]!
            count++
          }
          if (count === 0) continue
          moved = Math.max(moved, Math.abs(sum / count - colors[at]!))
          // Written in place, so the cells after it already use the new value in this round.
          colors[at] = sum / count
        }
      }
      if (moved < CALM) break
    }
    return true
  }

  /**
   * Finds the empty cells that touch a filled one, corners included, with the mean of those
   * neighbours. An empty list means that nothing is left to fill.
   */
  private besideFilled(filled: Uint8Array) {
    const { colors, columns, rows } = this
    const found: { cell: number; color: number[] }[] = []
    for (let cell = 0; cell < filled.length; cell++) {
      if (filled[cell]) continue
      const x = cell % columns
      const y = (cell - x) / columns
      const sum = [0, 0, 0]
      let count = 0
      for (let row = Math.max(0, y - 1); row <= Math.min(rows - 1, y + 1); row++) {
        for (let column = Math.max(0, x - 1); column <= Math.min(columns - 1, x + 1); column++) {
          const other = row * columns + column
          if (!filled[other]) continue
          count++
          for (let channel = 0; channel < 3; channel++) sum[channel]! += colors[other * 3 + channel]!
        }
      }
      if (count > 0) found.push({ cell, color: sum.map(value => value / count) })
    }
    return found
  }

  /** The grid as a smooth surface over the area. */
  sampled(): Float32Array {
    const { area, size, columns, rows, colors } = this
    const out = new Float32Array(area.w * area.h * 3)
    const u = between(area.w, size, columns)
    const v = between(area.h, size, rows)
    for (let y = 0, at = 0; y < area.h; y++) {
      const upper = v.low[y]! * columns
      const lower = v.high[y]! * columns
      const down = v.part[y]!
      for (let x = 0; x < area.w; x++, at += 3) {
        const left = u.low[x]!
        const right = u.high[x]!
        const across = u.part[x]!
        // The four weights add up to 1, so no value leaves the range of the cells it is mixed
        // from.
        const weight = (1 - across) * (1 - down)
        const weightRight = across * (1 - down)
        const weightLower = (1 - across) * down
        const weightBoth = across * down
        const a = (upper + left) * 3
        const b = (upper + right) * 3
        const c = (lower + left) * 3
        const d = (lower + right) * 3
        for (let k = 0; k < 3; k++) {
          out[at + k] =
            colors[a + k]! * weight +
            colors[b + k]! * weightRight +
            colors[c + k]! * weightLower +
            colors[d + k]! * weightBoth
        }
      }
    }
    return out
  }
}

/** Between which cells each pixel lies, and how far from the first to the second. */
export function between(pixels: number, size: number, cells: number) {
  const low = new Int32Array(pixels)
  const high = new Int32Array(pixels)
  const part = new Float32Array(pixels)
  for (let pixel = 0; pixel < pixels; pixel++) {
    // Measured between the centres of cells: with cells of 10 pixels, pixel 12 lies at 0.75, three
    // quarters of the way from cell 0 to cell 1. Pixel 3 would lie at -0.15 and is held at 0, so
    // the outer half of a border cell keeps its plain colour.
    const place = clamp((pixel + 0.5) / size - 0.5, 0, cells - 1)
    low[pixel] = Math.floor(place)
    // At the last cell both indices are the same, which keeps the lookup inside the grid.
    high[pixel] = Math.min(cells - 1, low[pixel]! + 1)
    part[pixel] = place - low[pixel]!
  }
  return { low, high, part }
}
