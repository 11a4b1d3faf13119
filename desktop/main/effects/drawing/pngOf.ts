import sharp from 'sharp'
import type { RgbaImage } from '../../../shell/shell'

// Frames of effects often repeat, and are then one and the same picture.
const encoded = new WeakMap<RgbaImage, Promise<Buffer>>()

export function pngOf(picture: RgbaImage): Promise<Buffer> {
  const known = encoded.get(picture)
  if (known) return known
  const { width, height, data } = picture
  const png = sharp(data, { raw: { width, height, channels: 4 } })
    .png({ compressionLevel: 1 }) // read again at once: packing it well takes longer than drawing it
    .toBuffer()
  encoded.set(picture, png)
  return png
}
