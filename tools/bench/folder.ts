/*
 * Measures how long the page takes to lay itself out again after one action in a project's folder,
 * either among thousands of files or inside a long document. Each row starts an application and a
 * development server of its own, drops a small picture to get a project, and then fills that
 * project's folder on disk. The action travels as source text into the page, where it is timed, so
 * the way from here to the page is not counted. Closing a row ends the application before the
 * server it was started with.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { startDevserver } from '../../devserver/start'
import { type BenchRow, type BenchRows, FRAME_MS, redrawMs } from '../benchRow'
import { freshHome, startApp } from '../drive'
import type { DrivenPage } from '../drivenPage'
import { signedInEnvironment } from '../signedIn'

const FILES = 4900
const LINES = 10_000

/**
 * Each work is a function body for the page, and its count changes with every call so that there
 * is something to redraw. A count of 12 searches for "note 13" and picks the list if odd, the
 * icons if even. The search field is set through the prototype's setter because React puts its own
 * on the element and would take the input event for no change.
 */
const exploring: BenchRows = [
  {
    name: 'select one',
    work: `
      const items = document.querySelectorAll('[data-ui-id="folder-explorer-item"]')
      items[count % items.length].click()`,
  },
  {
    name: 'type into the search',
    work: `
      const field = document.querySelector('[data-ui-id="folder-explorer-search"]')
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(field, 'note 1' + (count % 9))
      field.dispatchEvent(new Event('input', { bubbles: true }))`,
  },
  {
    name: 'change the view',
    work: `document.querySelector('[data-ui-id="folder-explorer-view-' + ['icon', 'list'][count % 2] + '"]').click()`,
  },
].map(({ name, work }) => async () => {
  const { page, folder, close } = await openFolder()
  mkdirSync(join(folder, 'Notes'))
  for (let index = 0; index < FILES; index++) writeFileSync(join(folder, `note ${index}.txt`), 'x')
  // The capital in "Notes" keeps that folder out of this match. Over 20 items are enough to go on;
  // the page need not hold an element for each file.
  await page.waitFor(`document.querySelectorAll('[data-ai-instance^="note"]').length > 20`, 'the files')
  // Done in all three rows, though only the typing needs the field to be there.
  await page.click('folder-explorer-search-open')
  return inOneFrame(`a folder of ${FILES} files: ${name}`, page, work, close)
})

async function writing() {
  const { page, folder, close } = await openFolder()
  writeFileSync(join(folder, 'Long.md'), 'A line of a long talk about pancakes.\n'.repeat(LINES))
  await page.click('[data-ui-id="folder-explorer-item"][data-ai-instance="Long.md"]')
  await page.press('Enter')
  // The letter goes to whatever has the focus, so measuring must not begin before the editor has
  // it.
  await page.waitFor(`document.activeElement.dataset.uiId === 'project-doc-text'`, 'the document')
  // The editor tells the page of the letter only when the call is over.
  const work = `document.execCommand('insertText', false, 'a'); await null`
  return inOneFrame(`a letter in a document of ${LINES} lines`, page, work, close)
}

export const rows: BenchRows = [...exploring, writing]

/** The folder of a picture's project, open in the window. */
async function openFolder() {
  const home = freshHome()
  const server = await startDevserver({ port: 0, dataDir: `${home}/server`, workMs: 0 })
  const app = await startApp({ home, env: signedInEnvironment(server) })
  const { page } = app
  const picture = join(home, 'Poster.png')
  await sharp({ create: { width: 90, height: 60, channels: 3, background: '#c43' } }).toFile(picture)
  await page.click('hub-pic')
  await page.drop('project-import', [picture])
  await page.click('project-view-doc')
  await page.waitFor(`document.querySelector('[data-selected]') !== null`, 'the folder')
  // The first item whose path ends in a slash gives the folder on disk; joining file names to it
  // copes with that slash.
  const folder = await page.evaluate<string, []>(
    `document.querySelector('[data-ai-item$="/"]').getAttribute('data-ai-item')`,
  )
  return {
    page,
    folder,
    async close() {
      await app.close()
      await server.close()
    },
  }
}

/**
 * The rows above may name this constant before it is set, because they call it only when their
 * turn comes, after the module has loaded. The other side is a fixed figure of about 16.7 ms, so a
 * redraw of 33.3 ms comes out as two frames.
 */
const inOneFrame = (name: string, page: DrivenPage, work: string, close: () => Promise<void>): BenchRow => ({
  name,
  unit: 'ms',
  ours: () => page.evaluate<number, []>(redrawMs(work)),
  against: { name: 'one frame', measure: async () => FRAME_MS },
  rounds: 15,
  close,
})
