/*
 * Takes a drawn sample poster through the signed-in application: the file is dropped into an
 * import, the text element whose words start with "Every big" is typed anew, and the new words are
 * looked for in the effect's content.json on disk. The steps build on one another, since the
 * renamed element is the one that is ticked and saved at the end, which must leave a single card
 * in the list.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openSamples } from '../tools/samplePictures'
import { withSignedInApp } from '../tools/signedIn'

test('a poster comes apart; a word of it is typed anew and kept', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'poster-'))
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }))
  const samples = await openSamples()
  // The samples are closed whether the drawing works or fails; from here on the test needs just
  // the file in dir.
  const { file } = await samples.draw('quill', dir, 0.5).finally(samples.close)

  await withSignedInApp(async ({ page }) => {
    const has = (uiId: string) => `document.querySelector('[data-ui-id="${uiId}"]') !== null`
    await page.click('hub-pic')
    await page.drop('project-import', [file])
    await page.click('run-get')
    await page.click('job-done-see')
    // The whole picture joins the elements last, before all others: they move on for it.
    await page.waitFor(`document.querySelector('[data-ai-instance="Original"]') !== null`)
    // The words of the first line, as they were read and fitted with a font.
    await page.click('[data-ai-instance^="Every big"] button')
    await page.waitFor(`document.querySelector('[data-ui-id="pic-text"]')?.value.startsWith('Every big')`)
    await page.type('pic-text', 'Each small idea')
    await page.press('Enter')
    await page.waitFor(has('get-library-effect'))

    const root = await page.evaluate<string, []>('window.lumaquill.projectsRoot()')
    // The element is still found by its old words after the retyping, and the text of its button
    // is the name of the folder below Effects.
    const folder = join(root, 'Effects', await page.text('[data-ai-instance^="Every big"] button'))
    // A function, so that each poll reads the file again; a single read could come before the new
    // words are written.
    const content = () => readFileSync(join(folder, 'content.json'), 'utf8')
    await expect.poll(content).toContain('Each small idea')
    await expect.poll(() => page.errors).toEqual([])

    // A maximized pane has the room of the toolbar and of the cards, until Escape.
    await page.click('get-max-effect')
    await page.waitFor(`document.querySelector('[data-maximized]') !== null`, 'the large pane')
    // Both elements must stay in the document while they are hidden: checkVisibility is called on
    // what is found, and a missing one would throw.
    const below = await page.evaluate(() =>
      ['pic-bar', 'effects'].filter(uiId =>
        document.querySelector(`[data-ui-id="${uiId}"]`)!.checkVisibility(),
      ),
    )
    expect(below).toEqual([])
    await page.press('Escape')

    await page.click('[data-ai-instance^="Every big"] [role=checkbox]')
    await page.click('pic-save')
    await page.click('hub-mine')
    await page.waitFor(`document.querySelectorAll('[data-card]').length === 1`)
  })
})
