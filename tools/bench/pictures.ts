// How long a member waits until a dropped picture is apart.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import type { BenchRows } from '../benchRow'
import { openKit } from '../openKit'
import { openSamples } from '../samplePictures'

async function seconds(work: () => Promise<unknown>): Promise<number> {
  const since = performance.now()
  await work()
  return (performance.now() - since) / 1000
}

export const rows: BenchRows = [
  async () => {
    const home = mkdtempSync(join(tmpdir(), 'bench-pictures-'))
    const samples = await openSamples()
    // The sample page can close right after this, since the rest needs only the picture's file and
    // the list of its elements.
    const { file, elements } = await samples.draw('crowd', home, 2)
    await samples.close()
    const dir = join(home, 'elements')
    const { kit, close } = await openKit()
    // Reading the picture happens once and outside the measured time. It gets the same folder as
    // the cutting below, so it has to come first.
    await kit('readPicture', { file, dir, longest: 2576 })
    return {
      name: '10 elements of 12 megapixels, with the background painted in',
      unit: 's',
      ours: () => seconds(() => kit('cutPicture', { dir, elements })),
      against: {
        name: 'writing it as PNG',
        // This reads the picture from its file on each call, so decoding is part of the figure as
        // well as compressing.
        measure: () =>
          seconds(() => sharp(file).png({ compressionLevel: 3 }).toFile(join(home, 'again.png'))),
      },
      rounds: 3,
      // The kit ends before its folder is deleted.
      close: async () => {
        await close()
        rmSync(home, { recursive: true })
      },
    }
  },
]
