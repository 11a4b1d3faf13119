import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import type { Duplex } from 'node:stream'

// One server on the loopback address carries the page, the bridge, the ry scheme and second starts. Each is a site
// of its own, found by the address that the request names; a request that names none of them gets nothing.

export type Site = {
  answer(request: IncomingMessage, response: ServerResponse, url: URL): void | Promise<void>
  upgrade?(request: IncomingMessage, socket: Duplex, head: Buffer, url: URL): void
}
export type Loopback = {
  readonly port: number
  /** Answers undefined for addresses that are not its own. */
  addSite(find: (url: URL) => Site | undefined): void
  close(): void
}

/** Takes another port when the wanted one is in use. */
export async function openLoopback(wantedPort: number | null): Promise<Loopback> {
  const finders: ((url: URL) => Site | undefined)[] = []
  const siteOf = (url: URL) => {
    for (const find of finders) {
      const site = find(url)
      if (site) return site
    }
    return undefined
  }

  const server = createServer(async (request, response) => {
    const url = urlOf(request)
    const site = url && siteOf(url)
    // Nothing at all: a page that may load nothing from here has to see its request fail.
    if (!site) return void request.socket.destroy()
    try {
      await site.answer(request, response, url)
    } catch (error) {
      console.error(`${url.hostname.split('.').at(-2)?.split('-')[0]} ${url.pathname}:`, error)
      if (response.headersSent) response.destroy()
      else response.writeHead(500, { 'content-type': 'text/plain' }).end('failed')
    }
  })
  server.on('upgrade', (request, socket, head) => {
    const url = urlOf(request)
    const site = url && siteOf(url)
    socket.on('error', () => socket.destroy())
    if (url && site?.upgrade) site.upgrade(request, socket, head, url)
    else socket.destroy()
  })
  // The server itself forgets those that became web sockets.
  const connections = new Set<Socket>()
  server.on('connection', socket => {
    connections.add(socket)
    socket.on('close', () => connections.delete(socket))
  })
  // Unwanted: a page waits long between two requests, and uploads may take their time.
  server.keepAliveTimeout = 60_000
  server.requestTimeout = 0

  const listen = (port: number) =>
    new Promise<boolean>((resolve, reject) => {
      const onError = (error: NodeJS.ErrnoException) =>
        port !== 0 && (error.code === 'EADDRINUSE' || error.code === 'EACCES')
          ? resolve(false)
          : reject(error)
      server.once('error', onError)
      server.listen(port, '127.0.0.1', () => {
        server.off('error', onError)
        resolve(true)
      })
    })
  if (!wantedPort || !(await listen(wantedPort))) await listen(0)

  return {
    port: (server.address() as AddressInfo).port,
    addSite(find) {
      finders.push(find)
    },
    close() {
      server.close()
      for (const socket of connections) socket.destroy()
    },
  }
}

// Offscreen pages with a session of their own reach us as their proxy and send whole addresses.
function urlOf(request: IncomingMessage): URL | null {
  try {
    return new URL(request.url ?? '/', `http://${request.headers.host}`)
  } catch {
    return null
  }
}
