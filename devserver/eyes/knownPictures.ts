// The sample pictures are drawn in layers by `tools/samplePictures.ts`, which leaves here what is true of them: the
// server then answers about them as well as the best eyes could.

import type { PictureElement } from '../../shared/server/finder'
import type { Language } from '../../shared/vocabulary'
import drawn from './drawnPictures.json'
import { type Point, readRaster } from './raster'

/** Its paths are polygons in ten-thousandths of the picture. */
export type KnownElement = Pick<PictureElement, 'id' | 'kind' | 'text' | 'box'> & {
  solid: boolean
  title: Record<Language, string>
  outline: string
  /** The shape of something painted, with what others cover. */
  whole?: string
}
export type KnownPicture = {
  /** The picture as few grey squares, two hexadecimal digits each: neither its size nor a JPEG changes them much. */
  look: string
  width: number
  height: number
  elements: KnownElement[]
}

const SQUARES = 16
const MOST_OFF = 3

export async function lookOf(file: string | Buffer): Promise<string> {
  const { rgb, widthPx, heightPx } = await readRaster(file, 256)
  const sums = new Float64Array(SQUARES * SQUARES)
  const counts = new Float64Array(SQUARES * SQUARES)
  for (let y = 0, at = 0; y < heightPx; y++) {
    for (let x = 0; x < widthPx; x++, at += 3) {
      const square = Math.floor((y * SQUARES) / heightPx) * SQUARES + Math.floor((x * SQUARES) / widthPx)
      sums[square]! += 0.3 * rgb[at]! + 0.6 * rgb[at + 1]! + 0.1 * rgb[at + 2]!
      counts[square]!++
    }
  }
  const greys = sums.map((sum, square) => Math.round(sum / Math.max(1, counts[square]!)))
  return Buffer.from(greys).toString('hex')
}

export async function knownPicture(file: string): Promise<KnownPicture | null> {
  const look = Buffer.from(await lookOf(file), 'hex')
  const offBy = (known: KnownPicture) =>
    Buffer.from(known.look, 'hex').reduce((sum, grey, at) => sum + Math.abs(grey - look[at]!), 0)
  const pictures: KnownPicture[] = Object.values(drawn as Record<string, KnownPicture>)
  return pictures.find(known => offBy(known) < MOST_OFF * look.length) ?? null
}

export const pointsOf = (path: string): Point[] =>
  [...path.matchAll(/(\d+),(\d+)/g)].map(([, x, y]) => [Number(x) / 1e4, Number(y) / 1e4])

/** A known element's whole shape in pixels of a crop around it, which has room for a third of its shorter side. */
export function wholeIn(
  { width, height, elements }: KnownPicture,
  id: string,
  crop: { width: number; height: number },
): string[] {
  const element = elements.find(element => element.id === id)
  if (!element?.whole) return []
  const { box } = element
  const room = Math.max(10, 0.3 * Math.min(box.width * width, box.height * height))
  const span = (start: number, length: number, all: number) => {
    const from = Math.max(0, start * all - room)
    return { from: from / all, length: (Math.min(all, (start + length) * all + room) - from) / all }
  }
  const [x, y] = [span(box.x, box.width, width), span(box.y, box.height, height)]
  const points = pointsOf(element.whole).map(([left, top]) =>
    [((left - x.from) / x.length) * crop.width, ((top - y.from) / y.length) * crop.height]
      .map(value => value.toFixed(1))
      .join(','),
  )
  return [`M${points.join('L')}Z`]
}
