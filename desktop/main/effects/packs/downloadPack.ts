/*
 * Fetches one effect from the server's collection and installs it in the library. A download looks
 * the effect up in the server's list, streams its archive into a work folder of its own, compares
 * the hash, measures and unpacks the archive, checks the pack and hands it to installPack. The
 * shared downloads map holds an abort controller for each running id, which serves both as busy
 * mark and as the way to cancel. Failures travel as exceptions and become error codes in one
 * place, and the work folder is removed whatever the outcome.
 */
import { randomUUID } from 'node:crypto'
import { createReadStream, mkdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Writable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { createGunzip } from 'node:zlib'
import { EFFECT_ID, infoOf, PLAYER_VERSION } from '../../../../shared/effectFormat'
import { asList, asString, isNumber, isRecord, type JsonRecord } from '../../../../shared/narrow'
import { pathTo } from '../../../../shared/server/pathTo'
import type { GalleryAnswer } from '../../../bridge/effects'
import { CANCELLED, throwIfCancelled } from '../../base/cancelling'
import { download, isDiskFull, Stalled } from '../../base/download'
import { readJson } from '../../base/jsonFiles'
import { reportUnless } from '../../base/report'
import type { CallServer, ServerFile } from '../../base/serverCall'
import { unpack } from '../../media/unpack'
import type { BusyMarks } from '../library/busyMarks'
import { workDir } from '../library/folderActions'
import type { Effect } from '../library/scanEffects'
import { installPack, isModest, isWholePack, MOST_ARCHIVED_BYTES, PACK } from './packs'

/**
 * Least time between two reports of progress, so that not every chunk leads to one.
 */
const PUSH_MS = 100

export type DownloadDeps = {
  root: () => string | null
  find: (id: string) => Effect | null
  busy: Pick<BusyMarks, 'downloads'>
  callServer: CallServer
  serverFile: ServerFile
  /** Told the new effect's folder, before anybody looks at it. */
  installed: (effect: { id: string; dir: string }) => void
}

/**
 * Its message is one of the error codes of the answer, and is passed on as it stands.
 */
class Refused extends Error {}

/** Downloads effects of the server's collection into the library. Nothing that is there is ever replaced. */
export function createDownloads(deps: DownloadDeps) {
  const { downloads } = deps.busy

  async function downloadGallery(
    id: unknown,
    onProgress: (id: string, fraction: number) => void,
  ): Promise<GalleryAnswer> {
    if (typeof id !== 'string' || !EFFECT_ID.test(id)) return { ok: false, error: 'no-effect' }
    // Nothing is awaited between this check and the entry in the map, so two calls for one id
    // cannot both get through.
    if (downloads.has(id)) return { ok: false, error: 'busy' }
    const root = deps.root()
    if (!root) return { ok: false, error: 'no-root' }
    const stop = new AbortController()
    downloads.set(id, stop)
    const work = join(workDir(root), randomUUID())
    try {
      const effect = await fetchPack(id, work, stop.signal, fraction => onProgress(id, fraction))
      const installed = await install(id, effect, work, root, stop.signal)
      deps.installed(installed)
      // The installed id is answered rather than the requested one, since an effect that is
      // already in the library is installed as a copy.
      return { ok: true, id: installed.id }
    } catch (error) {
      // Asked first, because an abort can surface as any kind of error, depending on the step it
      // interrupts.
      if (stop.signal.aborted) return { ok: false, error: CANCELLED }
      if (error instanceof Refused) return { ok: false, error: error.message }
      if (error instanceof Stalled) return { ok: false, error: 'offline' }
      if (isDiskFull(error)) return { ok: false, error: 'disk-full' }
      reportUnless('offline', 'Downloading an effect', error)
      return { ok: false, error: 'broken' }
    } finally {
      // The id is free again before the work folder is gone. A new download does not collide with
      // it, as its folder has another random name.
      downloads.delete(id)
      await rm(work, { recursive: true, force: true }).catch(() => {}) // the next start clears it
    }
  }

  /** Puts the archive into the work folder, and answers how the server describes the effect. */
  async function fetchPack(
    id: string,
    work: string,
    signal: AbortSignal,
    onProgress: (fraction: number) => void,
  ): Promise<JsonRecord> {
    const list = await deps.callServer('GET', '/api/effects')
    throwIfCancelled(signal)
    if (list.status !== 200) throw new Refused('offline')
    const effect = asList(list.json.effects).find(one => isRecord(one) && one.id === id)
    if (!isRecord(effect)) throw new Refused('no-effect')
    if (isNumber(effect.player) && effect.player > PLAYER_VERSION) throw new Refused('too-new')

    mkdirSync(work, { recursive: true })
    // At least 1, so that a missing or zero size does not divide by zero.
    const sizeBytes = Math.max(1, isNumber(effect.size) ? effect.size : 0)
    let pushedAt = 0
    const sha256 = await download(archiveIn(work), stopping => packOf(id, stopping), {
      signal,
      onReceived(bytes) {
        // With pushedAt at 0 the first chunk is reported at once, later ones only when more than
        // 100 ms have passed.
        if (Date.now() - pushedAt <= PUSH_MS) return
        pushedAt = Date.now()
        // Stays below 1 because checking and unpacking still follow: 500 of 1000 bytes give 0.5,
        // and all 1000 give 0.99.
        onProgress(Math.min(0.99, bytes / sizeBytes))
      },
    })
    // A listing without a hash is refused here as well, since undefined equals no hash.
    if (sha256 !== effect.sha256) throw new Refused('broken')
    return effect
  }

  async function packOf(id: string, signal: AbortSignal) {
    const response = await deps.serverFile(pathTo('/api/effects/:id/pack', { id }), signal)
    if (response?.status === 200 && response.body) return response.body
    // A body that nobody reads is cancelled, so that it does not hold on to the connection.
    await response?.body?.cancel()
    // A 200 without a body counts as a missing effect, like a 404. Any other status, or no
    // response, counts as offline.
    throw new Refused(response?.status === 404 || response?.status === 200 ? 'no-effect' : 'offline')
  }

  // Relies on fetchPack having made the work folder and put the archive there. The pack must name
  // the requested id itself, and only the last part of the group's path is kept: a/b becomes b.
  async function install(id: string, effect: JsonRecord, work: string, root: string, signal: AbortSignal) {
    const unpackedDir = join(work, 'pack')
    mkdirSync(unpackedDir)
    await refuseHuge(archiveIn(work), signal)
    await unpack(archiveIn(work), unpackedDir, signal)
    throwIfCancelled(signal)
    const pack = readJson(join(unpackedDir, PACK))
    const isSound = isRecord(pack) && pack.id === id && isWholePack(unpackedDir) && isModest(unpackedDir)
    if (!isSound) throw new Refused('broken')
    return installPack(
      unpackedDir,
      root,
      {
        id,
        name: asString(effect.name) || id,
        hash: asString(effect.hash),
        group: asString(effect.group).split('/').at(-1)!,
        info: infoOf(effect),
      },
      { copy: deps.find(id) !== null },
    )
  }

  return {
    downloadGallery,
    cancelGalleryDownload(id: unknown) {
      // Does nothing for an id that is not being downloaded. The running call cleans up after
      // itself and answers that it was cancelled.
      if (typeof id === 'string') downloads.get(id)?.abort()
    },
    /** The application ends: half a download is worth nothing. */
    close() {
      for (const stop of downloads.values()) stop.abort()
    },
  }
}

const archiveIn = (work: string) => join(work, 'pack.tgz')

// A small archive can unpack to more than the disk holds: it is measured before anything of it is written.
async function refuseHuge(archive: string, signal: AbortSignal) {
  // Counts the unzipped bytes and drops each chunk. The first chunk beyond the limit fails the
  // pipeline, so the rest is not unzipped.
  let bytes = 0
  const count = new Writable({
    write(chunk: Buffer, _encoding, done) {
      bytes += chunk.length
      done(bytes > MOST_ARCHIVED_BYTES ? new Refused('broken') : null)
    },
  })
  await pipeline(createReadStream(archive), createGunzip(), count, { signal })
}
