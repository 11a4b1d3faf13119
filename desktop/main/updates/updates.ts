// What the window says about newer versions. This copy runs from its source, where nothing is installed over it: it
// only shows each state on request, so that the words and screens can be tried.

import type { OnlineUpdateStatus, UpdateCheckResult } from '../../bridge/updates'

const PREVIEWS: Record<string, OnlineUpdateStatus> = {
  downloading: { kind: 'downloading', version: '9.9.9', percent: 42 },
  ready: { kind: 'ready', version: '9.9.9' },
  manual: { kind: 'manual', version: '9.9.9' },
  failed: { kind: 'failed', version: '9.9.9', message: 'preview' },
}

export const previewedUpdate = (preview: string | undefined): OnlineUpdateStatus =>
  (preview && Object.hasOwn(PREVIEWS, preview) && PREVIEWS[preview]) || { kind: 'idle' }

export const checkResult: UpdateCheckResult = {
  kind: 'failed',
  message: 'This is a development build; it does not update.',
}
