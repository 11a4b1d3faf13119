// Finds out which letters stand in a video: the font, its weight and size, and where they lie to a fraction of a
// pixel. It draws the words in every font that the member's computer has and compares. The whole function travels as
// text to a page there, so it may use nothing from outside of itself.

export type LetterLine = {
  text: string
  /** Middle, length and height of the line in source pixels, and its turn in radians. */
  x: number
  y: number
  length: number
  height: number
  turn: number
}
export type LetterAsk = {
  lines: LetterLine[]
  ink: number[]
  /**
   * `data` is a font file in base64; without it the family is the computer's own. `isFace`: one face of a family, under
   * the name that the font itself has.
   */
  fonts: { family: string; data?: string; isFace?: boolean }[]
  weights: number[]
  /** A font that was settled on before: only size and place are looked for. */
  known?: { family: string; weight: number; italic: boolean }
}
export type FittedLine = {
  text: string
  family: string
  weight: number
  italic: boolean
  size: number
  /** In em, as the next one. */
  spacing: number
  wordSpacing: number
  /** Where the baseline begins, in source pixels. */
  x: number
  y: number
  turn: number
  /** The advance of the whole line. */
  width: number
  /** Likeness of the drawn and the seen letters, up to 1. */
  score: number
  /** Where each word begins and ends along the baseline, from its start. */
  words: [number, number][]
  letters: [number, number][]
}
export type Fitted = {
  lines: FittedLine[]
  /** How much of each pixel of the region the letters cover, a byte each, in base64. */
  mask: string
  width: number
  height: number
}
/** A frame as the measuring page gives it. */
export type PageFrame = {
  t: number
  x0: number
  y0: number
  width: number
  height: number
  data: Uint8ClampedArray
}

export async function fitLetters(frames: PageFrame[], ask: LetterAsk): Promise<Fitted> {
  type Patch = {
    width: number
    height: number
    perPx: number
    likeness: Float32Array
    rgb: Uint8ClampedArray
  }
  type Face = { family: string; weight: number; italic: boolean }
  /** Middle of the advance and of the letters' height, in patch pixels; spacing and the gap added between words in em. */
  type Place = { x: number; y: number; size: number; spacing: number; gap: number }
  type Fit = { face: Face; place: Place; score: number }

  const frame = frames[0]!
  const canvas = new OffscreenCanvas(16, 16)
  const pen = canvas.getContext('2d', { willReadFrequently: true })!

  for (const { family, data, isFace } of ask.fonts) {
    if (!data && !isFace) continue
    const source = data
      ? Uint8Array.from(atob(data), character => character.charCodeAt(0))
      : `local("${family}")`
    const face = await new FontFace(family, source).load().catch(() => null)
    // biome-ignore lint/suspicious/noExplicitAny: fonts of a document are not among the types that Node's tests know
    if (face) (globalThis as any).document.fonts.add(face)
  }

  const fontOf = ({ family, weight, italic }: Face, size: number, other = 'sans-serif') =>
    `${italic ? 'italic ' : ''}${weight} ${size}px "${family}", ${other}`

  function isHere({ family, data }: LetterAsk['fonts'][number], text: string): boolean {
    if (data) return true
    const widthWith = (font: string) => {
      pen.font = font
      return pen.measureText(`${text}mwiIL0`).width
    }
    return ['monospace', 'serif'].some(
      other => Math.abs(widthWith(`60px "${family}", ${other}`) - widthWith(`60px ${other}`)) > 0.01,
    )
  }

  /** The line turned upright, with room around it. */
  function patchOf(line: LetterLine, linePx: number): Patch {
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
    return { width, height, perPx, rgb, likeness: new Float32Array(width * height) }
  }

  /** How much each pixel looks like the ink, which may change from top to bottom. */
  function compareTo(patch: Patch, inkAt: (row: number) => number[]) {
    const { width, height, rgb, likeness } = patch
    for (let y = 0; y < height; y++) {
      const ink = inkAt(y / height)
      for (let x = 0; x < width; x++) {
        const at = y * width + x
        const gap = Math.max(
          Math.abs(rgb[at * 3]! - ink[0]!),
          Math.abs(rgb[at * 3 + 1]! - ink[1]!),
          Math.abs(rgb[at * 3 + 2]! - ink[2]!),
        )
        likeness[at] = Math.max(0, 1 - gap / 110)
      }
    }
  }

  // The size comes by scaling: a font of another size would have to be looked up and measured anew.
  const EM = 100
  let shown = ''
  function take(face: Face, spacing: number, gap: number) {
    const key = `${face.family} ${face.weight} ${face.italic} ${spacing} ${gap}`
    if (key === shown) return
    shown = key
    pen.font = fontOf(face, EM)
    pen.letterSpacing = `${spacing * EM}px`
    pen.wordSpacing = `${gap * EM}px`
  }

  function drawn(text: string, face: Face, place: Place, width: number, height: number): Uint8ClampedArray {
    if (canvas.width !== width || canvas.height !== height) {
      canvas.width = width
      canvas.height = height
      shown = ''
    }
    take(face, place.spacing, place.gap)
    const scale = place.size / EM
    const box = pen.measureText(text)
    const baseline = place.y + ((box.actualBoundingBoxAscent - box.actualBoundingBoxDescent) / 2) * scale
    pen.setTransform(1, 0, 0, 1, 0, 0)
    pen.clearRect(0, 0, width, height)
    pen.setTransform(scale, 0, 0, scale, place.x - (box.width / 2) * scale, baseline)
    pen.fillText(text, 0, 0)
    return pen.getImageData(0, 0, width, height).data
  }

  /** How well the drawn letters and the ink go together: 1 for the same, 0 for chance. */
  function scoreOf(text: string, face: Face, place: Place, { width, height, likeness }: Patch): number {
    const letters = drawn(text, face, place, width, height)
    let [sumA, sumB, sumAA, sumBB, sumAB] = [0, 0, 0, 0, 0]
    const count = width * height
    for (let at = 0; at < count; at++) {
      const a = letters[at * 4 + 3]! / 255
      const b = likeness[at]!
      sumA += a
      sumB += b
      sumAA += a * a
      sumBB += b * b
      sumAB += a * b
    }
    const spread = (sumAA - (sumA * sumA) / count) * (sumBB - (sumB * sumB) / count)
    return spread > 0 ? (sumAB - (sumA * sumB) / count) / Math.sqrt(spread) : 0
  }

  function climb(
    text: string,
    face: Face,
    start: Place,
    patch: Patch,
    rounds: number,
    withSpacing: boolean,
  ): Fit {
    let place = start
    let score = scoreOf(text, face, place, patch)
    const steps = {
      x: start.size * 0.08,
      y: start.size * 0.08,
      size: start.size * 0.05,
      spacing: 0.02,
      gap: 0.06,
    }
    const names: (keyof Place)[] = ['size', 'x', 'y']
    if (withSpacing) names.push('spacing')
    if (withSpacing && text.includes(' ')) names.push('gap')
    for (let round = 0; round < rounds; round++) {
      let isBetter = false
      for (const name of names) {
        for (const way of [1, -1]) {
          const next = { ...place, [name]: place[name] + way * steps[name] }
          const nextScore = scoreOf(text, face, next, patch)
          if (nextScore <= score) continue
          place = next
          score = nextScore
          isBetter = true
          break
        }
      }
      if (isBetter) continue
      for (const name of names) steps[name] /= 2
    }
    return { face, place, score }
  }

  /** Sizes at which the words are as wide as the ink, as far as that can be told. */
  function startsFor(text: string, face: Face, patch: Patch, line: LetterLine): Place[] {
    take(face, 0, 0)
    const box = pen.measureText(text)
    const { width, height, likeness, perPx } = patch
    const columns = new Float32Array(width)
    for (let at = 0; at < likeness.length; at++) columns[at % width]! += likeness[at]! > 0.6 ? 1 : 0
    const least = Math.max(1, height * 0.04)
    let [left, right] = [0, width - 1]
    while (left < right && columns[left]! < least) left++
    while (right > left && columns[right]! < least) right--
    const inkWidth = box.actualBoundingBoxRight + box.actualBoundingBoxLeft
    const middle = { y: height / 2, spacing: 0, gap: 0 }
    const bySize = (wanted: number, x: number): Place => ({ ...middle, x, size: (wanted / inkWidth) * EM })
    return [
      bySize(right + 1 - left, (left + right + 1) / 2),
      ...[0.84, 0.92, 1].map(part => bySize(line.length * perPx * part, width / 2)),
    ]
  }

  const best = (fits: Fit[]) => fits.reduce((one, other) => (other.score > one.score ? other : one))

  function findFaces(line: LetterLine, patch: Patch): Fit[] {
    const known = ask.known
    const faces: Face[] = known
      ? [known]
      : ask.fonts
          .filter(font => isHere(font, line.text))
          .flatMap(({ family, data, isFace }) =>
            (data || isFace ? [400] : ask.weights).map(weight => ({ family, weight, italic: false })),
          )
    const fits = faces.map(face => {
      const starts = startsFor(line.text, face, patch, line).map(
        (place): Fit => ({ face, place, score: scoreOf(line.text, face, place, patch) }),
      )
      return climb(line.text, face, best(starts).place, patch, 4, false)
    })
    return fits.sort((a, b) => b.score - a.score)
  }

  /** What was taken for the ink may be the outline: the colour that is shaped most like words wins. */
  function inkOf(line: LetterLine, patch: Patch): number[] {
    const bins = new Map<number, number[]>()
    const [top, bottom] = [Math.floor(patch.height * 0.3), Math.ceil(patch.height * 0.7)]
    for (let at = top * patch.width; at < bottom * patch.width; at++) {
      const [red, green, blue] = [patch.rgb[at * 3]!, patch.rgb[at * 3 + 1]!, patch.rgb[at * 3 + 2]!]
      const key = ((red >> 5) << 6) | ((green >> 5) << 3) | (blue >> 5)
      const bin = bins.get(key) ?? [0, 0, 0, 0]
      bins.set(key, [bin[0]! + 1, bin[1]! + red, bin[2]! + green, bin[3]! + blue])
    }
    const common = [...bins.values()]
      .sort((a, b) => b[0]! - a[0]!)
      .slice(0, 4)
      .map(([count, red, green, blue]) => [red! / count!, green! / count!, blue! / count!])
    const plain: Face = { family: 'Arial', weight: 700, italic: false }
    const tried = (ask.known ? [ask.ink] : [ask.ink, ...common]).map(ink => {
      compareTo(patch, () => ink)
      const fits = startsFor(line.text, plain, patch, line).map(place =>
        climb(line.text, plain, place, patch, 3, true),
      )
      return { ink, score: best(fits).score }
    })
    // The finder looked at more than one moment.
    tried[0]!.score += 0.08
    return tried.reduce((one, other) => (other.score > one.score ? other : one)).ink
  }

  /** The colour of the letters in the upper and the lower half of where they now seem to be. */
  function inkUnder(text: string, { face, place }: Fit, patch: Patch): number[][] {
    const letters = drawn(text, face, place, patch.width, patch.height)
    const halves: number[][][] = [
      [[], [], []],
      [[], [], []],
    ]
    for (let at = 0; at < patch.width * patch.height; at++) {
      if (letters[at * 4 + 3]! < 250) continue
      const half = halves[Math.floor(at / patch.width) < place.y ? 0 : 1]!
      for (let channel = 0; channel < 3; channel++) half[channel]!.push(patch.rgb[at * 3 + channel]!)
    }
    return halves.map(half =>
      half.map(values => values.sort((a, b) => a - b)[values.length >> 1] ?? ask.ink[half.indexOf(values)]!),
    )
  }
  const between =
    ([upper, lower]: number[][]) =>
    (row: number) =>
      upper!.map(
        (value, channel) => value + (lower![channel]! - value) * Math.min(1, Math.max(0, row * 2 - 0.5)),
      )

  /** Readers pass over the blanks between Chinese signs: where one lets the letters fit better, there is one. */
  function withBlanks(line: LetterLine, { face, place }: Fit, patch: Patch): LetterLine {
    if (!/[\u3040-\u30ff\u3400-\u9fff]/.test(line.text)) return line
    let best = { line, score: climb(line.text, face, place, patch, 3, false).score }
    for (let blanks = 0; blanks < 3; blanks++) {
      const { text } = best.line
      const tries = [...text.matchAll(/(?<=\S)(?=\S)/gu)].map(({ index }) => {
        const other = { ...line, text: `${text.slice(0, index)} ${text.slice(index)}` }
        const start = startsFor(other.text, face, patch, other)[0]!
        return { line: other, score: climb(other.text, face, start, patch, 3, false).score }
      })
      const better = tries.reduce((one, other) => (other.score > one.score ? other : one), best)
      if (better.score < best.score + 0.05) break
      best = better
    }
    return best.line
  }

  function fitLine(asRead: LetterLine): { line: LetterLine; fit: Fit; patch: Patch } {
    const small = patchOf(asRead, 26)
    const ink = inkOf(asRead, small)
    compareTo(small, () => ink)
    let faces = findFaces(asRead, small)
    const line = withBlanks(asRead, faces[0]!, small)
    const { text } = line
    if (line !== asRead) faces = findFaces(line, small)
    // The first guess of the ink may be a mixture with what lies around the letters.
    compareTo(small, between(inkUnder(text, faces[0]!, small)))
    faces = faces
      .slice(0, 16)
      .map(({ face, place }) => climb(text, face, place, small, 9, true))
      .sort((a, b) => b.score - a.score)

    const large = patchOf(line, 90)
    const grow = large.perPx / small.perPx
    const enlarged = ({ x, y, size, spacing, gap }: Place): Place => ({
      x: (x - small.width / 2) * grow + large.width / 2,
      y: (y - small.height / 2) * grow + large.height / 2,
      size: size * grow,
      spacing,
      gap,
    })
    compareTo(large, between(inkUnder(text, { ...faces[0]!, place: enlarged(faces[0]!.place) }, large)))
    const closest = faces
      .slice(0, 5)
      .map(({ face, place }) => climb(text, face, enlarged(place), large, 14, true))
      .sort((a, b) => b.score - a.score)
    const upright = unspaced(text, closest[0]!, large)
    if (ask.known) return withMarks(line, upright, large)
    const leaning = climb(text, leaningFace(text, faces, small), upright.place, large, 14, true)
    return withMarks(line, leaning.score > upright.score + 0.04 ? leaning : upright, large)
  }

  /** Readers pass over the dots of "ä" and take "ß" for "B". The letters' own font tells what stands there. */
  function withMarks(line: LetterLine, fit: Fit, patch: Patch) {
    const marked: Record<string, string> = { a: 'ä', o: 'ö', u: 'ü', A: 'Ä', O: 'Ö', U: 'Ü', B: 'ß' }
    let best = { line, fit, patch }
    for (const [index, letter] of [...line.text].entries()) {
      const other = marked[letter]
      if (!other || (letter === 'B' && !/\p{Ll}/u.test(line.text[index - 1] ?? ''))) continue
      const { text } = best.line
      const changed = text.slice(0, index) + other + text.slice(index + 1)
      const place = placeLike(best.fit, text, changed)
      const before = drawn(text, fit.face, best.fit.place, patch.width, patch.height)
      const after = drawn(changed, fit.face, place, patch.width, patch.height)
      if (!hasInkOf(after, before, patch)) continue
      const again = climb(changed, fit.face, place, patch, 6, false)
      best = { line: { ...line, text: changed }, fit: again, patch }
    }
    return best
  }

  /** Where another text begins at the same place, on the same baseline. */
  function placeLike({ face, place }: Fit, text: string, other: string): Place {
    take(face, place.spacing, place.gap)
    const [one, next] = [pen.measureText(text), pen.measureText(other)]
    const middle = (box: TextMetrics) => (box.actualBoundingBoxAscent - box.actualBoundingBoxDescent) / 2
    const scale = place.size / EM
    return {
      ...place,
      x: place.x + ((next.width - one.width) / 2) * scale,
      y: place.y + (middle(one) - middle(next)) * scale,
    }
  }

  /** Whether what is drawn only now is seen too, and stands out from what is around it. */
  function hasInkOf(
    after: Uint8ClampedArray,
    before: Uint8ClampedArray,
    { width, height, likeness }: Patch,
  ): boolean {
    const added: number[] = []
    for (let at = 0; at < width * height; at++)
      if (after[at * 4 + 3]! > 200 && before[at * 4 + 3]! < 50) added.push(at)
    const around = added
      .flatMap(at => [-4, 4, -4 * width, 4 * width].map(step => at + step))
      .filter(at => at >= 0 && at < width * height && after[at * 4 + 3]! === 0)
    const mean = (places: number[]) =>
      places.reduce((sum, at) => sum + likeness[at]!, 0) / Math.max(1, places.length)
    // Dots are small and soft: even true ones are seldom as clear as letters.
    return added.length > 5 && mean(added) > 0.35 && mean(around) < 0.2
  }

  /** A little more space and a little less size look the same; people mostly leave the space as the font has it. */
  function unspaced(text: string, spaced: Fit, patch: Patch): Fit {
    const plain = climb(text, spaced.face, { ...spaced.place, spacing: 0, gap: 0 }, patch, 10, false)
    return plain.score > spaced.score - 0.004 ? plain : spaced
  }

  /** Upright letters say little about which font and weight leaning ones have. */
  function leaningFace(text: string, faces: readonly Fit[], patch: Patch): Face {
    const { place } = faces[0]!
    const families = [...new Set(faces.slice(0, 8).map(({ face }) => face.family))]
    const tried = families.flatMap(family =>
      [400, 700].map(weight => climb(text, { family, weight, italic: true }, place, patch, 4, true)),
    )
    return best(tried).face
  }

  const whole = new OffscreenCanvas(frame.width, frame.height)
  const brush = whole.getContext('2d')!
  const lines = ask.lines.map((asRead): FittedLine => {
    const { line, fit: found, patch } = fitLine(asRead)
    const { face, place, score } = found
    const { perPx } = patch
    const size = place.size / perPx
    take(face, place.spacing, place.gap)
    const box = pen.measureText(line.text)
    const perEm = size / EM
    const across = (place.x - patch.width / 2) / perPx - (box.width / 2) * perEm
    const down =
      (place.y - patch.height / 2) / perPx +
      ((box.actualBoundingBoxAscent - box.actualBoundingBoxDescent) / 2) * perEm
    const [cos, sin] = [Math.cos(line.turn), Math.sin(line.turn)]
    const x = line.x + across * cos - down * sin
    const y = line.y + across * sin + down * cos

    brush.save()
    brush.translate(x - frame.x0, y - frame.y0)
    brush.rotate(line.turn)
    brush.font = fontOf(face, size)
    brush.letterSpacing = `${place.spacing * size}px`
    brush.wordSpacing = `${place.gap * size}px`
    brush.fillText(line.text, 0, 0)
    brush.restore()

    const widthTo = (end: number) => pen.measureText(line.text.slice(0, end)).width * perEm
    const piece = (match: RegExpMatchArray): [number, number] => [
      widthTo(match.index!),
      widthTo(match.index! + match[0].length),
    ]
    return {
      text: line.text,
      ...face,
      size,
      spacing: place.spacing,
      wordSpacing: place.gap,
      x,
      y,
      turn: line.turn,
      width: box.width * perEm,
      score,
      words: [...line.text.matchAll(/\S+/g)].map(piece),
      letters: [...line.text.matchAll(/\S/gu)].map(piece),
    }
  })

  const { data } = brush.getImageData(0, 0, frame.width, frame.height)
  let mask = ''
  for (let at = 3; at < data.length; at += 4) mask += String.fromCharCode(data[at]!)
  return { lines, mask: btoa(mask), width: frame.width, height: frame.height }
}
