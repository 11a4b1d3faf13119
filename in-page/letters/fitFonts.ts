// Finds out in which font a line is set, and how: draws its words in every font and compares. The whole function
// travels as text to a page of the kit, so it may use nothing from outside of itself.

export type GlyphTarget = {
  text: string
  x: number
  y: number
  w: number
  h: number
  /**
   * How much of each pixel the letters cover, a byte each, in base64. It goes `room` pixels beyond the box on each side,
   * where only the soft rims of letters are.
   */
  mask: string
  /** The line that this is one way to read. */
  group: number
}
export type FontAsk = {
  targets: GlyphTarget[]
  room: number
  fonts: {
    /** As a font rule of a page names it. */
    source: string
    axes: Record<string, [number, number]>
    /** Lines that it has no letters for. */
    lacks: number[]
  }[]
  /** No new font is tried after that. */
  budgetMs: number
}
export type FontPick = {
  /** The font's place in the list, as the next one. */
  index: number
  others: { index: number; score: number }[]
  wght: number
  stretch: string
  wdth: number
  /** The part of the seen and drawn letters that lies on one another, up to 1. */
  score: number
  /** In pixels, as the next two. */
  size: number
  spacing: number
  baseline: number
  /** The middle of the line without the room after its last letter. */
  center: number
  target: number
  group: number
}

export async function fitFonts({ targets, room, fonts, budgetMs }: FontAsk): Promise<(FontPick | null)[]> {
  type Setting = { index: number; wght: number; stretch: string; wdth: number }
  /**
   * Of the drawn ink, counted from the seen letters' top left corner: its middle, its width, and the baseline. Without
   * a width the letters stand as the font sets them.
   */
  type Place = { size: number; middle: number; width: number | null; baseline: number }
  type Trial = Setting &
    Pick<FontPick, 'score' | 'size' | 'spacing' | 'baseline' | 'center'> & { place: Place; gap: number }
  /** Of a text, in em: of its ink, and its whole length. */
  type Ink = { ascent: number; height: number; left: number; width: number; advance: number }
  /** Letters as they were seen, in their own size or smaller. */
  type Seen = { text: string; count: number; w: number; h: number; x: number; y: number; cover: Uint8Array }

  const EM = 200
  const COARSE_PX = 40
  const FINALISTS = 12
  const FINALISTS_OF_A_FONT = 4
  const WEIGHTS = [300, 400, 500, 600, 700, 800, 900, 1000]
  const STRETCHES: [string, number][] = [
    ['condensed', 75],
    ['semi-condensed', 87.5],
    ['normal', 100],
    ['semi-expanded', 112.5],
    ['expanded', 125],
    ['extra-expanded', 150],
  ]
  const SIZES = [0.985, 0.99, 0.995, 1, 1.005, 1.01]

  const startedMs = performance.now()
  const seen = targets.map(({ text, x, y, w, h, mask }): Seen => {
    const cover = Uint8Array.from(atob(mask), character => character.charCodeAt(0))
    return { text, count: [...text].length, w, h, x, y, cover }
  })
  const coarse = seen.map(smaller)
  const canvas = new OffscreenCanvas(
    Math.max(...seen.map(({ w }) => w)) + 2 * room,
    Math.max(...seen.map(({ h }) => h)) + 2 * room,
  )
  const pen = canvas.getContext('2d', { willReadFrequently: true })!
  pen.fillStyle = '#fff'
  pen.fontKerning = 'normal'

  /** The same letters at a height at which most fonts are told apart, for a look at all of them. */
  function smaller(one: Seen): Seen {
    const scale = COARSE_PX / one.h
    if (scale > 0.7) return one
    const [w, h] = [Math.max(1, Math.round(one.w * scale)), COARSE_PX]
    const [row, smallRow] = [one.w + 2 * room, w + 2 * room]
    const cover = new Uint8Array(smallRow * (h + 2 * room))
    for (let y = 0; y < h; y++) {
      const [top, bottom] = [Math.floor((y * one.h) / h), Math.ceil(((y + 1) * one.h) / h)]
      for (let x = 0; x < w; x++) {
        const [left, right] = [Math.floor((x * one.w) / w), Math.ceil(((x + 1) * one.w) / w)]
        let sum = 0
        for (let from = top; from < bottom; from++) {
          for (let at = left; at < right; at++) sum += one.cover[(from + room) * row + at + room]!
        }
        cover[(y + room) * smallRow + x + room] = sum / ((bottom - top) * (right - left))
      }
    }
    return { ...one, w, h, cover }
  }

  /** For the look at all fonts letters are measured once and scaled. Browsers set them a little apart in each size. */
  let isScaled = true
  const emOf = (index: number, size: number) => (isScaled && !fonts[index]!.axes.opsz ? EM : size)

  let taken = ''
  function take({ index, wght, stretch }: Setting, em: number) {
    const font = `${stretch} ${wght} ${em}px f${index}`
    if (font !== taken) pen.font = font
    taken = font
    return font
  }

  const inks = new Map<string, Ink>()
  function inkOf(setting: Setting, text: string, size: number): Ink {
    const em = emOf(setting.index, size)
    const key = `${take(setting, em)} ${text}`
    let ink = inks.get(key)
    if (!ink) {
      pen.letterSpacing = '0px'
      const box = pen.measureText(text)
      const [ascent, left] = [box.actualBoundingBoxAscent, box.actualBoundingBoxLeft]
      const [height, width] = [ascent + box.actualBoundingBoxDescent, left + box.actualBoundingBoxRight]
      ink = {
        ascent: ascent / em,
        height: height / em,
        left: left / em,
        width: width / em,
        advance: box.width / em,
      }
      inks.set(key, ink)
    }
    return ink
  }

  /** In the letters' whole height and width. */
  function fitWhole(setting: Setting, one: Seen, factor = 1): Trial | null {
    const em = inkOf(setting, one.text, EM).height
    if (!(em > 0)) return null
    const size = (one.h / em) * factor
    const { ascent, height } = inkOf(setting, one.text, size)
    const baseline = ascent * size + (one.h - height * size) / 2
    return fitAt(setting, one, { size, middle: one.w / 2, width: one.w, baseline })
  }

  function fitAt(setting: Setting, one: Seen, place: Place): Trial | null {
    const { size } = place
    const baseline = Math.round(place.baseline) // as browsers do
    const ink = inkOf(setting, one.text, size)
    const width = place.width ?? ink.width * size
    const spacing = one.count > 1 ? (width - ink.width * size) / (one.count - 1) : 0
    if (Math.abs(spacing) > 0.3 * size) return null
    const start = place.middle - width / 2 + ink.left * size
    const scale = size / emOf(setting.index, size)
    pen.letterSpacing = `${spacing / scale}px`
    const [w, h] = [one.w + 2 * room, one.h + 2 * room]
    pen.setTransform(1, 0, 0, 1, 0, 0)
    pen.clearRect(0, 0, w, h)
    pen.setTransform(scale, 0, 0, scale, room + start, room + baseline)
    pen.fillText(one.text, 0, 0)
    const { data } = pen.getImageData(0, 0, w, h)
    let [both, either, gap] = [0, 0, 0]
    for (let pixel = 0; pixel < w * h; pixel++) {
      const drawn = data[pixel * 4 + 3]!
      const covered = one.cover[pixel]!
      either += Math.max(drawn, covered)
      both += Math.min(drawn, covered)
      gap += (drawn - covered) ** 2
    }
    const length = ink.advance * size + spacing * (one.count - 1)
    const where = { baseline: one.y + baseline, center: one.x + start + length / 2 }
    return { ...setting, score: either > 0 ? both / either : 0, gap, place, size, spacing, ...where }
  }

  /** The seen letters end at whole pixels, the real ones anywhere: looks for the place between them. */
  function settle<Found extends Trial>(found: Found, one: Seen): Found {
    let best = found
    for (const step of [0.5, 0.25, 0.12]) {
      const moves = { middle: step, width: step, size: (step * found.size) / one.h, baseline: 1 }
      for (let isBetter = true; isBetter; ) {
        isBetter = false
        for (const [key, way] of Object.entries(moves) as [keyof Place, number][]) {
          for (const move of [way, -way]) {
            const before = best.place[key]
            const next = before !== null && fitAt(best, one, { ...best.place, [key]: before + move })
            if (!next || next.gap >= best.gap) continue
            best = { ...best, ...next }
            isBetter = true
          }
        }
      }
    }
    return best
  }

  /** In their real size letters jump from pixel to pixel. Scaled ones lead past the places where that holds a look up. */
  function settleBest(found: Picked, one: Seen): Picked {
    isScaled = true
    const smooth = settle({ ...found, gap: Number.POSITIVE_INFINITY }, one)
    isScaled = false
    // With any spacing at all letters don't join, and the font's own distances are lost.
    const set = { ...smooth.place, width: null }
    const size = one.w / inkOf(found, one.text, set.size).width
    const places = [found.place, smooth.place, set, { ...set, size }]
    return places
      .map(place => fitAt(found, one, place))
      .filter(isTrial)
      .map(start => settle({ ...found, ...start }, one))
      .sort((a, b) => a.gap - b.gap)[0]!
  }

  function settingsOf(index: number): Setting[] {
    const { wght, wdth } = fonts[index]!.axes
    const within = (axis: [number, number], value: number) => value >= axis[0] && value <= axis[1]
    const weights = wght ? WEIGHTS.filter(value => within(wght, value)) : [400]
    const stretches = STRETCHES.filter(([name, value]) => (wdth ? within(wdth, value) : name === 'normal'))
    return stretches.flatMap(([stretch, width]) =>
      weights.map(weight => ({ index, wght: weight, stretch, wdth: width })),
    )
  }

  const better = (a: Trial, b: Trial) => b.score - a.score
  const isTrial = (trial: Trial | null): trial is Trial => trial !== null
  const trials: Trial[][] = targets.map(() => [])
  async function tryFont(index: number) {
    const { source, lacks } = fonts[index]!
    if (targets.every(({ group }) => lacks.includes(group))) return
    const face = new FontFace(`f${index}`, source, { weight: '1 1000', stretch: '50% 200%' })
    try {
      // biome-ignore lint/suspicious/noExplicitAny: fonts of a document are not among the types that Node's tests know
      ;(globalThis as any).document.fonts.add(await face.load())
    } catch {
      return // damaged
    }
    for (const setting of settingsOf(index)) {
      for (const [target, one] of coarse.entries()) {
        if (lacks.includes(targets[target]!.group)) continue
        const trial = fitWhole(setting, one)
        if (trial) trials[target]!.push(trial)
      }
    }
  }
  for (let first = 0; first < fonts.length && performance.now() - startedMs < budgetMs; first += 8) {
    const some = fonts.slice(first, first + 8).map((_, index) => tryFont(first + index))
    await Promise.all(some)
  }

  function weightsAround({ index, wght }: Setting): number[] {
    const axis = fonts[index]!.axes.wght
    const within = (weight: number) => (axis ? Math.min(axis[1], Math.max(axis[0], weight)) : wght)
    return [-50, -25, 0, 25, 50].map(step => within(wght + step))
  }

  /** Looks round a setting for the size and weight that fit best. */
  function sharpen<Found extends Trial>(setting: Found, one: Seen, weights = weightsAround(setting)): Found {
    const found = [...new Set(weights)].flatMap(wght =>
      SIZES.map(factor => fitWhole({ ...setting, wght }, one, factor)),
    )
    return { ...setting, ...found.filter(isTrial).sort(better)[0] }
  }

  type Picked = Trial & Pick<FontPick, 'others' | 'target' | 'group'>
  isScaled = false
  const picks: (Picked | null)[] = []
  for (const [target, one] of seen.entries()) {
    const { group } = targets[target]!
    const ranked = trials[target]!.sort(better)
      .filter(({ index }, place, all) => {
        const before = all.slice(0, place).filter(trial => trial.index === index)
        return before.length < FINALISTS_OF_A_FONT
      })
      .slice(0, FINALISTS)
      .map(trial => fitWhole(trial, one))
      .filter(isTrial)
      .sort(better)
    picks[group] ??= null
    // Between its whole hundreds a font may fit better than the one that was ahead.
    const [best, ...others] = ranked
      .filter(({ index }, place) => ranked.findIndex(trial => trial.index === index) === place)
      .slice(0, 3)
      .map(trial => sharpen(trial, one))
      .sort(better)
    if (!best) continue
    const known = picks[group]
    if (!known || best.score > known.score + 0.015) {
      const next = others.map(({ index, score }) => ({ index, score }))
      picks[group] = { ...best, others: next, target, group }
    }
  }

  shareWeights()
  return picks.map(pick => {
    if (!pick) return null
    const { place: _, gap: __, ...settled } = settleBest(pick, seen[pick.target]!)
    return settled
  })

  /** Lines in one font mostly have one weight. */
  function shareWeights() {
    const sure = picks.filter((pick): pick is Picked => pick !== null && pick.score > 0.8)
    for (const index of new Set(sure.map(pick => pick.index))) {
      const same = sure.filter(pick => pick.index === index)
      const axis = fonts[index]!.axes.wght
      if (same.length < 2 || !axis || new Set(same.map(({ stretch }) => stretch)).size > 1) continue
      const weights = same
        .flatMap(({ wght }) => [wght, Math.round(wght / 100) * 100])
        .filter(wght => wght >= axis[0] && wght <= axis[1])
      const heightOf = ({ target }: Picked) => seen[target]!.h
      const all = same.reduce((sum, pick) => sum + heightOf(pick), 0)
      const tried = [...new Set(weights)].map(wght => {
        const fits = same.map(pick => sharpen(pick, seen[pick.target]!, [wght]))
        const score = fits.reduce((sum, found, place) => sum + found.score * heightOf(same[place]!), 0)
        return { fits, total: score / all + (wght % 100 === 0 ? 0.012 : 0) }
      })
      const best = tried.reduce((most, one) => (one.total > most.total ? one : most))
      for (const [place, pick] of same.entries()) Object.assign(pick, best.fits[place])
    }
  }
}
