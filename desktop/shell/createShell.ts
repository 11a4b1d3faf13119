/*
 * Puts the parts of the desktop together and hands them out as one `Shell`. Whatever needs the
 * server or the user-data folder waits for `claim`, which opens the one, claims the other and lets
 * `begin` build windows, sites and offscreen pages into `running`. Before that, actions that need
 * a window throw through `run`, while plain queries answer with null or an empty list. What pages
 * report comes in through `onEvent`, and `release` takes down what `claim` set up.
 */
import { rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createAppearance } from './appearance'
import { createAppMenu } from './appMenu'
import { type Loopback, openLoopback } from './chromium/loopback'
import { createOffscreen } from './chromium/offscreen'
import { createPageSite, readBridgeScript } from './chromium/pageSite'
import { createPages, type Page, type PageEvent } from './chromium/pages'
import { createRySites } from './chromium/rySite'
import { createWindows, pageOrigin, windowMode } from './chromium/windows'
import { createControlSite } from './controlSite'
import { createDialogs, type PresetAnswer } from './dialogs'
import { createDriver } from './driver'
import { claimInstance, leaveInstance, type Running } from './instance'
import { createListeners } from './listeners'
import { createOutside } from './outside'
import { createOwnCopy } from './ownCopy'
import type { Panel, PanelReply } from './page/wire'
import { createQuitting } from './quitting'
import { createSecrets } from './secrets'
import type { RyHandler, Shell, ShellWindow } from './shell'
import { startAgain } from './startAgain'
import { startWorker } from './startWorker'
import { system } from './system/thisSystem'
import { keepPort, keptPort } from './windowPort'

export type ShellOptions = {
  name: string
  version: string
  /**
   * When false, `createOwnCopy` gets null in place of the system's copies.
   */
  packaged: boolean
  /** The folder of the application's own files. */
  dir: string
  /** Where the worker entries and bridge.js were built; beside this file unless given. */
  builtDir?: string
}

/**
 * Answers every request until `scheme.serve` puts a handler in its place.
 */
const notFound: RyHandler = () => ({ status: 404, headers: {}, body: 'not found' })

/** The desktop over an installed Chromium-family browser. Windows and pages are there once `claim` succeeded. */
export async function createShell(options: ShellOptions): Promise<Shell> {
  const { name, version, packaged, dir } = options
  const builtDir = options.builtDir ?? dirname(fileURLToPath(import.meta.url))
  const mode = windowMode(process.env)
  // A headless run can always be driven, a shown one only when asked for. Otherwise the control
  // site gets no driver and refuses `/drive`.
  const isDriven = mode === 'headless' || process.env.LUMAQUILL_DRIVE === '1'
  const bridgeScript = readBridgeScript(builtDir)

  let serveRy: RyHandler = notFound
  // Null until `claim` has read it, and still null if that failed. `createSecrets` gets a
  // function, so it sees the value of the moment.
  let secretKey: Buffer | null = null
  let running: Awaited<ReturnType<typeof begin>> | null = null
  const run = () => {
    if (!running) throw new Error('The user-data folder was not claimed yet')
    return running
  }

  // A queue shared by two parts: the driver pushes answers at the end and the dialogs take them
  // from the front, so they are used in the order the test gave them.
  const presets: PresetAnswer[] = []
  const secondStarts = createListeners<[args: string[]]>()
  const allClosed = createListeners()
  const appearance = createAppearance(system.isDark)
  // The pages exist before the windows, and each needs the other. So `run()` is called only when a
  // path is asked for, not here.
  const pages = createPages({ pathOf: (page, file) => run().windows.pathOf(page, file), onEvent })
  const outside = createOutside({
    mode,
    system,
    // Null when no page is there to open the link.
    openFromPage: address => run().windows.frontPage(null)?.ask({ do: 'open-link', address }) ?? null,
  })
  const quitting = createQuitting({
    closeWindows: async () => running?.windows.closeAll(),
    callsSettled: () => pages.settled(),
    // Nothing is to be released if `claim` never succeeded. The server closes last, since the
    // offscreen pages were given its port and the claim on the folder names it.
    async release() {
      if (!running) return
      await running.offscreen.close()
      leaveInstance(running.userDataDir, running.instance)
      running.loopback.close()
    },
    startAgain: () => startAgain({ hasScreen: mode !== 'address' }),
  })

  function onEvent(page: Page, event: PageEvent) {
    switch (event.kind) {
      case 'dark':
        // A page that reports whether it is dark gets the theme in force as its answer.
        page.send({ kind: 'theme', theme: appearance.theme() })
        appearance.seenInPage(event.dark)
        break
      case 'size':
        run().windows.keepMinimum(page, event)
        break
      case 'link':
        // The page has opened this one itself, so it is only noted; any other still has to be
        // opened from here.
        if (event.opened) outside.note({ kind: 'link', target: event.address })
        else void outside.openInBrowser(event.address)
        break
      case 'menu':
        menu.open(page).catch(error => console.error('The menu:', error))
    }
  }

  async function begin(userDataDir: string, loopback: Loopback, instance: Running) {
    const { port } = loopback
    const incomingDir = join(userDataDir, 'incoming')
    // Drops what an earlier run left behind. This may happen only after the folder was claimed, or
    // it would delete the files of an application still running. A missing folder is no error.
    rmSync(incomingDir, { recursive: true, force: true })
    const ry = createRySites()
    // Looks up `serveRy` at each request. Passing the variable itself would tie the sites to
    // `notFound` whenever the handler is set after `claim`.
    const serve: RyHandler = request => serveRy(request)
    const pageSite = createPageSite({ origin: pageOrigin(mode, port), bridgeScript, pages, incomingDir })
    const windows = createWindows({
      mode,
      userDataDir,
      port,
      pages,
      pageSite,
      ry: ry.open(serve, mode === 'address' ? `:${port}` : ''),
      openOutside: address => void outside.openInBrowser(address),
    })
    windows.onAllClosed(allClosed.tell)
    const offscreen = createOffscreen({ userDataDir, port, ry, serve })

    const { hostname } = new URL(windows.origin)
    // Sites are told apart by host name on the one port; undefined means that the address belongs
    // to another site.
    loopback.addSite(url => (url.hostname === hostname ? pageSite.site : undefined))
    loopback.addSite(ry.siteOf)
    const session = windows.sessionOf
    // A page counts only once its window is entered, which happens after the held browser has
    // opened. A test that waits for this can then also reach the window.
    const hasPage = () => pages.all().some(page => windows.windows.ofPage(page.id) !== null)
    loopback.addSite(
      createControlSite({
        key: instance.key,
        onStart(args) {
          // While the core still loads, nobody could act on it either: the other start asks again.
          if (quitting.isEnding() || secondStarts.isEmpty()) return { ending: true }
          secondStarts.tell(args)
          // The text is null except in address mode, where the second start gets a fresh address
          // to show.
          return { text: windows.newAddress() }
        },
        driver: isDriven ? createDriver({ hasPage, session, outside, presets, quit: quitting.quit }) : null,
      }),
    )
    return { userDataDir, loopback, instance, windows, offscreen }
  }

  async function claim(userDataDir: string, args: string[]): Promise<boolean> {
    // The server comes first because its port is part of the claim. If the folder is taken, the
    // server is closed again and the answer is false.
    const loopback = await openLoopback(keptPort(userDataDir))
    const instance = await claimInstance({ userDataDir, args, port: loopback.port, tell: console.log })
    if (!instance) {
      loopback.close()
      return false
    }
    // Here the port is part of the page's origin, and a browser keeps its storage by origin, so
    // the next start should find the same port.
    if (mode === 'address') keepPort(userDataDir, loopback.port)
    // Set before the wait for the key, so windows can be used and a quit can release everything
    // meanwhile.
    running = await begin(userDataDir, loopback, instance)
    // The member may have to unlock it, and whoever needs it later cannot wait.
    secretKey = await (async () => system.secretKey(userDataDir))().catch(error => {
      // A missing key does not fail the claim. The async function around the call brings even an
      // error thrown at once to this place.
      console.error('The key to secrets is missing:', error)
      return null
    })
    return true
  }

  async function showPanel(window: ShellWindow | null, panel: Panel): Promise<PanelReply | null> {
    const page = run().windows.frontPage(window)
    if (!page) return null
    // Goes by the page, not by the given window: `frontPage` may have chosen a page of another
    // one.
    run().windows.windows.ofPage(page.id)?.comeForward()
    try {
      const reply = (await page.ask({ do: 'panel', panel })) as PanelReply
      return { button: reply.button, paths: await pages.pathsIn(page, reply.paths) }
    } catch {
      return null // the page went while it asked
    }
  }

  const dialogs = createDialogs({
    system,
    hasScreen: mode === 'shown',
    languages: () => system.languages(),
    nextPreset: () => presets.shift(),
    showPanel,
  })
  const menu = createAppMenu({ name, version, message: dialogs.message, quit: quitting.quit })

  return {
    app: { name, version, packaged, dir },
    folder: folder => system.folder(folder, name),
    languages: () => system.languages(),

    lifeCycle: {
      claim,
      onSecondStart: secondStarts.add,
      // Registers the program with at most its first argument, the script when one is run: of
      // `node main.js --flag`, `node` and `main.js` remain.
      registerLinkScheme: scheme =>
        system.registerLinkScheme(scheme, name, [process.execPath, ...process.argv.slice(1, 2)]),
      onOpenLink: () => () => {}, // links arrive as arguments of a second start
      onAllWindowsClosed: allClosed.add,
      onQuit: quitting.onQuit,
      quit: quitting.quit,
      restart: quitting.restart,
    },

    windows: {
      // Throws before `claim`, unlike the three queries below.
      open: window => run().windows.windows.open(window),
      all: () => running?.windows.windows.all() ?? [],
      focused: () => running?.windows.windows.focused() ?? null,
      ofPage: page => running?.windows.windows.ofPage(page) ?? null,
    },
    bridge: pages.door,
    scheme: {
      serve(handler) {
        serveRy = handler
      },
    },

    dialogs,
    files: {
      trash: path => system.trash(path),
      open: outside.open,
      reveal: outside.reveal,
    },
    secrets: createSecrets(() => secretKey),
    copy: createOwnCopy(packaged ? system.copies : null),

    openOffscreen: page => run().offscreen.open(page),
    startWorker: worker => startWorker(builtDir, worker),
    // The title is noted even when no page can show the notice. Only an answer of exactly true
    // counts as a click.
    notify({ title, body, onClick }) {
      outside.note({ kind: 'notice', target: title })
      const page: Page | null = running?.windows.frontPage(null) ?? null
      page?.ask({ do: 'notify', title, body }).then(
        clicked => clicked === true && onClick(),
        () => {}, // the page went first
      )
    },
    openInBrowser: outside.openInBrowser,
    setMenu: menu.set,
    setTheme(next) {
      // `appearance` keeps the theme, from where a page that reports later gets it; open windows
      // are told directly.
      appearance.setTheme(next)
      running?.windows.setTheme(next)
    },
    isDark: appearance.isDark,
    onThemeChange: appearance.onChange,
  }
}
