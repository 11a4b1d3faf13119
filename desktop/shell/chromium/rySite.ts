import { randomBytes, randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import type { WebSocket } from 'ws'
import { createRyAddress, type RyPlaces, roomOf, ryToken } from '../page/ryAddress'
import type { RyBody, RyHandler, SocketListener } from '../shell'
import type { Site } from './loopback'
import { createSockets } from './sockets'
import { isTried, trialPage } from './trialPage'

export type RySession = { places: RyPlaces; toAddress: (ry: string) => string; end: () => void }

type Session = {
  secret: string
  handler: RyHandler
  /** The member brings the browser. */
  isForeign: boolean
}

/** Answers ry requests. Each session has its own secret, so that its addresses open nothing of another. */
export function createRySites() {
  const sessions = new Set<Session>()
  const doors = new Map<string, { listener: SocketListener; opened: WebSocket[] }>()
  const accept = createSockets(1024 ** 3)

  function siteOf({ hostname, pathname }: URL): Site | undefined {
    const [, name = '', token] = /^(?:\w+\.)?([a-z0-9_-]+)-([0-9a-f]{24})\.localhost$/.exec(hostname) ?? []
    if (!token) return undefined
    const room = roomOf(name, pathname)
    for (const session of sessions)
      if (ryToken(session.secret, room) === token)
        return {
          answer: (request, response, url) => answerRy(session, name, request, response, url),
          upgrade,
        }
    return undefined
  }

  // An effect can find the name of its page's door, and then sends what it likes, in as many messages at once as it
  // has sockets. That may cost it its own film, and nobody else anything.
  const upgrade: Site['upgrade'] = (request, socket, head, { pathname }) => {
    const door = doors.get(pathname.split('/-/')[1] ?? '')
    if (!door) return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
    void accept(request, socket, head, opened => {
      opened.on('error', () => opened.terminate())
      opened.on('message', (data: Buffer) => {
        try {
          door.listener(data)
        } catch {
          opened.terminate()
        }
      })
      // A page that loads anew opens its next socket while the last one still ends.
      if (door.opened.push(opened) > 2) door.opened.shift()!.terminate()
    })
  }

  /** Only a browser that the member brings has to name the port: ours reach nothing else. */
  function open(handler: RyHandler, port: string): RySession {
    const session = { secret: randomBytes(16).toString('hex'), handler, isForeign: port !== '' }
    const places = { secret: session.secret, port }
    sessions.add(session)
    return { places, toAddress: createRyAddress(places), end: () => sessions.delete(session) }
  }

  /** Pages open a socket under a name that only they were told. */
  function listen(listener: SocketListener) {
    const name = randomUUID()
    doors.set(name, { listener, opened: [] })
    return { address: `-/${name}`, end: () => void doors.delete(name) }
  }

  return { siteOf, open, listen }
}

// The browser would write a copy of each film into its cache, and read at half the speed meanwhile.
const isLong = (body: RyBody) =>
  typeof body === 'object' && 'file' in body && body.end - body.start > 4 * 1024 * 1024

// Whatever is served here as a document runs code from elsewhere: an effect, or what an agent wrote to measure with.
// It loads its own files and nothing else, and opens neither windows nor dialogs. These stand on every answer, since
// not only pages hold scripts.
const ROOM_RULES = {
  'content-security-policy': [
    'sandbox allow-scripts allow-same-origin',
    "default-src 'self' data: blob: 'unsafe-inline' 'unsafe-eval'",
    'worker-src blob:',
    "frame-src 'none'",
    "form-action 'none'",
  ].join('; '),
  // The rules above leave out calls from browser to browser.
  'connection-allowlist': '(response-origin)',
}

async function answerRy(
  { handler, isForeign }: Session,
  host: string,
  request: IncomingMessage,
  response: ServerResponse,
  url: URL,
) {
  const dropped = new AbortController()
  response.on('close', () => dropped.abort())
  const { status, headers, body } = await handler({
    host,
    path: url.pathname,
    query: url.search,
    range: request.headers.range ?? null,
    signal: dropped.signal,
  })
  if (dropped.signal.aborted) return
  if (isForeign && headers['content-type']?.startsWith('text/html') && !isTried(url)) {
    const { rules, body } = trialPage(url)
    response.writeHead(200, { ...ROOM_RULES, 'content-security-policy': rules, 'content-type': 'text/html' })
    return void response.end(body)
  }
  response.writeHead(status, {
    ...ROOM_RULES,
    ...(isLong(body) && { 'cache-control': 'no-store' }),
    ...headers,
  })
  if (request.method === 'HEAD') return void response.end()
  if (typeof body === 'string' || body instanceof Uint8Array) return void response.end(body)
  const file = createReadStream(body.file, { start: body.start, end: body.end, highWaterMark: 256 * 1024 })
  try {
    await pipeline(file, response)
  } catch (error) {
    // A seek drops the request in the middle of the file; everything else is worth a line.
    if (!dropped.signal.aborted) throw error
  }
}
