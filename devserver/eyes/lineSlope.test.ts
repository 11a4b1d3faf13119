/*
 * Draws white text turned by a known angle and expects lineSlope to find that slope again from the
 * pixels.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { lineSlope } from './lineSlope'
import { quadOf, readRaster } from './raster'

test.each([0, 3, -4])(
  'letters that rise by %i degrees do so with tails and tall ones, too',
  async degrees => {
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="360"><rect width="640" height="360" fill="#4a7a3a"/>
  <text x="320" y="190" transform="rotate(${degrees} 320 180)" font-family="sans-serif" font-weight="700" font-size="80" text-anchor="middle" fill="#fff">Field trip</text></svg>`
    const picture = await readRaster(await sharp(Buffer.from(svg)).png().toBuffer(), 640)
    const slope = Math.tan((degrees * Math.PI) / 180)
    const corners = quadOf({ x: 0.15, y: 0.31, width: 0.7, height: 0.32 })
    // The band is 0.06 off, within the 0.08 that lineSlope corrects; handing it back unchanged
    // would fail, since two digits allow less than 0.005.
    expect(lineSlope(picture, corners, slope + 0.06)).toBeCloseTo(slope, 2)
  },
)
