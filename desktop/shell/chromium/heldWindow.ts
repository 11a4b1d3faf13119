import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { asString, isRecord, type JsonRecord } from '../../../shared/narrow'
import { FILES_KEY, LATE_CALL } from '../page/wire'
import type { WindowOptions } from '../shell'
import { browserFlags, shutIn } from './browserFlags'
import { type DevtoolsSession, startBrowser } from './devtools'
import { findBrowser, profileDirOf } from './findBrowser'
import { freeProfile } from './freeProfile'
import { permitPage } from './permitPage'

export type Theme = 'system' | 'light' | 'dark'
export type HeldWindow = {
  readonly session: DevtoolsSession
  comeForward(): Promise<void>
  /** Widens a window that was made smaller than it may be. */
  keepMinimum(widthPx: number, heightPx: number): Promise<void>
  setTheme(theme: Theme): Promise<void>
  /** The path of a file that the page holds; empty when it has none. */
  pathOf(file: number): Promise<string>
  onClosed(listener: () => void): void
  /** The page hears that it ends and may still save; the browser writes its storage. */
  close(): Promise<void>
}

const ANSWER_MS = 30_000
const CRASH_PAUSE_MS = 10_000

function rgbOf(color: string) {
  const [r, g, b] = [1, 3, 5].map(at => Number.parseInt(color.slice(at, at + 2), 16))
  return { r, g, b }
}

/** A window in a browser of its own that we hold by its debugging pipe. */
export async function openHeldWindow(options: {
  window: WindowOptions
  userDataDir: string
  headless: boolean
  port: number
  origin: string
  startPath: string
  theme: Theme
  openOutside: (address: string) => void
  onLateCall: (text: string) => void
  /** Resolves once everything that a closed page still sent has arrived. */
  lastWords: () => Promise<void>
}): Promise<HeldWindow> {
  const { window, origin } = options
  const program = findBrowser()
  const profileDir = profileDirOf(program, join(options.userDataDir, 'browser'))
  await freeProfile(profileDir)
  permitPage(profileDir, origin)
  const browser = await startBrowser(program, [
    ...browserFlags(profileDir),
    ...shutIn(options.port),
    // The page's rules use the first. A process of its own for the network, which here ends at our server, comes late.
    '--enable-features=BlockingFocusWithoutUserActivation,NetworkServiceInProcess2',
    '--test-type', // no bar about the flags above
    '--class=Lumaquill',
    '--disk-cache-size=200000000',
    `--window-size=${window.widthPx},${window.heightPx}`,
    ...(options.headless ? ['--headless=new', '--hide-scrollbars'] : []),
    // The key never stands in a command line, where other users could read it.
    `--app=${origin}/-/start`,
  ])
  const background = rgbOf(window.backgroundColor()) // the system may take a moment to answer, and the browser takes longer
  const { devtools } = browser
  const another =
    'Name another browser in LUMAQUILL_BROWSER, or set LUMAQUILL_WINDOW=address and open the window yourself.'
  const failure = browser.exited.then(async () => {
    await wait(50) // for its last words
    throw new Error(`${program} ended before its window was there. ${another}\n${browser.complaint()}`)
  })
  failure.catch(() => {}) // later it ends as it should

  const closeListeners = new Set<() => void>()
  const closed = new Promise<void>(resolve => closeListeners.add(resolve))
  let targetId = ''
  async function end() {
    const listeners = [...closeListeners]
    closeListeners.clear()
    if (listeners.length === 0) return
    await options.lastWords()
    // Before anybody hears of it: the core ends with its last window, and the browser with the core.
    await browser.close()
    for (const listener of listeners) listener()
  }
  devtools.onClosed(end)

  const found = new Promise<string>(resolve => {
    const look = ({ targetInfo }: JsonRecord) => {
      if (!isRecord(targetInfo) || targetInfo.type !== 'page') return
      const [id, url] = [asString(targetInfo.targetId), asString(targetInfo.url)]
      if (id === targetId) return
      if (!targetId && url.startsWith(origin)) {
        targetId = id
        resolve(id)
      } else if (targetId && url && url !== 'about:blank' && !url.startsWith('devtools:')) {
        // A window that got past the page's own guard, or one that the member opened with a shortcut.
        void devtools.send('Target.closeTarget', { targetId: id }).catch(() => {})
        if (/^https?:/.test(url) && !new URL(url).hostname.endsWith('.localhost')) options.openOutside(url)
      }
    }
    devtools.on('Target.targetCreated', look)
    devtools.on('Target.targetInfoChanged', look)
  })
  devtools.on('Target.targetDestroyed', params => params.targetId === targetId && end())
  const answered = devtools.send('Target.setDiscoverTargets', { discover: true }).catch(() => failure)
  if ((await Promise.race([answered, wait(ANSWER_MS, null, { ref: false })])) === null) {
    browser.kill()
    throw new Error(`${program} does not answer. ${another}`)
  }
  await Promise.race([found, failure])
  const session = await devtools.attach(targetId)

  // The page starts anew, unless that is what makes it crash.
  let crashedAt = 0
  devtools.on('Target.targetCrashed', params => {
    if (params.targetId !== targetId) return
    console.error('The page crashed.')
    if (Date.now() - crashedAt < CRASH_PAUSE_MS) return void end()
    crashedAt = Date.now()
    void session.send('Page.reload').catch(() => {})
  })
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === LATE_CALL) options.onLateCall(asString(payload))
  })

  const setTheme = async (theme: Theme) => {
    const features = [{ name: 'prefers-color-scheme', value: theme === 'system' ? '' : theme }]
    await session.send('Emulation.setEmulatedMedia', { features })
  }
  const setBounds = async (bounds: JsonRecord) => {
    const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId })
    await devtools.send('Browser.setWindowBounds', { windowId, bounds })
  }

  await Promise.all([
    options.theme !== 'system' && setTheme(options.theme),
    session.send('Emulation.setDefaultBackgroundColorOverride', { color: background }),
    // At once, so that it takes the place of the first address, which is never answered.
    session.send('Page.navigate', { url: origin + options.startPath }),
  ])
  await Promise.all([session.send('Runtime.enable'), session.send('Runtime.addBinding', { name: LATE_CALL })])

  return {
    session,
    setTheme,
    async comeForward() {
      const { bounds } = await devtools.send('Browser.getWindowForTarget', { targetId })
      if (isRecord(bounds) && bounds.windowState === 'minimized') await setBounds({ windowState: 'normal' })
      await devtools.send('Target.activateTarget', { targetId })
    },
    async keepMinimum(widthPx, heightPx) {
      const [width, height] = [Math.max(widthPx, window.minWidthPx), Math.max(heightPx, window.minHeightPx)]
      if (width !== widthPx || height !== heightPx) await setBounds({ width, height })
    },
    async pathOf(file) {
      const { result } = await session.send('Runtime.evaluate', {
        expression: `window[Symbol.for('${FILES_KEY}')](${file})`,
      })
      const objectId = isRecord(result) ? result.objectId : null
      if (!objectId) throw new Error('The file is gone')
      const { path } = await session.send('DOM.getFileInfo', { objectId })
      await session.send('Runtime.releaseObject', { objectId })
      return asString(path)
    },
    onClosed(listener) {
      closeListeners.add(listener)
    },
    async close() {
      // Closing the whole browser at once would skip the page's last words.
      await devtools.send('Target.closeTarget', { targetId }).catch(() => {})
      await closed
    },
  }
}
