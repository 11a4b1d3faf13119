/*
 * Answers what is asked of the page's origin: documents with the bridge script put into their
 * head, other files, uploads, and the sockets of the bridge. Keys lead a window through this:
 * startPath makes a start key, page() trades it once for a window key that it writes into the
 * document, and upgrade and takeUpload ask for that window key. Documents and files come from a
 * folder or from a development server, as setPage last said; it has to run before the first
 * document goes out, since it also sets the content rules.
 */
import { createHash, randomBytes } from 'node:crypto'
import { createReadStream, createWriteStream, existsSync, readFileSync, statSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http'
import { dirname, extname, join, normalize, resolve, sep } from 'node:path'
import type { Duplex } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { PICTURE_TYPES } from '../../../shared/pictureTypes'
import { ryToken } from '../page/ryAddress'
import { SETTING_NAME, START_KEY, type WindowSetting } from '../page/wire'
import type { WindowOptions } from '../shell'
import type { Site } from './loopback'
import type { Pages } from './pages'
import { createSockets } from './sockets'

export const PAGE_HOST = 'lumaquill.localhost'
const MAX_MESSAGE_BYTES = 128 * 1024 * 1024

/**
 * Serves the windows' page with the bridge before its own scripts. Files are no secret; the bridge opens only to
 * windows that came with a key, under this origin.
 */
export function createPageSite(options: {
  origin: string
  bridgeScript: string
  pages: Pages
  /** Where files land that a page sends because they have no path. */
  incomingDir: string
}) {
  const { origin, pages, bridgeScript } = options
  // Start keys wait here until their document is asked for; window keys are what the loaded page
  // shows from then on.
  const startKeys = new Map<string, { windowId: string; setting: Omit<WindowSetting, 'key'> }>()
  const windowKeys = new Map<string, string>()
  let source: WindowOptions['page'] = { dir: '' }
  let rules = ''
  const accept = createSockets(MAX_MESSAGE_BYTES)

  const site: Site = {
    async answer(request, response, url) {
      // Any page in the member's browser may ask. It must not even find out that somebody is here.
      if (isForeign(request)) return void request.socket.destroy()
      switch (url.pathname) {
        case '/-/start':
          return // the window waits here until it is sent to its page
        case '/favicon.ico': // asked for by every browser; the page names its own picture
          return void response.writeHead(204).end()
        case '/-/upload':
          return takeUpload(request, response, url)
      }
      // Our own paths are dealt with above, so they never reach the development server.
      if ('address' in source) return forward(source.address, request, response, html => page(html, url))
      const file = fileAt(source.dir, url.pathname === '/' ? '/index.html' : url.pathname)
      if (!file) return void response.writeHead(404).end('not found')
      const type = TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
      // Documents are read whole, because the bridge has to be inserted; other files are streamed.
      if (extname(file) === '.html') return page(readFileSync(file, 'utf8'), url)(response)
      // The names of built files change with their content.
      const kept = url.pathname.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache'
      response.writeHead(200, { 'content-type': type, 'cache-control': kept })
      // When the reader leaves midway the headers are already out, so there is nobody left to
      // tell.
      await pipeline(createReadStream(file), response).catch(() => {})
    },

    upgrade(request, socket, head, url) {
      const windowId = windowKeys.get(url.searchParams.get('key') ?? '')
      // Path, key and origin must all fit. A page's script cannot choose its Origin header, so a
      // key alone does not let another site's page in.
      if (url.pathname === '/-/bridge' && windowId && request.headers.origin === origin) {
        const mark = url.searchParams.get('page') ?? ''
        void accept(request, socket, head, client => pages.connect(client, windowId, mark))
      } else if ('address' in source && !url.pathname.startsWith('/-/'))
        forwardSocket(source.address, request, socket)
      else socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
    },
  }

  /** The page's document, with the window's setting when the address brought its one-time key. */
  function page(html: string, url: URL) {
    const startKey = url.searchParams.get(START_KEY) ?? ''
    const start = startKeys.get(startKey)
    let setting = ''
    if (start) {
      // Used up at once: loading the same address again gives the document without a setting.
      startKeys.delete(startKey)
      const key = randomBytes(24).toString('hex')
      windowKeys.set(key, start.windowId)
      const text = JSON.stringify({ key, ...start.setting })
      // The ampersand goes first, or it would spoil the &quot; made after it. {"a":1} becomes
      // {&quot;a&quot;:1}, which the browser turns back when it reads the attribute.
      setting = `<meta name="${SETTING_NAME}" content="${text.replace(/&/g, '&amp;').replace(/"/g, '&quot;')}">`
    }
    // Within the document, so that it runs while the page's own scripts are still on their way.
    const withBridge = html.replace(
      /<head[^>]*>/i,
      head => `${head}${setting}<script>${bridgeScript}</script>`,
    )
    // The bridge was inserted by a function, since dollar signs in a plain replacement string
    // would be read as patterns. Writing is left to the returned function, so that files and
    // forwarded documents go out with the same headers.
    return (response: ServerResponse) => {
      response.writeHead(200, {
        'content-type': 'text/html; charset=utf-8',
        'cache-control': 'no-store',
        'content-security-policy': rules,
        'referrer-policy': 'same-origin',
        'permissions-policy': 'focus-without-user-activation=(self)', // an effect must not take the keyboard
      })
      response.end(withBridge)
    }
  }

  async function takeUpload(request: IncomingMessage, response: ServerResponse, url: URL) {
    const [path = '', into = '', key = '', kind] = ['path', 'into', 'key', 'kind'].map(
      name => url.searchParams.get(name) ?? '',
    )
    const allowed = windowKeys.has(key) && request.method === 'POST' && request.headers.origin === origin
    // Word characters and hyphens only, 36 of them, the length of a UUID. Without dots or slashes
    // the name stays one folder directly below incomingDir.
    if (!allowed || !/^[\w-]{36}$/.test(into)) return void response.writeHead(403).end()
    const root = join(options.incomingDir, into)
    // Each part is cleaned by itself: a/../b.txt lands in a/_/b.txt, and an empty path becomes the
    // file _.
    const target = resolve(root, ...path.split('/').map(safeName))
    if (!target.startsWith(root + sep)) return void response.writeHead(400).end()
    // A folder is made itself and its request body is not read; for a file only the folders above
    // it are made.
    await mkdir(kind === 'folder' ? target : dirname(target), { recursive: true, mode: 0o700 })
    if (kind !== 'folder') await pipeline(request, createWriteStream(target))
    // The answer is the absolute path where the file or folder now lies.
    response.end(target)
  }

  return {
    site,
    setPage(page: WindowOptions['page'], ry: WindowSetting['ry']) {
      source = page
      // null stands for a development server, whose own inline scripts cannot be known by hash.
      rules = contentRules(origin, ry, 'address' in page ? null : bridgeScript)
    },
    /** A path that opens the window once. */
    startPath(windowId: string, setting: Omit<WindowSetting, 'key'>): string {
      const key = randomBytes(16).toString('hex')
      // A window has one start key at a time, so an earlier path that was never opened stops
      // working as such.
      for (const [old, start] of startKeys) if (start.windowId === windowId) startKeys.delete(old)
      startKeys.set(key, { windowId, setting })
      return `/?${START_KEY}=${key}`
    },
  }
}

/**
 * Without the header a request counts as "none", like an address typed by hand. Both same-site and
 * cross-site are foreign, so other localhost names are kept out too. Opening the page as a
 * top-level document is let through from anywhere; in a frame the destination would be "iframe".
 */
function isForeign({ headers }: IncomingMessage): boolean {
  const from = headers['sec-fetch-site'] ?? 'none'
  return from !== 'same-origin' && from !== 'none' && headers['sec-fetch-dest'] !== 'document'
}

function fileAt(dir: string, address: string): string | null {
  try {
    // Decoded before it is normalized, so that escaped dots count as dots: /%2e%2e/x becomes
    // /../x, then /x, and stays below dir.
    const file = resolve(dir, `.${normalize(decodeURIComponent(address))}`)
    // The separator belongs to the comparison: without it a neighbour such as page-old would pass
    // for the folder page.
    return file.startsWith(resolve(dir) + sep) && statSync(file).isFile() ? file : null
  } catch {
    return null // no such file, or an address that names none
  }
}

/**
 * The hash covers the exact text of the bridge script, so page() must insert the very same string;
 * one more space and the browser would refuse to run it. Pictures, media, fonts and frames may
 * come from any ry host, scripts only from the page itself and the admin hosts with the right
 * token.
 */
function contentRules(origin: string, { secret, port }: WindowSetting['ry'], onlyInline: string | null) {
  // The port follows the host name directly, so it has to bring its own colon.
  const ry = `http://*.localhost${port}`
  const admin = `http://*.admin-${ryToken(secret, 'admin')}.localhost${port}`
  // A page server of the development build tool puts scripts of its own into the document.
  const inline =
    onlyInline === null
      ? "'unsafe-inline'"
      : `'sha256-${createHash('sha256').update(onlyInline).digest('base64')}'`
  return [
    "default-src 'self'",
    `img-src 'self' data: blob: ${ry}`,
    `media-src 'self' blob: ${ry}`,
    `font-src 'self' data: ${ry}`,
    "style-src 'self' 'unsafe-inline'",
    `script-src 'self' ${inline} ${admin}`,
    `connect-src 'self' ${origin.replace('http', 'ws')}`,
    `frame-src ${ry}`,
    "frame-ancestors 'none'",
    "base-uri 'none'",
    "object-src 'none'",
  ].join('; ')
}

/**
 * Makes one path part harmless as a name: a:b becomes a_b, and an empty part, . or .. becomes _.
 */
const safeName = (name: string) => {
  const safe = name.replace(/[/\\:\0]/g, '_')
  return safe === '..' || safe === '.' || !safe ? '_' : safe
}

// During development the page comes from the build tool's own server, under the same origin as always.

async function forward(
  address: string,
  request: IncomingMessage,
  response: ServerResponse,
  page: (html: string) => (response: ServerResponse) => void,
) {
  // The answer is asked for uncompressed, because page() must find the head tag in plain text.
  const { method, headers } = request
  const asked = httpRequest(new URL(request.url ?? '/', address), {
    method,
    headers: { ...headers, host: new URL(address).host, 'accept-encoding': 'identity' },
  })
  request.pipe(asked)
  // An error before the answer rejects, and the loopback server that awaits us turns it into a
  // 500.
  const answer = await new Promise<IncomingMessage>((resolve, reject) => {
    asked.on('response', resolve)
    asked.on('error', reject)
  })
  if (!answer.headers['content-type']?.includes('text/html')) {
    response.writeHead(answer.statusCode ?? 502, answer.headers)
    return pipeline(answer, response).catch(() => {})
  }
  // HTML is gathered whole, since a head tag or a character may be split between two parts. It
  // goes out with the headers of page(), not with those of the development server.
  const parts: Buffer[] = []
  for await (const part of answer) parts.push(part as Buffer)
  page(Buffer.concat(parts).toString('utf8'))(response)
}

function forwardSocket(address: string, request: IncomingMessage, socket: Duplex) {
  // Host and origin name the development server, as if its own page were connecting.
  const asked = httpRequest(new URL(request.url ?? '/', address), {
    headers: { ...request.headers, host: new URL(address).host, origin: new URL(address).origin },
  })
  asked.on('error', () => socket.destroy())
  asked.on('upgrade', (answer, other) => {
    // The handshake's headers are passed on unchanged: Sec-WebSocket-Accept is worked out from the
    // key that the browser sent, and the browser checks it.
    const lines = Object.entries(answer.headers).map(([name, value]) => `${name}: ${value}`)
    socket.write(`HTTP/1.1 101 Switching Protocols\r\n${lines.join('\r\n')}\r\n\r\n`)
    other.on('error', () => socket.destroy())
    // Either end that closes takes the other with it, so no half of a connection is left over.
    socket.on('close', () => other.destroy())
    other.on('close', () => socket.destroy())
    other.pipe(socket).pipe(other)
  })
  asked.end()
}

/**
 * The keys are in lower case, as the lookup lowers the extension first; an unknown one is sent as
 * plain bytes.
 */
const TYPES: Record<string, string> = {
  ...PICTURE_TYPES,
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.woff2': 'font/woff2',
}

export const readBridgeScript = (dir: string) => {
  const file = join(dir, 'bridge.js')
  if (!existsSync(file)) throw new Error(`${file} is missing: build the core first`)
  return readFileSync(file, 'utf8')
}
