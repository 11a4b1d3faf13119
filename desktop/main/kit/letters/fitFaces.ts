// Finds the fonts that draw a picture's words, bent and squeezed as they are there. The whole function travels as text
// to a page of the kit, so it may use nothing from outside of itself.

import type { Curve } from '../pictures/elementFolder'

export type FaceAsk = {
  elements: {
    id: string
    lines: {
      text: string
      /** How wide the line is on the picture for its height. */
      aspect: number
      /** Its ink on a grid of `wide` × `tall`, row by row, a byte each, in base64. */
      bits: string
    }[]
  }[]
  /** An installed font's PostScript name; without one the page has the font at `/font/<place in the list>`. */
  fonts: { local?: string }[]
  wide: number
  tall: number
  /** No new font is tried after that. */
  budgetMs: number
}

export type LineFit = {
  /** Upper and lower edge of the font's ink along the line, in fractions of its height. */
  top: Curve
  bottom: Curve
  /** How the letters grow along the line. */
  squeeze: number
  score: number
  /** The ink as the font draws it, in em. */
  left: number
  width: number
  ascent: number
  descent: number
  /** Between each two letters, along the line: the middle, and how far a cut may lie off it. */
  gaps: [middle: number, reach: number][]
}
export type FaceFit = {
  /** The font's place in the list. */
  font: number
  /** In em. */
  spacing: number
  total: number
  score: number
  lines: LineFit[]
}

export async function fitFaces({
  elements,
  fonts,
  wide,
  tall,
  budgetMs,
}: FaceAsk): Promise<{ id: string; fits: FaceFit[] }[]> {
  /** A line's ink by columns: the rows from top to bottom, and how many there are above each row. */
  type Line = {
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
  type Raster = {
    runs: Uint8Array[]
    left: number
    width: number
    ascent: number
    descent: number
    aspect: number
  }
  type Lay = Pick<LineFit, 'top' | 'bottom' | 'squeeze' | 'score'>

  const ROWS = 64
  const EM = 200
  const COARSE = [-0.5, -0.3, -0.15, 0, 0.2, 0.45, 0.8, 1.3]
  const FINE = [-0.12, -0.06, -0.03, 0, 0.03, 0.06, 0.12]
  const SPACINGS = [0, -0.04, 0.04, 0.09]
  const REFINED = 40
  const SPACED = 20
  const ANSWERED = 12
  const LEAST_SAMPLES = 12
  const SLIP = 12
  const SLIP_COST = 0.04

  const startedMs = performance.now()
  const canvas = new OffscreenCanvas(wide, ROWS)
  const pen = canvas.getContext('2d', { willReadFrequently: true })!

  /** Where a place on the line lies in the font's ink, and back. */
  const across = (s: number, k: number) => s / (1 + k - k * s)
  const back = (r: number, k: number) => (r * (1 + k)) / (1 + r * k)

  function lineOf({ text, aspect, bits }: FaceAsk['elements'][0]['lines'][0]): Line {
    const ink = Uint8Array.from(atob(bits), character => character.charCodeAt(0))
    const line = {
      ...{ text, aspect, total: 0 },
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

  const rasters = new Map<string, Raster | null>()
  function flat(font: number, text: string, spacing: number): Raster | null {
    const key = `${font} ${spacing} ${text}`
    let raster = rasters.get(key)
    if (raster === undefined) {
      raster = draw(font, text, spacing)
      rasters.set(key, raster)
    }
    return raster
  }

  function take(font: number, spacing: number) {
    pen.font = `400 ${EM}px f${font}`
    pen.letterSpacing = `${spacing * EM}px`
  }

  function draw(font: number, text: string, spacing: number): Raster | null {
    take(font, spacing)
    const box = pen.measureText(text)
    const [left, ascent] = [box.actualBoundingBoxLeft, box.actualBoundingBoxAscent]
    const width = left + box.actualBoundingBoxRight
    const height = ascent + box.actualBoundingBoxDescent
    if (!(width > 1 && height > 1)) return null
    pen.setTransform(1, 0, 0, 1, 0, 0)
    pen.clearRect(0, 0, wide, ROWS)
    pen.setTransform(wide / width, 0, 0, ROWS / height, 0, 0)
    pen.fillText(text, left, ascent)
    const { data } = pen.getImageData(0, 0, wide, ROWS)
    const runs = Array.from({ length: wide }, (_, x) => {
      const rows: number[] = []
      let isInk = false
      for (let y = 0; y <= ROWS; y++) {
        const next = y < ROWS && data[(y * wide + x) * 4 + 3]! > 127
        if (next !== isInk) rows.push(y)
        isInk = next
      }
      return Uint8Array.from(rows)
    })
    const em = { left: left / EM, width: width / EM, ascent: ascent / EM, descent: (height - ascent) / EM }
    return { runs, ...em, aspect: width / height }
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

  type Measured = Omit<FaceFit, 'lines'> & { lines: Omit<LineFit, 'gaps'>[] }

  function measure(lines: Line[], font: number, spacing: number, near?: Measured): Measured | null {
    const fits: Measured['lines'] = []
    let total = 0
    for (const [index, line] of lines.entries()) {
      const raster = flat(font, line.text, spacing)
      if (!raster) return null
      const squeezes = near ? FINE.map(step => near.lines[index]!.squeeze + step) : COARSE
      let best: Lay | null = null
      for (const squeeze of squeezes) {
        // At the end of this range the letters would turn round.
        const found = squeeze > -0.95 ? lay(line, raster, squeeze) : null
        if (found && (!best || found.score > best.score)) best = found
      }
      if (!best) return null
      const value = near ? 0.35 * best.score + 0.65 * alike(line, raster, best) : best.score
      total += value - Math.min(0.25, 0.07 * Math.abs(Math.log2(line.aspect / raster.aspect)))
      const { left, width, ascent, descent } = raster
      fits.push({ ...best, left, width, ascent, descent })
    }
    const score = fits.reduce((sum, fit) => sum + fit.score, 0) / fits.length
    return { font, spacing, total: total / lines.length, score, lines: fits }
  }

  function gapsOf({ text }: Line, font: number, spacing: number, squeeze: number): LineFit['gaps'] {
    take(font, spacing)
    const whole = pen.measureText(text)
    const left = whole.actualBoundingBoxLeft
    const wideInk = left + whole.actualBoundingBoxRight
    const spans: [number, number][] = []
    let before = ''
    for (const character of text) {
      const start = pen.measureText(before).width + left
      before += character
      if (!character.trim()) continue
      const ink = pen.measureText(character)
      const ends = [start - ink.actualBoundingBoxLeft, start + ink.actualBoundingBoxRight]
      spans.push(ends.map(end => back(end / wideInk, squeeze)) as [number, number])
    }
    return spans.slice(1).map(([from, to], index) => {
      const [start, end] = spans[index]!
      return [(end + from) / 2, 0.4 * Math.min(end - start, to - from)]
    })
  }

  const loaded: number[] = []
  async function load(index: number) {
    const { local } = fonts[index]!
    const source = local ? `local("${local.replace(/["\\]/g, '\\$&')}")` : `url(/font/${index})`
    const face = new FontFace(`f${index}`, source, { weight: '1 1000', stretch: '50% 200%' })
    try {
      // biome-ignore lint/suspicious/noExplicitAny: fonts of a document are not among the types that Node's tests know
      ;(globalThis as any).document.fonts.add(await face.load())
      loaded.push(index)
    } catch {
      // damaged, or no longer installed
    }
  }

  const found = elements.map(({ id, lines }) => ({
    id,
    lines: lines.map(lineOf),
    coarse: [] as Measured[],
  }))
  const better = (a: Measured, b: Measured) => b.total - a.total
  const isMeasured = (measured: Measured | null): measured is Measured => measured !== null
  for (let first = 0; first < fonts.length && performance.now() - startedMs < budgetMs; first += 16) {
    loaded.length = 0
    await Promise.all(fonts.slice(first, first + 16).map((_, index) => load(first + index)))
    for (const font of loaded.sort((a, b) => a - b)) {
      for (const { lines, coarse } of found) {
        const measured = measure(lines, font, 0)
        if (measured) coarse.push(measured)
      }
    }
  }
  return found.map(({ id, lines, coarse }) => {
    const refined = coarse
      .sort(better)
      .slice(0, REFINED)
      .flatMap((near, place) => {
        const spacings = place < SPACED ? SPACINGS : [0]
        const all = spacings.map(spacing => measure(lines, near.font, spacing, near)).filter(isMeasured)
        return all.sort(better).slice(0, 1)
      })
    const fits = refined
      .sort(better)
      .slice(0, ANSWERED)
      .map(fit => ({
        ...fit,
        lines: fit.lines.map((line, index) => ({
          ...line,
          gaps: gapsOf(lines[index]!, fit.font, fit.spacing, line.squeeze),
        })),
      }))
    return { id, fits }
  })
}
