// A video whose words the member brings along, down to the finished film.

import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { placeDemoEffects } from '../tools/demoEffects'
import { seedEffects } from '../tools/seedEffects'
import { withSignedInApp } from '../tools/signedIn'

/**
 * The blue video, the subtitle file and nothing else of the test's own making lie here; it is
 * removed once the tests are through.
 */
const dir = mkdtempSync(join(tmpdir(), 'dabcast-'))
afterAll(() => rmSync(dir, { recursive: true, force: true }))

/**
 * Returns what ffmpeg writes to its standard output, which is how `drawnAt` gets raw pixels; a
 * failing run throws.
 */
const ffmpeg = (...args: string[]) =>
  execFileSync('ffmpeg', ['-v', 'error', ...args], { maxBuffer: 64 * 1024 * 1024 })

/** The share of the picture at that moment that is not the video's blue, in percent. */
function drawnAt(film: string, seconds: number): number {
  // One frame shrunk to 90 by 160 at three bytes a pixel: 43,200 bytes, thus 14,400 pixels.
  const frame = ['-frames:v', '1', '-vf', 'scale=90:160', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-']
  const rgb = ffmpeg('-ss', String(seconds), '-i', film, ...frame)
  // The video is made in 0x0000a0, blue 160. The limits leave room for what scaling and lossy
  // encoding do to that value.
  const isBlue = (at: number) => rgb[at]! < 40 && rgb[at + 1]! < 40 && rgb[at + 2]! > 90
  const pixels = Array.from({ length: rgb.length / 3 }, (_, index) => isBlue(index * 3))
  return (100 * pixels.filter(blue => !blue).length) / pixels.length
}

test('lines get their styles, keep what the member chose, and come out as a film', () =>
  withSignedInApp(async (app, server) => {
    const { page } = app
    // Waits instead of reading once, since a line is redrawn some time after the click.
    const lineShows = (line: string, text: string) =>
      page.waitFor(`document.querySelector('[data-ui-id="line-${line}"]')?.innerText.includes('${text}')`)
    // The sticker is the member's own: the collection doesn't have it.
    for (const folder of placeDemoEffects(await page.evaluate<string, []>('window.lumaquill.projectsRoot()')))
      if (!folder.endsWith('Happy Star')) rmSync(folder, { recursive: true })
    await page.click('hub-mine')
    // The calls become one string, so a path can be looked for with `toContain` wherever it stands
    // in the record.
    const calls = async () => JSON.stringify(await server.control('calls'))
    await page.waitFor(`document.querySelector('[data-card]')?.innerText.includes('Happy Star')`)
    await expect.poll(calls).toContain('/api/me/effects')
    const video = join(dir, 'Quiet.mp4')
    // Five seconds of plain blue without a sound track, which is why adding it ends in the failure
    // expected below and the words have to come from the subtitle file.
    ffmpeg('-f', 'lavfi', '-i', 'color=0x0000a0:s=360x640:r=15:d=5', '-pix_fmt', 'yuv420p', video)
    const subtitles = join(dir, 'Quiet.srt')
    const texts = ['Ha ha!', 'Follow me for more.', 'And that is all']
    // Start and end come from the index: 0 to 1.2, 1.5 to 2.7 and 3 to 4.2 seconds. That leaves
    // gaps of 0.3 seconds, which the finished film is checked for.
    const cues = texts.map((text, index) => `0:0${index * 1.5} --> 0:0${index * 1.5 + 1.2}\n${text}\n`)
    writeFileSync(subtitles, cues.join('\n'))

    await page.click('hub-add')
    await page.drop('project-import', [video])
    await page.click('run-add')
    expect(await page.text('run-failure')).toBe('This video has no sound.')
    // The others come into the collection after the page has read it.
    await expect.poll(calls).toContain('/api/library')
    await seedEffects(
      server.address,
      () => {},
      name => ['Word Pop', 'Clean Caption'].includes(name),
    )
    // The answer is laid ready before the click, because the click is what opens the file dialog.
    await app.answerDialog([subtitles])
    await page.click('run-subtitles')
    const styles = () => Promise.all(['L01', 'L02', 'L03'].map(line => page.text(`style-${line}`)))
    expect(await styles()).toEqual(['Sticker', 'Word pop', 'Regular'])
    await page.click('style-L01')
    expect(await page.text('[data-ui-id="style-picker"] [aria-pressed=true]')).toContain('Sticker')
    await page.press('Escape')

    // The choice shows at once, and reaches the server when that is back.
    await server.control('fault', { match: 'PATCH /api/projects/*/choices', status: 503 })
    await page.click('style-L02')
    await page.click('[data-ui-id="style-option-plain-studio#keyword"]')
    await lineShows('L02', 'Key words')
    expect(await page.text('choices-unsaved')).toContain('not saved yet')
    await server.control('clear-faults')
    await page.waitFor(`document.querySelector('[data-ui-id="choices-unsaved"]') === null`)
    // A fresh page has no memory of the click, so 'Key words' can show again only if the choice
    // was stored.
    await page.reload()
    await page.click('[data-ui-id^="project-p_"]')
    expect(await styles()).toEqual(['Sticker', 'Key words', 'Regular'])

    await page.click('export-menu')
    await page.click('export-mp4')
    await page.waitFor(`document.querySelector('[data-ui-id="export-note"]') !== null`, 'the film')
    expect(await page.text('export-note')).toBe('Exported into the project folder.')
    const film = await page.evaluate<string, []>(
      'window.lumaquill.exportsList().then(tasks => tasks.find(task => task.path).path)',
    )
    // The sticker, the words and the caption; nothing between them.
    const shares = [0.8, 1.35, 2.2, 2.85, 3.8].map(seconds => drawnAt(film, seconds))
    // Measured against the subtitle times: 0.8, 2.2 and 3.8 lie within the three lines, 1.35 and
    // 2.85 in the gaps. One percent is 144 of the 14,400 pixels, so stray ones at an edge don't
    // count as drawing.
    expect(shares.map(share => share > 1)).toEqual([true, false, true, false, true])
  }))
