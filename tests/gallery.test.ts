import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { placeDemoEffects } from '../tools/demoEffects'
import { withSignedInApp } from '../tools/signedIn'

test('My Effects: texts are typed and saved, things are picked, and a move to the Trash survives the end', () => {
  let folders: string[] = []
  const folderOf = (name: string) => folders.find(folder => folder.endsWith(name))!
  return withSignedInApp(async ({ page, close }) => {
    folders = placeDemoEffects(await page.evaluate<string, []>('window.lumaquill.projectsRoot()'))
    await page.click('hub-mine')
    const cardNamed = (name: string) =>
      page.waitFor<string>(
        `[...document.querySelectorAll('[data-card]')].find(card => card.innerText.includes('${name}'))?.dataset.card`,
      )

    await page.click(`gallery-card-${await cardNamed('Name Tag')}`)
    await page.type('gallery-field-name', 'Ada')
    await page.press('Mod+s')
    // The file changes and the player is built anew while these are typed.
    for (const letter of ' Lovelace') {
      await page.evaluate(`void document.execCommand('insertText', false, '${letter}')`)
      await new Promise(resolve => setTimeout(resolve, 60))
    }
    const field = `document.activeElement.dataset.uiId + ': ' + document.activeElement.value`
    expect(await page.evaluate(field)).toBe('gallery-field-name: Ada Lovelace')
    await page.waitFor(`!document.querySelector('[data-ui-id="gallery-text-save"]').disabled`)
    await page.press('Mod+s')
    await page.waitFor(`document.querySelector('[data-ui-id="gallery-text-save"]').disabled`)
    const content = () => readFileSync(join(folderOf('Name Tag'), 'content.json'), 'utf8')
    await expect.poll(content).toContain('"Ada Lovelace"')
    // What somebody else writes then is not taken for older than the saved text, which still has the caret.
    writeFileSync(
      join(folderOf('Name Tag'), 'content.json'),
      content().replace('Ada Lovelace', 'Grace Hopper'),
    )
    await page.waitFor(`document.activeElement.value === 'Grace Hopper'`)
    expect(await page.evaluate(`document.querySelector('[data-ui-id="gallery-text-save"]').disabled`)).toBe(
      true,
    )

    // The cards still move after a change: a click may miss.
    const opening = async () => {
      const isOpen = await page.evaluate(
        `document.querySelector('[data-ui-id="gallery-field-line-1"]') !== null`,
      )
      if (!isOpen) await page.click(`gallery-card-${await cardNamed('Headline Card')}`)
      expect(isOpen).toBe(true)
    }
    await vi.waitFor(opening, { interval: 2000, timeout: 60_000 })
    // The words come in one after the other: there may be nothing under a click yet.
    const picked = `document.querySelector('[data-ui-id="gallery-pick-selection"]')?.innerText ?? ''`
    const clicking = async () => {
      const part = await page.evaluate<string, []>(picked)
      if (!part) await page.click('gallery-effect-pane-effect')
      expect(part).toMatch(/row|Line/)
    }
    await vi.waitFor(clicking, { interval: 500, timeout: 60_000 })

    writeFileSync(join(folderOf('Ring Badge'), 'template.json'), '{')
    await page.click(`gallery-card-${await cardNamed('Ring Badge')}`)
    expect(await page.text('gallery-problems')).toContain('template.json')

    await page.press('Escape')
    for (const name of ['Word Pop', 'Count Up']) {
      const id = await cardNamed(name)
      await page.hover(`gallery-card-${id}`)
      await page.click(`gallery-card-pick-${id}`)
    }
    // The member could still take that back: for ten seconds, or until the window closes.
    const askedMs = Date.now()
    await page.click('gallery-pick-trash')
    await page.waitFor(`!document.body.innerText.includes('Count Up')`)
    expect(existsSync(folderOf('Count Up')) || Date.now() - askedMs > 10_000).toBe(true)
    await close()
    expect(['Word Pop', 'Count Up', 'Name Tag'].map(name => existsSync(folderOf(name)))).toEqual([
      false,
      false,
      true,
    ])
  })
})
