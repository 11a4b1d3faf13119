// The application menu's own item: it says how it stands with newer versions, and looks for one.

import { shortVersion } from '../../../shared/versions'
import type { SelfBuildState, UpdateCheckResult } from '../../bridge/updates'
import type { MenuItem, MessageBox } from '../../shell/shell'
import { MENU_WORDS } from './menuWords'
import type { Updater } from './onlineUpdater'
import type { SelfBuild } from './selfBuild'

/**
 * Caps the subjects in the box for source changes: of eleven waiting, the first eight are listed
 * and the last three are left out.
 */
const MOST_CHANGES = 8

type Box = Pick<MessageBox, 'message' | 'detail'> & {
  action?: { label: string; run: () => unknown; dismiss?: string }
}

export function createAppMenu(app: {
  version: string
  updater: Updater
  /** Of a copy that was built from source: it follows that, and no releases. */
  source: SelfBuild | null
  lang: () => 'en' | 'zh'
  ask: (box: Omit<MessageBox, 'window'>) => Promise<number>
  openDownload: (version: string) => unknown
}) {
  const { updater, source } = app
  let isChecking = false
  const words = () => MENU_WORDS[app.lang()]

  // The action's button comes first and is the default, the last button is the one for cancelling.
  // Without an action the single button is both, as `buttons.length - 1` is then 0, so `action`
  // has to be checked along with the index.
  async function tell({ action, ...box }: Box) {
    const t = words()
    const buttons = action ? [action.label, action.dismiss ?? t.ok] : [t.ok]
    const pressed = await app.ask({ ...box, buttons, defaultButton: 0, cancelButton: buttons.length - 1 })
    if (action && pressed === 0) action.run()
  }

  function boxOf(answer: UpdateCheckResult): Box | null {
    const t = words()
    switch (answer.kind) {
      case 'status':
        return null // the menu and the window show it already
      case 'latest':
        return { message: t.latestTitle, detail: t.latestDetail(shortVersion(answer.version)) }
      case 'failed':
        // A server that could not be asked arrives here as an empty message, which `||` replaces
        // with general words; `??` would leave the detail blank.
        return { message: t.failedTitle, detail: answer.message || t.failedDetail }
      case 'available': {
        const version = shortVersion(answer.version)
        if (answer.canInstall) return { message: t.downloadingTitle(version), detail: t.downloadingDetail }
        const action = { label: t.downloadButton, run: () => app.openDownload(answer.version) }
        return { message: t.manualTitle(version), detail: t.manualDetail, action }
      }
    }
  }

  function sourceBox({ notice, server, changes, running, error }: SelfBuildState): Box | null {
    const t = words()
    // A run that has begun is not offered a second time.
    if (running) return null
    if (!notice && !server)
      return { message: t.latestTitle, detail: t.latestDetail(shortVersion(app.version)) }
    // A commit that waits for both the server and the application is listed once, thanks to the
    // Set. The server's subjects come first, so the cap cuts them last.
    const subjects = [...new Set([...(server?.changes ?? []), ...(notice ? changes : [])])]
    // The text of a failed deploy or rebuild can be long script output, so general words stand for
    // it. A conflict has one sentence of its own, which is shown as it is.
    const problem = error && (error.step === 'merge' ? error.text : t.sourceFailed)
    const lines = subjects.slice(0, MOST_CHANGES).map(subject => `· ${subject}`)
    const label = !server ? t.sourceApp : notice ? t.sourceBoth : t.sourceServer
    return {
      message: t.sourceTitle,
      detail: [...(problem ? [problem] : []), ...lines].join('\n'),
      action: { label, run: () => source?.run(), dismiss: t.cancel },
    }
  }

  async function check() {
    if (isChecking) return
    isChecking = true
    let box: Box | null
    try {
      box = source ? sourceBox(await source.check()) : boxOf(await updater.checkNow())
    } finally {
      // Cleared before the box opens, so the item offers a check again while the box waits for a
      // button. In `finally`, or a check that throws would leave the item at its checking label
      // and block later ones.
      isChecking = false
    }
    if (box) await tell(box)
  }

  return {
    updateItem(): MenuItem {
      const t = words()
      const status = updater.status()
      if (isChecking) return { label: t.checking }
      switch (status.kind) {
        case 'downloading':
          return { label: t.updating(status.percent) }
        case 'ready':
          return { label: t.restart(shortVersion(status.version)), choose: updater.install }
        case 'manual':
          return {
            label: t.download(shortVersion(status.version)),
            choose: () => app.openDownload(status.version),
          }
        case 'idle':
        case 'failed':
          return { label: t.check, choose: check }
      }
    },
  }
}
