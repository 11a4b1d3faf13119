// What everything else stands on: a call over the bridge, a file over the ry scheme, a drawn frame.

import { createReadStream, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { WebSocket, WebSocketServer } from 'ws'
import type { OffscreenPage } from '../../desktop/shell/shell'
import type { BenchRow, BenchRows } from '../benchRow'
import { freshHome, startApp } from '../drive'
import { startOffscreenPages } from '../offscreenPages'

const CALLS = 500
const FILE_MB = 256
const FRAMES = 6

async function bridgeCall(): Promise<BenchRow> {
  const home = freshHome()
  const app = await startApp({ home })
  const echo = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  await new Promise(resolve => echo.on('listening', resolve))
  echo.on('connection', socket => socket.on('message', message => socket.send(message)))
  const socket = new WebSocket(`ws://127.0.0.1:${(echo.address() as { port: number }).port}`)
  await new Promise(resolve => socket.on('open', resolve))
  return {
    name: 'a call from the page to the core and back',
    unit: 'ms',
    ours: () =>
      app.page.evaluate(async (calls: number) => {
        const begunAt = performance.now()
        for (let call = 0; call < calls; call++) await window.lumaquill!.projectsRoot()
        return (performance.now() - begunAt) / calls
      }, CALLS),
    against: {
      name: 'an empty echo between two sockets',
      async measure() {
        const begunAt = performance.now()
        for (let call = 0; call < CALLS; call++) {
          socket.send('{}')
          await new Promise(resolve => socket.once('message', resolve))
        }
        return (performance.now() - begunAt) / CALLS
      },
    },
    async close() {
      socket.close()
      echo.close()
      await app.close()
      rmSync(home, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

async function fileThroughput(): Promise<BenchRow> {
  const dir = mkdtempSync(join(tmpdir(), 'bench-ry-'))
  const file = join(dir, 'film.mp4')
  writeFileSync(file, Buffer.alloc(FILE_MB * 1024 ** 2, 7))
  const pages = await startOffscreenPages(({ path }) =>
    path.endsWith('film')
      ? {
          status: 200,
          headers: { 'content-type': 'video/mp4' },
          body: { file, start: 0, end: FILE_MB * 1024 ** 2 - 1 },
        }
      : { status: 200, headers: { 'content-type': 'text/html' }, body: '' },
  )
  const page = await pages.openOffscreen({ widthPx: 100, heightPx: 100, density: 1 })
  await page.load('ry://media/p/')
  const perSecond = async (read: () => Promise<unknown>) => {
    const begunAt = performance.now()
    await read()
    return FILE_MB / ((performance.now() - begunAt) / 1000)
  }
  return {
    name: `a file of ${FILE_MB} MB read by a page`,
    unit: 'MB/s',
    ours: () =>
      perSecond(() =>
        page.evaluate(`fetch('film').then(answer => answer.body.pipeTo(new WritableStream()))`),
      ),
    against: {
      name: 'the same file read by the core',
      measure: () =>
        perSecond(async () => {
          for await (const _part of createReadStream(file, { highWaterMark: 256 * 1024 }));
        }),
    },
    async close() {
      await pages.close()
      rmSync(dir, { recursive: true })
    },
  }
}

const TITLE = `<!doctype html><meta charset="utf-8"><style>
  html, body { margin: 0; overflow: hidden }
  #root { position: fixed; left: 0; top: 0; width: 1080px; height: 1920px }
  b { position: absolute; left: 100px; top: 1100px; font: 900 150px 'Noto Sans CJK SC'; color: #fff;
    -webkit-text-stroke: 6px #c00; filter: drop-shadow(0 10px 20px #0008) }
</style><div id="root"><b>Hello 你好</b></div>
<script>
  const seek = frame => {
    document.querySelector('b').style.transform = 'translateY(' + 100 * Math.sin(frame / 5) + 'px)'
    return new Promise(done => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done))))
  }
</script>`

const drawnFrames = (pageCount: number) => async (): Promise<BenchRow> => {
  const pages = await startOffscreenPages(() => ({
    status: 200,
    headers: { 'content-type': 'text/html' },
    body: TITLE,
  }))
  const open = await Promise.all(
    Array.from({ length: pageCount }, async (_, index) => {
      const page = await pages.openOffscreen({ widthPx: 1080, heightPx: 1920, density: 1 })
      await page.load(`ry://gallery/${index}/`)
      return page
    }),
  )
  async function perSecond(draw: (page: OffscreenPage) => Promise<unknown>) {
    const begunAt = performance.now()
    await Promise.all(
      open.map(async page => {
        for (let frame = 0; frame < FRAMES; frame++) {
          await page.evaluate(`seek(${frame})`)
          await draw(page)
        }
      }),
    )
    return (FRAMES * pageCount) / ((performance.now() - begunAt) / 1000)
  }
  return {
    name: `frames of 1080×1920 as pixels, ${pageCount === 1 ? 'one page' : `${pageCount} pages at once`}`,
    unit: 'a second',
    rounds: 3,
    ours: () => perSecond(page => page.captureRgba()),
    against: {
      name: "the browser's screenshots, unpacked",
      measure: () =>
        perSecond(async page =>
          sharp(await page.capturePng())
            .ensureAlpha()
            .raw()
            .toBuffer(),
        ),
    },
    close: pages.close,
  }
}

export const rows: BenchRows = [bridgeCall, fileThroughput, drawnFrames(1), drawnFrames(4)]
