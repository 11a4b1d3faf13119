// A project's folder in the real application: browsed, changed, and its notes written, here and elsewhere.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { DrivenApp } from '../tools/drive'
import { withSignedInApp } from '../tools/signedIn'

/**
 * Selects a row by its path inside the project folder. It holds double quotes, so the scripts
 * below put it between single ones.
 */
const item = (path: string) => `[data-ui-id="folder-explorer-item"][data-ai-instance="${path}"]`

/** A picture project, its folder open in the window. */
async function openFolder({ page }: DrivenApp, dir: string) {
  const picture = join(dir, 'Poster.png')
  await sharp({ create: { width: 90, height: 60, channels: 3, background: '#c43' } }).toFile(picture)
  await page.click('hub-pic')
  await page.drop('project-import', [picture])
  await page.click('project-view-doc')
  await page.waitFor(`document.querySelector('[data-selected]') !== null`, 'the folder')
  // The entry whose path ends in a slash is a folder, and its attribute is the full path on disk.
  // The slash is cut off before it is returned.
  const folder = await page.evaluate<string, []>(
    `document.querySelector('[data-ai-item$="/"]').getAttribute('data-ai-item')`,
  )
  return folder.slice(0, -1)
}

test('files are found, renamed, copied and thrown away; notes survive changes from elsewhere', () =>
  withSignedInApp(async app => {
    const { page, userDataDir } = app
    const folder = await openFolder(app, dirname(userDataDir))
    mkdirSync(join(folder, 'Ideas'))
    // Written past the application, which has to notice the files by itself. Their lines end in
    // CRLF, which matters for the saving further down.
    for (const name of ['file10.txt', 'file2.txt', 'Ideas/Plan.md'])
      writeFileSync(join(folder, name), 'one\r\ntwo')

    await page.click('folder-explorer-view-list')
    await page.waitFor(`document.querySelector('${item('file2.txt')}') !== null`, 'the new files')
    await page.click('folder-explorer-sort-name')
    const names = () =>
      page.evaluate(() =>
        [...document.querySelectorAll('[data-ui-id="folder-explorer-item"]')].map(row =>
          row.getAttribute('data-ai-instance'),
        ),
      )
    // Numbers in names count as numbers: 2 comes before 10, while a comparison letter by letter
    // would put "file10" first.
    expect((await names()).filter(name => name!.startsWith('file'))).toEqual(['file2.txt', 'file10.txt'])

    await page.click(item('file2.txt'), { button: 'right' })
    await page.click('more-menu-rename')
    await page.type('folder-files-rename-input', 'third.txt')
    await page.press('Enter')
    await page.waitFor(`document.querySelector('${item('third.txt')}') !== null`, 'the new name')
    await page.click(item('third.txt'), { button: 'right' })
    await page.click('more-menu-duplicate')
    // A copy gets a number before its extension. The next steps delete this copy and wait for its
    // row to vanish.
    await page.waitFor(`document.querySelector('${item('third 2.txt')}') !== null`, 'the copy')
    await page.click(item('third 2.txt'), { button: 'right' })
    await page.click('more-menu-delete')
    await page.click('[data-ai-location="folderFilesDelete"] [data-ui-id="folder-files-delete-confirm"]')
    await page.waitFor(`document.querySelector('${item('third 2.txt')}') === null`, 'the copy to go')

    // By keyboard: into the folder, and its first file opened.
    await page.click(item('Ideas'))
    await page.press('Enter')
    await page.press('ArrowDown')
    await page.press('Enter')
    const text = `document.querySelector('[data-ui-id="project-doc-text"]')?.innerText`
    // The editor shows plain line feeds although the file has CRLF. The doubled backslash leaves
    // the escape for the page to read.
    await page.waitFor(`${text} === 'one\\ntwo'`, 'the document')
    await page.type('project-doc-text', 'mine\nnow')
    const plan = join(folder, 'Ideas/Plan.md')
    // The typed text replaces the old one entirely, and its line feed is written as CRLF again, as
    // the file had it.
    await expect.poll(() => readFileSync(plan, 'utf8')).toBe('mine\r\nnow')

    // The document is still open and was just saved from here. A change on disk must nevertheless
    // replace what the editor shows.
    writeFileSync(plan, 'theirs')
    await page.waitFor(`${text} === 'theirs'`, 'the change from elsewhere')

    // Of a long document only a part is drawn. All of it is searched, and saved.
    const lines = Array.from({ length: 5000 }, (_, index) => `line ${index}.`)
    writeFileSync(plan, lines.join('\n'))
    await page.waitFor(`${text}.startsWith('line 0.')`, 'the long document')
    await page.press('Mod+f')
    await page.type('project-doc-find', 'LINE 4321.')
    await page.press('Escape')
    // Closing the search leaves the match selected, so this one key replaces the whole line. The
    // comparison with all 5000 lines shows that nothing undrawn was lost on saving.
    await page.press('x')
    await expect.poll(() => readFileSync(plan, 'utf8')).toBe(lines.with(4321, 'x').join('\n'))
    // Back leads from the document to the folder it lies in, not to the top of the project.
    await page.click('folder-files-back')
    expect(await page.text('folder-explorer-title')).toBe('Ideas')
    await expect.poll(() => page.errors).toEqual([])
  }))
