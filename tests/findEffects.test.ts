import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { withSignedInApp } from '../tools/signedIn'

/** Two seconds with a caption all along and a title for a while. */
function drawVideo(file: string) {
  const text = (words: string, more: string) => `drawtext=text=${words}:fontcolor=white:x=(w-tw)/2:${more}`
  const title = text('SALE', "fontsize=60:fontcolor=yellow:y=40:enable='between(t,0.5,1.6)'")
  const filter = `${text('Every morning', 'fontsize=18:y=150')},${title}`
  const source = ['-f', 'lavfi', '-i', 'color=0x205080:s=320x180:d=2:r=10']
  execFileSync('ffmpeg', ['-v', 'error', ...source, '-vf', filter, '-pix_fmt', 'yuv420p', file])
}

/** Runs in the page: the names that the boxes of the AI choice show, with "…" where only a piece is seen. */
function shownChoices() {
  const names = [...document.querySelectorAll('[data-ui-id="seg-ai"] .truncate')]
  return names.flatMap(name => {
    const letters = document.createRange()
    letters.selectNodeContents(name)
    const room = name.getBoundingClientRect()
    if (document.elementFromPoint(room.left + 1, room.top + room.height / 2) !== name) return []
    return letters.getBoundingClientRect().width > room.width ? '…' : name.textContent
  })
}

test('a dropped video becomes a project, its effects are found, and the chosen ones are extracted', () =>
  withSignedInApp(async ({ page, userDataDir }) => {
    const file = join(userDataDir, 'My clip.mp4')
    drawVideo(file)
    await page.click('hub-get')
    await page.drop('project-import', [file])

    // Beside the chat the panel is at its narrowest. The provider's name may then leave its icon alone.
    await page.look({ widthPx: 1280, heightPx: 800 })
    await page.click('open-chat')
    for (const [lang, names] of [
      ['zh', /^(Lumaquill,)?Scripted,中$/],
      ['en', /^(Lumaquill,)?Scripted,Medium$/],
    ] as const) {
      await page.click('hub-settings')
      await page.click(`language-${lang}`)
      await page.click('[data-ui-id="project-list"] button')
      await page.hover('chat-input')
      await page.hover('seg-ai')
      await expect.poll(async () => (await page.evaluate(shownChoices)).join()).toMatch(names)
    }

    await page.click('run-get')
    const cards = () =>
      document.querySelector('[data-ui-id="seg-extract"]') &&
      document.querySelectorAll('[data-ui-id="effect-pick"]').length
    const count = Number(await page.waitFor(cards, 'the found effects'))
    await page.click('effect-keep-0')
    expect(await page.text('seg-extract')).toBe(`Extract ${count - 1} effect${count === 2 ? '' : 's'}`)

    // What the member ticked is still there after a look at something else.
    await page.click('hub-mine')
    await page.click('[data-ui-id="project-list"] button')
    await page.click('seg-extract')
    await page.waitFor(`document.querySelector('[data-ui-id="project-start"]') === null`, 'the result')
    await page.click('project-view-doc')
    await page.waitFor(`document.querySelector('[data-selected]') !== null`, 'the selected document')
    await page.press('Enter')
    const written = await page.waitFor<string>(
      `document.querySelector('[data-ui-id="project-doc-text"]')?.innerText`,
      'the first document',
    )
    expect(written).toContain('![Original video](source/My%20clip.mp4)')
    expect(written.match(/^- /gm)?.length).toBe(count - 1)
    await expect.poll(() => page.errors).toEqual([])
  }))
