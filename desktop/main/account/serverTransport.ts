// The bare requests to the Lumaquill server. Node's own client rather than fetch: that one gives up on an upload
// after five minutes and carries our session header along to wherever a redirect points.

import { request as httpRequest, type IncomingMessage } from 'node:http'
import { request as httpsRequest } from 'node:https'
import { hostname } from 'node:os'
import { Readable } from 'node:stream'
import { PLATFORM } from '../../../shared/node/platform'
import type { AppKind } from '../base/appKind'

export type ServerRequest = {
  method?: string
  headers?: Record<string, string>
  body?: string | Uint8Array
  signal?: AbortSignal
}
export type ServerTransport = ReturnType<typeof createServerTransport>

export function createServerTransport(client: {
  server: string
  version: string
  kind: AppKind
  deviceId: () => string
}) {
  function serverHeaders(token?: string | null): Record<string, string> {
    return {
      'x-lumaquill-client': 'desktop',
      'x-lumaquill-version': client.version,
      'x-lumaquill-platform': PLATFORM,
      'x-lumaquill-build': client.kind,
      'x-lumaquill-device': client.deviceId(),
      'x-lumaquill-device-name': encodeURIComponent(hostname()),
      ...(token ? { 'x-lumaquill-session': token } : {}),
    }
  }

  // Node loads what is behind these when they are first named: now, and not while the window waits for an answer.
  const { Headers, Response } = globalThis

  /** Fails when no answer came; never follows a redirect. */
  async function serverFetch(path: string, options: ServerRequest = {}): Promise<Response> {
    const answer = await send(client.server + path, options)
    const status = answer.statusCode ?? 502
    const headers = new Headers()
    for (let index = 0; index < answer.rawHeaders.length; index += 2)
      headers.append(answer.rawHeaders[index]!, answer.rawHeaders[index + 1]!)
    if (status === 204 || status === 304) {
      answer.resume()
      return new Response(null, { status, headers })
    }
    return new Response(Readable.toWeb(answer) as BodyInit, {
      status,
      headers,
    })
  }

  return { serverHeaders, serverFetch }
}

async function send(address: string, options: ServerRequest): Promise<IncomingMessage> {
  try {
    return await sendOnce(address, options)
  } catch (error) {
    if (error instanceof ClosedWhileIdle) return sendOnce(address, options)
    throw error
  }
}

// The server may close a kept connection in the very moment that we send on it.
class ClosedWhileIdle extends Error {}

function sendOnce(
  address: string,
  { method = 'GET', headers, body, signal }: ServerRequest,
): Promise<IncomingMessage> {
  const request = address.startsWith('https:') ? httpsRequest : httpRequest
  return new Promise((resolve, reject) => {
    const length = body === undefined ? {} : { 'content-length': String(Buffer.byteLength(body)) }
    const sent = request(address, { method, headers: { ...headers, ...length }, signal }, resolve)
    sent.on('error', (error: NodeJS.ErrnoException) => {
      const closed = sent.reusedSocket && error.code === 'ECONNRESET' && !signal?.aborted
      reject(closed ? new ClosedWhileIdle() : error)
    })
    sent.end(body)
  })
}
