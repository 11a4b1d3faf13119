/*
 * Starts one headless browser when the first page is opened and gives each page a target in it,
 * with a debugging session that carries loading, evaluating and capturing. A page with a serve
 * handler also gets a ry session and a browser context of its own, proxied to our port; the others
 * share one ry session. A page ends just once, whether by close, a crash, a detached target or the
 * browser's exit, and end() settles its sockets, session and listeners. After the browser has
 * exited, the next open starts another.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { asString, type JsonRecord } from '../../../shared/narrow'
import type { OffscreenOptions, OffscreenPage, PixelClip, RgbaImage, RyHandler } from '../shell'
import { browserFlags, PICTURE_FLAGS, shutIn } from './browserFlags'
import { type Browser, type DevtoolsSession, evaluateIn, startBrowser } from './devtools'
import { findHeadlessBrowser, profileDirOf } from './findBrowser'
import { fontsUsed } from './fontsUsed'
import type { createRySites } from './rySite'

/**
 * Pages that draw to pictures. One browser without a window holds them all, apart from the member's window: a page
 * that hangs or crashes here costs nothing there.
 */
export function createOffscreen(options: {
  userDataDir: string
  port: number
  ry: ReturnType<typeof createRySites>
  serve: RyHandler
}) {
  const { ry, port } = options
  let profileDir: string | null = null
  // Holds the promise and not the browser, so that pages opened at the same time share one start.
  let browser: Promise<Browser> | null = null
  const shared = ry.open(options.serve, '')

  function started(): Promise<Browser> {
    if (browser) return browser
    const starting = start()
    browser = starting
    const forget = () => {
      // A late exit of an earlier browser must not make us forget its successor.
      if (browser === starting) browser = null
    }
    // A failed start is forgotten too; otherwise each later open would get the same rejection.
    starting.then(({ exited }) => exited.then(forget), forget)
    return starting
  }

  async function start(): Promise<Browser> {
    const { program, flags } = findHeadlessBrowser()
    profileDir = profileDirOf(program, join(options.userDataDir, 'offscreen'))
    // Each start begins with an empty profile, whatever an earlier run left there.
    rmSync(profileDir, { recursive: true, force: true })
    return startBrowser(program, [
      ...browserFlags(profileDir),
      ...flags,
      ...shutIn(port),
      ...PICTURE_FLAGS,
      '--mute-audio',
      '--disable-frame-rate-limit',
      '--enable-blink-features=CanvasDrawElement',
      'about:blank',
    ])
  }

  async function open(page: OffscreenOptions): Promise<OffscreenPage> {
    const { devtools, exited } = await started()
    const session = page.serve ? ry.open(page.serve, '') : shared
    // A page with a session of its own reaches everything through us, and we know only its own addresses.
    const context = page.serve
      ? await devtools.send('Target.createBrowserContext', {
          disposeOnDetach: true,
          proxyServer: `http://127.0.0.1:${port}`,
          proxyBypassList: '<-loopback>',
        })
      : {}
    // Starts blank, so that size and transparent background are set before any content loads.
    const { targetId } = await devtools.send('Target.createTarget', {
      url: 'about:blank',
      width: page.widthPx,
      height: page.heightPx,
      newWindow: true,
      ...context,
    })
    const target = asString(targetId)
    const tab = await devtools.attach(target)

    const goneListeners = new Set<() => void>()
    const doors = new Set<() => void>()
    let open = true
    // The flag falls first, so whichever event comes second finds nothing to do. Listeners hear of
    // it only when the page went by itself, not after close().
    function end(byItself: boolean) {
      if (!open) return
      open = false
      for (const shut of doors) shut()
      if (page.serve) session.end()
      if (byItself) for (const listener of [...goneListeners]) listener()
    }
    exited.then(() => end(true))
    devtools.on('Target.detachedFromTarget', params => params.sessionId === tab.id && end(true))
    // A crashed target still exists in the browser, so this goes through close() to remove it.
    tab.on('Inspector.targetCrashed', () => void close(true))

    async function close(byItself: boolean) {
      if (!open) return
      // Before the first await, so that the detach event caused by our own closing no longer
      // counts as a loss.
      end(byItself)
      const { browserContextId } = context as JsonRecord
      // Disposing of the context closes the page in it as well.
      if (browserContextId)
        await devtools.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {})
      else await devtools.send('Target.closeTarget', { targetId }).catch(() => {})
    }

    let size = { widthPx: page.widthPx, heightPx: page.heightPx }
    const applySize = () =>
      tab.send('Emulation.setDeviceMetricsOverride', {
        width: size.widthPx,
        height: size.heightPx,
        deviceScaleFactor: page.density,
        mobile: false,
      })
    await Promise.all([
      applySize(),
      tab.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } }),
      tab.send('Page.enable'),
      tab.send('Inspector.enable'),
    ])

    // In picture pixels, as clips are: 101 by 75 at density 2 gives 202 by 150.
    const whole = () => ({
      x: 0,
      y: 0,
      width: Math.round(size.widthPx * page.density),
      height: Math.round(size.heightPx * page.density),
    })
    const screenshot = async (clip: PixelClip, scale = 1) => {
      const { x, y, width, height } = whole()
      const isWhole =
        scale === 1 && clip.x === x && clip.y === y && clip.width === width && clip.height === height
      const { data } = await tab.send('Page.captureScreenshot', {
        format: 'png',
        optimizeForSpeed: true,
        // Naming the clip makes the browser lay the page out once more.
        ...(!isWhole && { clip: { ...cssClip(clip, page.density), scale } }),
      })
      return Buffer.from(asString(data), 'base64')
    }
    return {
      load: address => loadPage(tab, session.toAddress(address)),
      evaluate: code => evaluateIn(tab, code),
      async resize(next) {
        // Set before the browser has answered, so a capture asked for meanwhile already takes the
        // new size as its default clip.
        size = next
        await applySize()
      },
      listen(listener) {
        const { address, end } = ry.listen(listener)
        // Kept so that end() can shut the listener's address together with the page.
        doors.add(end)
        return address
      },
      capturePng: (clip = whole()) => screenshot(clip),
      captureRgba: async (clip = whole(), scale) => toRgba(await screenshot(clip, scale)),
      fontsUsed: () => fontsUsed(tab),
      onGone(listener) {
        goneListeners.add(listener)
        return () => void goneListeners.delete(listener)
      },
      close: () => close(false),
    }
  }

  return {
    open,
    // Waits for a start still under way, then for the exit, because a living browser could go on
    // writing into the folder that is deleted here. A start that failed leaves only the folder to
    // remove.
    async close() {
      const running = await browser?.catch(() => null)
      running?.kill() // it keeps nothing
      await running?.exited
      if (profileDir) rmSync(profileDir, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

async function toRgba(png: Buffer): Promise<RgbaImage> {
  const { default: sharp } = await import('sharp') // the start of the window does not wait for it
  // ensureAlpha gives four bytes a pixel even when the PNG has no alpha channel.
  const { data, info } = await sharp(png).ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  return { width: info.width, height: info.height, data }
}

/**
 * From picture pixels to the CSS pixels that the browser expects: x 18 at density 2 becomes 9.
 */
const cssClip = ({ x, y, width, height }: PixelClip, density: number) => ({
  x: x / density,
  y: y / density,
  width: width / density,
  height: height / density,
})

async function loadPage(tab: DevtoolsSession, address: string) {
  let stop = () => {}
  const loaded = new Promise<void>(resolve => {
    // Listens before navigating, since the load event may arrive before the command's answer is
    // handled.
    stop = tab.on('Page.loadEventFired', () => resolve())
  })
  try {
    const { errorText } = await tab.send('Page.navigate', { url: address })
    // A failed navigation still answers the command normally and only carries errorText, so it has
    // to be turned into an error here.
    if (errorText) throw new Error(`The page did not load: ${asString(errorText)}`)
    await loaded
  } finally {
    stop()
  }
}
