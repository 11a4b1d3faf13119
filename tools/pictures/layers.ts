// What sample pictures are made of. Everything is drawn by us: nothing is taken from anybody.

import type { ElementKind } from '../../shared/effectFormat'

type Title = { en: string; zh: string }
type Corners = [x: number, y: number][]

export type Layer = {
  /** SVG, in pixels of the scene. */
  svg: string
  /** Where the ink's four corners come to lie, for words that do not stand upright. */
  onto?: Corners
  /** Without it the layer belongs to the background. */
  element?: { title: Title; kind: ElementKind; text?: string; solid?: boolean }
}
export type Scene = { width: number; height: number; layers: Layer[]; file: 'png' | 'jpg' | 'phone' }

/** Fonts come by family, as in `shared/fonts`. */
export const text = (
  words: string,
  x: number,
  y: number,
  size: number,
  family: string,
  fill: string,
  more = '',
) =>
  `<text x="${x}" y="${y}" font-family="'${family}'" font-size="${size}" fill="${fill}" ${more}>${words}</text>`

export const words = (
  kind: 'regular' | 'flower',
  title: string,
  zh = title,
  said = title,
): Layer['element'] => ({
  title: { en: title, zh },
  kind,
  text: said,
})
export const thing = (en: string, zh: string): Layer['element'] => ({
  title: { en, zh },
  kind: 'other',
  solid: true,
})
