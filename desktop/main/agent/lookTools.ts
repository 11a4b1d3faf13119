// The eyes of an agent that rebuilds an effect: the video it should look like, and what its own effect draws.

import { randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { join, parse } from 'node:path'
import sharp from 'sharp'
import { recordIn } from '../../../shared/effectRecords'
import { asList, asString, entryOf, isRecord } from '../../../shared/narrow'
import type { BuildAnswer } from '../../../shared/node/effectBuild'
import { PICTURE_FILE } from '../../../shared/pictureTypes'
import type { GalleryRead } from '../../bridge/effects'
import type { ExportKind } from '../../bridge/exports'
import type { Shell } from '../../shell/shell'
import { readOnce } from '../base/readOnce'
import { orReport } from '../base/report'
import { playerAddress } from '../effects/drawing/effectStage'
import type { OpenStage } from '../effects/drawing/stage'
import type { ExportQueue } from '../jobs/exportQueue'
import type { Kit } from '../kit/host/runKit'
import { writePng } from '../kit/pictures/pictureFiles'
import { type KitVideoInfo, videoInfo } from '../kit/video/videoInfo'
import { readMeta } from '../projects/projectFolders'
import type { AgentTask, LookedAt, ToolAnswer } from './agentTask'
import type { Eye, Look } from './eyeTools'
import { buildReport, fit, study } from './kitLooks'
import { frame, measure, sheet } from './lookAtVideo'
import { renderEffect } from './renderEffect'

/** What the agent calls them. */
const EXPORTS: Record<string, ExportKind> = { png: 'effect-image', video: 'effect-video' }

/**
 * What the looks need from the rest of the app, handed in so that they hold no window, library or
 * queue themselves.
 */
export type LookDeps = {
  userDataDir: string
  openOffscreen: Shell['openOffscreen']
  effects: {
    ensureBuilt: (dir: string) => Promise<BuildAnswer>
    effectAtDir: (dir: string) => { id: string; version: string } | null
    effectNameOf: (id: string) => string | null
    readGallery: (id: string) => Pick<GalleryRead, 'content'> | null
    openStage: OpenStage
  }
  enqueueExport: ExportQueue['enqueueExport']
  kit: Kit
  /** Ends the long work of a task that nobody waits for any more. */
  stopOf: (task: AgentTask) => AbortSignal | undefined
  /** The workspace path of a file. */
  relative: (path: string) => string
}

/**
 * Makes the one function through which a look runs. All looks share the agent folder, its single
 * clearing at the start, and the pictures already prepared.
 */
export function createLookTools(deps: LookDeps) {
  const { effects } = deps
  const agentDir = join(deps.userDataDir, 'agent')
  // Starts at once but is awaited only by the first looks, so creating the tools does not wait for
  // the disk. A failure is reported and does not block them.
  const cleared = rm(agentDir, { recursive: true, force: true }).catch(
    orReport('Clearing the pictures of earlier looks', undefined),
  )
  /** A picture is a film of one frame, which ffmpeg reads in any case: upright, and seen as the server sees it. */
  const pictureInfo = readOnce(async file => {
    // Lies beside the work folders and not in one, so the prepared picture outlives the look that
    // first needed it.
    const folder = join(agentDir, randomUUID())
    await mkdir(folder, { recursive: true })
    // Reports name it. In a name with a "%" ffmpeg would look for a number.
    const plain = join(folder, `${parse(file).name.replaceAll('%', ' ')}.png`)
    // Applies the rotation noted in the file, since the PNG is to hold upright pixels, and goes on
    // with slightly damaged pictures.
    const upright = sharp(file, { failOn: 'none' }).autoOrient().toColourspace('srgb')
    // Transparent parts become middle grey, so that neither black nor white drawings vanish in
    // them.
    await writePng(upright.flatten({ background: '#808080' }), plain)
    return videoInfo(plain)
  })
  async function videoOf(project: string): Promise<KitVideoInfo> {
    const name = readMeta(project)?.video
    if (!name) throw new Error('this project has no video on this Mac')
    const file = join(project, name)
    // The file name decides: pictures take the detour over a PNG, everything else is probed as it
    // is.
    return PICTURE_FILE.test(file) ? pictureInfo(file) : videoInfo(file)
  }

  async function render(
    { input }: AgentTask,
    { effect, project }: LookedAt,
    workDir: string,
  ): Promise<ToolAnswer> {
    if (!effect) throw new Error('render draws effects; give effect')
    // The build comes first, because both the failure report and the drawing depend on its result.
    const built = await effects.ensureBuilt(effect)
    const found = effects.effectAtDir(effect)
    const build = buildReport(built)
    if (!built.ok || !found) {
      const text = `the build failed, nothing drawn:\n${built.errors.join('\n')}`
      // A failed build is still an answer with `ok: true`: the errors are what the agent has to
      // read, and the empty `times` says that nothing was drawn.
      return { ok: true, text, json: { build, times: [] } }
    }
    const address = playerAddress({ id: found.id, dir: effect })
    // The project is optional here; without one the effect is drawn with no video.
    const video = project ? await videoOf(project) : null
    const { openStage } = effects
    const answer = await renderEffect({ openStage, address, effectDir: effect, input, video, workDir })
    return { ...answer, json: { build, ...answer.json } }
  }

  // Exports one cue through the same queue as other exports and waits for it. A text in `cue` must
  // match an id in content.json; without one the first cue is taken.
  async function exportCue({ input }: AgentTask, { effect }: LookedAt): Promise<ToolAnswer> {
    if (!effect) {
      throw new Error('a project is exported from its page in Lumaquill; the agent can export an effect')
    }
    const kind = entryOf(EXPORTS, input.format ?? 'video')
    if (!kind) throw new Error(`format is one of ${Object.keys(EXPORTS).join(', ')}`)
    const id = effects.effectAtDir(effect)?.id
    const read = id === undefined ? null : effects.readGallery(id)
    if (id === undefined || !read) throw new Error('no such effect')
    // The content is read before anything is queued, so an unreadable file or an unknown cue fails
    // at once and leaves no job behind.
    const content = recordIn(read.content)
    if (!content) throw new Error('content.json cannot be read')
    const cues = asList(content.cues)
    const cue =
      typeof input.cue === 'string' ? cues.find(one => isRecord(one) && one.id === input.cue) : cues[0]
    if (!cue) {
      throw new Error(
        typeof input.cue === 'string' ? `no cue ${input.cue} in content.json` : 'content.json has no cue',
      )
    }
    const name = effects.effectNameOf(id) ?? ''
    const answer = await deps.enqueueExport({ kind, target: id, name }, [id, cue]).done
    // A failed job becomes an exception, like the refusals above.
    if (!answer.ok) throw new Error(answer.error)
    return { ok: true, json: { path: deps.relative(asString(answer.path)) } }
  }

  async function lookAt(
    tool: Exclude<Eye, 'export'>,
    task: AgentTask,
    at: LookedAt,
    workDir: string,
  ): Promise<ToolAnswer> {
    // Goes before the video is looked up, since only `render` may come without a project; the line
    // after it relies on there being one.
    if (tool === 'render') return render(task, at, workDir)
    const video = await videoOf(at.project!)
    // A function, so that the effect and the stop signal are asked for only by `study` and `fit`;
    // the other looks may have no effect.
    const ofKit = () => ({
      kit: deps.kit,
      effect: at.effect!,
      video: video.file,
      out: workDir,
      input: task.input,
      signal: deps.stopOf(task),
    })
    switch (tool) {
      case 'study':
        return study(ofKit())
      case 'fit':
        return fit(ofKit(), effects.ensureBuilt)
      case 'sheet':
        return sheet(video, task.input, workDir)
      case 'frame':
        return frame(video, task.input, workDir)
      case 'measure':
        return measure(video, task.input, workDir, deps.openOffscreen)
    }
  }

  /** The machine's `video`: the hands have looked at the folders already. */
  const look: Look = async (tool, task, at) => {
    // Needs no work folder: the queue makes the file, and it has to stay after the answer.
    if (tool === 'export') return exportCue(task, at)
    // What is made for one look is of no use after its answer.
    await cleared
    // Must follow the clearing, which removes this folder too; mkdtemp fails without its parent.
    await mkdir(agentDir, { recursive: true })
    // The run's name loses what does not belong in a folder name, so `a/1` becomes `a1`. mkdtemp
    // adds random characters, which keeps two looks of one run apart.
    const workDir = await mkdtemp(join(agentDir, `${task.run.replace(/[^\w-]/g, '')}-`))
    try {
      // The `await` matters: without it `finally` would delete the folder while the look is still
      // writing there.
      return await lookAt(tool, task, at, workDir)
    } finally {
      await rm(workDir, { recursive: true, force: true })
    }
  }
  return look
}
