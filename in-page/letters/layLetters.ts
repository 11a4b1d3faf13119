// Lays a font's drawing of a line onto the line as it is in a picture, bent and squeezed, and tells how well the two
// agree. It travels as text to a page of the kit, as `fitFaces` does, so it may use nothing from outside of itself.

/** c0 + c1·s + c2·s², with s from 0 to 1 along a line. */
export type Curve = [number, number, number]

export type SeenLine = {
  text: string
  /** How wide the line is on the picture for its height. */
  aspect: number
  /** Its ink on a grid of `wide` × `tall`, row by row, a byte each, in base64. */
  bits: string
}
/** A line's ink by columns: the rows from top to bottom, and how many there are above each row. */
export type Line = {
  text: string
  aspect: number
  total: number
  tops: Int16Array
  bottoms: Int16Array
  above: Uint8Array
  words: Uint32Array
  counts: Uint8Array
}
/** A font's drawing of a text, filling a grid of `wide` × ROWS. Each column holds runs of ink, as pairs of rows. */
export type Raster = {
  runs: Uint8Array[]
  left: number
  width: number
  ascent: number
  descent: number
  aspect: number
}
export type Lay = {
  /** Upper and lower edge of the font's ink along the line, in fractions of its height. */
  top: Curve
  bottom: Curve
  /** How the letters grow along the line. */
  squeeze: number
  score: number
}

export function layLetters(wide: number, tall: number) {
  const ROWS = 64
  const LEAST_SAMPLES = 12
  const SLIP = 12
  const SLIP_COST = 0.04

  /** Where a place on the line lies in the font's ink. */
  const across = (s: number, k: number) => s / (1 + k - k * s)

  function lineOf({ text, aspect, bits }: SeenLine): Line {
    const ink = Uint8Array.from(atob(bits), character => character.charCodeAt(0))
    const line = {
      text,
      aspect,
      total: 0,
      tops: new Int16Array(wide).fill(-1),
      bottoms: new Int16Array(wide).fill(-1),
      above: new Uint8Array(wide * (tall + 1)),
      words: new Uint32Array(wide * 3),
      counts: new Uint8Array(wide),
    }
    for (let x = 0; x < wide; x++) {
      let count = 0
      for (let y = 0; y < tall; y++) {
        if (ink[y * wide + x]) {
          if (count === 0) line.tops[x] = y
          line.bottoms[x] = y + 1
          line.words[x * 3 + (y >> 5)]! |= 1 << (y & 31)
          count++
        }
        line.above[x * (tall + 1) + y + 1] = count
      }
      line.counts[x] = count
      line.total += count
    }
    return line
  }

  // Samples of a lay: along the line, the row in the font's drawing, the row in the line.
  const sampleS = new Float64Array(wide * 2)
  const sampleV = new Float64Array(wide * 2)
  const sampleY = new Float64Array(wide * 2)
  const misses = new Float64Array(wide * 2)
  const order = new Float64Array(wide * 2)
  const features = new Float64Array(6)
  const matrix = new Float64Array(42)
  const edges = new Float64Array(6)

  /** Lays the font's drawing between two curves so that its edges meet those of the line. */
  function lay(line: Line, raster: Raster, squeeze: number): Lay | null {
    let count = 0
    for (let x = 0; x < wide; x++) {
      if (line.tops[x]! < 0) continue
      const s = (x + 0.5) / wide
      const runs = raster.runs[Math.min(wide - 1, Math.floor(across(s, squeeze) * wide))]!
      if (runs.length === 0) continue
      sampleS[count] = s
      sampleV[count] = runs[0]! / ROWS
      sampleY[count++] = line.tops[x]! / tall
      sampleS[count] = s
      sampleV[count] = runs[runs.length - 1]! / ROWS
      sampleY[count++] = line.bottoms[x]! / tall
    }
    if (count < LEAST_SAMPLES) return null
    let limit = Number.POSITIVE_INFINITY
    for (let pass = 0; pass < 3; pass++) {
      if (!solve(count, limit)) return null
      for (let i = 0; i < count; i++) {
        const s = sampleS[i]!
        const v = sampleV[i]!
        const top = edges[0]! + (edges[1]! + edges[2]! * s) * s
        const bottom = edges[3]! + (edges[4]! + edges[5]! * s) * s
        misses[i] = Math.abs((1 - v) * top + v * bottom - sampleY[i]!)
      }
      limit = Math.max(0.02, 2.5 * middleOf(count))
      let within = 0
      for (let i = 0; i < count; i++) if (misses[i]! <= limit) within++
      if (within < count / 2 || within === count) break
    }
    return scored(line, raster, squeeze)
  }

  /** The middle of the misses in their order, without putting all of them in order. */
  function middleOf(count: number): number {
    order.set(misses.subarray(0, count))
    const wanted = count >> 1
    let low = 0
    let high = count - 1
    while (low < high) {
      const pivot = order[(low + high) >> 1]!
      let i = low
      let j = high
      while (i <= j) {
        while (order[i]! < pivot) i++
        while (order[j]! > pivot) j--
        if (i > j) break
        const value = order[i]!
        order[i++] = order[j]!
        order[j--] = value
      }
      if (wanted <= j) high = j
      else if (wanted >= i) low = i
      else break
    }
    return order[wanted]!
  }

  /** Least squares over the samples that missed by no more than the limit. */
  function solve(count: number, limit: number): boolean {
    matrix.fill(0)
    for (let k = 0; k < 6; k++) matrix[k * 7 + k] = k % 3 === 2 ? 0.004 * count : 1e-6
    for (let i = 0; i < count; i++) {
      if (limit < Number.POSITIVE_INFINITY && misses[i]! > limit) continue
      const s = sampleS[i]!
      const v = sampleV[i]!
      features[0] = 1 - v
      features[1] = (1 - v) * s
      features[2] = (1 - v) * s * s
      features[3] = v
      features[4] = v * s
      features[5] = v * s * s
      for (let row = 0; row < 6; row++) {
        const value = features[row]!
        for (let column = row; column < 6; column++) matrix[row * 7 + column]! += value * features[column]!
        matrix[row * 7 + 6]! += value * sampleY[i]!
      }
    }
    for (let row = 1; row < 6; row++)
      for (let column = 0; column < row; column++) matrix[row * 7 + column] = matrix[column * 7 + row]!
    for (let column = 0; column < 6; column++) {
      let pivot = column
      for (let row = column + 1; row < 6; row++)
        if (Math.abs(matrix[row * 7 + column]!) > Math.abs(matrix[pivot * 7 + column]!)) pivot = row
      if (Math.abs(matrix[pivot * 7 + column]!) < 1e-9) return false
      for (let k = column; k < 7 && pivot !== column; k++) {
        const value = matrix[column * 7 + k]!
        matrix[column * 7 + k] = matrix[pivot * 7 + k]!
        matrix[pivot * 7 + k] = value
      }
      for (let row = column + 1; row < 6; row++) {
        const factor = matrix[row * 7 + column]! / matrix[column * 7 + column]!
        for (let k = column; k < 7; k++) matrix[row * 7 + k]! -= factor * matrix[column * 7 + k]!
      }
    }
    for (let row = 5; row >= 0; row--) {
      let value = matrix[row * 7 + 6]!
      for (let k = row + 1; k < 6; k++) value -= matrix[row * 7 + k]! * edges[k]!
      edges[row] = value / matrix[row * 7 + row]!
    }
    return true
  }

  /** The part of the ink of both that lies on one another. */
  function scored(line: Line, raster: Raster, squeeze: number): Lay | null {
    const [t0, t1, t2, b0, b1, b2] = edges as unknown as [number, number, number, number, number, number]
    let both = 0
    let drawn = 0
    for (let x = 0; x < wide; x++) {
      const s = (x + 0.5) / wide
      const top = t0 + (t1 + t2 * s) * s
      const height = b0 + (b1 + b2 * s) * s - top
      if (!(height > 0.05)) return null
      const runs = raster.runs[Math.min(wide - 1, Math.floor(across(s, squeeze) * wide))]!
      const start = x * (tall + 1)
      for (let run = 0; run < runs.length; run += 2) {
        const from = rowAt(top, height, runs[run]!)
        const to = rowAt(top, height, runs[run + 1]!)
        drawn += to - from
        both += line.above[start + to]! - line.above[start + from]!
      }
    }
    const either = line.total + drawn - both
    const score = either > 0 ? both / either : 0
    return { score, top: [t0, t1, t2], bottom: [b0, b1, b2], squeeze }
  }

  /** The first of the line's rows that a row of the drawing reaches. */
  function rowAt(top: number, height: number, row: number): number {
    const at = Math.ceil((top + (row / ROWS) * height) * tall - 0.5)
    return at < 0 ? 0 : at > tall ? tall : at
  }

  const bitsOf = (word: number) => {
    let bits = word - ((word >>> 1) & 0x55555555)
    bits = (bits & 0x33333333) + ((bits >>> 2) & 0x33333333)
    return (((bits + (bits >>> 4)) & 0x0f0f0f0f) * 0x01010101) >>> 24
  }

  const strip = new Uint32Array(wide * 3)
  const stripCounts = new Uint8Array(wide)
  /** The same overlap when letters may stand a little beside their place, as they do in another browser or program. */
  function alike(line: Line, raster: Raster, { top, bottom, squeeze }: Lay): number {
    strip.fill(0)
    for (let x = 0; x < wide; x++) {
      const s = (x + 0.5) / wide
      const upper = top[0] + (top[1] + top[2] * s) * s
      const height = bottom[0] + (bottom[1] + bottom[2] * s) * s - upper
      const runs = raster.runs[Math.min(wide - 1, Math.floor(across(s, squeeze) * wide))]!
      let count = 0
      for (let run = 0; run < runs.length; run += 2) {
        const to = rowAt(upper, height, runs[run + 1]!)
        for (let y = rowAt(upper, height, runs[run]!); y < to; y++, count++)
          strip[x * 3 + (y >> 5)]! |= 1 << (y & 31)
      }
      stripCounts[x] = count
    }
    const shifts = 2 * SLIP + 1
    let costs = new Float64Array(shifts).fill(Number.POSITIVE_INFINITY)
    let boths = new Float64Array(shifts)
    let eithers = new Float64Array(shifts)
    for (let x = 0; x < wide; x++) {
      const nextCosts = new Float64Array(shifts).fill(Number.POSITIVE_INFINITY)
      const nextBoths = new Float64Array(shifts)
      const nextEithers = new Float64Array(shifts)
      for (let shift = 0; shift < shifts; shift++) {
        const other = x + shift - SLIP
        if (other < 0 || other >= wide) continue
        let from = shift
        let cost = x === 0 ? (Math.abs(shift - SLIP) <= 2 ? 0 : Number.POSITIVE_INFINITY) : costs[shift]!
        if (x > 0) {
          if (shift > 0 && costs[shift - 1]! + SLIP_COST < cost) {
            cost = costs[shift - 1]! + SLIP_COST
            from = shift - 1
          }
          if (shift < shifts - 1 && costs[shift + 1]! + SLIP_COST < cost) {
            cost = costs[shift + 1]! + SLIP_COST
            from = shift + 1
          }
        }
        if (cost === Number.POSITIVE_INFINITY) continue
        const both =
          bitsOf(line.words[x * 3]! & strip[other * 3]!) +
          bitsOf(line.words[x * 3 + 1]! & strip[other * 3 + 1]!) +
          bitsOf(line.words[x * 3 + 2]! & strip[other * 3 + 2]!)
        const either = line.counts[x]! + stripCounts[other]! - both
        nextCosts[shift] = cost + (either - both) / tall
        nextBoths[shift] = boths[from]! + both
        nextEithers[shift] = eithers[from]! + either
      }
      ;[costs, boths, eithers] = [nextCosts, nextBoths, nextEithers]
    }
    let best = SLIP
    for (let shift = 0; shift < shifts; shift++) if (costs[shift]! < costs[best]!) best = shift
    return eithers[best]! > 0 ? boths[best]! / eithers[best]! : 0
  }

  return { ROWS, lineOf, lay, alike }
}
