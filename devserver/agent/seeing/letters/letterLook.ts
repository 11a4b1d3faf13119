// How letters are painted: their colour, outline and shadow, and the plate behind them. It compares the picture with
// one of the same place without the letters.

import { colourGap, type Rgb } from '../../../eyes/colours'
import type { Raster } from '../../../eyes/raster'

/** Pixels, within the region that was looked at. */
export type PixelBox = { left: number; top: number; right: number; bottom: number }
export type Plate = { color: Rgb; opacity: number; box: PixelBox; round: number }
export type Shadow = { x: number; y: number; blur: number; opacity: number }
export type LetterLook = {
  /** The colours of the upper and the lower half of the letters: mostly one and the same. */
  fill: [Rgb, Rgb]
  stroke: { color: Rgb; width: number } | null
  shadow: Shadow | null
  plate: Plate | null
}

export type Letters = {
  picture: Raster
  /** The same region without the letters, when there is such a moment. */
  empty: Raster | null
  /** How much of each pixel the letters cover. */
  mask: Uint8Array
  /** Of the font, in pixels. */
  size: number
}

export const colourAt = ({ rgb }: Raster, pixel: number): Rgb => [
  rgb[pixel * 3]!,
  rgb[pixel * 3 + 1]!,
  rgb[pixel * 3 + 2]!,
]
const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0
const lightOf = ([red, green, blue]: Rgb) => 0.3 * red + 0.59 * green + 0.11 * blue

export function medianColour({ rgb }: Raster, pixels: readonly number[]): Rgb {
  // Thousands of words are looked at for one effect: counting takes a tenth of the time that sorting does.
  const channel = (index: number) => {
    const counts = new Uint32Array(256)
    for (const pixel of pixels) counts[rgb[pixel * 3 + index]!]!++
    let value = 0
    for (let before = counts[0]!; before <= pixels.length >> 1 && value < 255; before += counts[value]!)
      value++
    return pixels.length > 0 ? value : 0
  }
  return [channel(0), channel(1), channel(2)]
}

/** The colours of the letters above and below. */
export function fillOf(picture: Raster, inside: number[], size: number): [Rgb, Rgb] {
  const rows = inside.map(pixel => Math.floor(pixel / picture.widthPx))
  const middle = median([...rows])
  const colourWhere = (isThere: (row: number) => boolean) =>
    medianColour(
      picture,
      inside.filter((_, index) => isThere(rows[index]!)),
    )
  const upper = colourWhere(row => row < middle - size * 0.08)
  const lower = colourWhere(row => row > middle + size * 0.08)
  const whole = medianColour(picture, inside)
  return colourGap(upper, lower) > 26 ? [upper, lower] : [whole, whole]
}

export function lookOfLetters(letters: Letters): LetterLook {
  const { picture, mask, size } = letters
  const { widthPx } = picture
  const inside = pixelsWhere(mask, cover => cover > 250)
  const whole = medianColour(picture, inside)
  const fill = fillOf(picture, inside, size)

  const far = Math.ceil(size * 0.45)
  const distance = distances(mask, widthPx, far)
  const around = strokeOf(letters, distance, whole)
  // The paint of a plate also fills the places that no outline reaches.
  const isTight = around !== null && fillsBox(letters, distance, around)
  const stroke = isTight ? null : around
  const reach = stroke?.width ?? 0
  const plate = plateOf(letters, distance, reach, isTight)
  return { fill, stroke, plate, shadow: plate ? null : shadowOf(letters, distance, reach) }
}

const pixelsWhere = (values: ArrayLike<number>, test: (value: number) => boolean): number[] => {
  const pixels: number[] = []
  for (let pixel = 0; pixel < values.length; pixel++) if (test(values[pixel]!)) pixels.push(pixel)
  return pixels
}

/** How far each pixel is from the letters' edge, up to `most`. */
function distances(mask: Uint8Array, width: number, most: number): Float32Array {
  const result = new Float32Array(mask.length).fill(most + 1)
  // Half-covered pixels tell where between two pixels the edge runs.
  for (let pixel = 0; pixel < mask.length; pixel++) {
    if (mask[pixel]! > 20) result[pixel] = Math.max(0, 0.5 - mask[pixel]! / 255)
  }
  const relax = (pixel: number, neighbours: readonly [number, number][]) => {
    for (const [offset, step] of neighbours) {
      const other = result[pixel + offset]
      if (other !== undefined && other + step < result[pixel]!) result[pixel] = other + step
    }
  }
  const before = [
    [-1, 1],
    [-width, 1],
    [-width - 1, Math.SQRT2],
    [-width + 1, Math.SQRT2],
  ] as const satisfies readonly [number, number][]
  const after = before.map(([offset, step]): [number, number] => [-offset, step])
  for (let pixel = 0; pixel < mask.length; pixel++) relax(pixel, [...before])
  for (let pixel = mask.length - 1; pixel >= 0; pixel--) relax(pixel, after)
  return result
}

/** The plate behind some letters that may have an outline of that width. */
export function plateAround(letters: Letters, stroke: number): Plate | null {
  const distance = distances(letters.mask, letters.picture.widthPx, Math.ceil(letters.size * 0.45))
  return plateOf(letters, distance, stroke)
}

function strokeOf(
  { picture, empty, size }: Letters,
  distance: Float32Array,
  fill: Rgb,
): LetterLook['stroke'] {
  const most = Math.floor(size * 0.28)
  const rings: number[][] = Array.from({ length: most + 2 }, () => [])
  for (let pixel = 0; pixel < distance.length; pixel++) {
    const ring = Math.round(distance[pixel]!)
    if (distance[pixel]! > 0.5 && ring < rings.length) rings[ring]!.push(pixel)
  }
  const shareOf = (ring: number[], color: Rgb) =>
    ring.filter(pixel => colourGap(colourAt(picture, pixel), color) < 52).length / Math.max(1, ring.length)
  const isPaint = (ring: number[] | undefined) => {
    if (!ring || ring.length < 20) return false
    const color = medianColour(picture, ring)
    if (colourGap(color, fill) < 40) return false
    if (empty && colourGap(color, medianColour(empty, ring)) < 26) return false
    return shareOf(ring, color) >= 0.6
  }
  // The first ring is half letter, half outline, and more so where the letters are found a little aside.
  const begin = size > 60 ? 2 : 1
  const start = [begin, begin + 1].find(ring => isPaint(rings[ring]))
  if (start === undefined) return empty && hairline(picture, empty, rings[1]!, fill)
  const color = medianColour(picture, rings[start]!)
  const share = (ring: number[]) => shareOf(ring, color)
  let last = start
  while (last < most && share(rings[last + 1]!) >= 0.5) last++
  // What goes on and on is a plate, or simply what lies behind.
  if (last >= most) return null
  const beyond = share(rings[last + 1]!)
  const width = last + Math.min(1, Math.max(0, beyond * 2 - 0.2)) * 0.5
  // The purest part lies in the middle of the outline.
  const core = rings.slice(start, Math.max(start + 1, last)).flat()
  return { color: medianColour(picture, core), width }
}

/** An outline of a single pixel is mixed with what it parts, but darker than both on every side, as no shadow is. */
function hairline(picture: Raster, empty: Raster, ring: number[], fill: Rgb): LetterLook['stroke'] {
  const dark = ring.filter(pixel => {
    const light = lightOf(colourAt(picture, pixel))
    return light < lightOf(fill) - 30 && light < lightOf(colourAt(empty, pixel)) - 30
  })
  if (ring.length < 20 || dark.length < ring.length * 0.55) return null
  dark.sort((one, other) => lightOf(colourAt(picture, one)) - lightOf(colourAt(picture, other)))
  return { color: medianColour(picture, dark.slice(0, dark.length / 4)), width: 1 }
}

/** Whether the colour next to the letters is also that of the rest of their box, far from all of them. */
function fillsBox(
  { picture, empty, mask }: Letters,
  distance: Float32Array,
  { color, width }: { color: Rgb; width: number },
): boolean {
  const { widthPx } = picture
  const box = boxOf(mask, widthPx)
  const far = box
    ? pixelsWhere(distance, value => value > width + 1.5).filter(pixel => isInside(pixel, box, widthPx))
    : []
  const painted = far.filter(pixel => colourGap(colourAt(picture, pixel), color) < 52)
  if (far.length < 30 || painted.length < far.length * 0.9) return false
  return !empty || colourGap(color, medianColour(empty, far)) > 26
}

const isInside = (pixel: number, { left, top, right, bottom }: PixelBox, width: number) => {
  const [x, y] = [pixel % width, Math.floor(pixel / width)]
  return x >= left && x < right && y >= top && y < bottom
}

function plateOf(
  { picture, empty, mask, size }: Letters,
  distance: Float32Array,
  stroke: number,
  /** It may end where the letters do. */
  isTight = false,
): Plate | null {
  const { widthPx, heightPx } = picture
  const text = boxOf(mask, widthPx)
  if (!text) return null
  const near = pixelsWhere(
    distance,
    value => value > stroke + (isTight ? 1 : 2) && value < stroke + size * 0.2,
  ).filter(pixel => !isTight || isInside(pixel, text, widthPx))
  if (near.length < 50) return null
  const paint = paintOver(picture, empty, near)
  if (empty && colourGap(medianColour(picture, near), medianColour(empty, near)) < 14) return null

  const isPlate = (x: number, y: number) => {
    const pixel = y * widthPx + x
    const seen = colourAt(picture, pixel)
    const behind = empty ? colourAt(empty, pixel) : paint.color
    const wanted = paint.color.map(
      (value, index) => value * paint.opacity + behind[index]! * (1 - paint.opacity),
    ) as unknown as Rgb
    return colourGap(seen, wanted) < 30 && (!empty || colourGap(seen, behind) > 9)
  }
  const box = { ...text }
  const sideShare = (side: keyof PixelBox, place: number) => {
    const isColumn = side === 'left' || side === 'right'
    const [from, to] = isColumn ? [text.top, text.bottom] : [text.left, text.right]
    let count = 0
    for (let along = from; along < to; along++)
      if (isColumn ? isPlate(place, along) : isPlate(along, place)) count++
    return count / Math.max(1, to - from)
  }
  const edges = { left: 0, top: 0, right: widthPx, bottom: heightPx }
  for (const side of ['left', 'top', 'right', 'bottom'] as const) {
    const step = side === 'left' || side === 'top' ? -1 : 1
    // A box ends before its right and bottom sides.
    const next = () => (step < 0 ? box[side] - 1 : box[side])
    let misses = 0
    while (next() >= 0 && next() < edges[side === 'left' || side === 'right' ? 'right' : 'bottom']) {
      misses = sideShare(side, next()) > 0.7 ? 0 : misses + 1
      // Letters with outlines reach a little over their own box.
      if (misses > stroke + 2) break
      box[side] += step
    }
    box[side] -= step * misses
  }
  const grown = [text.left - box.left, box.right - text.right, text.top - box.top, box.bottom - text.bottom]
  const open = [box.left <= 0, box.right >= widthPx, box.top <= 0, box.bottom >= heightPx].filter(
    Boolean,
  ).length
  if (isTight) {
    const whole = {
      left: Math.min(box.left, text.left),
      top: Math.min(box.top, text.top),
      right: Math.max(box.right, text.right),
      bottom: Math.max(box.bottom, text.bottom),
    }
    return { ...paint, box: whole, round: 0 }
  }
  if (Math.min(...grown) < size * 0.06 || Math.max(...grown.slice(0, 2)) < size * 0.1 || open > 1) return null

  let corner = 0
  while (corner < size && !isPlate(box.left + corner, box.top + corner)) corner++
  // A quarter circle leaves this much of the diagonal free.
  const round = corner > 1 ? Math.min((box.bottom - box.top) / 2, (corner + 1) / (1 - Math.SQRT1_2)) : 0
  return { ...paint, box, round }
}

/** The colour that was laid over what was there, and how much of that still shows through. */
function paintOver(picture: Raster, empty: Raster | null, pixels: number[]): { color: Rgb; opacity: number } {
  const solid = { color: medianColour(picture, pixels), opacity: 1 }
  if (!empty) return solid
  let [sumXX, sumXY] = [0, 0]
  const means = [picture, empty].map(one =>
    [0, 1, 2].map(
      channel => pixels.reduce((sum, pixel) => sum + one.rgb[pixel * 3 + channel]!, 0) / pixels.length,
    ),
  ) as [number[], number[]]
  for (const pixel of pixels) {
    for (let channel = 0; channel < 3; channel++) {
      const x = empty.rgb[pixel * 3 + channel]! - means[1][channel]!
      sumXX += x * x
      sumXY += x * (picture.rgb[pixel * 3 + channel]! - means[0][channel]!)
    }
  }
  // On an even ground nothing tells a thin dark paint from a thick grey one.
  if (sumXX / pixels.length < 40) return solid
  const through = Math.min(0.95, Math.max(0, sumXY / sumXX))
  if (through < 0.06) return solid
  const opacity = 1 - through
  const color = [0, 1, 2].map(channel =>
    Math.min(255, Math.max(0, (means[0][channel]! - through * means[1][channel]!) / opacity)),
  ) as unknown as Rgb
  return { color, opacity: Math.round(opacity * 100) / 100 }
}

/** A darkening beside the letters that their outline does not explain. */
function shadowOf({ picture, empty, size }: Letters, distance: Float32Array, stroke: number): Shadow | null {
  if (!empty) return null
  const { widthPx } = picture
  const darker = new Float32Array(distance.length)
  const far: number[] = []
  for (let pixel = 0; pixel < distance.length; pixel++) {
    const [now, before] = [lightOf(colourAt(picture, pixel)), lightOf(colourAt(empty, pixel))]
    darker[pixel] = before > 40 ? 1 - now / before : 0
    if (distance[pixel]! > size * 0.4) far.push(Math.abs(now - before))
  }
  // Where the picture behind moves, nothing can be said about shades.
  if (far.length < 100 || median(far) > 8) return null
  const isSolid = (pixel: number) => distance[pixel]! <= stroke + 0.5
  const free = pixelsWhere(distance, value => value > stroke + 1.5 && value < stroke + size * 0.3)
  let best = { x: 0, y: 0, score: 0, opacity: 0 }
  const look = (x: number, y: number) => {
    const offset = y * widthPx + x
    let [sum, count] = [0, 0]
    for (const pixel of free) {
      const source = pixel - offset
      if (source < 0 || source >= distance.length || !isSolid(source)) continue
      sum += darker[pixel]!
      count++
    }
    const opacity = sum / Math.max(1, count)
    // Larger shadows explain more, as long as they are as dark.
    const score = opacity * Math.sqrt(count)
    if (count > 30 && score > best.score) best = { x, y, score, opacity }
  }
  const step = Math.max(1, Math.round(size * 0.02))
  for (let y = 0; y <= 7; y++) for (let x = -5; x <= 5; x++) if (x !== 0 || y !== 0) look(x * step, y * step)
  const { x: across, y: down } = best
  for (let y = down - step + 1; y < down + step; y++)
    for (let x = across - step + 1; x < across + step; x++) if (x !== 0 || y !== 0) look(x, y)
  if (best.opacity < 0.12) return null
  const offset = best.y * widthPx + best.x
  const edge: number[] = []
  for (const pixel of free) {
    const source = pixel - offset
    if (source < 0 || source >= distance.length) continue
    if (Math.abs(distance[source]! - stroke) < 1) edge.push(darker[pixel]!)
  }
  // The rim of a sharp shadow is as dark as its middle or not there at all; that of a soft one is half as dark.
  const soft = edge.filter(value => value > best.opacity * 0.2 && value < best.opacity * 0.8).length
  const blur = soft > edge.length * 0.5 ? size * 0.06 : 0
  return {
    x: best.x,
    y: best.y,
    blur: Math.round(blur),
    opacity: Math.round(Math.min(1, best.opacity * 1.1) * 100) / 100,
  }
}

/** Around the pixels that are covered by at least so much. */
export function boxOf(mask: Uint8Array, width: number, least = 100): PixelBox | null {
  const box = { left: width, top: Number.POSITIVE_INFINITY, right: 0, bottom: 0 }
  for (let pixel = 0; pixel < mask.length; pixel++) {
    if (mask[pixel]! < least) continue
    const [x, y] = [pixel % width, Math.floor(pixel / width)]
    box.left = Math.min(box.left, x)
    box.right = Math.max(box.right, x + 1)
    box.top = Math.min(box.top, y)
    box.bottom = y + 1
  }
  return box.right > 0 ? box : null
}
