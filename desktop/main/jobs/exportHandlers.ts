import { asString } from '../../../shared/narrow'
import { isProjectId } from '../../../shared/projectIds'
import type { Handlers } from '../../bridge/contract'
import type { ExportQueue } from './exportQueue'

export function exportHandlers(queue: ExportQueue, videoPathOf: (id: string) => string | null) {
  return {
    exportsList: () => queue.listExports(),
    exportCancel: (_page, task) => queue.cancelExport(asString(task)),
    exportRetry: (_page, task) => queue.retryExport(asString(task)),
    exportsClear: () => queue.clearExports(),
    exportVideo(_page, id, kind, cues, language, name) {
      if (!isProjectId(id) || !videoPathOf(id)) return { ok: false, error: 'no-video' }
      const meta = {
        kind: kind === 'fcp' ? ('project-fcp' as const) : ('project-mp4' as const),
        target: id,
        name: asString(name).slice(0, 200),
      }
      return { ok: true, task: queue.enqueueExport(meta, [id, cues, language]).id }
    },
  } satisfies Partial<Handlers>
}
