/*
 * Answers the calls that pages make about effects. Lookups and changes go straight to the effects
 * library, while exports and uploads become tasks of the queue, answered with the task's id
 * without waiting for the work. The handlers that queue something check their ids with isHere
 * first, since enqueue takes them as given.
 */
import { asList, asString, entryOf } from '../../../shared/narrow'
import type { Handlers, Push } from '../../bridge/contract'
import type { CueFormat, ExportKind, QueueAnswer } from '../../bridge/exports'
import type { ExportMeta, ExportQueue } from '../jobs/exportQueue'
import type { Effects } from './createEffects'

const CUE_EXPORTS: Record<CueFormat, ExportKind> = { image: 'effect-image', video: 'effect-video' }

export function effectHandlers(
  effects: Effects,
  queue: Pick<ExportQueue, 'enqueueExport' | 'listExports'>,
  push: Push,
) {
  const badRequest: QueueAnswer = { ok: false, error: 'bad request' }

  // Needs at least one id, each known already. The `args` go to the queue unchanged, so each
  // caller decides their order.
  function enqueue(kind: ExportMeta['kind'], ids: string[], args: unknown[]): QueueAnswer {
    const [id] = ids
    // A batch has an empty target and a count instead. The name depends on the number of ids, not
    // on the kind: a batch of one has a name and count 1. A single id that fails isHowtoEffect
    // leaves `own` out.
    const meta: ExportMeta = {
      kind,
      target: kind === 'effects' ? '' : id!,
      name: ids.length === 1 ? (effects.effectNameOf(id) ?? '') : '',
      ...(kind === 'effects' && { count: ids.length }),
      ...(ids.every(effects.isHowtoEffect) && { own: true }),
    }
    return { ok: true, task: queue.enqueueExport(meta, args).id }
  }
  // Only null means unknown: an effect with an empty name is still here.
  const isHere = (id: unknown): id is string => effects.effectNameOf(id) !== null

  return {
    galleryEffects: (_page, names) => effects.listEffects(names),
    galleryRead: (_page, id) => effects.readGallery(id),
    gallerySave: (_page, id, cue) => effects.saveGalleryCue(id, cue),
    gallerySection: (_page, id, section) => effects.setEffectSection(id, section),
    saveElements: (_page, ids) => effects.saveToMine(ids),
    galleryCopy: (_page, id, name) => effects.copyEffect(id, name),
    galleryRename: (_page, id, name) => effects.renameEffect(id, name),
    galleryReveal: (_page, id) => effects.revealEffect(id),
    async galleryRemove(_page, id) {
      if (effects.isInUse(id)) return 'busy'
      return (await effects.removeGallery(id)) ? 'moved' : 'failed'
    },
    galleryShowOutput: (_page, id) => effects.showOutput(id),
    galleryGroupReveal: (_page, name) => effects.revealGroup(name),
    galleryGroupRename: (_page, name, next) => effects.renameGroup(name, next),
    galleryGroupRemove: (_page, name) => effects.removeGroup(name),
    galleryDownload: (page, id) =>
      effects.downloadGallery(id, (effect, progress) =>
        push('galleryDownloadProgress', { id: effect, progress }, page),
      ),
    galleryCancelDownload: (_page, id) => effects.cancelGalleryDownload(id),

    galleryExport(_page, id, cue, format) {
      // The format is looked up rather than trusted as a kind, so one without an entry ends as a
      // bad request.
      const kind = entryOf(CUE_EXPORTS, format)
      return kind && isHere(id) ? enqueue(kind, [id], [id, cue]) : badRequest
    },
    galleryExportMany(_page, ids) {
      // Unknown ids are dropped without failing the rest: of three ids with one unknown, a task
      // with count 2 is queued. The list travels as one argument, hence the extra brackets.
      const known = asList(ids).filter(isHere)
      return known.length > 0 ? enqueue('effects', known, [known]) : badRequest
    },
    galleryExportSubtitles: (_page, id, lines, name) =>
      isHere(id) && asList(lines).length > 0 ? enqueue('subtitles', [id], [id, lines, name]) : badRequest,
    galleryUpload(_page, id) {
      if (!isHere(id)) return { ok: false, error: 'no-effect' }
      // Asking again while an upload of this effect waits or runs answers with that same task.
      // Ended uploads don't match, so the effect can be uploaded anew.
      const waiting = queue
        .listExports()
        .find(
          task =>
            task.kind === 'effect-upload' &&
            task.target === asString(id) &&
            (task.state === 'queued' || task.state === 'running'),
        )
      return waiting ? { ok: true, task: waiting.id } : enqueue('effect-upload', [id], [id])
    },
  } satisfies Partial<Handlers>
}
