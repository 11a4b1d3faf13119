import { statSync } from 'node:fs'
import type { RyAnswer, RyBody, RyRequest } from './shell'

export const notFound: RyAnswer = {
  status: 404,
  headers: { 'content-type': 'text/plain; charset=utf-8' },
  body: 'not found',
}

/** The path of a request as it was before it became part of an address. */
export function decodedPath(path: string): string | null {
  try {
    return decodeURIComponent(path)
  } catch {
    return null // no address that we made
  }
}

/** A local file as the answer to a request, whole or the range that a player seeks in. */
export function fileResponse(file: string, type: string, request: Pick<RyRequest, 'range'>): RyAnswer {
  const stats = statSync(file, { throwIfNoEntry: false })
  if (!stats?.isFile()) return notFound
  return rangedAnswer(stats.size, type, request, (start, end) => ({ file, start, end }))
}

/** The same for bytes that are in memory. */
export const bytesResponse = (bytes: Uint8Array, type: string, request: Pick<RyRequest, 'range'>): RyAnswer =>
  rangedAnswer(bytes.length, type, request, (start, end) => bytes.subarray(start, end + 1))

function rangedAnswer(
  size: number,
  type: string,
  { range }: Pick<RyRequest, 'range'>,
  part: (start: number, end: number) => RyBody,
): RyAnswer {
  const [, first = '', last = ''] = /bytes=(\d*)-(\d*)/.exec(range ?? '') ?? []
  const headers = { 'content-type': type, 'accept-ranges': 'bytes' }
  if (!first && !last) {
    const body = size > 0 ? part(0, size - 1) : ''
    return { status: 200, headers: { ...headers, 'content-length': String(size) }, body }
  }
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  if (start > end)
    return { status: 416, headers: { ...headers, 'content-range': `bytes */${size}` }, body: '' }
  return {
    status: 206,
    headers: {
      ...headers,
      'content-length': String(end - start + 1),
      'content-range': `bytes ${start}-${end}/${size}`,
    },
    body: part(start, end),
  }
}
