// The collection that all members share: an admin adds an effect, and somebody else takes it home.

import { rmSync } from 'node:fs'
import { expect, test } from 'vitest'
import { withServer } from '../devserver/testServer'
import { placeDemoEffects } from '../tools/demoEffects'
import { type DrivenApp, withApp } from '../tools/drive'
import { type Member, signedInEnvironment } from '../tools/signedIn'

// Both members' apps talk to the one server that `withServer` hands in, so the effect can get from
// one to the other only through it.
test('an effect that an admin shares plays for another member, and is theirs after a download', () =>
  withServer(async server => {
    // Starts an app signed in as that member, walks the road in it, and then wants the page to
    // have logged no errors.
    const as = (member: Member, road: (page: DrivenApp['page']) => Promise<void>) =>
      withApp({ env: signedInEnvironment(server, member) }, async ({ page }) => {
        await road(page)
        await expect.poll(() => page.errors).toEqual([])
      })
    const card = `document.querySelector('[data-card]')?.dataset.card`

    await as('ada', async page => {
      await page.click('hub-mine')
      // Just the first demo effect stays on disk, so the first card that `card` finds can be no
      // other.
      const [, ...others] = placeDemoEffects(await page.evaluate<string, []>('lumaquill.projectsRoot()'))
      for (const other of others) rmSync(other, { recursive: true })
      await page.click(`gallery-card-${await page.waitFor<string>(card)}`, { button: 'right' })
      await page.click('gallery-card-upload')
      // A length of 0 counts as not yet, so ada's app stays open until the server lists the
      // effect.
      await page.waitFor(`lumaquill.api('GET', '/api/effects').then(({ json }) => json.effects.length)`)
    })
    await as('mei', async page => {
      await page.click('hub-explore')
      await page.click(`gallery-card-${await page.waitFor<string>(card)}`)
      await page.click('gallery-download')
      await page.click('gallery-open-mine')
      await page.waitFor(
        `document.querySelector('[data-ui-id="gallery-live-player"]') !== null`,
        'its player',
      )
      // Nothing was placed in mei's folder, so the download must be the single entry.
      expect(
        await page.evaluate(`lumaquill.galleryEffects('en').then(all => all.map(one => one.origin.kind))`),
      ).toEqual(['library'])
    })
  }))
