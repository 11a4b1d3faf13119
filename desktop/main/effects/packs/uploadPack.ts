// An admin's upload of an effect to the server's collection: its pack, a preview drawn here, and then the word that
// members may see it.

import { createHash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type Cue, PLAYER_VERSION } from '../../../../shared/effectFormat'
import type { BuildAnswer } from '../../../../shared/node/effectBuild'
import { IS_WINDOWS, systemTar } from '../../../../shared/node/platform'
import { pathTo } from '../../../../shared/server/pathTo'
import type { ServerAnswer } from '../../../bridge/account'
import type { EffectView } from '../../../bridge/effects'
import { throwIfCancelled } from '../../base/cancelling'
import { report } from '../../base/report'
import type { CallServer, UploadServer } from '../../base/serverCall'
import type { RunnerContext } from '../../jobs/exportQueue'
import { run } from '../../media/ffmpeg'
import type { ExportCue } from '../drawing/exportEffects'
import type { BusyMarks } from '../library/busyMarks'
import { LIVE_SOURCE } from '../library/effectFiles'
import { cuesOf, type EffectTexts } from '../library/effectTexts'
import { saidOf } from '../library/effectViews'
import { workDir } from '../library/folderActions'
import type { Effect } from '../library/scanEffects'
import { stagePack } from './packs'

const EFFECT_CLIP_MAX = 8 * 1024 * 1024
/**
 * Counted in characters after encoding. Base64 turns three bytes into four characters, so 6144
 * bytes of JSON are the most that fit.
 */
const EFFECT_META_MAX = 8192

export type UploadAnswer = { ok: true; id: string; created: boolean } | { ok: false; error: string }

/**
 * Its message is the error code that uploadGallery answers with; other errors are reported and
 * come out as failed.
 */
class Refused extends Error {}

/**
 * Gives back the upload as one function. uploadGallery guards the effect and cleans up, upload
 * does the steps in order, and a Refused thrown in any of them ends the work with a code for the
 * caller instead of an exception.
 */
export function createUploads(deps: {
  root: () => string | null
  find: (id: unknown) => Effect | null
  busy: Pick<BusyMarks, 'uploading' | 'downloads' | 'exporting'>
  ensureBuilt: (effect: Effect) => Promise<BuildAnswer>
  readTexts: (folder: string) => EffectTexts
  viewOf: (effect: Effect) => EffectView
  exportCue: ExportCue
  callServer: CallServer
  uploadServer: UploadServer
}) {
  const { busy } = deps

  return async function uploadGallery(
    id: unknown,
    { signal, progress }: Pick<RunnerContext, 'signal' | 'progress'>,
  ): Promise<UploadAnswer> {
    const effect = deps.find(id)
    const root = deps.root()
    if (!effect || effect.legacy || !root || !existsSync(join(effect.dir, LIVE_SOURCE)))
      return { ok: false, error: 'no-effect' }
    // One effect is not uploaded twice at once, nor while it is being downloaded, and an export
    // under way holds up the upload of every effect. Nothing is awaited between this check and the
    // mark below, so two calls cannot both pass.
    const isBusy = busy.uploading.has(effect.id) || busy.exporting() !== null || busy.downloads.has(effect.id)
    if (isBusy) return { ok: false, error: 'busy' }
    busy.uploading.add(effect.id)
    // A random name keeps the working folders of uploads that run side by side apart.
    const work = join(workDir(root), randomUUID())
    const step = (fraction: number) => {
      progress(fraction)
      throwIfCancelled(signal)
    }
    try {
      return { ok: true, id: effect.id, created: await upload(effect, work, signal, step) }
    } catch (error) {
      if (error instanceof Refused) return { ok: false, error: error.message }
      report('Uploading an effect', error)
      return { ok: false, error: 'failed' }
    } finally {
      // Taken off however the upload ends, else the effect would stay busy.
      busy.uploading.delete(effect.id)
      await rm(work, { recursive: true, force: true }).catch(() => {}) // the next start clears it
    }
  }

  // Answers whether the server created the effect, as told in its reply to the pack. Publishing
  // comes last, so a failure on the way ends the work before that call. What the server took until
  // then is not taken back here.
  async function upload(
    effect: Effect,
    work: string,
    signal: AbortSignal,
    step: (fraction: number) => void,
  ): Promise<boolean> {
    const { id } = effect
    const { ok } = await deps.ensureBuilt(effect)
    if (!ok) throw new Refused('build')
    step(0.1)

    const view = deps.viewOf(effect)
    const texts = deps.readTexts(effect.dir)
    const cues = cuesOf(texts)
    // The cue whose class the view shows, else the first. An effect with no cue at all is refused
    // below.
    const cue = cues.find(one => one.class === view.cls) ?? cues[0]
    if (view.problems.length > 0 || !view.cls || !cue) throw new Refused('build')

    const stageDir = join(work, 'pack')
    mkdirSync(stageDir, { recursive: true })
    // The pack is a copy in the working folder, so pointing its player and adding its record leave
    // the effect's own folder alone.
    const hash = stagePack(effect.dir, stageDir, { id: effect.id, path: effect.name })
    const archive = join(work, 'pack.tgz')
    const noXattrs = IS_WINDOWS ? [] : ['--no-xattrs']
    await run(systemTar(), [...noXattrs, '-czf', archive, '-C', stageDir, '.'], signal, undefined, {
      env: { COPYFILE_DISABLE: '1' }, // else the Mac adds a hidden companion to every file
    })

    // Without a canvas the size is sent as 0 by 0.
    const size = view.canvas ?? { width: 0, height: 0 }
    const { created } = accepted(
      await deps.uploadServer(
        pathTo('/api/effects/:id/pack', { id }),
        await readFile(archive),
        'application/gzip',
        {
          'x-effect-meta': metaHeader({
            path: effect.name,
            hash,
            summary: view.summary.slice(0, 500),
            still: view.still,
            effects: 1,
            cues: cues.length,
            ...size,
            player: PLAYER_VERSION,
            ...saidOf(view),
            kind: view.kind,
            section: view.section === 'subtitle' ? 'subtitle' : 'special',
            formerly: view.formerly,
            i18n: view.i18n,
          }),
        },
      ),
    )
    step(0.4)

    const shown = await drawPreview(effect, cue, view.still, work, signal)
    step(0.7)
    // A still effect's picture goes out only as the cover; a clip goes out both as the preview and
    // as the cover.
    const clip = view.still ? null : shown
    const name = view.typeName || effect.name
    const preview = { class: view.cls, name, count: cues.length, ...size, clip: clip !== null }
    const previews = [preview]
    // Covers the list and the drawn bytes, with a dash where nothing was drawn, so a new picture
    // changes the hash even when the list stays the same.
    const previewHash = createHash('sha256')
      .update(JSON.stringify(previews))
      .update(shown ?? '-')
      .digest('hex')
    accepted(
      await deps.callServer('PUT', pathTo('/api/effects/:id/previews', { id }), {
        hash: previewHash,
        previews,
      }),
    )
    if (clip)
      accepted(
        await deps.uploadServer(
          pathTo('/api/effects/:id/previews/:index', { id, index: 0 }),
          clip,
          'video/webm',
        ),
      )
    const coverType = view.still ? 'image/png' : 'video/webm'
    if (shown) accepted(await deps.uploadServer(pathTo('/api/effects/:id/cover', { id }), shown, coverType))
    step(0.9)
    accepted(await deps.callServer('POST', pathTo('/api/effects/:id/publish', { id })))
    return created === true
  }

  /** A picture of a still effect, else a clip. An effect without one is worth publishing all the same. */
  async function drawPreview(
    effect: Effect,
    cue: Cue,
    still: boolean,
    work: string,
    signal: AbortSignal,
  ): Promise<Buffer | null> {
    const answer = await deps.exportCue(effect, cue, still ? 'image' : 'clip', work, 'clip', { signal })
    if (!answer.ok || !answer.path) return null
    const bytes = await readFile(answer.path)
    // A preview over the limit is dropped, and the effect is published without it.
    return bytes.length <= EFFECT_CLIP_MAX ? bytes : null
  }
}

/**
 * Only 200 passes; another success status such as 204 would count as failed. Status 0 is no HTTP
 * status and means here that the server was not reached.
 */
function accepted({ status, json }: ServerAnswer): ServerAnswer['json'] {
  switch (status) {
    case 200:
      return json
    case 0:
      throw new Refused('offline')
    case 401:
    case 403:
      throw new Refused('not-admin')
    case 409:
      throw new Refused('name-taken')
    case 413:
      throw new Refused('too-big')
    default:
      throw new Refused('failed')
  }
}

/** Servers take headers of a limited length: the summary goes first, then the translations. */
export function metaHeader(meta: { summary: string; i18n: unknown; [field: string]: unknown }): string {
  const { i18n: _, ...untranslated } = { ...meta, summary: '' }
  const headers = [meta, { ...meta, summary: '' }, untranslated].map(value =>
    Buffer.from(JSON.stringify(value)).toString('base64url'),
  )
  // The fullest version that fits. When even the shortest is too long, it is sent all the same.
  return headers.find(header => header.length <= EFFECT_META_MAX) ?? headers.at(-1)!
}
