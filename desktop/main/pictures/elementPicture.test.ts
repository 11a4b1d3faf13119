/*
 * Draws one element through real image files in a temporary folder and checks its size and place,
 * for the stage and for the card. The store is a stub with just the two methods that the drawing
 * calls.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { createElementPicture } from './elementPicture'
import type { ElementStore } from './keptElements'

test('an element of a photo is small enough for the stage, and lies there where it stood', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'element-'))
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }))
  const place = { x: 1501, y: 302, width: 599, height: 1198 }
  await sharp({ create: { ...place, channels: 4, background: '#f00' } }).toFile(join(dir, 'cut-E1.png'))
  const cuts = { canvas: { width: 5000, height: 3001 }, cuts: { E1: { ...place, outline: [] } }, pieces: {} }
  const elementPicture = createElementPicture({
    dirOf: () => dir,
    cutsOf: () => cuts,
  } as unknown as ElementStore)

  const { data, info } = await sharp((await elementPicture('p', 'E1'))!)
    .raw()
    .toBuffer({ resolveWithObject: true })
  // 5000 / 2400 rounds up to 3 pixels in one, so 5000 x 3001 becomes 1667 x 1001, rounded up.
  expect(info).toMatchObject({ width: 1667, height: 1001 })
  const alphaAt = (x: number, y: number) => data[(y * info.width + x) * 4 + 3]!
  // Across, 1501 to 2100 becomes 500 to 700; down, 302 to 1500 becomes 100 to 500. The probes lie
  // just outside and inside these edges.
  expect([alphaAt(495, 300), alphaAt(510, 300), alphaAt(690, 300), alphaAt(705, 300)]).toEqual([
    0, 255, 255, 0,
  ])
  expect([alphaAt(600, 95), alphaAt(600, 110), alphaAt(600, 490), alphaAt(600, 505)]).toEqual([
    0, 255, 255, 0,
  ])

  const card = await sharp((await elementPicture('p', 'E1', 'card'))!).metadata()
  expect([card.width, card.height]).toEqual([200, 400])
})
