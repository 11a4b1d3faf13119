// Pages load whatever lies on this computer or on the server through ry addresses: the host says what is asked for,
// the path which one.

import { extname, join } from 'node:path'
import { PICTURE_TYPES } from '../../../shared/pictureTypes'
import { pathTo } from '../../../shared/server/pathTo'
import { bytesResponse, fileResponse, notFound } from '../../shell/fileResponse'
import type { RyAnswer, RyHandler, RyRequest } from '../../shell/shell'
import { reportUnless } from '../base/report'
import type { ServerFile } from '../base/serverCall'
import { PLAYER_COPY } from '../media/playerCopies'
import { SCAN_MAX_EDGE, STILL_MAX_EDGE, stillName } from '../media/stills'
import type { ElementView } from '../pictures/elementPicture'
import type { KeptFrame } from './keptFrames'

type ServedPath = Parameters<ServerFile>[0]
type Answer = RyAnswer | Promise<RyAnswer>

/** What other subjects answer. A host whose subject is not there answers "not found". */
export type RySources = {
  serverFile: ServerFile
  workDir?: (projectId: string) => string
  keptFrame?: KeptFrame
  videoPathOf?: (projectId: string) => string | null
  /** A picture or video inside the project's folder. */
  projectFile?: (projectId: string, path: string) => { file: string; type: string } | null
  elementPicture?: (projectId: string, element: string, view: ElementView) => Promise<string | null>
  galleryResponse?: (request: RyRequest) => Answer
  fontResponse?: (request: RyRequest) => Answer
  extractResponse?: (request: RyRequest) => Answer
  /** Null for anyone but an admin. */
  adminCode?: (path: string) => string | null | Promise<string | null>
}

const STRIP_STILLS = 16
/**
 * The budget for all held clips together, not for each.
 */
const CLIP_CACHE_BYTES = 64 * 1024 * 1024
const FILE_TIMEOUT_MS = 300_000

/**
 * Builds one table from host to answering function, once, and looks each request up in it. Server
 * hosts turn the path into an API path and go through fromServer, project hosts go through
 * fromDisk, and the rest call their source directly. A Map is used because a lookup by an
 * inherited name such as 'constructor' finds nothing in it.
 */
export function createRyScheme(sources: RySources): RyHandler {
  const fromServer = reServe(sources.serverFile)
  const hosts = new Map<string, (request: RyRequest) => Answer>([
    ...Object.entries(SERVER_PATHS).map(
      ([host, serverPath]) =>
        [host, (request: RyRequest) => fromServer(serverPath(request.path), request)] as const,
    ),
    ...Object.entries(localFiles(sources)).map(([host, find]) => [host, fromDisk(find)] as const),
    ['admin', ({ path }) => adminAnswer(sources, path)],
    ['gallery', request => sources.galleryResponse?.(request) ?? notFound],
    ['font', request => sources.fontResponse?.(request) ?? notFound],
    ['extract', request => sources.extractResponse?.(request) ?? notFound],
  ])
  return async request => readable(await (hosts.get(request.host)?.(request) ?? notFound))
}

// Fonts load only with this header, and the page reads pixels of the pictures that it shows.
function readable(answer: RyAnswer): RyAnswer {
  if (!/^(font|image)\//.test(answer.headers['content-type'] ?? '')) return answer
  // The answer's own headers are spread last, so a source that sets this header itself keeps its
  // value.
  return { ...answer, headers: { 'access-control-allow-origin': '*', ...answer.headers } }
}

// Pictures from the server: the page has no token of its own.

const matched = (pattern: RegExp, serverPath: (...parts: string[]) => ServedPath) => (path: string) => {
  // A path that does not match gives null, and fromServer then answers "not found" without a call.
  // Groups are passed in order: '/a_x/still/12' gives 'a_x', 'still/' and '12', while '/a_x/12'
  // gives undefined in the middle, which chooses the other route.
  const match = pattern.exec(path)
  return match && serverPath(...match.slice(1))
}

/**
 * Each pattern is anchored at both ends, so a path with anything extra matches none of them. Keep
 * that when adding a host.
 */
const SERVER_PATHS: Record<string, (path: string) => ServedPath | null> = {
  'effect-cover': matched(/^\/([0-9a-f]{10})$/, pack => pathTo('/api/effects/:id/cover', { id: pack })),
  'effect-preview': matched(/^\/([0-9a-f]{10})\/(\d{1,3})$/, (pack, index) =>
    pathTo('/api/effects/:id/previews/:index', { id: pack, index }),
  ),
  'agent-image': matched(/^\/(a_[\w-]{1,64})\/(\d{1,5})$/, (run, number) =>
    pathTo('/api/agent/:run/images/:number', { run, number }),
  ),
  'run-image': matched(/^\/(a_[\w-]{1,64})\/(still\/)?(\d{1,6})$/, (run, still, number) =>
    still
      ? pathTo('/api/runs/:run/images/still/:number', { run, number })
      : pathTo('/api/runs/:run/images/:number', { run, number }),
  ),
  'chat-image': matched(/^\/(ci_[\w-]{1,64})$/, image => pathTo('/api/chat/images/:image', { image })),
  server: matched(/^\/api\/projects\/([\w-]+)\/frames\/(\d+)$/, (id, index) =>
    pathTo('/api/projects/:id/frames/:index', { id, index }),
  ),
}

/**
 * Fetches a file whole and answers ranges out of it. Requests for the same key share one load
 * while it runs; afterwards only videos stay in memory, and a picture asked for again is fetched
 * again.
 */
function reServe(serverFile: ServerFile) {
  const clips = createClipCache(CLIP_CACHE_BYTES)
  const underWay = new Map<string, Promise<Clip | null>>()

  async function load(path: ServedPath, key: string): Promise<Clip | null> {
    // The time limit belongs to the load and not to one request's signal, since several requests
    // may be waiting for the same load.
    const response = await serverFile(path, AbortSignal.timeout(FILE_TIMEOUT_MS))
    if (!response?.ok) {
      // The body of a refusal is not read, so it is cancelled to let its connection go.
      await response?.body?.cancel()
      return null
    }
    const bytes = new Uint8Array(await response.arrayBuffer())
    const file = { type: response.headers.get('content-type') ?? 'image/jpeg', bytes }
    if (file.type.startsWith('video/')) clips.add(key, file)
    return file
  }

  return async function fromServer(path: ServedPath | null, request: RyRequest): Promise<RyAnswer> {
    if (!path) return notFound
    // An effect that was uploaded anew has another version in its query.
    const key = path + request.query
    let loading = underWay.get(key)
    if (!loading && !clips.get(key)) {
      // A failure becomes null here, so everyone waiting gets "not found" instead of an error. The
      // key is removed either way, and the next request tries again.
      loading = load(path, key)
        .catch(error => {
          reportUnless('offline', 'Fetching a picture of the server', error)
          return null
        })
        .finally(() => underWay.delete(key))
      // The removal above runs in a later turn even if the load ends quickly, so it cannot come
      // before this line and leave a finished load in the map.
      underWay.set(key, loading)
    }
    // Those who waited take the loaded file itself, so even a clip too big for the cache reaches
    // them. Nothing is awaited between the check above and this get, so a clip seen there is still
    // held.
    const file = loading ? await loading : clips.get(key)
    if (!file) return notFound
    const answer = bytesResponse(file.bytes, file.type, request)
    return { ...answer, headers: { ...answer.headers, 'cache-control': 'max-age=86400' } }
  }
}

type Clip = { type: string; bytes: Uint8Array }

// A player asks for a clip range by range while the server sends it whole: the last few stay here.
function createClipCache(maxBytes: number) {
  // A Map keeps the order of insertion, so its first key is the clip unused for longest.
  const clips = new Map<string, Clip>()
  let heldBytes = 0
  function drop(path: string) {
    heldBytes -= clips.get(path)?.bytes.length ?? 0
    clips.delete(path)
  }
  function add(path: string, clip: Clip) {
    // Dropped first, so that a clip added again is not counted twice and moves to the end of the
    // order.
    drop(path)
    clips.set(path, clip)
    heldBytes += clip.bytes.length
    // With 30 and 30 MiB held, a clip of 10 makes 70, over the 64 allowed, so the oldest goes and
    // 40 remain. A clip larger than the whole budget pushes out everything and then itself.
    for (const oldest of clips.keys()) {
      if (heldBytes <= maxBytes) break
      drop(oldest)
    }
  }
  return {
    add,
    get(path: string): Clip | undefined {
      const clip = clips.get(path)
      if (clip) add(path, clip) // the newest again
      return clip
    },
  }
}

// Files of this computer's projects

type Found = { file: string; type?: string } | null
type Find = (id: string, item: string, request: RyRequest) => Found | Promise<Found>

/**
 * One find function for each project host. The id has been checked by fromDisk before a find runs,
 * but the item is whatever the page wrote, so each find that uses it must test it or hand it to a
 * source that decides.
 */
function localFiles(sources: RySources): Record<string, Find> {
  const { workDir, keptFrame, videoPathOf, projectFile, elementPicture } = sources
  const file = (path: string | null | undefined): Found => (path ? { file: path } : null)
  // A search leaves its stills here. One that is gone, or was kept under another name, comes from the video again.
  const still =
    (folder: string, heightPx: number) => async (id: string, _item: string, request: RyRequest) => {
      // Number turns both a missing and an empty value into 0, which would serve the first frame;
      // NaN fails the comparison below instead.
      const seconds = Number(new URLSearchParams(request.query).get('t') || Number.NaN)
      if (!(seconds >= 0)) return null
      return file(await keptFrame?.(id, join(folder, stillName(seconds)), () => seconds, heightPx))
    }

  return {
    media: (id, item) =>
      file(item === 'copy' && workDir ? join(workDir(id), PLAYER_COPY) : videoPathOf?.(id)),
    poster: async id => file(await keptFrame?.(id, 'poster.jpg', () => 0, 720)),
    strip: async (id, item) => {
      const index = Number(item)
      // '5' and '05' are both accepted and name the same file, because the name is made from the
      // number.
      if (!/^\d{1,2}$/.test(item) || index >= STRIP_STILLS) return null
      // The middle of each sixteenth: index 3 of a 32-second video gives 3.5 / 16 * 32, which is
      // second 7.
      const at = (videoSeconds: number) => ((index + 0.5) / STRIP_STILLS) * videoSeconds
      return file(await keptFrame?.(id, join('strip', `${index}.jpg`), at, 96))
    },
    frame: still('frames', STILL_MAX_EDGE),
    scan: still('scan', SCAN_MAX_EDGE),
    element: async (id, item, { query }) => {
      const view = new URLSearchParams(query).has('card') ? 'card' : 'stage'
      return file(/^E\d{1,3}$/.test(item) ? await elementPicture?.(id, item, view) : null)
    },
    'project-file': (id, _item, { path }) => {
      // Taken from the full path, since the item holds only its first folder: '/p1/a/b%20c.mp4'
      // becomes 'a/b c.mp4'. Malformed escapes throw a URIError, which fromDisk turns into "not
      // found".
      const encoded = path.replace(/^\/+[^/]+\//, '')
      return projectFile?.(id, decodeURIComponent(encoded)) ?? null
    },
  }
}

function fromDisk(find: Find) {
  return async (request: RyRequest): Promise<RyAnswer> => {
    const [id = '', item = ''] = request.path.split('/').filter(Boolean)
    // The id becomes part of folder names, so it may hold no dot and no slash.
    if (!/^[\w-]{1,64}$/.test(id)) return notFound
    let found: Found
    try {
      // Awaited inside the try, so a find that rejects later is caught like one that throws at
      // once.
      found = await find(id, item, request)
    } catch (error) {
      // Pages may ask for anything.
      if (!(error instanceof URIError)) reportUnless('gone', 'Serving a file of a project', error)
      return notFound
    }
    return found ? fileResponse(found.file, found.type ?? typeOf(found.file), request) : notFound
  }
}

function typeOf(file: string): string {
  // Lower case, so that '.MOV' counts as '.mov'. An ending that is neither a known picture nor
  // that one is served as MP4.
  const ending = extname(file).toLowerCase()
  return PICTURE_TYPES[ending] ?? (ending === '.mov' ? 'video/quicktime' : 'video/mp4')
}

async function adminAnswer({ adminCode }: RySources, path: string): Promise<RyAnswer> {
  // One file name directly under the host, in lower case. Anything else is refused without asking
  // the source.
  const code = /^\/[a-z0-9-]+\.js$/.test(path) ? await adminCode?.(path) : null
  if (typeof code !== 'string') return notFound
  return {
    status: 200,
    headers: { 'content-type': 'text/javascript; charset=utf-8', 'cache-control': 'no-store' },
    body: code,
  }
}
