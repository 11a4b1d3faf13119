// Without a screen the member opens the window's address in a browser of their own, which we do not hold.

import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { BROWSER_UNFIT } from '../../shared/playerPage'
import { type DrivenPage, drivePage } from '../../tools/drivenPage'
import type { Bridge } from '../bridge/contract'
import { browserFlags } from './chromium/browserFlags'
import { type Browser, startBrowser } from './chromium/devtools'
import { findHeadlessBrowser } from './chromium/findBrowser'
import { startTestShell } from './testShell'

/**
 * The name exists only in the page: functions given to evaluate run there, and this line lets them
 * pass the type check here.
 */
declare const lumaquill: Bridge

let own: Awaited<ReturnType<typeof startTestShell>>
let browser: Browser
let dropped: string[] = []
const printed: string[] = []
/**
 * Looks at the last printed line alone and gives '' while that line holds no address, which is
 * what the wait in beforeAll relies on.
 */
const address = () => /http:\/\/lumaquill\.localhost:\d+\/\S+/.exec(printed.at(-1) ?? '')?.[0] ?? ''

/**
 * The default is read at each call, so it finds the browser that beforeAll has started by then.
 */
async function openTab(url: string, { devtools } = browser): Promise<DrivenPage> {
  const { targetId } = await devtools.send('Target.createTarget', { url })
  const session = await devtools.attach(targetId as string)
  await session.send('Runtime.enable')
  const page = await drivePage(session)
  // A new tab can stand at about:blank first, which is itself "complete"; without the second
  // condition a test could run in that empty page.
  await page.waitFor('document.readyState === "complete" && location.href !== "about:blank"')
  return page
}

/**
 * Each browser gets a fresh profile, removed only after its process has ended, since a running one
 * still writes there. The flags in more come after ours, and Chromium takes the last of a repeated
 * switch: a --disable-features given here replaces the list of browserFlags.
 */
async function startOwnBrowser(...more: string[]): Promise<Browser> {
  const { program, flags } = findHeadlessBrowser()
  const profileDir = mkdtempSync(join(tmpdir(), 'browser-'))
  const started = await startBrowser(program, [...flags, ...browserFlags(profileDir), ...more, 'about:blank'])
  started.exited.then(() => rmSync(profileDir, { recursive: true, force: true, maxRetries: 5 }))
  return started
}

beforeAll(async () => {
  // Must stand before the shell starts, or the address it prints would be missed.
  vi.spyOn(console, 'log').mockImplementation(text => printed.push(text))
  own = await startTestShell({ mode: 'address' }, '', ({ bridge, scheme }) => {
    const body = `<script>parent.postMessage({ type: 'plays' }, '*')</script>`
    scheme.serve(() => ({ status: 200, headers: { 'content-type': 'text/html' }, body }))
    bridge.answer('projectsRoot', () => 'here')
    bridge.answer('importVideos', (_page, _hub, files) => {
      dropped = files as string[]
      return { added: [], skipped: [] }
    })
  })
  await vi.waitFor(() => expect(address()).not.toBe(''))
  browser = await startOwnBrowser()
})
afterAll(async () => {
  await browser.close()
  await own.close()
  vi.restoreAllMocks()
})

test('the printed address opens the window once; a reload keeps it', async () => {
  const page = await openTab(address())
  expect(await page.evaluate(() => lumaquill.projectsRoot())).toBe('here')
  // The query is gone from the page's address by now, so the reload that follows gets through
  // without it.
  expect(await page.evaluate('location.search')).toBe('')
  await page.reload()
  expect(await page.evaluate(() => lumaquill.projectsRoot())).toBe('here')

  // Nothing new was printed, so this is the address that the first tab has already used up.
  const second = await openTab(address())
  expect(await second.evaluate('[typeof lumaquill, document.body.innerText]')).toEqual([
    'undefined',
    expect.stringContaining('not the address of a Lumaquill window'),
  ])

  // Dark and then light: whatever the system shows, at least one of the two is a real change.
  own.shell.setTheme('dark')
  await page.waitFor(`matchMedia('(prefers-color-scheme: dark)').matches`)
  own.shell.setTheme('light')
  await page.waitFor(`matchMedia('(prefers-color-scheme: light)').matches`)
})

test('effects play only in a browser that keeps them in', async () => {
  const older = await startOwnBrowser('--disable-features=ConnectionAllowlists')
  const heard = []
  for (const one of [browser, older]) {
    // An address opens the window once. Coming forward first lets address() read one that is still
    // unused, here for each browser and likewise in the tests below.
    own.window.comeForward()
    const page = await openTab(address(), one)
    heard.push(
      await page.evaluate(
        () =>
          new Promise(resolve => {
            const frame = document.createElement('iframe')
            frame.src = lumaquill.ryAddress(`ry://gallery/it's/live/index.html?v=1`)
            // Listens before the frame is attached, so its message cannot come too early. Only the
            // first message settles the promise.
            addEventListener('message', ({ data }) => resolve(data))
            document.body.append(frame)
          }),
      ),
    )
  }
  // In the order of the loop: the first browser plays the effect, the one without
  // ConnectionAllowlists reports that it is unfit.
  expect(heard).toEqual([{ type: 'plays' }, { type: 'sceneforge-error', message: BROWSER_UNFIT }])
  await older.close()
})

test('dropped files and folders arrive as copies', async () => {
  own.window.comeForward()
  const page = await openTab(address())
  const folder = join(own.dir, 'Project 一')
  mkdirSync(join(folder, 'source'), { recursive: true })
  writeFileSync(join(folder, 'source', 'film.mp4'), 'film')
  writeFileSync(join(own.dir, 'picture.png'), 'picture')
  await page.evaluate(() => {
    // Without preventDefault on dragover the browser would not fire drop at all.
    document.body.ondragover = event => event.preventDefault()
    document.body.ondrop = event => {
      event.preventDefault()
      void lumaquill.importVideos('get', [...event.dataTransfer!.files])
    }
  })
  await page.drop('area', [folder, join(own.dir, 'picture.png')])
  await vi.waitFor(() => expect(dropped).toHaveLength(2))
  // Only the end of the path is compared: the copy lies elsewhere but keeps its name, non-ASCII
  // characters included. The contents are then read through the paths that the handler received.
  expect(dropped[0]).toMatch(/Project 一$/)
  expect(readFileSync(join(dropped[0]!, 'source', 'film.mp4'), 'utf8')).toBe('film')
  expect(readFileSync(dropped[1]!, 'utf8')).toBe('picture')
})

test('an address that names no file is not found, without a word', async () => {
  const complaints = vi.spyOn(console, 'error')
  own.window.comeForward()
  const page = await openTab(address())
  // A broken percent escape, a zero byte and a climb out of the folder. The slashes of the third
  // are encoded because the browser would otherwise resolve the dots itself before sending. The
  // last path exists and shows that the server does answer this page.
  const statuses = await page.evaluate(() =>
    Promise.all(
      ['/%E0%A4%A', '/assets/%00', '/..%2f..%2fetc/hosts', '/page.js'].map(
        async path => (await fetch(path)).status,
      ),
    ),
  )
  expect(statuses).toEqual([404, 404, 404, 200])
  expect(complaints).not.toHaveBeenCalled()
})

test('a foreign page in the same browser gets nothing', async () => {
  const page = await openTab('data:text/html,<title>foreign</title>')
  const port = new URL(address()).port
  // The port goes in as an argument, because the function runs in the page and cannot see the
  // variables of the test.
  const found = await page.evaluate(async port => {
    const socketOpens = (address: string) =>
      new Promise(resolve => {
        const socket = new WebSocket(address)
        socket.onopen = () => resolve(true)
        socket.onerror = () => resolve(false)
      })
    // A fetch resolves for error statuses too, and with no-cors even for an answer the page may
    // not look into. So false means that the browser rejected the request, not that the server
    // said 404.
    const reads = (address: string, init?: RequestInit) =>
      fetch(address, init).then(
        () => true,
        () => false,
      )
    const host = `lumaquill.localhost:${port}`
    return [
      await socketOpens(`ws://${host}/-/bridge?key=guess`),
      await reads(`http://${host}/`),
      await reads(`http://${host}/favicon.ico`, { mode: 'no-cors' }),
      await reads(`http://127.0.0.1:${port}/`, { mode: 'no-cors' }),
      await reads(`http://127.0.0.1:${port}/start`, { method: 'POST', body: '[]' }),
      await reads(`http://media-000000000000000000000000.localhost:${port}/p`),
    ]
  }, port)
  expect(found).toEqual(Array(6).fill(false))
})
