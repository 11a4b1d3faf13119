// Finds the fonts that draw a picture's words, bent and squeezed as they are there. The whole function travels as text
// to a page of the kit, so it may use nothing from outside of itself.

import { type Lay, type Line, layLetters, type Raster, type SeenLine } from './layLetters'

export type FaceAsk = {
  elements: {
    id: string
    lines: SeenLine[]
  }[]
  /** An installed font's PostScript name; without one the page has the font at `/font/<place in the list>`. */
  fonts: { local?: string }[]
  wide: number
  tall: number
  /** No new font is tried after that. */
  budgetMs: number
}

export type LineFit = Lay & {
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
  const { ROWS, lineOf, lay, alike } = layLetters(wide, tall)
  const EM = 200
  const COARSE = [-0.5, -0.3, -0.15, 0, 0.2, 0.45, 0.8, 1.3]
  const FINE = [-0.12, -0.06, -0.03, 0, 0.03, 0.06, 0.12]
  const SPACINGS = [0, -0.04, 0.04, 0.09]
  const REFINED = 40
  const SPACED = 20
  const ANSWERED = 12

  const startedMs = performance.now()
  const canvas = new OffscreenCanvas(wide, ROWS)
  const pen = canvas.getContext('2d', { willReadFrequently: true })!

  /** The place on the line where a place in the font's ink lies. */
  const back = (r: number, k: number) => (r * (1 + k)) / (1 + r * k)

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
