import { rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { asList, asString, isNumber, type JsonRecord } from '../../shared/narrow'
import type { Panel, PanelReply } from '../bridge/wire'
import type { Theme } from './chromium/heldWindow'
import { type Loopback, openLoopback } from './chromium/loopback'
import { createOffscreen } from './chromium/offscreen'
import { createPageSite, readBridgeScript } from './chromium/pageSite'
import { createPages, type Page } from './chromium/pages'
import { createRySites } from './chromium/rySite'
import { createWindows, pageOrigin, windowMode } from './chromium/windows'
import { createControlSite, type Driver } from './controlSite'
import { createDialogs, type PresetAnswer } from './dialogs'
import { claimInstance, leaveInstance, type Running } from './instance'
import { createQuitting } from './quitting'
import { createSecrets } from './secrets'
import type { RyHandler, Shell, ShellWindow } from './shell'
import { startWorker } from './startWorker'
import { system } from './system/system'
import { keepPort, keptPort } from './windowPort'

export type ShellOptions = {
  name: string
  version: string
  packaged: boolean
  /** The folder of the application's own files. */
  dir: string
  /** Where the worker entries and bridge.js were built; beside this file unless given. */
  builtDir?: string
}

/** What went out to the system, kept for tests. */
type Opened = { kind: 'link' | 'file' | 'reveal' | 'notice'; target: string }

const notFound: RyHandler = () => ({ status: 404, headers: {}, body: 'not found' })

export async function createShell(options: ShellOptions): Promise<Shell> {
  const { name, version, packaged, dir } = options
  const builtDir = options.builtDir ?? dirname(fileURLToPath(import.meta.url))
  const mode = windowMode(process.env)
  const isDriven = mode === 'headless' || process.env.LUMAQUILL_DRIVE === '1'
  const bridgeScript = readBridgeScript(builtDir)

  const presets: PresetAnswer[] = []
  const opened: Opened[] = []
  const openedListeners = new Set<(item: Opened) => void>()
  let serveRy: RyHandler = notFound
  let running: Awaited<ReturnType<typeof begin>> | null = null
  const run = () => {
    if (!running) throw new Error('The user-data folder was not claimed yet')
    return running
  }

  // Theme: what the member chose, else what the system shows.
  let theme: Theme = 'system'
  let systemDark: boolean | null = null
  function isDark() {
    if (theme !== 'system') return theme === 'dark'
    systemDark ??= system.isDark()
    return systemDark
  }
  const themeListeners = new Set<() => void>()
  function changeTheme(change: () => void) {
    const before = isDark()
    change()
    if (isDark() !== before) for (const listener of [...themeListeners]) listener()
  }

  const startListeners = new Set<(args: string[]) => void>()
  const allClosedListeners = new Set<() => void>()

  const pages = createPages({
    pathOf: (page, file) => run().windows.pathOf(page, file),
    onEvent(page, event) {
      switch (event.kind) {
        case 'dark':
          page.send({ kind: 'theme', theme })
          if (theme === 'system') changeTheme(() => (systemDark = event.dark))
          break
        case 'size':
          run().windows.keepMinimum(page, event)
          break
        case 'link':
          if (event.opened) noteOpened({ kind: 'link', target: event.address })
          else void openInBrowser(event.address)
      }
    },
  })

  function noteOpened(item: Opened) {
    opened.push(item)
    if (opened.length > 1000) opened.shift()
    for (const listener of openedListeners) listener(item)
  }

  // Tests have no desktop that could open anything: there it only counts what would have been opened.
  async function hand(item: Opened, work: () => Promise<boolean>): Promise<boolean> {
    noteOpened(item)
    return mode === 'headless' || work()
  }

  async function openInBrowser(address: string): Promise<boolean> {
    if (!/^https?:\/\//i.test(address)) return false
    return hand({ kind: 'link', target: address }, async () => {
      if (mode !== 'address') return system.open(address)
      console.log(`To open in a browser: ${address}`)
      const asked = run().windows.frontPage(null)?.ask({ do: 'open-link', address })
      return asked === undefined
        ? false
        : asked.then(
            () => true,
            () => false, // the page went first
          )
    })
  }

  async function showPanel(window: ShellWindow | null, panel: Panel): Promise<PanelReply | null> {
    const page = run().windows.frontPage(window)
    if (!page) return null
    run().windows.windows.ofPage(page.id)?.comeForward()
    try {
      const reply = (await page.ask({ do: 'panel', panel })) as PanelReply
      return { button: reply.button, paths: await pages.pathsIn(page, reply.paths) }
    } catch {
      return null // the page went while it asked
    }
  }

  async function begin(userDataDir: string, loopback: Loopback, instance: Running) {
    const ry = createRySites()
    const port = mode === 'address' ? `:${loopback.port}` : ''
    const incomingDir = join(userDataDir, 'incoming')
    rmSync(incomingDir, { recursive: true, force: true })
    const pageSite = createPageSite({
      origin: pageOrigin(mode, loopback.port),
      bridgeScript,
      pages,
      incomingDir,
    })
    const windows = createWindows({
      mode,
      userDataDir,
      port: loopback.port,
      pages,
      pageSite,
      ry: ry.open(request => serveRy(request), port),
      openOutside: address => void openInBrowser(address),
    })
    windows.onAllClosed(() => {
      for (const listener of [...allClosedListeners]) listener()
    })
    const offscreen = createOffscreen({
      userDataDir,
      port: loopback.port,
      ry,
      serve: request => serveRy(request),
    })
    loopback.addSite(host => (host === new URL(windows.origin).hostname ? pageSite.site : undefined))
    loopback.addSite(ry.siteOf)
    loopback.addSite(
      createControlSite({
        key: instance.key,
        onStart(args) {
          if (quitting.isEnding()) return { ending: true }
          for (const listener of [...startListeners]) listener(args)
          return { text: windows.newAddress() }
        },
        driver: isDriven ? createDriver : null,
      }),
    )
    return { userDataDir, loopback, instance, windows, offscreen }
  }

  function createDriver(tell: (event: JsonRecord) => void): Driver {
    openedListeners.add(item => tell({ event: 'opened', params: item }))
    const session = () => {
      const found = run().windows.sessionOf()
      if (!found) throw new Error('No window is open')
      return found
    }
    return {
      hasPage: () => pages.all().length > 0,
      devtools: ({ method, params }) => session().send(asString(method), params as JsonRecord),
      listen({ method }) {
        const event = asString(method)
        session().on(event, params => tell({ event, params }))
      },
      preset({ answer }) {
        presets.push(isNumber(answer) ? answer : asList(answer).map(asString))
      },
      opened: () => opened,
      quit: () => void quitting.quit(),
    }
  }

  const quitting = createQuitting({
    closeWindows: async () => running?.windows.closeAll(),
    callsSettled: () => pages.settled(),
    async release() {
      if (!running) return
      await running.offscreen.close()
      leaveInstance(running.userDataDir, running.instance)
      running.loopback.close()
    },
  })

  const subscribe = <Listener>(listeners: Set<Listener>, listener: Listener) => {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }

  return {
    app: { name, version, packaged, dir },
    folder: folder => system.folder(folder, name),
    languages: () => system.languages(),

    lifeCycle: {
      async claim(userDataDir, args) {
        const loopback = await openLoopback(keptPort(userDataDir))
        const instance = await claimInstance({ userDataDir, args, port: loopback.port, tell: console.log })
        if (!instance) {
          loopback.close()
          return false
        }
        if (mode === 'address') keepPort(userDataDir, loopback.port)
        running = await begin(userDataDir, loopback, instance)
        return true
      },
      onSecondStart: listener => subscribe(startListeners, listener),
      registerLinkScheme: scheme =>
        system.registerLinkScheme(scheme, name, [process.execPath, ...process.argv.slice(1, 2)]),
      onOpenLink: () => () => {}, // links arrive as arguments of a second start
      onAllWindowsClosed: listener => subscribe(allClosedListeners, listener),
      onQuit: quitting.onQuit,
      quit: quitting.quit,
    },

    windows: {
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

    dialogs: createDialogs({
      system,
      hasScreen: mode === 'shown',
      languages: () => system.languages(),
      nextPreset: () => presets.shift(),
      showPanel,
    }),
    files: {
      trash: path => system.trash(path),
      open: path => hand({ kind: 'file', target: path }, () => system.open(path)),
      reveal: path => hand({ kind: 'reveal', target: path }, () => system.reveal(path)),
    },
    secrets: createSecrets(() => system.secretKey(run().userDataDir)),

    openOffscreen: page => run().offscreen.open(page),
    startWorker: worker => startWorker(builtDir, worker),
    notify({ title, body, onClick }) {
      noteOpened({ kind: 'notice', target: title })
      const page: Page | null = running?.windows.frontPage(null) ?? null
      page?.ask({ do: 'notify', title, body }).then(
        clicked => clicked === true && onClick(),
        () => {}, // the page went first
      )
    },
    openInBrowser,
    setTheme(next) {
      changeTheme(() => (theme = next))
      running?.windows.setTheme(next)
    },
    isDark,
    onThemeChange: listener => subscribe(themeListeners, listener),
  }
}
