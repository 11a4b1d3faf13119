/*
 * Writes two JPEGs of the same size for each cut-out element that has a hidden box and a cut: the
 * picture as it is there, and the element's cut alone on a plain ground. The cutter's input is
 * read once and serves all elements, which are then handled one after another. Elements without a
 * box or a cut are skipped, so the result can be shorter than the list.
 */
import { join } from 'node:path'
import { areaOf, eachCommon } from './areas'
import { createCutter } from './cutter'
import { type HiddenElement, isCutOut, type PictureCommands } from './elementFolder'
import { asSharp, partOf, writeJpeg } from './pictureFiles'
import { readCutterInput } from './readCutterInput'

/** The longer side that the pictures are brought to, if that takes no more than four times their size. */
const ASKED = 1400

export const hiddenPicture: PictureCommands['hiddenPicture'] = async ({ dir, elements }) => {
  const input = await readCutterInput(dir, elements)
  const { picture } = input
  const { cut, hidden } = createCutter(input)
  const found: HiddenElement[] = []
  for (const { id, title, text } of elements.filter(isCutOut)) {
    const box = hidden(id)
    const image = box && cut(id)
    if (!image) continue
    const area = areaOf(box)
    // A box of 200 by 100 would need 7 times, so it stops at 4 and becomes 800 by 400.
    const scale = Math.min(4, ASKED / Math.max(area.w, area.h))
    const size = { width: Math.round(area.w * scale), height: Math.round(area.h * scale) }
    // Starts out transparent: where the cut does not reach, the plain ground shows.
    const alone = new Uint8Array(area.w * area.h * 4)
    eachCommon(area, areaOf(image), (at, inCut) => {
      alone.set(image.data.subarray(inCut * 4, inCut * 4 + 4), at * 4)
      // Rims run into each other and hide the letters' shape. They are put around whatever is completed.
      if (image.worn) alone[at * 4 + 3] = image.worn.letters[inCut]!
    })
    const seen = asSharp(picture).extract(partOf(area))
    const onPlain = asSharp({ width: area.w, height: area.h, data: alone })
    const files: HiddenElement['files'] = [join(dir, `hidden-${id}-0.jpg`), join(dir, `hidden-${id}-1.jpg`)]
    // The sides are rounded separately, so their ratio may shift a little; filling avoids the
    // cropping that sharp does by default.
    const stretched = { ...size, fit: 'fill' } as const
    await writeJpeg(seen.flatten({ background: '#808080' }).resize(stretched), files[0])
    await writeJpeg(onPlain.flatten({ background: box.dark ? '#fff' : '#000' }).resize(stretched), files[1])
    const at = {
      x: area.x / picture.width,
      y: area.y / picture.height,
      width: area.w / picture.width,
      height: area.h / picture.height,
    }
    found.push({ id, title, text, ...size, files, at })
  }
  return found
}
