// The maker's releases, as the server offers them. Nothing of a release is unpacked before its description was found
// to be signed with the maker's key and its archive to be the one described.

import { verify } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { asString, isRecord, messageOf } from '../../../shared/narrow'
import { feedName, type Release, releasePath, releaseSystem } from '../../../shared/releases'
import { download, isDiskFull } from '../base/download'
import type { ServerFile } from '../base/serverCall'
import { unpack } from '../media/unpack'

const FEED_MS = 60_000

/** The server could not be asked. Members read words of their own for it. */
export class NoAnswer extends Error {}

export type Releases = ReturnType<typeof createReleases>

export function createReleases({ serverFile, releaseKey }: { serverFile: ServerFile; releaseKey: string }) {
  return {
    /** Null when there is none for this kind of computer. */
    async newest(): Promise<Release | null> {
      const answer = await serverFile(releasePath(feedName(process)), AbortSignal.timeout(FEED_MS))
      if (answer?.status === 404) {
        await answer.body?.cancel()
        return null
      }
      if (answer?.status !== 200) throw new NoAnswer()
      return parseFeed(await answer.text(), releaseKey)
    },

    async unpack(release: Release, dir: string, onProgress: (fraction: number) => void) {
      const archive = join(dir, release.file)
      try {
        await fetchArchive(release, archive, onProgress)
        await unpack(archive, dir)
      } catch (cause) {
        throw isDiskFull(cause) ? new Error('The disk is full', { cause }) : cause
      }
      await rm(archive)
    },
  }

  async function fetchArchive(release: Release, file: string, onProgress: (fraction: number) => void) {
    const { sizeBytes } = release
    const onReceived = (bytes: number) => onProgress(bytes / sizeBytes)
    const sha256 = await download(file, signal => archiveOf(release, signal), {
      mostBytes: sizeBytes,
      onReceived,
    }).catch(cause => {
      throw new Error(`The download broke off: ${messageOf(cause)}`, { cause })
    })
    if (sha256 !== release.sha256) throw new Error('The download was damaged')
  }

  async function archiveOf({ file }: Release, signal: AbortSignal) {
    const answer = await serverFile(releasePath(file), signal)
    if (answer?.status === 200 && answer.body) return answer.body
    await answer?.body?.cancel()
    throw new Error('the server does not send it')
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
