// The frame of every path: matching, who is asking, bodies in, answers and refusals out.

import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, rename, rm, stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { dirname } from 'node:path'
import { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { isRecord, type JsonRecord } from '../shared/narrow'
import type { Address, AnswerOf, BodyOf, Unchecked } from '../shared/server/contract'
import type { Faults } from './faults'
import type { Account } from './members'
import { badRequest, notFound, Refusal } from './refusal'

/**
 * Holds for forms as well, since both are gathered in memory as text; raw bodies go to disk in a
 * stream and have the larger limit below.
 */
const maxJsonBytes = 256 * 1024 * 1024
const maxRawBytes = 2 * 1024 * 1024 * 1024
const paramPattern = /^[\w-]{1,80}$/
/**
 * The first character may not be a dot, so ".." does not pass while "app-1.2.zip" does.
 */
const fileParamPattern = /^\w[\w.-]{0,80}$/

export type Visit<Json = JsonRecord> = {
  /** The named parts of the path: letters, digits, "_" and "-" only, so that they may name files. `:file` takes dots. */
  params: Record<string, string>
  query: URLSearchParams
  headers: IncomingMessage['headers']
  device: { id: string; name: string; appVersion: string }
  /** The request comes from this computer. */
  isLocal: boolean
  /** Aborted when the client has gone before the answer: long waits end with it. */
  gone: AbortSignal
  /**
   * The body is a stream that can be read once, so a route uses only one of `json`, `form` and
   * `bodyTo`, and only one time.
   */
  json: () => Promise<Json>
  form: () => Promise<URLSearchParams>
  /** Streams the raw body into a file, which appears whole or not at all. */
  bodyTo: (path: string, wantedSha256?: string) => Promise<{ sizeBytes: number; sha256: string }>
}

export type Call<Json = JsonRecord> = Visit<Json> & { member: Account }
/** A call of this address. */
export type CallOf<At extends Address> = Call<Unchecked<BodyOf<At>>>

/**
 * What a route must return, by its address: a `PlainAnswer` where the contract says "file",
 * nothing where it says undefined, and otherwise the agreed JSON.
 */
type Sent<At extends Address> =
  AnswerOf<At> extends 'file' ? PlainAnswer : AnswerOf<At> extends undefined ? void : AnswerOf<At>
type Answering<At extends Address, Asked> = (asked: Asked) => Sent<At> | Promise<Sent<At>>

/** Who may call a route is said by the table it stands in. */
export type Routes = {
  open?: { [At in Address]?: Answering<At, Visit<Unchecked<BodyOf<At>>>> }
  member?: { [At in Address]?: Answering<At, CallOf<At>> }
  admin?: { [At in Address]?: Answering<At, CallOf<At>> }
  /** What no application asks for: pages for browsers, and the switches of tests. */
  beside?: Record<string, (visit: Visit) => unknown>
}

/**
 * A symbol cannot come out of parsed JSON, so ordinary data with fields such as `status` and
 * `body` is not mistaken for a plain answer.
 */
const plain = Symbol('an answer that is not JSON')
export type PlainAnswer = {
  [plain]: true
  status: number
  headers: Record<string, string>
  body: string | { path: string }
}

export const page = (html: string, status = 200): PlainAnswer => ({
  [plain]: true,
  status,
  headers: {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy':
      "default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'; img-src data:; form-action 'self'; frame-ancestors 'none'",
    'referrer-policy': 'no-referrer',
  },
  body: html,
})

/**
 * Only names the file: `send` opens it later and answers 404 if it is not there, so routes need
 * not check.
 */
export const fileAnswer = (path: string, type: string): PlainAnswer => ({
  [plain]: true,
  status: 200,
  headers: { 'content-type': type },
  body: { path },
})

type Route = { parts: string[] } & (
  | { who: 'open' | 'beside'; answer: (visit: Visit) => unknown }
  | { who: 'member' | 'admin'; answer: (call: Call) => unknown }
)

type FrameParts = { signedIn: (token: string) => Account; faults: Faults }

/** Answers every request: `signedIn` gives the account of a session token or throws the refusal. */
export function createFrame(tables: Routes[], { signedIn, faults }: FrameParts) {
  // Keyed by method and number of path parts: "GET /api/projects/:id" stands under "GET 3". A
  // request is compared only with routes of its own length.
  const routes = new Map<string, Route[]>()
  for (const table of tables) {
    for (const who of ['open', 'member', 'admin', 'beside'] as const) {
      for (const [key, answer] of Object.entries(table[who] ?? {})) {
        const [method = '', path = ''] = key.split(' ')
        const parts = path.split('/').slice(1)
        const place = `${method} ${parts.length}`
        routes.set(place, [...(routes.get(place) ?? []), { who, parts, answer } as Route])
      }
    }
  }
  // "/api/effects/describe-prompt" goes before "/api/effects/:id".
  const names = (route: Route) => route.parts.filter(part => part.startsWith(':')).length
  // Fewer named parts go first; the sort is stable, so routes with equally many keep the order of
  // the tables.
  for (const list of routes.values()) list.sort((a, b) => names(a) - names(b))

  function find(method: string, path: string) {
    // The path is not decoded, so a part with "%" does not fit a named part. A slash at the end
    // adds an empty part, which does not fit one either.
    const parts = path.split('/').slice(1)
    for (const route of routes.get(`${method} ${parts.length}`) ?? []) {
      // Made anew for each route, so parts taken by one that failed halfway do not reach the next.
      const params: Record<string, string> = {}
      const fits = route.parts.every((part, index) => {
        if (!part.startsWith(':')) return part === parts[index]
        params[part.slice(1)] = parts[index]!
        return (part === ':file' ? fileParamPattern : paramPattern).test(parts[index]!)
      })
      if (fits) return { route, params }
    }
    throw notFound('没有这个接口。')
  }

  return async function answer(request: IncomingMessage, response: ServerResponse) {
    const gone = new AbortController()
    // "close" also comes after an answer that was sent in full; by then the abort finds nothing
    // left to end.
    response.on('close', () => gone.abort())
    try {
      const url = new URL(request.url ?? '/', 'http://server')
      const method = request.method ?? 'GET'
      // Faults come before routing and sign-in, so one can answer in place of any route. One that
      // does not answer lets the route run and may only cut a file short.
      const fault = await faults.meet(method, url.pathname, gone.signal)
      if (fault?.kind === 'answer') return await send(response, fault.status, fault.body)
      const { route, params } = find(method, url.pathname)
      const visit: Visit = { ...visitOf(request, url, gone.signal), params }
      let result: unknown
      if (route.who === 'open' || route.who === 'beside') result = await route.answer(visit)
      else {
        // A missing header becomes an empty token, which is left to `signedIn` to refuse. The role
        // is looked at only once the account is known.
        const member = signedIn(String(request.headers['x-lumaquill-session'] ?? ''))
        if (route.who === 'admin' && member.role !== 'admin') {
          throw new Refusal(403, 'not-admin', '只有管理员可以这样做。')
        }
        result = await route.answer({ ...visit, member })
      }
      // A route that returns nothing is answered with an empty object, so the client can still
      // read JSON.
      await send(response, 200, result ?? {}, fault?.cutAfterBytes)
    } catch (error) {
      // The order matters: with the client gone there is nobody to answer, and once headers are
      // out a refusal can no longer be sent, so the connection is broken off to show that the
      // answer is incomplete.
      if (gone.signal.aborted) return
      if (response.headersSent) return response.destroy()
      if (error instanceof Refusal) {
        return await send(response, error.status, { code: error.code, error: error.error })
      }
      // Details of an unexpected error go to the console only; the client gets a general 500.
      console.error(`${request.method} ${request.url}`, error)
      await send(response, 500, { code: 'server', error: '服务器出错了。' })
    } finally {
      // The rest of a body that nobody read would otherwise be taken for the next request.
      if (!request.complete) request.resume()
    }
  }
}

async function send(response: ServerResponse, status: number, result: unknown, cutAfterBytes = Infinity) {
  const answer = isRecord(result) && plain in result ? (result as PlainAnswer) : undefined
  const headers = { 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' }
  if (answer && typeof answer.body === 'object') {
    const { path } = answer.body
    const size = await stat(path).then(
      file => file.size,
      () => undefined,
    )
    // Thrown before any header is written, so `answer` can still turn it into a proper 404.
    if (size === undefined) throw notFound()
    // The full size is announced even when the file will be cut, which lets the client notice that
    // bytes are lacking.
    response.writeHead(answer.status, { ...headers, ...answer.headers, 'content-length': size })
    if (cutAfterBytes < size) {
      // `end` is inclusive, hence the minus one: a cut after 1000 bytes sends bytes 0 to 999. The
      // response is left open by the pipeline so that the next line can break it off instead of
      // ending it properly.
      await pipeline(createReadStream(path, { end: cutAfterBytes - 1 }), response, { end: false })
      return response.destroy()
    }
    return await pipeline(createReadStream(path), response)
  }
  const body = answer ? (answer.body as string) : JSON.stringify(result)
  const type = { 'content-type': 'application/json; charset=utf-8' }
  // Headers of a plain answer are spread last, so the HTML type of a page replaces the JSON type.
  response.writeHead(answer?.status ?? status, { ...headers, ...type, ...answer?.headers })
  response.end(body)
}

function visitOf(request: IncomingMessage, url: URL, gone: AbortSignal): Omit<Visit, 'params'> {
  const header = (name: string) => String(request.headers[`x-lumaquill-${name}`] ?? '')
  const text = async () => {
    const chunks: Buffer[] = []
    let size = 0
    for await (const chunk of request as AsyncIterable<Buffer>) {
      // Counted as the bytes arrive, so the limit holds without relying on an announced length.
      size += chunk.length
      if (size > maxJsonBytes) throw new Refusal(413, 'too-big', '内容太大了。')
      chunks.push(chunk)
    }
    // Joined before decoding, since a character of several bytes may be split between two chunks.
    return Buffer.concat(chunks).toString('utf8')
  }
  return {
    query: url.searchParams,
    headers: request.headers,
    isLocal: /^(::1|(::ffff:)?127\.)/.test(request.socket.remoteAddress ?? ''),
    device: { id: header('device'), name: decoded(header('device-name')), appVersion: header('version') },
    gone,
    json: async () => {
      // Text that does not parse comes back as undefined and is refused with 400 like other bodies
      // that are no record.
      const body = parsed(await text())
      if (!isRecord(body)) throw badRequest()
      return body
    },
    form: async () => new URLSearchParams(await text()),
    bodyTo: (path, wantedSha256) => receive(request, path, wantedSha256),
  }
}

async function receive(request: IncomingMessage, path: string, wantedSha256?: string) {
  // The part file lies beside its target, so the rename stays within one folder. The random name
  // keeps two uploads to one path apart; the one renamed last stays.
  const partPath = `${path}.${randomUUID()}.part`
  const digest = createHash('sha256')
  let sizeBytes = 0
  const measure = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      sizeBytes += chunk.length
      digest.update(chunk)
      // Passing a refusal here fails the whole pipeline, so an upload that is too big stops at the
      // limit and its part file is removed below.
      done(sizeBytes > maxRawBytes ? new Refusal(413, 'too-big', '文件太大了。') : null, chunk)
    },
  })
  await mkdir(dirname(path), { recursive: true })
  try {
    await pipeline(request, measure, createWriteStream(partPath))
    const sha256 = digest.digest('hex')
    if (wantedSha256 && sha256 !== wantedSha256) throw badRequest()
    // Reached only when the body was complete and its digest matched, if one was wanted; until
    // then an older file at this path stays untouched.
    await rename(partPath, path)
    return { sizeBytes, sha256 }
  } finally {
    // After a successful rename there is nothing left to remove, and `force` keeps that from being
    // an error.
    await rm(partPath, { force: true })
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/**
 * A stray percent sign, as in "100%", makes decoding throw; the text is then taken as it came
 * rather than failing the request.
 */
function decoded(text: string) {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
