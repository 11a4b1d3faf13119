/*
 * Drives one real page against one shell and checks both ends of the bridge between them. The
 * handlers set up in beforeAll note each call in a shared list and mostly send the arguments back,
 * so a test can act in the page and then look at what arrived here. All tests use the same page in
 * turn: beforeEach empties the list, but listeners and styles that a test leaves in the page stay
 * until a reload. Tests that change how the page behaves therefore undo it or reload.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { type Bridge, callNames, type PageId, pushNames } from '../bridge/contract'
import { openTestShell } from './testShell'

declare const lumaquill: Bridge

// The page notes what it finds when its first script runs, and hears everything pushed.
const PAGE = `
window.heard = []
window.atStart = Object.keys(lumaquill).length
lumaquill.onProgress(message => heard.push(message.progress))
lumaquill.onProjectsChanged((...args) => heard.push(args.length))
`

/**
 * Replaced rather than emptied; the handlers read the variable at each call and so write to the
 * newest list.
 */
let calls: { name: string; args: unknown[]; page: PageId }[] = []
let test1: Awaited<ReturnType<typeof openTestShell>>
/**
 * Finds the first call of that name, so a test that repeats a call has to start a new list in
 * between.
 */
const argsOf = (name: string) => calls.find(call => call.name === name)?.args
const arrived = (name: string) => vi.waitFor(() => expect(argsOf(name)).toBeDefined())

beforeAll(async () => {
  test1 = await openTestShell(PAGE, ({ bridge }) => {
    for (const name of callNames) {
      // Left without an answer on purpose: a test below checks the error that the page then gets.
      if (name === 'forget') continue
      bridge.answer(name, (page, ...args) => {
        calls.push({ name, args, page })
        if (name === 'howtoReset') throw new Error('no tutorial')
        if (name === 'localProjects') {
          // Both pushes leave before the handler returns, which is the order that the test on
          // pushes checks. The first goes to the calling page alone, the second names no page.
          bridge.push('progress', { id: 'p', step: 's', progress: 0.5 }, page)
          bridge.push('projectsChanged', undefined)
        }
        return args as never
      })
    }
  })
})
afterAll(() => test1.close())
beforeEach(() => {
  calls = []
})

test('the page finds every method before its first script, with defaults and errors in place', async () => {
  const { page } = test1
  // Counted by the page's own first script: one member for each call and each push, and two
  // besides.
  expect(await page.evaluate('atStart')).toBe(callNames.length + pushNames.length + 2)
  await page.evaluate(async () => {
    await lumaquill.pickVideos()
    await lumaquill.run('p', 'en')
    await lumaquill.findSegments('p', 0, 1, 'en')
    await lumaquill.api('GET', '/api/me')
  })
  // What the page left out was filled in on the way: run('p', 'en') arrives with null, [] and null
  // added.
  expect(calls.map(call => call.args)).toEqual([
    [false],
    ['p', 'en', null, [], null],
    ['p', 0, 1, 'en', null],
    ['GET', '/api/me'],
  ])
  const failures = await page.evaluate(() =>
    Promise.all(
      [lumaquill.forget('p'), lumaquill.howtoReset()].map(call => Promise.resolve(call).catch(String)),
    ),
  )
  expect(failures).toEqual(['Error: Nothing answers the call "forget"', 'Error: no tutorial'])
})

test('pushes arrive before the answer they precede, and a reloaded page is another one', async () => {
  const { page, shell } = test1
  const heard = await page.evaluate(async () => {
    const window = globalThis as unknown as { heard: unknown[] }
    // Stopping twice must do no harm, and must not silence the listener that PAGE added for the
    // same push.
    const stop = lumaquill.onProgress(() => window.heard.push('stopped'))
    stop()
    stop()
    await lumaquill.localProjects()
    return window.heard.splice(0)
  })
  // 0.5 is the progress; 0 is the number of arguments that onProjectsChanged got, as a push of
  // undefined hands over none.
  expect(heard).toEqual([0.5, 0])

  const oldPage = calls[0]!.page
  expect(shell.windows.ofPage(oldPage)).toBe(test1.window)
  await page.reload()
  await page.evaluate(() => lumaquill.segments('p')) // answered, so it listens
  // Addressed to the page before the reload, so it must vanish. Had it arrived, 0.1 would stand
  // before 0.9 in the list checked below.
  shell.bridge.push('progress', { id: 'p', step: 's', progress: 0.1 }, oldPage)
  shell.bridge.push('progress', { id: 'p', step: 's', progress: 0.9 })
  await page.waitFor('heard.length > 0')
  expect(await page.evaluate('heard')).toEqual([0.9])
  expect(shell.windows.ofPage(oldPage)).toBeNull()
})

test('what a page says last arrives, however long it is', async () => {
  const { page } = test1
  for (const length of [10, 5_000_000]) {
    // Without a new list, argsOf would find the short call of the first round again.
    calls = []
    await page.evaluate(size => {
      // Not awaited, as the page is about to go. The reload takes this listener with it, so the
      // second round sends only its own text.
      addEventListener('pagehide', () => void lumaquill.saveProjectDoc('p', 'x'.repeat(size)))
    }, length)
    await page.reload()
    await arrived('saveProjectDoc')
    expect((argsOf('saveProjectDoc') as string[])[1]).toHaveLength(length)
  }
})

test('dropped files and folders become their paths, files without one a copy', async () => {
  const { page, dir } = test1
  const [file, folder] = [join(dir, 'Film 第一.mp4'), join(dir, 'My project')]
  writeFileSync(file, 'film')
  mkdirSync(folder)
  await page.evaluate(() => {
    const area = document.body
    area.ondragover = event => event.preventDefault()
    area.ondrop = event => {
      event.preventDefault()
      const pasted = new File(['picture'], 'pasted.png')
      // Three kinds in one list: a path as text, dropped files that have a path on the disk, and a
      // file made in memory that has none. Only the last has to be written out as a copy, and the
      // order is kept.
      void lumaquill.importVideos('get', ['/typed.mp4', ...event.dataTransfer!.files, pasted])
    }
  })
  await page.drop('area', [file, folder])
  await arrived('importVideos')
  const [hub, paths, pictures] = argsOf('importVideos') as [string, string[], boolean]
  expect([hub, pictures, ...paths.slice(0, 3)]).toEqual(['get', false, '/typed.mp4', file, folder])
  expect(readFileSync(paths[3]!, 'utf8')).toBe('picture')
})

test('the page cannot be led away, and links that lead out go to the system', async () => {
  const { page, app } = test1
  const address = await page.evaluate('location.href')
  await page.evaluate(() => {
    document.body.insertAdjacentHTML(
      'beforeend',
      `<a data-ui-id="out" target="_blank" href="https://example.com/a">out</a>
       <a data-ui-id="file" target="_blank" href="file:///etc/passwd">file</a>
       <a data-ui-id="away" href="https://example.com/away">away</a>`,
    )
  })
  // Of these three, only the https link for a new tab may reach the system. The file link is
  // dropped, and the last one would replace the page itself.
  for (const link of ['out', 'file', 'away']) await page.click(link)
  await page.evaluate(() => {
    open('https://example.com/b')
    location.href = 'https://example.com/c'
  })
  // Two of the five attempts get out: the link "out" and the call of open().
  await vi.waitFor(async () => expect(await app.opened()).toHaveLength(2))
  expect((await app.opened()).map(({ target }) => target)).toEqual([
    'https://example.com/a',
    'https://example.com/b',
  ])
  expect(await page.evaluate('location.href')).toBe(address)
})

test('questions of the system stand over the page, unless a test answered before', async () => {
  const { page, app, shell, dir } = test1
  const box = {
    window: null,
    message: 'Remove it?',
    buttons: ['Remove', 'Keep'],
    defaultButton: 0,
    cancelButton: 1,
  }
  // As a dialog of the page does that is open beneath.
  await page.evaluate(() => {
    // The page now takes no pointer events, and its capturing listeners would mark the body if a
    // click or key meant for the panel got through to it.
    document.body.style.pointerEvents = 'none'
    for (const type of ['pointerdown', 'keydown'])
      document.addEventListener(type, () => document.body.setAttribute('data-disturbed', type), true)
  })
  const asked = shell.dialogs.message(box)
  await page.click('button.default')
  expect(await asked).toBe(0)
  const left = shell.dialogs.message(box)
  // Escape pressed before the panel stands would go to the page instead. The answer is then the
  // index in cancelButton, 1.
  await page.waitFor(`document.querySelector('[data-ui-id="system-panel"]')`)
  await page.press('Escape')
  expect(await left).toBe(1)
  expect(await page.evaluate('document.body.dataset.disturbed ?? null')).toBe(null)
  // The page is shared, so later clicks need this undone.
  await page.evaluate(`document.body.style.pointerEvents = ''`)

  const folder = shell.dialogs.open({ window: null, kinds: 'folders', many: false })
  await page.type('input[type=text]', dir)
  await page.press('Enter')
  expect(await folder).toEqual([dir])
  // Given before the question is asked, so the next dialog is answered with it and nobody has to
  // type.
  await app.answerDialog(['/a.mp4'])
  expect(await shell.dialogs.open({ window: null, kinds: 'files', many: true })).toEqual(['/a.mp4'])
})

test('a forced theme reaches the page', async () => {
  const { page, shell } = test1
  const isDark = `matchMedia('(prefers-color-scheme: dark)').matches`
  const changed = vi.fn()
  const stop = shell.onThemeChange(changed)
  shell.setTheme('dark')
  await page.waitFor(isDark)
  shell.setTheme('light')
  await page.waitFor(`!${isDark}`)
  // Two calls, light to dark and back: listeners hear only real changes, so the count holds only
  // if the page starts out light.
  expect([shell.isDark(), changed.mock.calls.length]).toEqual([false, 2])
  stop()
})

test('a crashed page starts anew', async () => {
  const { page, app } = test1
  // Marks this page's window; the new page lacks the mark, which is how the wait below tells them
  // apart.
  await page.evaluate('void (window.isOldPage = true)')
  // The crash can take the answer to this very call with it, so a failure here is expected.
  await app.devtools('Page.crash').catch(() => {})
  await page.waitFor('!window.isOldPage && atStart')
  expect(await page.evaluate(() => lumaquill.segments('p'))).toEqual(['p'])
})
