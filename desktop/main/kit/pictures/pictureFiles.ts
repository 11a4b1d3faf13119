// Pictures as pixels and back. Names of files may hold anything: nothing here reads them as a pattern.

import sharp, { type Sharp } from 'sharp'
import { wholeFile } from '../../../../shared/node/wholeFile'
import type { RgbaImage } from '../../../shell/shell'
import type { Area } from '../video/colorAreas'

export async function readRgba(file: string | Sharp): Promise<RgbaImage> {
  const picture = typeof file === 'string' ? sharp(file) : file
  const { data, info } = await picture.ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  // As a plain list of bytes: `slice` of a Buffer would be a window onto the same pixels, not a copy.
  const pixels = new Uint8Array(data.buffer, data.byteOffset, data.length)
  return { width: info.width, height: info.height, data: pixels }
}

/** A grey picture brought to that size, a byte a pixel. */
export const readGrey = (file: string, width: number, height: number): Promise<Uint8Array> =>
  sharp(file).resize(width, height, { fit: 'fill' }).greyscale().extractChannel(0).raw().toBuffer()

export const asSharp = ({ width, height, data }: RgbaImage): Sharp =>
  sharp(data, { raw: { width, height, channels: 4 } })

export const greyAsSharp = (data: Uint8Array, width: number, height: number): Sharp =>
  sharp(data, { raw: { width, height, channels: 1 } })

/** The application reads its pictures again at once: packing them well would take longer than all else. */
export const writePng = (picture: Sharp, file: string) =>
  wholeFile(file, part => picture.png({ compressionLevel: 3 }).toFile(part))

/** For eyes that look closely: colours as fine as the lines. */
export const writeJpeg = (picture: Sharp, file: string) =>
  wholeFile(file, part => picture.jpeg({ quality: 95, chromaSubsampling: '4:4:4' }).toFile(part))

export const partOf = ({ x, y, w, h }: Area) => ({ left: x, top: y, width: w, height: h })
