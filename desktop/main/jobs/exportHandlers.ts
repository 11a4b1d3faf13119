/*
 * Passes the pages' calls about exports on to the queue, with task ids and names made strings
 * first. A new video export is checked before it is queued, and the page gets back only the task's
 * id or an error code.
 */
import { asString, entryOf } from '../../../shared/narrow'
import { isProjectId } from '../../../shared/projectIds'
import type { Handlers } from '../../bridge/contract'
import type { ExportKind, ProjectFormat } from '../../bridge/exports'
import type { ExportQueue } from './exportQueue'

const PROJECT_EXPORTS: Record<ProjectFormat, ExportKind> = { mp4: 'project-mp4', fcp: 'project-fcp' }

export function exportHandlers(queue: ExportQueue, videoPathOf: (id: string) => string | null) {
  return {
    exportsList: () => queue.listExports(),
    exportCancel: (_page, task) => queue.cancelExport(asString(task)),
    exportRetry: (_page, task) => queue.retryExport(asString(task)),
    exportsClear: () => queue.clearExports(),
    exportVideo(_page, id, format, cues, language, name) {
      // The id's form is checked first, so videoPathOf is asked only about well-formed ids.
      if (!isProjectId(id) || !videoPathOf(id)) return { ok: false, error: 'no-video' }
      const kind = entryOf(PROJECT_EXPORTS, format)
      if (!kind) return { ok: false, error: 'bad request' }
      const meta = { kind, target: id, name: asString(name).slice(0, 200) }
      return { ok: true, task: queue.enqueueExport(meta, [id, cues, language]).id }
    },
  } satisfies Partial<Handlers>
}
