// The effect library: how long a member waits for its cards, for a changed effect, and for a drawn movie.

import {
  cpSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { build } from 'esbuild'
import { createEffects, type Effects } from '../../desktop/main/effects/createEffects'
import { newId, readMeta, writeEffectMeta } from '../../desktop/main/effects/library/effectFiles'
import { pipeToFfmpeg } from '../../desktop/main/media/ffmpeg'
import { PRORES_4444, REC709 } from '../../desktop/main/media/prores'
import { createEffectBuild } from '../../shared/node/effectBuild'
import { packageDir } from '../../shared/node/platform'
import type { BenchRow, BenchRows } from '../benchRow'
import { repoDir } from '../build'
import { placeDemoEffects } from '../demoEffects'
import { startOffscreenPages } from '../offscreenPages'

const EFFECTS = 500

/**
 * Waits for the work, so it suits functions that return a promise as well as those that do not.
 */
async function milliseconds(work: () => unknown): Promise<number> {
  const since = performance.now()
  await work()
  return performance.now() - since
}

/**
 * The samples lie in a new temporary folder, each built under its own id. Whoever calls this has
 * to remove the root.
 */
async function builtSamples(): Promise<{ root: string; folders: string[] }> {
  const root = mkdtempSync(join(tmpdir(), 'bench-effects-'))
  const folders = placeDemoEffects(root)
  const { buildEffectFolder } = createEffectBuild(repoDir)
  for (const folder of folders) await buildEffectFolder(folder, readMeta(folder)!.id)
  return { root, folders }
}

/**
 * Only the folder is real. The server answers nothing and the trash keeps nothing, so no time goes
 * into them. Without pages, an attempt to draw is rejected instead of being measured by mistake.
 */
const open = (root: string, pages?: Awaited<ReturnType<typeof startOffscreenPages>>) =>
  createEffects({
    appDir: repoDir,
    userDataDir: join(root, 'data'),
    shell: {
      openOffscreen: pages?.openOffscreen ?? (() => Promise.reject(new Error('nothing is drawn here'))),
      folder: () => root,
      files: { trash: async () => {}, open: async () => false },
    },
    projects: {
      projectsRoot: () => root,
      rootReady: () => true,
      folderOf: () => null,
      onEffectsChange: () => {},
    },
    server: {
      callServer: async () => ({ status: 0, json: {} }),
      uploadServer: async () => ({ status: 0, json: {} }),
      serverFile: async () => null,
    },
    member: () => 'bench',
    onEffectsChanged: () => {},
  })

/** The least that anybody has to do who shows the effects: look at every file, and read the three records. */
function lookAtAll(library: string) {
  for (const name of readdirSync(library)) {
    const folder = join(library, name)
    for (const file of readdirSync(folder, { recursive: true, encoding: 'utf8' }))
      statSync(join(folder, file))
    for (const record of ['effect.json', 'template.json', 'content.json'])
      JSON.parse(readFileSync(join(folder, record), 'utf8'))
  }
}

/**
 * Prepares both listing rows. With isFirst each round meets folders under a path it has not seen;
 * without it the same effects object lists an unchanged library again.
 */
async function listing(name: string, isFirst: boolean): Promise<BenchRow> {
  const samples = await builtSamples()
  const { folders } = samples
  let { root } = samples
  // A function, because the root gets a new name in each round of a first listing.
  const library = () => join(root, 'Effects')
  // Fills the library up to 500 by copying the samples in turn.
  for (let n = folders.length; n < EFFECTS; n++) {
    const from = folders[n % folders.length]!
    const folder = join(library(), `${basename(from)} ${n}`)
    cpSync(from, folder, { recursive: true, preserveTimestamps: true })
    // A copy would otherwise share its id with the sample it came from.
    writeEffectMeta(folder, { ...readMeta(folder), id: newId() })
  }
  let effects = open(root)
  // Already lists everything once, so that the row in which nothing changed does not measure a
  // first look.
  await effects.listEffects()
  await new Promise(resolve => setTimeout(resolve, 2100)) // files this young are read again each time
  return {
    name,
    unit: 'ms',
    ours() {
      if (isFirst) {
        // Closed before its folder is renamed, and opened anew afterwards, so the new object has
        // no memory of the last round. All this happens before the clock starts.
        effects.close()
        renameSync(root, `${root}x`) // nothing is known of the folders under their new names
        root = `${root}x`
        effects = open(root)
      }
      return milliseconds(() => effects.listEffects())
    },
    against: { name: 'a plain look at the files', measure: () => milliseconds(() => lookAtAll(library())) },
    close() {
      effects.close()
      // Takes the root as it is called by now, with one x more for each round of a first listing.
      rmSync(root, { recursive: true })
    },
  }
}

async function warmBuild(): Promise<BenchRow> {
  const { root, folders } = await builtSamples()
  // Made once for all rounds, so whatever its first use costs falls into the run that the bench
  // throws away.
  const { buildEffectFolder } = createEffectBuild(repoDir)
  const [folder = ''] = folders
  // The smallest page that still needs React, to show how much of a build is the bundler's own
  // share.
  const bare = `import { createRoot } from 'react-dom/client'; createRoot(document.body).render('')`
  return {
    name: 'Build a changed effect',
    unit: 'ms',
    ours: () => milliseconds(() => buildEffectFolder(folder, '0123456789')),
    against: {
      name: 'the bundler with React alone',
      // The result stays in memory, so no writing to the disk is counted. The production setting
      // leaves out React's development code.
      measure: () =>
        milliseconds(() =>
          build({
            stdin: { contents: bare, resolveDir: packageDir('react') },
            bundle: true,
            minify: true,
            write: false,
            define: { 'process.env.NODE_ENV': '"production"' },
          }),
        ),
    },
    close: () => rmSync(root, { recursive: true }),
  }
}

/** A page that was never drawn before, as after a change of the effect, is first compared with what it shows. */
const movie = (its: 'page open' | 'page closed' | 'build new') => async (): Promise<BenchRow> => {
  const { root } = await builtSamples()
  let effects: Effects | null = null
  // Pages and effects need each other, so the callback reads a variable that is filled on the next
  // line, before any page is opened.
  const pages = await startOffscreenPages(request => effects!.galleryResponse(request))
  effects = open(root, pages)
  const { runners, openStage } = effects
  // The samples must hold an effect of this name and at least one more, which serves to push its
  // page out.
  const { id, dir } = effects.scan().find(effect => effect.name === 'Word Pop')!
  const other = effects.scan().find(effect => effect.id !== id)!
  const player = join(dir, 'live', 'live.js')
  let builds = 0
  // The first cue of the effect's own content stands for what a member would export.
  const cueOf = (effect: string) => JSON.parse(effects!.readGallery(effect)!.content).cues[0]
  const cue = cueOf(id)
  // Takes the same runner as the export in the application. A failure is thrown, or it would pass
  // for a quick export.
  async function film(effect: string, shown: unknown) {
    const signal = new AbortController().signal
    const context = { signal, progress() {}, part() {}, exported() {} } as never
    const answer = await runners['effect-video']([effect, shown], context)
    if (!answer.ok) throw new Error(answer.error)
  }
  const stage = await openStage(1080, 1920)
  await stage.load(`ry://gallery/${id}/live/index.html?export`)
  const { fps, frames } = await stage.show(cue)
  // One picture from the middle is drawn beforehand, number 45 of 90 for example, so that the
  // plain encoding has something to encode without drawing it.
  const frame = await stage.draw(Math.round(frames / 2))
  await stage.close()
  // The pictures arrive as PNG through standard input, at the frame rate of the effect.
  const input = ['-f', 'image2pipe', '-framerate', String(fps), '-c:v', 'png', '-i', '-']
  const encoding = ['-vf', REC709, ...PRORES_4444, join(root, 'plain.mov')]
  return {
    name: `Export an effect of ${frames} frames, 1080 × 1920 with transparency, its ${its}`,
    unit: 'ms',
    async ours() {
      // The page of the last export stays open for a moment. Another effect takes its place.
      if (its !== 'page open') await film(other.id, { ...cueOf(other.id), start: 0, end: 0.01 })
      // Gives the player file a new time, 1 s after the epoch, then 2 s and so on, while its
      // content stays the same. The page has been pushed out just before, so this case includes
      // the closed page.
      if (its === 'build new') utimesSync(player, ++builds, builds)
      // Only this export is timed, not the one of the other effect.
      return milliseconds(() => film(id, cue))
    },
    against: {
      name: 'encoding alone',
      measure: () =>
        milliseconds(() =>
          pipeToFfmpeg(['-y', '-loglevel', 'error', ...input, ...encoding], async write => {
            // Sends the same picture as often as the movie has frames, and waits for each write,
            // so the encoder gets as many pictures as in the real export.
            for (let n = 0; n < frames; n++) await write(frame)
          }),
        ),
    },
    async close() {
      effects?.close()
      await pages.close()
      rmSync(root, { recursive: true })
    },
  }
}

/**
 * Each entry is a function, so its samples are built only when its turn comes.
 */
export const rows: BenchRows = [
  () => listing(`List ${EFFECTS} effects for the first time`, true),
  () => listing(`List ${EFFECTS} effects when nothing changed`, false),
  warmBuild,
  movie('page open'),
  movie('page closed'),
  movie('build new'),
]
