// How long an agent waits until the numbers of its effect fit the video.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fit } from '../../desktop/main/kit/fit/fit'
import { filmTitle, makeTitle, titleTemplate } from '../../desktop/main/kit/fit/testTitle'
import { renderStills } from '../../desktop/main/kit/link'
import type { BenchRows } from '../benchRow'
import { openKit } from '../openKit'

/**
 * An error in the work passes straight through, so a failed run gives no figure at all.
 */
async function seconds(work: () => Promise<unknown>): Promise<number> {
  const since = performance.now()
  await work()
  return (performance.now() - since) / 1000
}

export const rows: BenchRows = [
  async () => {
    const dir = mkdtempSync(join(tmpdir(), 'bench-fit-'))
    const video = join(dir, 'title.mp4')
    const kit = await openKit()
    kit.linkHere()
    const template = titleTemplate({ width: 1920, height: 1080, fps: 30 })
    const original = makeTitle(dir, 'Original', template)
    await filmTitle(original, video, template)
    const { styles } = template.parts.title
    // The styles belong to the template itself, so every title made from here on starts with these
    // three shifted numbers, while the video was filmed with the old ones. Moving this above the
    // filming would leave nothing to fit.
    Object.assign(styles, { x: styles.x + 12, 'font-size': styles['font-size'] * 1.05, 'in-frames': 10 })
    let round = 0
    return {
      name: 'fit of three numbers at 1080p',
      unit: 's',
      ours: () =>
        seconds(async () => {
          // The counter goes up here and is read again for the output folder, so the first call
          // makes "Moved 1" and writes to "1", and no call meets the results of another.
          const moved = makeTitle(dir, `Moved ${++round}`, template)
          const out = join(dir, String(round))
          const { text } = await fit({ dir: moved, video, cue: 'title_1', frames: [], out })
          // The time counts only if the report holds this text with a zero; otherwise the call
          // fails with the whole report as its message.
          if (!/到 0 处/.test(text)) throw new Error(text)
        }),
      against: {
        name: 'drawing 14 frames of it',
        measure: () =>
          seconds(() =>
            renderStills(
              original,
              0,
              Array.from({ length: 14 }, (_, index) => index),
              join(dir, 'stills'),
            ),
          ),
      },
      rounds: 2,
      async close() {
        await kit.close()
        rmSync(dir, { recursive: true })
      },
    }
  },
]
