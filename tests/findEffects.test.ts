import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { withSignedInApp } from '../tools/signedIn'

/** Two seconds with a caption all along and a title for a while. */
function drawVideo(file: string) {
  const text = (words: string, more: string) => `drawtext=text=${words}:fontcolor=white:x=(w-tw)/2:${more}`
  const title = text('SALE', "fontsize=60:fontcolor=yellow:y=40:enable='between(t,0.5,1.6)'")
  const filter = `${text('Every morning', 'fontsize=18:y=150')},${title}`
  const source = ['-f', 'lavfi', '-i', 'color=0x205080:s=320x180:d=2:r=10']
  execFileSync('ffmpeg', ['-v', 'error', ...source, '-vf', filter, '-pix_fmt', 'yuv420p', file])
}

test('a dropped video becomes a project, its effects are found, and the chosen ones are extracted', () =>
  withSignedInApp(async ({ page, userDataDir }) => {
    const file = join(userDataDir, 'My clip.mp4')
    drawVideo(file)
    await page.click('hub-get')
    await page.drop('project-import', [file])
    await page.click('run-get')
    const cards = () =>
      document.querySelector('[data-ui-id="seg-extract"]') &&
      document.querySelectorAll('[data-ui-id="effect-pick"]').length
    const count = Number(await page.waitFor(cards, 'the found effects'))
    await page.click('effect-keep-0')
    expect(await page.text('seg-extract')).toBe(`Extract ${count - 1} effect${count === 2 ? '' : 's'}`)

    // What the member ticked is still there after a look at something else.
    await page.click('hub-mine')
    await page.click('[data-ui-id="project-list"] button')
    await page.click('seg-extract')
    await page.waitFor(`document.querySelector('[data-ui-id="project-start"]') === null`, 'the result')
    await page.click('project-view-doc')
    await page.waitFor(`document.querySelector('[data-selected]') !== null`, 'the selected document')
    await page.press('Enter')
    const written = await page.waitFor<string>(
      `document.querySelector('[data-ui-id="project-doc-text"]')?.innerText`,
      'the first document',
    )
    expect(written).toContain('![Original video](source/My%20clip.mp4)')
    expect(written.match(/^- /gm)?.length).toBe(count - 1)
    await expect.poll(() => page.errors).toEqual([])
  }))
