// Brings installed copies newer releases, and keeps what there is to say about them.

import { messageOf } from '../../../shared/narrow'
import type { Release } from '../../../shared/releases'
import { isOlder } from '../../../shared/versions'
import type { OnlineUpdateStatus, UpdateCheckResult } from '../../bridge/updates'
import type { OwnCopy } from '../../shell/shell'
import { report } from '../base/report'
import { NoAnswer, type Releases } from './releases'

const FIRST_CHECK_DELAY_MS = 30_000
const CHECK_EVERY_MS = 60 * 60 * 1000

export type Updater = {
  status(): OnlineUpdateStatus
  checkNow(): Promise<UpdateCheckResult>
  install(): Promise<void>
}

export function createOnlineUpdater({
  version,
  releases,
  copy,
  restart,
  onChange,
}: {
  version: string
  releases: Releases
  copy: OwnCopy
  restart: () => Promise<void>
  onChange: () => void
}): Updater & { startChecks(): void } {
  // `status` is what there is to show, `isDownloading` what is going on. They differ while 3.0.0
  // is fetched behind a ready 2.0.0: the status stays `ready`, and the flag alone keeps a second
  // download from starting.
  let status: OnlineUpdateStatus = { kind: 'idle' }
  let isDownloading = false
  const isSigned = copy.isSigned()

  function set(next: OnlineUpdateStatus) {
    status = next
    onChange()
  }

  async function download(release: Release) {
    const { version } = release
    // A version that waits for the restart stays on offer until the newer one can take its place.
    const isFirst = status.kind !== 'ready'
    let percent: number | null = null
    const showProgress = () => isFirst && set({ kind: 'downloading', version, percent })
    isDownloading = true
    showProgress()
    try {
      await copy.prepare(dir =>
        releases.unpack(release, dir, fraction => {
          // A fraction of 0.426 becomes 43, and more than 1 is held at 100. Chunks that leave the
          // percentage as it was are passed over, so `onChange` is not called for them.
          const next = Math.min(100, Math.round(fraction * 100))
          if (next === percent) return
          percent = next
          showProgress()
        }),
      )
      set({ kind: 'ready', version })
    } catch (error) {
      // With an older version ready, the failure goes to the report alone, and that version can
      // still be installed.
      if (isFirst) fail(version, error)
      else report('Updating Lumaquill', error)
    } finally {
      isDownloading = false
    }
  }

  function fail(version: string, error: unknown) {
    report('Updating Lumaquill', error)
    set({ kind: 'failed', version, message: messageOf(error) })
  }

  async function check(): Promise<UpdateCheckResult> {
    const release = await releases.newest()
    const canInstall = await isSigned
    // Another check may have begun a download meanwhile: that one goes on.
    const isFree = !isDownloading
    if (!release || !isOlder(version, release.version)) {
      // Clears a `failed` or `manual` left by an earlier check, which no longer holds. A ready
      // version stays, since its copy is prepared.
      if (isFree && status.kind !== 'idle' && status.kind !== 'ready') set({ kind: 'idle' })
      return { kind: 'latest', version }
    }
    // With 2.0.0 ready, an offer of 2.0.0 is not fetched again, but 3.0.0 is. The download is not
    // awaited, so the answer comes while it still runs.
    const isReady = status.kind === 'ready' && status.version === release.version
    if (!canInstall) set({ kind: 'manual', version: release.version })
    else if (isFree && !isReady) void download(release)
    return { kind: 'available', version: release.version, canInstall }
  }

  return {
    status: () => status,
    async checkNow() {
      // Answers from the state at hand, without asking the server.
      if (status.kind === 'downloading' || status.kind === 'ready') return { kind: 'status', status }
      try {
        return await check()
      } catch (error) {
        if (error instanceof NoAnswer) return { kind: 'failed', message: '' }
        report('Looking for a new version', error)
        return { kind: 'failed', message: messageOf(error) }
      }
    },
    async install() {
      if (status.kind !== 'ready') return
      try {
        await copy.replace()
      } catch (error) {
        // The status leaves `ready` here, so another `install` does nothing until a check has
        // fetched the version again.
        return fail(status.version, error)
      }
      // The answer to the page's call must not wait for the end of the application.
      setImmediate(() => void restart())
    },
    startChecks() {
      const look = async () => {
        if (isDownloading) return
        // No answer from the server is passed over in silence, as the next hour brings another
        // try; other errors are reported.
        await check().catch(error => error instanceof NoAnswer || report('Looking for a new version', error))
      }
      // `unref` keeps the waiting timers from holding the process open.
      setTimeout(look, FIRST_CHECK_DELAY_MS).unref()
      setInterval(look, CHECK_EVERY_MS).unref()
    },
  }
}
