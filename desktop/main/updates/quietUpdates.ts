import type { OnlineUpdateStatus } from '../../bridge/updates'
import type { Updater } from './onlineUpdater'

/** What the member sees of an updater: a download in the background, or its failure, only after they asked. */
export function quietUpdates(updater: Updater): Updater & { changed(): void } {
  let isAsked = false
  function settle({ kind }: OnlineUpdateStatus) {
    if (kind === 'ready' || kind === 'manual' || kind === 'idle') isAsked = false
  }
  return {
    status() {
      const status = updater.status()
      const isHidden = !isAsked && (status.kind === 'downloading' || status.kind === 'failed')
      return isHidden ? { kind: 'idle' } : status
    },
    async checkNow() {
      isAsked = true
      const answer = await updater.checkNow()
      settle(updater.status())
      return answer
    },
    install() {
      isAsked = true
      return updater.install()
    },
    changed: () => settle(updater.status()),
  }
}
