/*
 * Cuts solid, textless elements out of `picture.png` with some room around them, has `subjects`
 * look for masks in each crop, and records the findings in `around.json`. Crops are temporary
 * files, while the masks stay in the folder under the names listed there. `readPicture` has to run
 * first, since it empties the folder and writes the picture.
 */
import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import sharp from 'sharp'
import { writeAtomic } from '../../../../shared/node/wholeFile'
import type { PictureElement } from '../../../../shared/server/finder'
import { subjects } from '../osHosts'
import type { Area } from '../video/colorAreas'
import { common } from './areas'
import { isCutOut, type PictureCommands } from './elementFolder'
import { partOf, writePng } from './pictureFiles'

/** Smaller crops are enlarged: the system finds little in thumbnails. */
const SMALL = 512

/** The folder's `around.json`: which masks were found in a crop. */
export type AroundEntry = Area & { id: string; files: string[] }

export const readAround: PictureCommands['readAround'] = async ({ dir, elements }) => {
  const picture = join(dir, 'picture.png')
  const { width, height } = await sharp(picture).metadata()
  // Slivers under 8 pixels are dropped, and so are crops over 90% of the picture, which
  // `readPicture` already searches whole.
  const crops = elements
    .filter(element => element.solid && !element.text && isCutOut(element))
    .map(element => ({ id: element.id, area: cropAround(element, width, height) }))
    .filter(({ area: { w, h } }) => w >= 8 && h >= 8 && w * h <= 0.9 * width * height)
  const fileOf = (id: string) => join(dir, `crop-${id}.png`)
  try {
    for (const { id, area } of crops) {
      // A crop of 200 by 100 is scaled by 2.56 to 512 by 256; one 600 wide keeps its size.
      const scale = Math.max(1, SMALL / Math.max(area.w, area.h))
      const size = {
        width: Math.round(area.w * scale),
        height: Math.round(area.h * scale),
        fit: 'fill',
      } as const
      await writePng(sharp(picture).extract(partOf(area)).resize(size), fileOf(id))
    }
    const masks = await subjects(crops.map(({ id }) => [fileOf(id), join(dir, `around-${id}`)]))
    // Masks are matched to crops by index. The area stays in pixels of the picture, not of the
    // enlarged crop.
    const entries = crops.map(
      ({ id, area }, index): AroundEntry => ({
        id,
        ...area,
        files: masks[index]!.map(file => basename(file)),
      }),
    )
    writeAtomic(join(dir, 'around.json'), JSON.stringify(entries))
    return { masks: masks.flat().length }
  } finally {
    await Promise.all(crops.map(({ id }) => rm(fileOf(id), { force: true })))
  }
}

/**
 * The box is in fractions of the picture. In 1000 by 800, a box at 0.1, 0.25 sized 0.2 by 0.1 gets
 * 24 pixels of room: x 76, y 176, 248 by 128.
 */
function cropAround({ box }: PictureElement, width: number, height: number): Area {
  const [w, h] = [box.width * width, box.height * height]
  const room = Math.max(8, Math.round(0.12 * Math.max(w, h)))
  const [x, y] = [Math.floor(box.x * width - room), Math.floor(box.y * height - room)]
  const right = Math.ceil(box.x * width + w + room)
  const bottom = Math.ceil(box.y * height + h + room)
  return common({ x, y, w: right - x, h: bottom - y }, { x: 0, y: 0, w: width, h: height })
}
