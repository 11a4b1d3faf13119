/*
 * Cuts the elements of a picture that was read before and leaves an image for each, a background
 * and `cuts.json` in its folder. Elements are cut first, then the background is made from what
 * they leave, and rims are closed against it. Groups come last, as they are composed from image
 * files of their members. The list of places is removed before the first image is written and
 * returns only after the last.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { writeAtomic } from '../../../../shared/node/wholeFile'
import { backgroundOf } from './backgroundOf'
import { closeRims } from './closeRims'
import { composePicture, cutFile, fractions, lettersFile } from './composePicture'
import { cutTogether } from './cutTogether'
import { BACKGROUND, type ElementCuts, isCutOut, type Outline, type PictureCommands } from './elementFolder'
import { frameOf, pointsOf } from './outlines'
import { asSharp, greyAsSharp, writePng } from './pictureFiles'
import { readCutterInput } from './readCutterInput'
import { withoutShades, withShade } from './shades'

/**
 * Pieces come in ten-thousandths of each side: x 833 in a picture 480 wide is about pixel 40.
 */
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
  const input = await readCutterInput(dir, elements)
  const { picture } = input
  const { width, height } = picture
  const toPixels = (points: Outline): Outline =>
    points.map(([x, y]) => [(x * width) / PIECE_UNITS, (y * height) / PIECE_UNITS])
  const missing = Object.entries(pieces).map(([id, paths]) => [id, paths.flatMap(pointsOf).map(toPixels)])

  const images = await cutTogether(input, Object.fromEntries(missing))
  // `index` counts only elements that pass `isCutOut`, as `images` does. Those without a cut-out
  // drop out here, so later lists follow the order of `found` instead.
  const found = elements.filter(isCutOut).flatMap(({ id, solid = false, text }, index) => {
    const cut = images[index]
    return cut ? [{ id, cut, solid: solid && text === null }] : []
  })
  // Rims that are closed later may grow and become uneven, which is nothing to draw around.
  const outlines = found.map(({ cut, solid }) => frameOf(cut, { alongRim: solid }))
  const cutOuts = found.map(({ cut }) => cut)
  const shades = cutOuts.flatMap(({ worn }) => worn?.shade ?? [])
  const lit = withoutShades({ ...picture, x: 0, y: 0 }, shades)
  const plate = alone ? null : backgroundOf(lit, cutOuts, shades)
  const closed = plate ? closeRims(lit, plate, found) : cutOuts

  // Without this file the folder counts as not cut: whoever ends us now leaves no places that belong to old cut-outs.
  const cutsFile = join(dir, 'cuts.json')
  await rm(cutsFile, { force: true })
  const cuts: ElementCuts['cuts'] = {}
  // Whatever gives no cut-out keeps this null, so it differs from an element that was never asked
  // for.
  for (const element of elements.filter(isCutOut)) cuts[element.id] = null
  const written = found.flatMap(({ id, cut }, index) => {
    const { x, y, width, height, data, worn } = withShade({ ...closed[index]!, worn: cut.worn })
    const outline = fractions(outlines[index]!, picture)
    cuts[id] = { x, y, width, height, outline, ...(worn && { wear: worn.wear }) }
    const image = writePng(asSharp({ width, height, data }), cutFile(dir, id))
    return worn ? [image, writePng(greyAsSharp(worn.letters, width, height), lettersFile(dir, id))] : image
  })
  if (!alone) cuts[BACKGROUND] = plate && { x: 0, y: 0, width, height, outline: CORNERS }
  if (plate) written.push(writePng(asSharp(plate), cutFile(dir, BACKGROUND)))
  // Groups read these files, so all must be complete before composing starts.
  await Promise.all(written)
  for (const { id, of } of elements) {
    if (!of) continue
    const layers = elements.flatMap(member => {
      // A member without a place is skipped, also a group that comes later in `elements`.
      const place = of.includes(member.id) && cuts[member.id]
      return place ? [{ file: cutFile(dir, member.id), x: place.x, y: place.y }] : []
    })
    cuts[id] = await composePicture({ width, height, layers, target: cutFile(dir, id) })
  }
  writeAtomic(cutsFile, JSON.stringify({ canvas: { width, height }, cuts, pieces } satisfies ElementCuts))
  return { cut: Object.values(cuts).filter(Boolean).length, background: plate !== null }
}
