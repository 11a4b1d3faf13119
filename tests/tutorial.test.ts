// A new member plays the tutorial, by the words of its guide.

import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { withSignedInApp } from '../tools/signedIn'

/**
 * Source text, not a value. The page evaluates it twice: for the count before the picture is
 * erased, and inside the wait for the cards that come after.
 */
const CARDS = `document.querySelectorAll('[data-ui-id="effect-pick"]').length`

/**
 * Goes to the page as source text, pasted into a wait below, so it can use its argument and what
 * the page has, but nothing from this module.
 */
function isUncovered(pointed: string) {
  const [control, ring, panel] = [pointed, '.guide-ring', '[data-ai-location="guidePanel"]'].map(one =>
    document.querySelector(one)?.getBoundingClientRect(),
  )
  // The ring has to share the left and top edge of the control exactly, so one that still stands
  // where the card was before does not count. A missing ring gives undefined, which equals no
  // number, and fails here too.
  if (!control || !panel || ring?.left !== control.left || ring.top !== control.top) return false
  // Two boxes are apart if one ends before the other begins on either axis. A panel whose right
  // edge is at 300 leaves a control that starts at 300 uncovered: touching is allowed.
  const isBeside = panel.right <= control.left || control.right <= panel.left
  return isBeside || panel.bottom <= control.top || control.bottom <= panel.top
}

/**
 * With opacityProperty an element of opacity 0 counts as unseen, although it is in the document.
 * The element must exist already, so wait for it first.
 */
const isSeen = (uiId: string) =>
  document.querySelector(`[data-ui-id="${uiId}"]`)!.checkVisibility({ opacityProperty: true })

test('a new member learns on a picture: finds its elements, lets one move, and takes it along', () =>
  withSignedInApp(
    async ({ page, userDataDir }) => {
      const has = (uiId: string) => `(document.querySelector('[data-ui-id="${uiId}"]') !== null)`
      const word = (key: string) => `[data-ui-id="guide-step-link"][data-ai-instance="howto.pic:${key}"]`
      // The comma expression focuses the word and then yields whether the focus has landed there,
      // so Enter is not pressed while the word is still missing or cannot take the focus.
      const followByKey = async (key: string) => {
        await page.waitFor(
          `(document.querySelector('${word(key)}')?.focus(), document.activeElement.matches('${word(key)}'))`,
          `the word ${key}`,
        )
        await page.press('Enter')
      }
      // The guide looks for three seconds. On a busy computer a member presses the word once more.
      const led = (key: string, code: string, what: string) =>
        page.waitFor(
          `${code} || document.querySelector(
            'li:has([data-ui-id="guide-skip"], [data-ui-id="guide-got-it"]) ${word(key)}')?.click()`,
          what,
        )
      // Compares the whole text, so a step that was counted twice, or not at all, ends in a
      // timeout: after the first step it must read 1/9.
      const done = (count: number) =>
        page.waitFor(
          `document.querySelector('[data-ui-id="guide-progress"]')?.innerText === '${count}/9'`,
          `${count} steps done`,
        )
      await page.look({ widthPx: 1280, heightPx: 800 })
      await page.click('howto-welcome-start')
      await page.waitFor(has('run-get'), 'the picture')

      await followByKey('7:1')
      // The focus itself is the condition, because the Enter that follows goes to whatever element
      // holds it.
      await led('7:1', `document.activeElement.dataset.uiId === 'run-get'`, 'the button pointed at')
      await page.press('Enter') // the guide leads the keyboard, too
      await done(1)
      await page.click(word('8:1'))
      await led('8:1', `document.querySelector('.guide-ring') !== null`, 'the ring')
      await page.click('[data-ui-id="effect-pick"][data-ai-instance="Monster"]')
      await done(2)

      // The cards move when the picture without the word comes, and the guide makes room for the one it points at.
      const quill = '[data-ui-id="effect-pick"][data-ai-instance="QUILL"]'
      await page.click(word('16:1'))
      await led('16:1', `document.querySelector('.guide-ring') !== null`, 'the ring')
      await page.click(quill)
      // Taken before the erase, as the wait below needs a number to compare with.
      const count = await page.evaluate<number, []>(CARDS)
      await page.click('pic-erase')
      // Both have to hold at the same moment. The count shows that the new picture has brought its
      // cards; without it, the layout from before the erase could end the wait too early.
      await page.waitFor(`${CARDS} > ${count} && (${isUncovered})('${quill}')`, 'the guide beside QUILL')

      await followByKey('23:1')
      await led('23:1', has('howto-ask-rise'), 'the talk')
      await page.click('howto-ask-rise')
      await page.waitFor(has('howto-undo'), 'the end of the talk')
      // The pointer is still on the ask, not on the answer.
      expect(await page.evaluate(isSeen, 'howto-undo')).toBe(true)
      const library = join(await page.evaluate<string, []>('window.lumaquill.projectsRoot()'), 'Effects')
      // Reads the file anew at each call, so that the poll after the undo sees the change on the
      // disk.
      const source = () => readFileSync(join(library, 'Original/src/Effect.tsx'), 'utf8')
      // Read once, without a poll: when the undo is offered, the changed source must already be
      // written.
      expect(source()).toContain('"moving"')
      await page.click('guide-collapse')
      await page.click('howto-undo')
      // Polled, since the click returns before the file has to be restored.
      await expect.poll(source).not.toContain('"moving"')

      await page.click('help')
      await page.click('help-guide')
      await followByKey('25:1')
      await led('25:1', has('gallery-details'), 'the effect in My Effects')

      // Names that begin with a dot are left out, so hidden files do not count as effects.
      const inLibrary = () => readdirSync(library).filter(name => !name.startsWith('.'))
      await followByKey('7:1')
      await led('7:1', has('run-get'), 'the picture as it was')
      // Going back to the picture must not leave a second copy in the library. The same holds
      // below, after the change of language.
      expect(inLibrary()).toEqual(['Original'])
      await page.click('hub-settings')
      await page.click('language-zh')
      await page.click('howto-pic')
      await page.waitFor(has('run-get'), 'the picture in the other language')
      expect(inLibrary()).toEqual(['Original'])
      await page.click('howto-reset')
      await page.click('howto-reset-ok')
      await expect.poll(inLibrary).toEqual([])
      // Looked at once, right after the library has become empty, so the stored result has to be
      // gone by then.
      expect(existsSync(join(userDataDir, 'howto/Pic/result.json'))).toBe(false)
      // Comes last, so that it covers the page errors of the whole tour.
      await expect.poll(() => page.errors).toEqual([])
    },
    { greets: true },
  ))
