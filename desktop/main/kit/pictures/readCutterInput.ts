/*
 * Gathers the picture, its masks and the elements to cut into one input. Each mask is stretched to
 * the size of its place, so that one byte of it stands for one pixel of the picture, even where
 * the crop had been enlarged.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { PictureElement } from '../../../../shared/server/finder'
import { readJson } from '../../base/jsonFiles'
import type { SubjectMask } from './areas'
import type { CutterInput } from './covers'
import { isCutOut } from './elementFolder'
import { readGrey, readRgba } from './pictureFiles'
import type { AroundEntry } from './readAround'

/** What a cutter needs of an element folder. */
export async function readCutterInput(
  dir: string,
  elements: readonly PictureElement[],
): Promise<CutterInput> {
  const picture = await readRgba(join(dir, 'picture.png'))
  const { width, height } = picture
  const readMask = async (name: string, place: Omit<SubjectMask, 'data'>): Promise<SubjectMask> => ({
    ...place,
    data: await readGrey(join(dir, name), place.width, place.height),
  })

  // Sorted as text: `whole-10.png` comes before `whole-2.png`.
  const names = (await readdir(dir)).filter(name => /^whole-\d+\.png$/.test(name)).sort()
  const whole = await Promise.all(names.map(name => readMask(name, { x: 0, y: 0, width, height })))
  const around: Record<string, SubjectMask[]> = {}
  // Without entries `around` stays empty; a crop in which nothing was found gets an empty list.
  for (const { id, x, y, w, h, files } of (readJson(join(dir, 'around.json')) ?? []) as AroundEntry[])
    around[id] = await Promise.all(files.map(name => readMask(name, { x, y, width: w, height: h })))

  const asked = elements.filter(isCutOut).map(({ id, text, solid = false, box, outline }) => {
    // Blank lines don't count: "A\n\nB" has two. Without text this is undefined, not 0.
    const lines = text?.split('\n').filter(line => line.trim()).length
    return { id, words: text !== null, lines, solid, box, outline }
  })
  return { picture, elements: asked, whole, around }
}
