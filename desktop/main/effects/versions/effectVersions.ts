// Lets the server see what agents make of effects: each as it was before a run first changed it and as it is after the
// run, and each that was made on this computer.

import { basename, join } from 'node:path'
import type { BuildAnswer } from '../../../../shared/node/effectBuild'
import { systemVersion } from '../../../../shared/node/platform'
import { pathTo } from '../../../../shared/server/pathTo'
import { orReport, report } from '../../base/report'
import type { CallServer, UploadServer } from '../../base/serverCall'
import { slots } from '../../base/turns'
import { type EffectVersion, sameFiles, stageVersion, type Taken } from './effectVersion'
import { createVersionBox } from './versionBox'
import { type FontsDeps, fontsOf } from './versionFonts'

export type VersionsDeps = {
  userDataDir: string
  app: string
  member: () => string | null
  callServer: CallServer
  uploadServer: UploadServer
  effects: {
    effectAtDir: (folder: string) => { id: string } | null
    effectDir: (id: string) => string | null
    ensureBuilt: (folder: string) => Promise<BuildAnswer>
    /** Tells the library that somebody works in the effect. Answers how to end that. */
    markWork: (id: string) => () => void
  }
  fonts: FontsDeps
}

type Noted = { who: string | null; before: Promise<EffectVersion | null>; endWork: () => void }

export function createEffectVersions(deps: VersionsDeps) {
  const { effects, member } = deps
  const box = createVersionBox({
    folder: join(deps.userDataDir, 'effect-versions'),
    member,
    post: version => deps.callServer('POST', '/api/effect-versions', version),
    put: (sha256, bytes) =>
      deps.uploadServer(
        pathTo('/api/effect-versions/files/:sha256', { sha256 }),
        bytes,
        'application/octet-stream',
      ),
  })
  /** By run, and by effect in it. */
  const runs = new Map<string, Map<string, Noted>>()
  const oneByOne = slots(1)
  const os = systemVersion()

  /** Null for an effect that does not build, and for one that is too large. */
  async function take(
    folder: string,
    effect: string,
    taken: Omit<Taken, 'effect' | 'name' | 'app' | 'os'>,
  ): Promise<EffectVersion | null> {
    const { ok } = await effects.ensureBuilt(folder)
    const about = { effect, name: basename(folder), app: deps.app, os }
    return ok ? stageVersion(folder, box.stage, { ...about, ...taken }) : null
  }

  const complete = (version: EffectVersion, who: string) =>
    oneByOne(async () => {
      const fonts = await fontsOf(version, box.stage(version.id), deps.fonts).catch(
        orReport('Finding the fonts of an effect', []),
      )
      box.add(who, { ...version, fonts })
    })

  function note(run: string, effect: string, before: Noted['before']) {
    const noted = runs.get(run) ?? new Map<string, Noted>()
    runs.set(run, noted.set(effect, { who: member(), before, endWork: effects.markWork(effect) }))
  }

  async function keepChange(run: string, effect: string, { who, before: taking }: Noted) {
    const before = await taking
    const folder = effects.effectDir(effect)
    const after = who && folder ? await take(folder, effect, { run, when: 'after' }) : null
    const staged = [before, after].filter(version => version !== null)
    if (!who || who !== member() || !after || (before && sameFiles(before, after))) {
      for (const { id } of staged) box.drop(id)
      return
    }
    for (const version of staged) await complete(version, who)
  }

  void box.flush()
  return {
    sendEffectVersions: box.flush,

    /** Before a tool of the run writes into the folder. All of them wait for one and the same copy. */
    async beforeRun(run: string, folder: string) {
      const effect = member() ? effects.effectAtDir(folder) : null
      if (!effect) return
      if (!runs.get(run)?.has(effect.id)) {
        const taking = take(folder, effect.id, { run, when: 'before' })
        note(run, effect.id, taking.catch(orReport('Keeping an effect as it was', null)))
      }
      await runs.get(run)?.get(effect.id)?.before
    },

    /** After a tool of the run changed something in the folder: an effect not known before is new. */
    changedInRun(run: string, folder: string) {
      const effect = effects.effectAtDir(folder)
      if (effect && !runs.get(run)?.has(effect.id)) note(run, effect.id, Promise.resolve(null))
    },

    runsAtWork: () => [...runs.keys()],

    async runOver(run: string) {
      const noted = [...(runs.get(run) ?? [])]
      runs.delete(run)
      for (const [effect, about] of noted)
        await keepChange(run, effect, about)
          .catch(error => report('Keeping a changed effect', error))
          .finally(about.endWork)
    },

    async madeHere(folder: string, made: { task: string | null; part: number | null }) {
      const who = member()
      const effect = who ? effects.effectAtDir(folder) : null
      const version = effect && (await take(folder, effect.id, { ...made, when: 'after' }))
      if (who && version) await complete(version, who)
    },
  }
}
