/*
 * Blends the layers of an element into one picture, trims it to what shows, writes that as a PNG
 * and answers its place with an outline in fractions of the whole canvas. The layers are read side
 * by side but blended in the order given. Pixels are held only for the box around the layers'
 * parts on the canvas, so every position found within it has to be moved by that box's corner.
 * When nothing shows, the answer is null and no file is written.
 */
import { join } from 'node:path'
import type { RgbaImage } from '../../../shell/shell'
import type { Area } from '../video/colorAreas'
import { areaOf, type CutImage, common, eachCommon } from './areas'
import type { ElementCut, Outline, PictureCommands } from './elementFolder'
import { frameOf } from './outlines'
import { asSharp, partOf, readRgba, writePng } from './pictureFiles'

export const fractions = (points: Outline, { width, height }: { width: number; height: number }): Outline =>
  points.map(([x, y]) => [x / width, y / height])

export const composePicture: PictureCommands['composePicture'] = async ({
  width,
  height,
  layers,
  target,
}) => {
  const pictures = await Promise.all(
    layers.map(async ({ file, x, y }): Promise<CutImage> => ({ ...(await readRgba(file)), x, y })),
  )
  const canvas = { x: 0, y: 0, w: width, h: height }
  const composed = composedOf(pictures, canvas)
  const shown = composed && shownPart(composed)
  if (!shown) return null
  // The shown part is measured within the composed box: a box at x 40 whose first visible column
  // is 3 lands at 43 on the canvas.
  const place = { x: composed.x + shown.x, y: composed.y + shown.y, width: shown.w, height: shown.h }
  const trimmed = asSharp(composed).extract(partOf(shown))
  await writePng(trimmed.clone(), target)
  const cut = { ...place, data: (await readRgba(trimmed)).data }
  return {
    ...place,
    outline: fractions(frameOf(cut, { alongRim: false }), { width, height }),
  } satisfies ElementCut
}

/** The layers over one another, back to front, on a canvas that holds just them. */
function composedOf(layers: readonly CutImage[], canvas: Area): CutImage | null {
  // Clipping comes before the box is measured, so a layer that hangs over the canvas does not
  // widen it.
  const seen = layers.map(layer => common(areaOf(layer), canvas)).filter(({ w, h }) => w * h > 0)
  if (seen.length === 0) return null
  const x = Math.min(...seen.map(area => area.x))
  const y = Math.min(...seen.map(area => area.y))
  const area = {
    x,
    y,
    w: Math.max(...seen.map(area => area.x + area.w)) - x,
    h: Math.max(...seen.map(area => area.y + area.h)) - y,
  }
  const data = new Uint8Array(area.w * area.h * 4)
  for (const layer of layers) {
    eachCommon(area, areaOf(layer), (at, inLayer) => layOver(data, at * 4, layer.data, inLayer * 4))
  }
  return { x, y, width: area.w, height: area.h, data }
}

function layOver(data: Uint8Array, to: number, above: Uint8Array, from: number) {
  const alpha = above[from + 3]! / 255
  if (alpha === 0) return
  // Colours are not premultiplied, hence the division by the sum. Half over half: `under` is 0.25,
  // the sum 0.75, so the upper colour weighs two thirds and the alpha becomes 191.
  const under = (data[to + 3]! / 255) * (1 - alpha)
  const sum = alpha + under
  for (let channel = 0; channel < 3; channel++)
    data[to + channel] = Math.round((above[from + channel]! * alpha + data[to + channel]! * under) / sum)
  data[to + 3] = Math.round(sum * 255)
}

function shownPart({ width, height, data }: RgbaImage): Area | null {
  let [left, top, right, bottom] = [width, height, -1, -1]
  for (let y = 0, at = 3; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) {
      // An alpha of up to 4 counts as empty, so faint traces do not widen the cut.
      if (data[at]! <= 4) continue
      left = Math.min(left, x)
      right = Math.max(right, x)
      top = Math.min(top, y)
      bottom = y
    }
  }
  return right < 0 ? null : { x: left, y: top, w: right - left + 1, h: bottom - top + 1 }
}

/** How much of each pixel of a cut-out its letters cover, where they wear something. */
export const lettersFile = (dir: string, id: string) => join(dir, `letters-${id}.png`)
/** The file of an element's cut-out. */
export const cutFile = (dir: string, id: string) => join(dir, `cut-${id}.png`)
