import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { writeAtomic } from '../../../../shared/node/wholeFile'
import { backgroundOf } from './backgroundOf'
import { closeRims } from './closeRims'
import { composePicture, cutFile, fractions } from './composePicture'
import { BACKGROUND, type ElementCuts, isCutOut, type Outline, type PictureCommands } from './elementFolder'
import { openCutter } from './openCutter'
import { frameOf, pointsOf } from './outlines'
import { asSharp, writePng } from './pictureFiles'

const PIECE_UNITS = 10_000
const CORNERS: Outline = [
  [0, 0],
  [1, 0],
  [1, 1],
  [0, 1],
]

export const cutPicture: PictureCommands['cutPicture'] = async ({
  dir,
  elements,
  pieces = {},
  alone = false,
}) => {
  const { picture, cut } = await openCutter(dir, elements)
  const { width, height } = picture
  const toPixels = (points: Outline): Outline =>
    points.map(([x, y]) => [(x * width) / PIECE_UNITS, (y * height) / PIECE_UNITS])

  const found = elements.filter(isCutOut).flatMap(({ id, solid = false, text }) => {
    const missing = (pieces[id] ?? []).flatMap(pointsOf).map(toPixels)
    const image = cut(id, missing)
    return image ? [{ id, cut: image, solid: solid && text === null }] : []
  })
  // Rims that are closed later may grow and become uneven, which is nothing to draw around.
  const outlines = found.map(({ cut, solid }) => frameOf(cut, { alongRim: solid }))
  const images = found.map(({ cut }) => cut)
  const plate = alone ? null : backgroundOf(picture, images)
  const closed = plate ? closeRims(picture, plate, found) : images

  // Without this file the folder counts as not cut: whoever ends us now leaves no places that belong to old cut-outs.
  const cutsFile = join(dir, 'cuts.json')
  await rm(cutsFile, { force: true })
  const cuts: ElementCuts['cuts'] = {}
  for (const element of elements.filter(isCutOut)) cuts[element.id] = null
  for (const [index, { id }] of found.entries()) {
    const { x, y, ...image } = closed[index]!
    await writePng(asSharp(image), cutFile(dir, id))
    const outline = fractions(outlines[index]!, picture)
    cuts[id] = { x, y, width: image.width, height: image.height, outline }
  }
  if (!alone) cuts[BACKGROUND] = plate && { x: 0, y: 0, width, height, outline: CORNERS }
  if (plate) await writePng(asSharp(plate), cutFile(dir, BACKGROUND))
  for (const { id, of } of elements) {
    if (!of) continue
    const layers = elements.flatMap(member => {
      const place = of.includes(member.id) && cuts[member.id]
      return place ? [{ file: cutFile(dir, member.id), x: place.x, y: place.y }] : []
    })
    cuts[id] = await composePicture({ width, height, layers, target: cutFile(dir, id) })
  }
  writeAtomic(cutsFile, JSON.stringify({ canvas: { width, height }, cuts, pieces } satisfies ElementCuts))
  return { cut: Object.values(cuts).filter(Boolean).length, background: plate !== null }
}
