/*
 * Keeps the application's windows, each either a browser that the application holds or only an
 * address that the member opens. A window is entered in `open` under its id, and the pages carry
 * that id, which is how focus, sizes and questions find the right window. However a window ends,
 * its entry is removed once, then its own listeners are told and, when no entry is left, those
 * waiting for all windows to close. The mode is fixed at creation: without a held browser, an
 * address is printed instead, and again after its pages have gone.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { SYSTEM } from '../../../shared/node/platform'
import type { ShellWindow, WindowOptions, Windows } from '../shell'
import { type HeldWindow, openHeldWindow, type Theme } from './heldWindow'
import { type createPageSite, PAGE_HOST } from './pageSite'
import type { Page, PageEvent, Pages } from './pages'
import type { RySession } from './rySite'

/**
 * shown: a window on the member's screen. headless: the same browser without a screen, for tests. address: there is
 * no screen here, so the member opens the window's address in a browser of their own on this computer.
 */
export type WindowMode = 'shown' | 'headless' | 'address'

/**
 * The variables win over what is detected, and `address` wins over headless when both are set.
 */
export function windowMode(env: NodeJS.ProcessEnv): WindowMode {
  if (env.LUMAQUILL_WINDOW === 'address') return 'address'
  if (env.LUMAQUILL_HEADLESS === '1') return 'headless'
  // Only Linux is asked for a display, X11 or Wayland; elsewhere a screen is taken for granted.
  const hasScreen = process.platform !== 'linux' || env.DISPLAY || env.WAYLAND_DISPLAY
  return hasScreen ? 'shown' : 'address'
}

/**
 * Only an address for the member's own browser names the port, as in `:5123`. A held browser is
 * given the port separately, in `hold`.
 */
export const pageOrigin = (mode: WindowMode, port: number) =>
  `http://${PAGE_HOST}${mode === 'address' ? `:${port}` : ''}`

/**
 * `held` is null in address mode. `startPath` stays a function because each address that is
 * offered needs a path made at that moment.
 */
type OpenWindow = {
  shellWindow: ShellWindow
  held: HeldWindow | null
  end: () => void
  startPath: () => string
}

export function createWindows(options: {
  mode: WindowMode
  userDataDir: string
  port: number
  pages: Pages
  pageSite: ReturnType<typeof createPageSite>
  ry: RySession
  openOutside: (address: string) => void
}) {
  const { mode, pages, pageSite, port } = options
  const origin = pageOrigin(mode, port)
  const open = new Map<string, OpenWindow>()
  const allClosedListeners = new Set<() => void>()
  let windowCount = 0
  let theme: Theme = 'system'

  // Keeps the order of `pages.all()`, on which `newestPage` relies when it takes the last one.
  const pagesOf = (windowId: string) => pages.all().filter(page => page.windowId === windowId)
  const newestPage = (windowId: string) => pagesOf(windowId).at(-1) ?? null
  const noPage = (windowId: string) =>
    new Promise<void>(resolve => {
      if (pagesOf(windowId).length === 0) return resolve()
      // The listener removes itself before it resolves, so a later change does not reach it again.
      const stop = pages.onChange(() => {
        if (pagesOf(windowId).length > 0) return
        stop()
        resolve()
      })
    })

  const windows: Windows = {
    async open(window) {
      // The count only goes up, so the id of a closed window is not given to another one.
      const id = `window-${++windowCount}`
      const closeListeners = new Set<() => void>()
      const setting = {
        ry: options.ry.places,
        platform: SYSTEM,
        held: mode !== 'address',
        heldTitle: window.heldTitle ?? null,
      }
      const startPath = () => pageSite.startPath(id, setting)
      pageSite.setPage(window.page, options.ry.places)

      const end = () => {
        // Both `close` and the held browser's own closing lead here. The second call finds no
        // entry and stops, so the listeners are told once.
        if (!open.delete(id)) return
        for (const listener of closeListeners) listener()
        // Goes through a copy, so a listener that adds or removes others does not disturb this
        // round.
        if (open.size === 0) for (const listener of [...allClosedListeners]) listener()
      }
      const held = mode === 'address' ? null : await hold(window, id, startPath())
      const shellWindow: ShellWindow = {
        id,
        comeForward() {
          if (held)
            held.comeForward().catch(() => {}) // closed meanwhile
          else console.log(addressText(startPath()))
        },
        isFocused: () => pagesOf(id).some(page => page.focused),
        onClosed(listener) {
          closeListeners.add(listener)
          return () => closeListeners.delete(listener)
        },
        async close() {
          // The held browser may already have called `end` by now. In address mode nothing else
          // would, so it is called here in any case.
          await held?.close()
          end()
        },
      }
      // The entry has to be there before `end` can be called, because `end` does nothing for an id
      // that is not in `open`.
      open.set(id, { shellWindow, held, end, startPath })
      held?.onClosed(end)
      if (!held) offerAddress(id, startPath)
      return shellWindow
    },
    all: () => [...open.values()].map(({ shellWindow }) => shellWindow),
    focused: () => windows.all().find(window => window.isFocused()) ?? null,
    ofPage: page => open.get(pages.of(page)?.windowId ?? '')?.shellWindow ?? null,
  }

  function hold(window: WindowOptions, id: string, startPath: string) {
    return openHeldWindow({
      window,
      userDataDir: options.userDataDir,
      headless: mode === 'headless',
      port,
      origin,
      startPath,
      theme,
      openOutside: options.openOutside,
      onLateCall: text => pages.receiveLate(text),
      // Waits until the window's pages are gone, but two seconds at most. The timer does not keep
      // the process alive.
      lastWords: () => Promise.race([noPage(id), wait(2000, undefined, { ref: false })]),
    })
  }

  // The key in an address works once, so that each time the member closed the last tab there is a new one.
  function offerAddress(id: string, startPath: () => string) {
    // True once a page was there since the last offer. A page that comes sets it, and when the
    // last one goes it is cleared and a new address is due. An ended window stays in the first
    // branch, so nothing more is offered for it.
    let had = false
    let offered = setTimeout(() => console.log(addressText(startPath())), 0)
    pages.onChange(() => {
      clearTimeout(offered)
      if (!open.has(id) || pagesOf(id).length > 0) had = true
      else if (had) {
        had = false
        // A page that is back within three seconds, as after a reload, cancels the message.
        offered = setTimeout(() => console.log(`The window was closed.\n${addressText(startPath())}`), 3000)
        offered.unref()
      }
    })
  }
  const addressText = (startPath: string) =>
    `Lumaquill runs. Open its window in a current Chrome, Edge or Chromium on this computer (Ctrl+C here ends it):\n${origin}${startPath}`

  return {
    windows,
    origin,
    onAllClosed(listener: () => void) {
      allClosedListeners.add(listener)
      return () => allClosedListeners.delete(listener)
    },
    async closeAll() {
      await Promise.all(windows.all().map(window => window.close()))
    },
    keepMinimum(page: Page, { widthPx, heightPx }: Extract<PageEvent, { kind: 'size' }>) {
      open
        .get(page.windowId)
        ?.held?.keepMinimum(widthPx, heightPx)
        .catch(() => {})
    },
    setTheme(next: Theme) {
      // Remembered for windows that open later, since `hold` passes it on; the open ones and their
      // pages are told below.
      theme = next
      for (const { held } of open.values()) held?.setTheme(next).catch(() => {})
      for (const page of pages.all()) page.send({ kind: 'theme', theme: next })
    },
    async pathOf(page: Page, file: number): Promise<string> {
      // The held browser is asked first. Without one, or when it gives no path, the page uploads
      // the file and answers with the path of that.
      const path = await open.get(page.windowId)?.held?.pathOf(file)
      return path || String(await page.ask({ do: 'upload', file }))
    },
    /** The page that a question belongs to: that of the given window, else of the focused one, else the newest. */
    frontPage(window: ShellWindow | null): Page | null {
      const chosen = window ?? windows.focused()
      // A chosen window that has no page does not end the search: the newest page of any window is
      // taken then.
      return (chosen && newestPage(chosen.id)) ?? pages.all().at(-1) ?? null
    },
    /** What a second start without a screen tells its member. */
    newAddress(): string | null {
      // A Map keeps the order of insertion, so this is the window opened last.
      const window = [...open.values()].at(-1)
      return mode === 'address' && window ? addressText(window.startPath()) : null
    },
    /** The debugging session of a held window's page, for tests. */
    sessionOf: () => [...open.values()].at(-1)?.held?.session ?? null,
  }
}
