// What everything else stands on: a call over the bridge, a file over the ry scheme.

import { createReadStream, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WebSocket, WebSocketServer } from 'ws'
import type { BenchRow, BenchRows } from '../benchRow'
import { freshHome, startApp } from '../drive'
import { startOffscreenPages } from '../offscreenPages'

const CALLS = 500
const FILE_MB = 256

async function bridgeCall(): Promise<BenchRow> {
  const home = freshHome()
  const app = await startApp({ home })
  const echo = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  // With port 0 the system picks a free port, and the address below can be read only once the
  // server listens.
  await new Promise(resolve => echo.on('listening', resolve))
  echo.on('connection', socket => socket.on('message', message => socket.send(message)))
  const socket = new WebSocket(`ws://127.0.0.1:${(echo.address() as { port: number }).port}`)
  await new Promise(resolve => socket.on('open', resolve))
  return {
    name: 'a call from the page to the core and back',
    unit: 'ms',
    // The function runs in the page and cannot see this module's constants, so the number of calls
    // is handed over as an argument. Each call waits for the one before, which makes the mean a
    // round trip: 500 calls in 250 ms give 0.5 ms.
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
          // Listening after sending loses nothing, because the answer can arrive only in a later
          // turn of the event loop.
          await new Promise(resolve => socket.once('message', resolve))
        }
        return (performance.now() - begunAt) / CALLS
      },
    },
    async close() {
      socket.close()
      echo.close()
      await app.close()
      // On some systems files stay busy for a moment after a program ends, hence the retries.
      rmSync(home, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

async function fileThroughput(): Promise<BenchRow> {
  const dir = mkdtempSync(join(tmpdir(), 'bench-ry-'))
  const file = join(dir, 'film.mp4')
  writeFileSync(file, Buffer.alloc(FILE_MB * 1024 ** 2, 7))
  // A path that ends in "film" gets the whole file, and any other an empty page to run the fetch
  // in. The end is the last byte itself, not the one after it, hence the minus one.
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
  // The slash at the end matters: it makes the page's "film" resolve to a path below /p/, which
  // the handler above answers with the file.
  await page.load('ry://media/p/')
  // Turns a time into a rate, so here more is better, unlike in the row above: 256 MB in half a
  // second give 512.
  const perSecond = async (read: () => Promise<unknown>) => {
    const begunAt = performance.now()
    await read()
    return FILE_MB / ((performance.now() - begunAt) / 1000)
  }
  return {
    name: `a file of ${FILE_MB} MB read by a page`,
    unit: 'MB/s',
    // The stream is piped into a sink that drops each part, so the page reads all bytes without
    // holding the whole file.
    ours: () =>
      perSecond(() =>
        page.evaluate(`fetch('film').then(answer => answer.body.pipeTo(new WritableStream()))`),
      ),
    against: {
      name: 'the same file read by the core',
      measure: () =>
        perSecond(async () => {
          // The empty loop body is intended: walking through the parts of 256 KB is the reading
          // itself.
          for await (const _part of createReadStream(file, { highWaterMark: 256 * 1024 }));
        }),
    },
    async close() {
      await pages.close()
      rmSync(dir, { recursive: true })
    },
  }
}

export const rows: BenchRows = [bridgeCall, fileThroughput]
