// An administrator writes a page, breaks it, reads why, mends it and throws it away, with the window open all along.

import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { withSignedInApp } from '../tools/signedIn'

/**
 * The label alone differs between saves, so the text on the screen tells which of them the window
 * is showing.
 */
const page = (label: string) => `import { SettingsBody, SettingRow } from '@lumaquill/admin'
export default () => <SettingsBody uiId="numbers"><SettingRow label="${label}" /></SettingsBody>
`

test('a page follows its folder', () =>
  withSignedInApp(
    async app => {
      // The text goes unescaped between single quotes, so it must not contain one.
      const says = (text: string) => app.page.waitFor(`document.body.innerText.includes('${text}')`)
      const dir = join(await app.page.evaluate('window.lumaquill.projectsRoot()'), 'admin', 'numbers')
      const write = (text: string) => writeFileSync(join(dir, 'Page.tsx'), text)
      mkdirSync(dir, { recursive: true })
      writeFileSync(join(dir, 'page.json'), '{"name": "Numbers"}')
      write(page('Forty-two'))
      // The new folder gets a focus event; the later writes get none and still have to show up.
      await app.page.evaluate(`window.dispatchEvent(new Event('focus'))`)
      await app.page.click('admin-numbers')
      await says('Forty-two')

      // The added brace is never closed, so the page fails to compile. The next one compiles and
      // throws when it is drawn, and both messages must reach the window.
      write(page('Forty-two').replace('=>', '=> {'))
      await says('Page.tsx:')
      write('export default () => { throw new Error("No numbers today") }')
      await says('No numbers today')
      write(page('Forty-three'))
      await says('Forty-three')

      rmSync(dir, { recursive: true })
      await app.page.waitFor(`!document.body.innerText.includes('Numbers')`)
      await expect.poll(() => app.page.text('h1')).toBe('Explore')
    },
    { member: 'ada' },
  ))
