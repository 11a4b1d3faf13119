// The maker's releases, as the server offers them. Nothing of a release is unpacked before its description was found
// to be signed with the maker's key and its archive to be the one described.

import { createHash, verify } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { asString, isRecord, messageOf } from '../../../shared/narrow'
import { systemTar } from '../../../shared/node/platform'
import { feedName, type Release, releasePath, releaseSystem } from '../../../shared/releases'
import type { ServerFile } from '../base/serverCall'
import { run } from '../media/ffmpeg'

const SILENCE_MS = 60_000

/** The server could not be asked. Members read words of their own for it. */
export class NoAnswer extends Error {}

export type Releases = ReturnType<typeof createReleases>

export function createReleases({ serverFile, releaseKey }: { serverFile: ServerFile; releaseKey: string }) {
  return {
    /** Null when there is none for this kind of computer. */
    async newest(): Promise<Release | null> {
      const answer = await serverFile(releasePath(feedName(process)), AbortSignal.timeout(SILENCE_MS))
      if (answer?.status === 404) {
        await answer.body?.cancel()
        return null
      }
      if (answer?.status !== 200) throw new NoAnswer()
      return parseFeed(await answer.text(), releaseKey)
    },

    async unpack(release: Release, dir: string, onProgress: (fraction: number) => void) {
      const archive = join(dir, release.file)
      await download(release, archive, onProgress)
      await run(systemTar(), ['-xzf', archive, '-C', dir])
      await rm(archive)
    },
  }

  async function download(release: Release, file: string, onProgress: (fraction: number) => void) {
    const silence = new AbortController()
    let timer = setTimeout(() => silence.abort(), SILENCE_MS)
    const digest = createHash('sha256')
    let receivedBytes = 0
    try {
      const answer = await serverFile(releasePath(release.file), silence.signal)
      if (answer?.status !== 200 || !answer.body) throw new Error('the server does not send it')
      await pipeline(
        Readable.fromWeb(answer.body as ReadableStream),
        async function* (chunks: AsyncIterable<Uint8Array>) {
          for await (const chunk of chunks) {
            clearTimeout(timer)
            timer = setTimeout(() => silence.abort(), SILENCE_MS)
            digest.update(chunk)
            receivedBytes += chunk.length
            if (receivedBytes > release.sizeBytes) break // more than was promised: the digest tells
            onProgress(receivedBytes / release.sizeBytes)
            yield chunk
          }
        },
        createWriteStream(file),
        { signal: silence.signal },
      )
    } catch (cause) {
      throw new Error(`The download broke off: ${messageOf(cause)}`, { cause })
    } finally {
      clearTimeout(timer)
    }
    if (digest.digest('hex') !== release.sha256) throw new Error('The download was damaged')
  }
}

/** Fails for whatever the maker did not sign. */
export function parseFeed(text: string, releaseKey: string): Release {
  const feed: unknown = JSON.parse(text)
  const signed = isRecord(feed) ? asString(feed.release) : ''
  const signature = Buffer.from(isRecord(feed) ? asString(feed.signature) : '', 'base64')
  if (!verify(null, Buffer.from(signed), releaseKey, signature))
    throw new Error('The release is not signed by the maker of this copy')
  const release = JSON.parse(signed) as Release
  if (release.system !== releaseSystem(process))
    throw new Error('The release is for another kind of computer')
  return release
}
