import type { Handlers } from '../../bridge/contract'
import { checkResult, previewedUpdate } from '../updates/updates'
import type { Services } from './services'

export function updateHandlers({ shell, server }: Services, env: Record<string, string | undefined>) {
  const status = previewedUpdate(shell.app.packaged ? undefined : env.LUMAQUILL_UPDATE_PREVIEW)
  return {
    updateStatus: () => status,
    checkUpdate: () => checkResult,
    installUpdate: () => {},
    /** Where the member finds the newest version. */
    openUpdateDownload: async () => {
      await shell.openInBrowser(server)
    },
  } satisfies Partial<Handlers>
}
