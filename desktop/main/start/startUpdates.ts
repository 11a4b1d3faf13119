import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { installerName, releasePath } from '../../../shared/releases'
import type { Handlers } from '../../bridge/contract'
import type { Shell } from '../../shell/shell'
import { resolveLang } from '../account/preferences'
import { orReport, report } from '../base/report'
import { createAppMenu } from '../updates/appMenu'
import { createOnlineUpdater, type Updater } from '../updates/onlineUpdater'
import { previewedSource, previewedUpdates } from '../updates/previewedUpdates'
import { quietUpdates } from '../updates/quietUpdates'
import { createReleases } from '../updates/releases'
import { createSelfBuild, readSourceStamp, type SelfBuild } from '../updates/selfBuild'
import type { Services } from './services'

type Env = Record<string, string | undefined>

export function startUpdates(services: Services, env: Env, releaseKey: string | undefined) {
  const { shell, server } = services
  const preview = shell.app.packaged ? undefined : env.LUMAQUILL_UPDATE_PREVIEW
  const updater = releaseKey ? startOnlineUpdates(services, releaseKey) : previewedUpdates(preview)
  const selfBuild = startSelfBuild(shell, env)
  const source = selfBuild ?? previewedSource(preview)
  void shell.copy.clearLeft().catch(orReport('Clearing away an update that was cut off', undefined))

  const openDownload = (version: string) =>
    shell.openInBrowser(server + releasePath(installerName(version, process)))
  const lang = () => resolveLang(services.preferences.current().lang, shell.languages())
  const menu = createAppMenu({
    version: shell.app.version,
    updater,
    source: selfBuild,
    lang,
    ask: box => shell.dialogs.message({ ...box, window: shell.windows.focused() }),
    openDownload,
  })
  shell.setMenu({ lang, items: () => [menu.updateItem()] })

  return {
    handlers: {
      updateStatus: updater.status,
      checkUpdate: updater.checkNow,
      installUpdate: updater.install,
      openUpdateDownload: async () => {
        const status = updater.status()
        const isByHand = status.kind === 'manual' || status.kind === 'failed'
        await (isByHand ? openDownload(status.version) : shell.openInBrowser(server))
      },
      sourceUpdateStatus: source.status,
      // Not awaited: the application cannot end before it has answered, and a rebuild ends it.
      runSourceUpdate: () => void source.run(),
    } satisfies Partial<Handlers>,
  }
}

/** Null for every copy that was not built from a source on this computer. */
function startSelfBuild(shell: Shell, env: Env): SelfBuild | null {
  const stamp = shell.app.packaged && readSourceStamp(dirname(fileURLToPath(import.meta.url)))
  if (!stamp) return null
  const source = createSelfBuild({
    stamp,
    version: shell.app.version,
    deploys: !env.LUMAQUILL_SERVER,
    logsDir: shell.folder('logs'),
    copy: shell.copy,
    restart: shell.lifeCycle.restart,
    onStep: () => shell.bridge.push('updateChanged', undefined),
  })
  source.startProbes()
  return source
}

function startOnlineUpdates({ shell, client }: Services, releaseKey: string): Updater {
  const online = createOnlineUpdater({
    version: shell.app.version,
    releases: createReleases({ serverFile: client.serverFile, releaseKey }),
    copy: shell.copy,
    restart: shell.lifeCycle.restart,
    onChange() {
      updater.changed()
      shell.bridge.push('updateChanged', undefined)
    },
  })
  const updater = quietUpdates(online)
  online.startChecks()
  // Whoever does not press "restart" has the new version the next time all the same.
  shell.lifeCycle.onQuit(() => shell.copy.replace().catch(error => report('Updating Lumaquill', error)))
  return updater
}
