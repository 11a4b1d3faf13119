import type { WebSocket } from 'ws'
import { asString, isRecord, type JsonRecord, messageOf } from '../../shared/narrow'
import type { Site } from './chromium/loopback'
import { createSockets } from './chromium/sockets'

export type Driver = Record<string, (params: JsonRecord) => unknown>

/**
 * For other processes of the same member, who alone can read the key in running.json: a second start hands over its
 * arguments, and, only when the application was started for that, a test drives it.
 */
export function createControlSite(options: {
  key: string
  onStart: (args: string[]) => JsonRecord
  driver: ((tell: (event: JsonRecord) => void) => Driver) | null
}): (url: URL) => Site | undefined {
  const accept = createSockets(1024 ** 3)

  const site: Site = {
    async answer(request, response, url) {
      // Nothing at all, or any web page could find out that the application runs.
      if (request.headers.authorization !== options.key || url.pathname !== '/start')
        return void request.socket.destroy()
      const parts: Buffer[] = []
      for await (const part of request) parts.push(part as Buffer)
      const args: unknown = JSON.parse(Buffer.concat(parts).toString('utf8'))
      const answer = options.onStart(Array.isArray(args) ? args.map(asString) : [])
      response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
    },
    upgrade(request, socket, head, url) {
      const { driver } = options
      if (!driver || request.headers.authorization !== options.key || url.pathname !== '/drive')
        return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
      void accept(request, socket, head, client => serveDriver(client, driver))
    },
  }
  return url => (url.hostname === '127.0.0.1' ? site : undefined)
}

function serveDriver(
  socket: WebSocket,
  createDriver: NonNullable<Parameters<typeof createControlSite>[0]['driver']>,
) {
  const tell = (message: JsonRecord) => {
    if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(message))
  }
  const driver = createDriver(tell)
  socket.on('error', () => socket.terminate())
  socket.on('message', async data => {
    const message: unknown = JSON.parse(data.toString())
    if (!isRecord(message)) return
    const { id, name, params } = message
    try {
      const value = await driver[asString(name)]!(isRecord(params) ? params : {})
      tell({ id, value })
    } catch (error) {
      tell({ id, error: messageOf(error) })
    }
  })
}
