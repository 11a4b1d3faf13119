// The effect library in the running application: folders change under it, and what was asked for is done to its end.

import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { placeDemoEffects } from '../tools/demoEffects'
import { withSignedInApp } from '../tools/signedIn'
import { placeClaude } from './placeClaude'

type Listed = { name: string; build: { state: string; errors: string[] }; version: string; id: string }
/**
 * Code for the page, not a value: it is put into longer expressions and asks for the list anew
 * each time.
 */
const list = `lumaquill.galleryEffects('en')`

test('an effect put into the folder is built, and again when it is edited', () =>
  withSignedInApp(async ({ page }) => {
    const root = await page.evaluate<string, []>('lumaquill.projectsRoot()')
    // Listening starts before any folder is placed, so no change can slip by. `told` keeps the ids
    // of the latest message only.
    await page.evaluate('lumaquill.onEffectsChanged(({ ids }) => (window.told = ids))')
    const [folder = ''] = placeDemoEffects(root)
    // Finds the effect once it is built in another version than the one given. '-' lets the first
    // build through; the old version, passed after the edit, keeps that first build from being
    // taken for the new one.
    const builtAs = (version: string) =>
      `${list}.then(all => all.find(({ name, build, version }) =>
        name === 'Clean Caption' && build.state === 'ok' && version !== '${version}'))`
    const built = (await page.waitFor(builtAs('-'), 'the built effect')) as unknown as Listed
    const template = join(folder, 'template.json')
    // Only the template is edited, and no build is asked for, so the change has to be noticed in
    // the folder.
    writeFileSync(template, readFileSync(template, 'utf8').replaceAll('#FFFFFF', '#FFEE00'))
    await page.waitFor(`window.told?.includes('${built.id}')`, 'word of the change')
    await page.waitFor(builtAs(built.version), 'the effect in its new colour')
    // The new colour must have reached the built script too, not just the list.
    expect(readFileSync(join(folder, 'live', 'live.js'), 'utf8')).toContain('#FFEE00')
  }))

test('an effect without keywords gets them from the AI of the own computer', () =>
  withSignedInApp(
    async ({ page, userDataDir }) => {
      // Placed before the effects, so it is there by the time one without keywords turns up.
      placeClaude(userDataDir)
      const [folder = '', ...others] = placeDemoEffects(
        await page.evaluate<string, []>('lumaquill.projectsRoot()'),
      )
      for (const other of others) rmSync(other, { recursive: true })
      const file = join(folder, 'effect.json')
      const { lumaquill, id, origin } = JSON.parse(readFileSync(file, 'utf8'))
      // Writing back just these three fields drops the keywords and whatever else the file held.
      writeFileSync(file, JSON.stringify({ lumaquill, id, origin }))
      await page.click('hub-mine')
      // The doubled backslash leaves `\s` in the page's expression: the word 'bounce' followed by
      // its count, 1.
      await page.waitFor(`/bounce\\s*1/.test(document.body.innerText)`, 'the keyword to search by')
      await expect.poll(() => page.errors).toEqual([])
    },
    { member: 'ada' },
  ))

test('effects removed while the window closes are gone, every one', () =>
  withSignedInApp(async ({ page, close }) => {
    const root = await page.evaluate<string, []>('lumaquill.projectsRoot()')
    placeDemoEffects(root)
    const ids = (await page.evaluate(`${list}.then(all => all.map(({ id }) => id))`)) as unknown as string[]
    // Without all eight listed first, an empty folder at the end would prove nothing.
    expect(ids).toHaveLength(8)
    // As the page does with removals that could still have been taken back.
    await page.evaluate(`addEventListener('pagehide', () => {
      for (const id of ${JSON.stringify(ids)}) void lumaquill.galleryRemove(id)
    })`)
    // The page doesn't wait for its removals, so by the time `close` returns the application must
    // have finished them on its own.
    await close()
    // Names that begin with a dot may remain; they are not counted as effects here.
    expect(readdirSync(join(root, 'Effects')).filter(name => !name.startsWith('.'))).toEqual([])
  }))
