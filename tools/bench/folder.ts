import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { startDevserver } from '../../devserver/start'
import { type BenchRows, FRAME_MS, redrawMs } from '../benchRow'
import { freshHome, startApp } from '../drive'
import { signedInEnvironment } from '../signedIn'

const FILES = 4900

export const rows: BenchRows = [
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
  const folder = await page.evaluate<string, []>(
    `document.querySelector('[data-ai-item$="/"]').getAttribute('data-ai-item')`,
  )
  mkdirSync(join(folder, 'Notes'))
  for (let index = 0; index < FILES; index++) writeFileSync(join(folder, `note ${index}.txt`), 'x')
  await page.waitFor(`document.querySelectorAll('[data-ai-instance^="note"]').length > 20`, 'the files')
  await page.click('folder-explorer-search-open')
  return {
    name: `a folder of ${FILES} files: ${name}`,
    unit: 'ms',
    ours: () => page.evaluate<number, []>(redrawMs(work)),
    against: { name: 'one frame', measure: async () => FRAME_MS },
    rounds: 15,
    async close() {
      await app.close()
      await server.close()
    },
  }
})
