import sharp from 'sharp'

/** Those that every page can show as a picture, whatever the file is called. */
const FORMATS = ['jpeg', 'png', 'webp', 'gif']

/** As everybody sees it: upright, and of an animated one its first picture. Fails for anything else than a picture. */
export async function pictureSize(file: string): Promise<{ width: number; height: number }> {
  const { format, autoOrient } = await sharp(file, { failOn: 'none' }).metadata()
  if (!FORMATS.includes(format)) throw new Error('not a picture')
  return autoOrient
}
