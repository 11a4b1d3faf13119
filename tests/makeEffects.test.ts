import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { withSignedInApp } from '../tools/signedIn'

/** A title that comes and goes. */
function drawVideo(file: string) {
  const title = `drawtext=text=SALE:fontsize=60:fontcolor=yellow:x=(w-tw)/2:y=40:enable='between(t,0.4,1.6)'`
  const source = ['-f', 'lavfi', '-i', 'color=0x205080:s=320x180:d=2:r=15']
  execFileSync('ffmpeg', ['-v', 'error', ...source, '-vf', title, '-pix_fmt', 'yuv420p', file])
}

test('an extracted title becomes an effect that plays beside its video', () =>
  withSignedInApp(async ({ page, userDataDir }) => {
    const has = (uiId: string) => `(document.querySelector('[data-ui-id="${uiId}"]') !== null)`
    /** An effect takes longer to make than `waitFor` waits. */
    async function until(code: string) {
      while (!(await page.evaluate(code))) await wait(200)
    }
    const file = join(userDataDir, 'Sale.mp4')
    drawVideo(file)
    await page.click('hub-get')
    await page.drop('project-import', [file])
    await page.click('run-get')
    await page.click('seg-extract')
    await until(has('get-result'))
    await until(`${has('extracting-art')} && ${has('run-progress')}`)
    await until(has('done'))
    expect(await page.text('done')).toContain('The effect is extracted')

    const drawn = await page.waitFor<string>(
      `document.querySelector('[data-ui-id="get-library-effect"] iframe')?.src`,
      'the effect over the checkerboard',
    )
    expect(drawn).toMatch(/\/[0-9a-f]{10}\/live\/index\.html\?v=/)
    expect(await page.text('[data-ui-id="prop-line:text"]')).toContain('SALE')
    await page.click('made-open')
    await page.waitFor(has('gallery-details'), 'the effect in My Effects')
    expect(page.errors).toEqual([])
  }))
