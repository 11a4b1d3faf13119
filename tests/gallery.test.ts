/*
 * Drives the gallery of the real application through one long session on demo effects and checks
 * the result both in the window and on disk. The steps build on each other: the copy made from one
 * effect becomes the subtitle effect, its exported film is looked for again after the task list is
 * cleared, and the Trash comes last because the application is closed right after it. Helpers take
 * the driven application or its page and hand on folders and film paths. Much of the waiting is
 * polling, since saves, rebuilds and exports finish in their own time.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { probe } from '../desktop/main/media/probe'
import { placeDemoEffects } from '../tools/demoEffects'
import type { DrivenApp } from '../tools/drive'
import { withSignedInApp } from '../tools/signedIn'

type Page = DrivenApp['page']

/**
 * Finds a card by the text it shows and answers its id, from which the names of its controls are
 * made, such as "gallery-card-" and the id. The first card containing the text wins, so the name
 * must be distinctive.
 */
const cardNamed = (page: Page, name: string) =>
  page.waitFor<string>(
    `[...document.querySelectorAll('[data-card]')].find(card => card.innerText.includes('${name}'))?.dataset.card`,
  )
/**
 * Gives the source of an expression, not its value: it still has to be evaluated in the page or
 * waited for.
 */
const has = (uiId: string) => `(document.querySelector('[data-ui-id="${uiId}"]') !== null)`
const shows = (page: Page, uiId: string, text: string | RegExp) =>
  expect.poll(() => page.text(uiId)).toMatch(text)

test('My Effects: texts are typed and saved, things are picked, copied and exported, and a move to the Trash survives the end', () => {
  // Kept outside the session so that folderOf still knows the paths after effects have been moved
  // away. It can be used only once the demo effects are placed.
  let folders: string[] = []
  const folderOf = (name: string) => folders.find(folder => folder.endsWith(name))!
  return withSignedInApp(async app => {
    const { page, close } = app
    folders = placeDemoEffects(await page.evaluate<string, []>('window.lumaquill.projectsRoot()'))
    await page.click('hub-mine')

    await page.click(`gallery-card-${await cardNamed(page, 'Name Tag')}`)
    await page.type('gallery-field-name', 'Ada')
    await page.press('Mod+s')
    // The file changes and the player is built anew while these are typed.
    for (const letter of ' Lovelace') {
      // Inserts at the caret of whatever has the focus. Clicking or filling the field each time
      // would hide a rebuild that takes the focus or puts the old text back.
      await page.evaluate(`void document.execCommand('insertText', false, '${letter}')`)
      await new Promise(resolve => setTimeout(resolve, 60))
    }
    // Joins the focused field's name and its value, so one comparison shows that neither the focus
    // nor any of the nine letters was lost.
    const field = `document.activeElement.dataset.uiId + ': ' + document.activeElement.value`
    expect(await page.evaluate(field)).toBe('gallery-field-name: Ada Lovelace')
    // The button is enabled while there is something unsaved. Waiting for this first keeps the
    // wait after the shortcut from passing on the state before it.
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
    // The field must take over the foreign text although it has the focus, and must not offer it
    // as an unsaved change.
    await page.waitFor(`document.activeElement.value === 'Grace Hopper'`)
    expect(await page.evaluate(`document.querySelector('[data-ui-id="gallery-text-save"]').disabled`)).toBe(
      true,
    )

    // The cards still move after a change: a click may miss.
    const opening = async () => {
      // Each try looks before it clicks, and fails until the field is there. So a click that
      // missed is repeated after two seconds, and one that worked is not followed by another.
      const isOpen = await page.evaluate(
        `document.querySelector('[data-ui-id="gallery-field-line-1"]') !== null`,
      )
      if (!isOpen) await page.click(`gallery-card-${await cardNamed(page, 'Headline Card')}`)
      expect(isOpen).toBe(true)
    }
    await vi.waitFor(opening, { interval: 2000, timeout: 60_000 })
    // The words come in one after the other: there may be nothing under a click yet.
    const picked = `document.querySelector('[data-ui-id="gallery-pick-selection"]')?.innerText ?? ''`
    const clicking = async () => {
      // Reads what the previous click picked and clicks again only if that was nothing. The first
      // try therefore always fails unless something is picked already.
      const part = await page.evaluate<string, []>(picked)
      if (!part) await page.click('gallery-effect-pane-effect')
      expect(part).toMatch(/row|Line/)
    }
    await vi.waitFor(clicking, { interval: 500, timeout: 60_000 })

    // A lone brace is not valid JSON. The effect must still open and name the broken file among
    // its problems.
    writeFileSync(join(folderOf('Ring Badge'), 'template.json'), '{')
    await page.click(`gallery-card-${await cardNamed(page, 'Ring Badge')}`)
    expect(await page.text('gallery-problems')).toContain('template.json')

    const copy = await copyAsSubtitle(page, folderOf('Studio Lower Third'))
    const track = await exportSubtitles(app, copy)
    await exportAndSeeTasks(app, track)

    await page.click('hub-mine')
    await page.press('Escape')
    for (const name of ['Word Pop', 'Count Up']) {
      const id = await cardNamed(page, name)
      await page.hover(`gallery-card-${id}`)
      await page.click(`gallery-card-pick-${id}`)
    }
    // The member could still take that back: for ten seconds, or until the window closes.
    const askedMs = Date.now()
    await page.click('gallery-pick-trash')
    await page.waitFor(`!document.body.innerText.includes('Count Up')`)
    // On a slow machine the ten seconds may be over by now, and then the folder may rightly be
    // gone.
    expect(existsSync(folderOf('Count Up')) || Date.now() - askedMs > 10_000).toBe(true)
    // Closing ends the time for taking it back, so the move has to be carried out now. "Name Tag"
    // was not picked and must stay.
    await close()
    expect(['Word Pop', 'Count Up', 'Name Tag'].map(name => existsSync(folderOf(name)))).toEqual([
      false,
      false,
      true,
    ])
  })
})

/** Duplicates an effect, renames the copy and moves it to the subtitles. Answers its folder, and leaves it open. */
async function copyAsSubtitle(page: Page, original: string): Promise<string> {
  const library = dirname(original)
  const before = readdirSync(library)
  // Lists what is new in the library since the start, leaving out names with a leading dot, which
  // are not effects.
  const added = () => readdirSync(library).filter(name => !before.includes(name) && !name.startsWith('.'))
  await page.click(`gallery-card-${await cardNamed(page, 'Studio Lower Third')}`, { button: 'right' })
  await page.click('gallery-card-copy')
  await page.waitFor(
    `document.querySelector('header h2[title="Studio Lower Third 2"]') !== null`,
    'the open copy',
  )
  expect(added()).toEqual(['Studio Lower Third 2'])

  await page.click('gallery-more')
  await page.click('gallery-rename')
  await page.type('gallery-rename-input', 'Interview')
  await page.press('Enter')
  await page.waitFor(`document.querySelector('header h2[title="Interview"]') !== null`, 'its new name')
  // Exactly one new folder, under the new name: renaming the effect moved its folder and left none
  // behind under "Studio Lower Third 2".
  expect(added()).toEqual(['Interview'])

  await page.click('gallery-more')
  await page.click('gallery-move-section')
  await page.waitFor(has('gallery-subtitles'), 'the subtitle editor')
  const copy = join(library, 'Interview')
  const sectionOf = (folder: string) => JSON.parse(readFileSync(join(folder, 'effect.json'), 'utf8')).section
  // Read from the files themselves: the copy has changed its section, and the original keeps its
  // own.
  expect([original, copy].map(sectionOf)).toEqual(['special', 'subtitle'])
  return copy
}

/** Presses every button of the open subtitle editor: one export is stopped, one is finished. Answers its film. */
async function exportSubtitles({ page, userDataDir, answerDialog, opened }: DrivenApp, folder: string) {
  const importing = async (name: string, text: string) => {
    const file = join(dirname(userDataDir), name)
    writeFileSync(file, text)
    // The answer has to be ready before the click that opens the file dialog.
    await answerDialog([file])
    await page.click('gallery-subtitles-import')
  }
  await importing('Notes.srt', 'Nothing here has a time.')
  await shows(page, 'gallery-subtitles-refused', 'No subtitle lines could be read')

  // No machine is through with an hour of lines before they are stopped.
  const hour = Array.from({ length: 60 }, (_, minute) => `${minute}:00 --> ${minute}:59\nMinute ${minute}\n`)
  await importing('Hour.srt', hour.join('\n'))
  await shows(page, 'gallery-subtitles-file', 'Hour · 60 lines')
  // A file that can be read clears the refusal of the one before.
  expect(await page.evaluate(has('gallery-subtitles-refused'))).toBe(false)
  await page.click('gallery-subtitles-export')
  await shows(page, 'gallery-subtitles-export', 'Exporting')
  await page.click('gallery-subtitles-stop')
  await shows(page, 'gallery-subtitles-export', 'Export all')

  // The last line ends at 0:01,0, so the film must last one second; the check further down allows
  // 0.05 either way. The times have one digit after the comma and no hours, and must be read all
  // the same.
  await importing('Talk.srt', '0:00,0 --> 0:00,4\nHello\n\n0:00,6 --> 0:01,0\nGoodbye\n')
  await shows(page, 'gallery-subtitles-lines', /Hello.*Goodbye/s)
  await page.click('gallery-subtitles-export')
  const output = join(folder, 'output')
  const films = () => (existsSync(output) ? readdirSync(output) : [])
  // Exactly one film may be there: the export that was stopped must not have left one of its own.
  await expect.poll(films, { timeout: 120_000 }).toEqual([expect.stringMatching(/Talk.*\.mov$/)])
  const film = join(output, films()[0]!)
  expect(await probe(film)).toMatchObject({ duration: expect.closeTo(1, 1), picture: { codec: 'prores' } })
  await page.click('gallery-show-output')
  await expect.poll(opened).toContainEqual({ kind: 'file', target: output })

  await page.click('gallery-subtitles-standard')
  await shows(page, 'gallery-subtitles-file', 'Standard subtitles · 12 lines · 0:37')
  // With the standard lines loaded there is nothing to go back to, so the button for them
  // disappears.
  expect(await page.evaluate(has('gallery-subtitles-standard'))).toBe(false)
  return film
}

/** Exports from a card's menu. The tasks page tells of both exports, and clearing it costs no file. */
async function exportAndSeeTasks({ page, opened }: DrivenApp, track: string) {
  await page.click(`gallery-card-${await cardNamed(page, 'Name Tag')}`, { button: 'right' })
  await page.click('gallery-card-export')
  await page.click('exports')
  const rows = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('[data-ui-id="tasks-ended"] li')].map(
        row => `${row.getAttribute('data-ui-id')}: ${row.querySelector('p')?.title}`,
      ),
    )
  // The export that was stopped has left the list.
  const ended = ['task-done: Name Tag · ProRes 4444', 'task-done: Interview · All subtitles as ProRes 4444']
  // The newest task stands first: "Name Tag" was exported after the subtitles.
  await expect.poll(rows, { timeout: 120_000 }).toEqual(ended)
  expect(await page.text('tasks-summary')).toBe('2 tasks · 0 credits used')

  // Showing the subtitle film has already added to this list, so the step is judged by its growth
  // by one and by the last entry.
  const before = (await opened()).length
  await page.click('export-task-show')
  await expect.poll(opened).toHaveLength(before + 1)
  const { target } = (await opened()).at(-1)!
  expect(target).toContain('Downloads')
  expect((await probe(join(target, 'Name Tag.mov'))).picture.codec).toBe('prores')

  await page.click('exports-clear')
  await shows(page, 'tasks', 'No tasks yet.')
  // Clearing empties the list alone; the subtitle film and the folder of the other export are
  // still on disk.
  expect([track, target].map(existsSync)).toEqual([true, true])
}
