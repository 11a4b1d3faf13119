// Where a colour lies in a frame.

export type Rgb = [red: number, green: number, blue: number]
/** In pixels of the frame. */
export type Area = { x: number; y: number; w: number; h: number }
/** Inclusive bounds. */
export type ColorBand = { y0: number; y1: number; x0: number; x1: number }
export type ColorBox = ColorBand & { count: number }
/** Passes a pixel whose red, green and blue each differ by at most the tolerance. */
export type ColorTest = { rgb: Rgb; tolerance: number }

export const near = (rgb: Rgb, tolerance: number): ColorTest => ({ rgb, tolerance })

export function hexRgb(hex: string): Rgb {
  const value = Number.parseInt(hex.replace('#', ''), 16)
  return [value >> 16, (value >> 8) & 255, value & 255]
}

export const rgbHex = (rgb: readonly number[]): string =>
  `#${rgb.map(value => value.toString(16).padStart(2, '0')).join('')}`.toUpperCase()

/** The plain distance between two colours. */
export const distance = (a: ArrayLike<number>, b: ArrayLike<number>): number =>
  Math.hypot(a[0]! - b[0]!, a[1]! - b[1]!, a[2]! - b[2]!)

/** For each row of the area how many pixels pass, and between which columns. */
export type ColorRows = { top: number; count: Int32Array; left: Int32Array; right: Int32Array }

const MOST_AT_ONCE = 30

/**
 * Looks for all colours in one walk over the pixels: for every value of red, green and blue a table holds a bit for
 * each colour that it fits, and a pixel passes where all three have the bit.
 */
export function colorRows(
  frame: Uint8Array,
  width: number,
  tests: readonly ColorTest[],
  area: Area,
): ColorRows[] {
  if (tests.length > MOST_AT_ONCE) {
    const rest = colorRows(frame, width, tests.slice(MOST_AT_ONCE), area)
    return [...colorRows(frame, width, tests.slice(0, MOST_AT_ONCE), area), ...rest]
  }
  const [red, green, blue] = bitTables(tests) as [Int32Array, Int32Array, Int32Array]
  const found = tests.map(() => ({
    top: area.y,
    count: new Int32Array(area.h),
    left: new Int32Array(area.h).fill(width),
    right: new Int32Array(area.h).fill(-1),
  }))
  const add = (bits: number, row: number, from: number, to: number) => {
    for (let rest = bits; rest !== 0; ) {
      const index = 31 - Math.clz32(rest)
      rest ^= 1 << index
      const { count, left, right } = found[index]!
      count[row]! += to - from
      if (from < left[row]!) left[row] = from
      right[row] = to - 1
    }
  }
  const end = area.x + area.w
  for (let row = 0; row < area.h; row++) {
    let at = ((area.y + row) * width + area.x) * 3
    // Neighbours mostly fit the same colours: what counts is where that changes.
    let [bits, from] = [0, area.x]
    for (let x = area.x; x < end; x++, at += 3) {
      const next = red[frame[at]!]! & green[frame[at + 1]!]! & blue[frame[at + 2]!]!
      if (next === bits) continue
      add(bits, row, from, x)
      bits = next
      from = x
    }
    add(bits, row, from, end)
  }
  return found
}

const bitTables = (tests: readonly ColorTest[]) =>
  [0, 1, 2].map(channel => {
    const table = new Int32Array(256)
    for (const [index, { rgb, tolerance }] of tests.entries()) {
      const low = Math.max(0, rgb[channel]! - tolerance)
      const high = Math.min(255, rgb[channel]! + tolerance)
      for (let value = low; value <= high; value++) table[value]! |= 1 << index
    }
    return table
  })

/** The box around all pixels that pass; null when none does. */
export function colorBox({ top, count, left, right }: ColorRows): ColorBox | null {
  const box = { x0: Number.POSITIVE_INFINITY, x1: -1, y0: -1, y1: -1, count: 0 }
  for (let row = 0; row < count.length; row++) {
    if (count[row] === 0) continue
    box.count += count[row]!
    box.x0 = Math.min(box.x0, left[row]!)
    box.x1 = Math.max(box.x1, right[row]!)
    if (box.y0 < 0) box.y0 = top + row
    box.y1 = top + row
  }
  return box.count > 0 ? box : null
}

const LEAST_BAND = 5

/** Runs of rows that each hold the colour: a line of letters, a plate, an edge. */
export function colorBands({ top, count, left, right }: ColorRows, minRow = 6): ColorBand[] {
  const bands: ColorBand[] = []
  let open: ColorBand | null = null
  for (let row = 0; row < count.length; row++) {
    if (count[row]! < minRow) {
      open = null
      continue
    }
    if (!open) {
      open = { y0: top + row, y1: top + row, x0: left[row]!, x1: right[row]! }
      bands.push(open)
    }
    open.y1 = top + row
    open.x0 = Math.min(open.x0, left[row]!)
    open.x1 = Math.max(open.x1, right[row]!)
  }
  return bands.filter(({ y0, y1 }) => y1 - y0 + 1 >= LEAST_BAND)
}

const FULL = 0.8

/** Whether the colour's bands nearly fill an area of that height. */
export const fills = (bands: readonly ColorBand[], heightPx: number): boolean =>
  bands.reduce((sum, { y0, y1 }) => sum + y1 - y0 + 1, 0) > FULL * heightPx
