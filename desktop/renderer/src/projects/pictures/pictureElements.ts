// The found elements of a picture. All their places are fractions of the picture.
import type { PictureElement } from '../../../../../shared/server/finder'
import type { FoundElements, FoundSegments } from '../../../../bridge/found'

/** Only the answer for a picture has elements. */
export const elementsOf = (found: FoundSegments | FoundElements | null | undefined): FoundElements | null =>
  found && 'elements' in found ? found : null

/** The element cut out, as large as the whole picture. A new find gives a new address. */
export const elementUrl = (projectId: string, { at }: Pick<FoundElements, 'at'>, id: string) =>
  `ry://element/${projectId}/${id}?v=${at}`

/** The element cut out, as small as a card. */
export const cardUrl = (...element: Parameters<typeof elementUrl>) => `${elementUrl(...element)}&card`

export function inside(outline: PictureElement['outline'], x: number, y: number): boolean {
  let isInside = false
  outline.forEach(([x0, y0], index) => {
    const [x1, y1] = outline[(index + 1) % outline.length]!
    if (y0 > y !== y1 > y && x < x0 + ((y - y0) / (y1 - y0)) * (x1 - x0)) isInside = !isInside
  })
  return isInside
}

const area = ({ box }: PictureElement) => box.width * box.height

/** The smallest element under the point: a word before the background that also holds it. */
export const elementAt = (elements: PictureElement[], x: number, y: number): PictureElement | null =>
  elements
    .filter(({ outline }) => inside(outline, x, y))
    .reduce<PictureElement | null>(
      (best, element) => (best && area(best) <= area(element) ? best : element),
      null,
    )

const CARD_RATIO = 1.7

/** The view box of a drawing that shows the element in a card, with some room around it. */
export function cardView(box: PictureElement['box'], size: { width: number; height: number }): string {
  const width = box.width * size.width
  const height = box.height * size.height
  const tall = Math.max(1.1 * height, (1.1 * width) / CARD_RATIO)
  const wide = CARD_RATIO * tall
  const left = box.x * size.width + width / 2 - wide / 2
  const top = box.y * size.height + height / 2 - tall / 2
  return `${left} ${top} ${wide} ${tall}`
}
