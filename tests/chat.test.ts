// The chat in the real application: an effect is changed by a sentence, and one press takes all of it back.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { EffectVersion } from '../desktop/main/effects/versions/effectVersion'
import { placeDemoEffects } from '../tools/demoEffects'
import { withSignedInApp } from '../tools/signedIn'

test('an effect turns red by a sentence, and back by one press; a command runs only as it was shown', () =>
  withSignedInApp(
    async ({ page, opened }, server) => {
      const folders = placeDemoEffects(await page.evaluate<string, []>('window.lumaquill.projectsRoot()'))
      const folder = folders.find(name => name.endsWith('Word Pop'))!
      const template = join(folder, 'template.json')
      // Read before anything is changed; both the undo and the refused request at the end are
      // measured against this text.
      const original = readFileSync(template, 'utf8')
      await page.click('hub-mine')
      // The card's id is not known beforehand, so it is looked up by the name on the card. The
      // expression gives undefined until the card is there, which keeps waitFor waiting.
      const card = `[...document.querySelectorAll('[data-card]')].find(one => one.innerText.includes('Word Pop'))?.dataset.card`
      await page.click(`gallery-card-${await page.waitFor<string>(card)}`)
      await page.click('open-chat')

      await page.type('chat-input', 'Make it red')
      await page.press('Enter')
      await page.waitFor(`document.querySelector('[data-ui-id="chat-reply"]') !== null`, 'the answer')
      expect(await page.text('chat-reply')).toContain('1 file changed')
      expect(readFileSync(template, 'utf8')).toContain('#E5322D')
      expect(await page.evaluate(`document.querySelector('[data-ui-id="chat-input"]').value`)).toBe('')

      // The server is sent the effect as it was and as it became, with the font of this computer that it draws with.
      const versions = async () => {
        const sent = await server.control('effect-versions', { account: 'ada' })
        return (sent.versions as EffectVersion[]).map(({ name, when, fonts }) => [name, when, fonts.length])
      }
      // The versions reach the server in their own time, not with the answer in the chat, so they
      // are polled for, with a long limit.
      await expect.poll(versions, { timeout: 60_000 }).toEqual([
        ['Word Pop', 'before', 1],
        ['Word Pop', 'after', 1],
      ])

      await page.hover('chat-reply')
      // Two clicks in a row: the second must neither undo something else nor raise a message,
      // which the check for a toast below confirms.
      await page.click('chat-undo', { count: 2 })
      await expect.poll(() => readFileSync(template, 'utf8')).toBe(original)
      await page.waitFor(
        `document.querySelector('[data-ui-id="chat-reply"]').innerText.includes('the files are back')`,
        'the word that it is undone',
      )
      expect(await page.evaluate(`document.querySelector('[data-sonner-toast]')?.innerText ?? ''`)).toBe('')

      // void keeps the promise from becoming the result of the expression.
      await page.evaluate(`void window.lumaquill.setPrefs({ askBeforeCommands: true })`)
      // Long enough that a shortened row would lose its end, and the end is where the file to be
      // written is named. The row must contain the whole command before it is allowed or denied.
      const command = `echo ${'a'.repeat(130)} > made.txt`
      await page.type('chat-input', `run ${command}`)
      await page.press('Enter')
      await page.waitFor(`document.querySelector('[data-ui-id="command-ask"]') !== null`, 'the question')
      expect(await page.text('chat-row-run_command')).toContain(command)
      await page.click('command-deny')
      // A denied command still gets an answer, so the count of replies goes from one to two.
      await page.waitFor(
        `document.querySelectorAll('[data-ui-id="chat-reply"]').length === 2`,
        'the second answer',
      )

      // Once the server wants a newer version, it changes nothing more, and the window says why.
      await server.control('settings', { minimumVersion: '99.1.0' })
      await page.type('chat-input', 'Make it red')
      await page.press('Enter')
      // 99.1.0 is shown in its short form, 99.1.
      expect(await page.text('update-required')).toMatch(/You have \d.* need 99\.1 or newer/)
      // Putting it off closes the notice, but an entry for the update stays and opens it again.
      await page.click('update-required-later')
      await page.waitFor(
        `document.querySelector('[data-ui-id="update-required"]') === null`,
        'the chat again',
      )
      expect(await page.text('update-entry')).toContain('Update Lumaquill')
      await page.click('update-entry')
      await expect.poll(() => page.text('update-required-go')).toBe('Download the update')
      await page.click('update-required-go')
      // The download leads to the address of the server the application is signed in to.
      await expect.poll(opened).toContainEqual({ kind: 'link', target: server.address })
      // The second "Make it red" must have changed nothing on disk.
      expect(readFileSync(template, 'utf8')).toBe(original)
      // Comes last so that it covers errors of the page from all the steps above.
      await expect.poll(() => page.errors).toEqual([])
    },
    { member: 'ada' },
  ))
