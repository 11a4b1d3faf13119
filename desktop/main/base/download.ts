// Archives that the server sends in minutes rather than seconds, straight into a file.

import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { messageOf } from '../../../shared/narrow'

const SILENCE_MS = 60_000

/** The connection is still there, but nothing comes any more. */
export class Stalled extends Error {
  constructor() {
    super('the download stands still')
  }
}

/**
 * Answers the SHA-256 of what came. `ask` makes the request and fails for an answer that holds nothing to save. More
 * than `mostBytes` is never written: the digest then tells that something is missing.
 */
export async function download(
  file: string,
  ask: (signal: AbortSignal) => Promise<NonNullable<Response['body']>>,
  options: {
    signal?: AbortSignal
    mostBytes?: number
    silenceMs?: number
    onReceived: (bytes: number) => void
  },
): Promise<string> {
  const { mostBytes = Number.POSITIVE_INFINITY, silenceMs = SILENCE_MS, onReceived } = options
  const silence = new AbortController()
  const watch = setTimeout(() => silence.abort(), silenceMs)
  const signal = AbortSignal.any([silence.signal, ...(options.signal ? [options.signal] : [])])
  const digest = createHash('sha256')
  let receivedBytes = 0
  async function* counted(chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      watch.refresh()
      digest.update(chunk)
      receivedBytes += chunk.length
      if (receivedBytes > mostBytes) break
      onReceived(receivedBytes)
      yield chunk
    }
  }
  try {
    const body = await ask(signal)
    await pipeline(Readable.fromWeb(body as ReadableStream), counted, createWriteStream(file), { signal })
  } catch (error) {
    throw silence.signal.aborted ? new Stalled() : error
  } finally {
    clearTimeout(watch)
  }
  return digest.digest('hex')
}

/** By the system's own signs, which the messages of errors repeat. ffmpeg has it in words. */
export const isDiskFull = (error: unknown) =>
  /\b(ENOSPC|EDQUOT)\b|No space left on device/.test(messageOf(error))
