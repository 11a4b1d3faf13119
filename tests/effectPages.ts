// Effect folders served to a headless browser as the application serves them, for tests and for looking at effects.

import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import { exposeTemplate } from '../desktop/main/effects/library/exposeTemplate'
import { browserFlags, PICTURE_FLAGS } from '../desktop/shell/chromium/browserFlags'
import { type DevtoolsSession, evaluateIn, startBrowser } from '../desktop/shell/chromium/devtools'
import { findHeadlessBrowser } from '../desktop/shell/chromium/findBrowser'
import { createEffectBuild } from '../shared/node/effectBuild'
import { repoDir } from '../tools/build'

/**
 * A page in the shared browser, steered over its own devtools session. Closing it leaves the
 * server, the browser and the other pages running.
 */
export type EffectPage = {
  evaluate(code: string): Promise<unknown>
  resize(width: number, height: number): Promise<void>
  /** A PNG; transparent where the page is. */
  picture(): Promise<Buffer>
  close(): Promise<void>
}

const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.ttf': 'font/ttf',
  '.png': 'image/png',
  '.webm': 'video/webm',
}

/**
 * One server and one browser serve all pages opened later. Folders and pages may be registered at
 * any time, because the maps are read anew at each request.
 */
export async function startEffectPages() {
  const { pageScripts } = createEffectBuild(repoDir)
  const folders = new Map<string, string>()
  const pages = new Map<string, string>()

  // An exact match among the single pages wins. Otherwise the first part of the path names a
  // folder: "/E1/live/index.html" gives the id "E1" and the file "live/index.html" in it. Null
  // becomes a 404.
  async function bodyOf(path: string): Promise<string | Buffer | null> {
    if (pages.has(path)) return pages.get(path)!
    const [, id = '', ...rest] = path.split('/')
    const file = join(folders.get(id) ?? '', ...rest.map(decodeURIComponent))
    if (!folders.has(id) || !existsSync(file)) return null
    // Two files do not go out as they lie on disk: the index page gets the page script appended,
    // and live.js passes through exposeTemplate. The rest is sent as raw bytes.
    if (rest.join('/') === 'live/index.html') {
      return `${readFileSync(file, 'utf8')}<script>${await pageScripts.last()}</script>`
    }
    return rest.join('/') === 'live/live.js' ? exposeTemplate(readFileSync(file, 'utf8')) : readFileSync(file)
  }
  const server = createServer(async (request, response) => {
    const path = new URL(request.url!, 'http://localhost').pathname
    const body = await bodyOf(path)
    response.writeHead(body === null ? 404 : 200, { 'content-type': TYPES[extname(path)] ?? 'text/html' })
    response.end(body ?? 'not found')
  })
  // Port 0 lets the system choose a free port, so parallel test files do not collide. The number
  // can be read only once the server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo

  const { program, flags } = findHeadlessBrowser()
  const profileDir = mkdtempSync(join(tmpdir(), 'effect-pages-'))
  const browser = await startBrowser(program, [...browserFlags(profileDir), ...flags, ...PICTURE_FLAGS])

  return {
    /** From this address the pages are of another origin than from 127.0.0.1. */
    address: `http://localhost:${port}`,
    serve: (id: string, folder: string) => folders.set(id, folder),
    servePage: (path: string, html: string) => pages.set(path, html),
    async open(path: string, width: number, height: number): Promise<EffectPage> {
      const { targetId } = await browser.devtools.send('Target.createTarget', {
        url: 'about:blank',
        newWindow: true,
      })
      const session = await browser.devtools.attach(String(targetId))
      await session.send('Page.enable')
      // Size and transparent background are set while the page is still blank, so the effect is
      // laid out at the right size from its first frame.
      await resize(session, width, height)
      await session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } })
      // The listener must stand before the navigation starts. A fast page could otherwise fire its
      // load event unheard, and the wait would never end.
      const loaded = new Promise<void>(resolve => session.on('Page.loadEventFired', () => resolve()))
      await session.send('Page.navigate', { url: `http://127.0.0.1:${port}${path}` })
      await loaded
      return {
        evaluate: code => evaluateIn(session, code),
        resize: (nextWidth, nextHeight) => resize(session, nextWidth, nextHeight),
        async picture() {
          const { data } = await session.send('Page.captureScreenshot', { format: 'png' })
          return Buffer.from(String(data), 'base64')
        },
        close: async () => {
          await browser.devtools.send('Target.closeTarget', { targetId })
        },
      }
    },
    async close() {
      // The browser goes first, as it holds connections and writes to its profile. server.close()
      // alone would let open connections live on, and the profile folder can be removed only when
      // nobody fills it any more.
      await browser.close()
      server.closeAllConnections()
      server.close()
      rmSync(profileDir, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

/**
 * A scale factor of 1 makes one CSS pixel one pixel of the picture: a page of 600 by 300 gives a
 * PNG of 600 by 300.
 */
async function resize(session: DevtoolsSession, width: number, height: number) {
  await session.send('Emulation.setDeviceMetricsOverride', {
    width,
    height,
    deviceScaleFactor: 1,
    mobile: false,
  })
}
