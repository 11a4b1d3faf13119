/*
 * Turns a picture file into a fresh element folder: `picture.png` to work on, the smaller
 * `sent.jpg`, and masks of its subjects. Words and masks are read from `picture.png`, so they
 * share its pixels.
 */
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { recognize, subjects } from '../osHosts'
import type { PictureCommands } from './elementFolder'
import { writeJpeg, writePng } from './pictureFiles'

const LARGEST = 4096

export const readPicture: PictureCommands['readPicture'] = async ({ file, dir, longest }) => {
  // Masks of an earlier run would otherwise be picked up by `readCutterInput`. The source must not
  // lie in this folder.
  await rm(dir, { recursive: true, force: true })
  await mkdir(dir, { recursive: true })
  const picture = join(dir, 'picture.png')
  // Upright, as everybody sees it. One that is damaged at its end shows as far as it goes.
  const upright = sharp(file, { failOn: 'none' }).autoOrient()
  const room = { fit: 'inside', withoutEnlargement: true } as const
  await writePng(upright.resize(LARGEST, LARGEST, room).toColourspace('srgb').ensureAlpha(), picture)

  // Measured after turning and shrinking: 8000 by 6000 becomes 4096 by 3072.
  const { width, height } = await sharp(picture).metadata()
  // JPEG has no transparency, so grey goes underneath.
  const sent = sharp(picture).flatten({ background: '#808080' }).resize(longest, longest, room)
  await writeJpeg(sent, join(dir, 'sent.jpg'))
  const lines = await recognize([picture])
  const [masks] = await subjects([[picture, join(dir, 'whole')]])
  const words = (lines?.[0] ?? []).map(({ text, x, y, w, h }) => ({ text, x, y, w, h }))
  return { width, height, words, subjects: masks!.length }
}
