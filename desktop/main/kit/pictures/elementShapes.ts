// A picture's elements as somebody named and drew them, before anyone looks at the pixels.

import type { Box } from '../../../../shared/server/finder'
import type { RgbaImage } from '../../../shell/shell'
import type { Area } from '../video/colorAreas'
import { areaAround, common, eachCommon, rectOf } from './areas'
import type { Outline } from './elementFolder'
import { inside } from './outlines'

export type CutterElement = {
  id: string
  /** Whether it carries a text. */
  words: boolean
  /** Of that text; one unless told. */
  lines?: number
  solid: boolean
  box: Box
  outline?: Outline
}

export type ElementShape = {
  element: CutterElement
  rect: Area
  /** With room around it, in which the background shows. */
  area: Area
  /** Whether it keeps its own colours. */
  isSolid: boolean
}

export const shapesIn = (picture: RgbaImage, elements: readonly CutterElement[]): ElementShape[] =>
  elements.map(element => {
    const rect = rectOf(element.box, picture)
    return { element, rect, area: areaAround(rect, picture), isSolid: element.solid && !element.words }
  })

/** The pixels of an area, by default its own, that lie within an element's outline, or else its rectangle. */
export function shapeOf(
  { element, rect, area: own }: ElementShape,
  picture: RgbaImage,
  area = own,
): Uint8Array {
  if (element.outline && element.outline.length > 2) return inside(element.outline, picture, area)
  const shape = new Uint8Array(area.w * area.h)
  eachCommon(area, common(rect, area), at => {
    shape[at] = 1
  })
  return shape
}
