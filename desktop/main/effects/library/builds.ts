// Builds the players of effects, one at a time, when something they are made of changed.

import { existsSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PLAYER_VERSION } from '../../../../shared/effectFormat'
import { asList, isNumber, isRecord, messageOf } from '../../../../shared/narrow'
import type { BuildAnswer } from '../../../../shared/node/effectBuild'
import type { EffectBuild } from '../../../bridge/effects'
import { fileMemo } from '../../base/fileMemo'
import { prettyJson, readJson } from '../../base/jsonFiles'
import { statsOf } from '../../base/statsOf'
import { soughtSlots } from '../../base/turns'
import { BUILD_INFO, CONTENT, LIVE_SOURCE, PLAYER_FILE, TEMPLATE } from './effectFiles'
import { type FolderLook, lookAt } from './folderLook'
import type { Effect } from './scanEffects'
import { walkSources } from './sourceHash'

/** Equal stamps mean equal sources: what was built for one is not built again. */
export type BuildNeed = { needed: boolean; stamp: string }
type Build = {
  state: 'building' | 'ok' | 'failed'
  errors: string[]
  stamp: string
  ended: Promise<BuildAnswer>
}

const QUIET_MS = 300
/** The steps in which some disks and sync programs count the times of files. */
const TIME_STEP_MS = 2000

export type Builds = ReturnType<typeof createBuilds>

export function createBuilds(deps: {
  buildEffectFolder: (folder: string, id: string) => Promise<BuildAnswer>
  onBuilt: (effect: Effect, ok: boolean) => void
}) {
  const builds = new Map<string, Build>()
  const timers = new Map<string, NodeJS.Timeout>()
  const line = soughtSlots(1)

  /** The files that the last build read, with the times they had; packs come without any. */
  const inputsIn = fileMemo((file): Map<string, unknown> | null => {
    const info = readJson(file)
    if (!isRecord(info)) return null
    const times = asList(info.times)
    const inputs = asList(info.inputs).map((path, index): [unknown, unknown] => [path, times[index]])
    return new Map(
      inputs.filter(
        (input): input is [string, unknown] => typeof input[0] === 'string' && !input[0].startsWith('..'),
      ),
    )
  })

  /** Null for an effect without source, and for one that plays as it came. */
  function buildNeeded(
    { dir: folder, legacy }: Pick<Effect, 'dir' | 'legacy'>,
    { walk, player }: FolderLook = lookAt(folder),
  ): BuildNeed | null {
    if (legacy || !walk.files.has(LIVE_SOURCE)) return null
    const infoFile = join(folder, BUILD_INFO)
    const builtFrom = player && inputsIn(infoFile)
    const builtMs = (builtFrom && statsOf(infoFile)?.mtimeMs) || 0
    const inputs = builtFrom ?? new Map<string, unknown>()
    const sources = walk.paths.filter(path => path.startsWith('src/') && !path.includes('/node_modules/'))
    const paths = [...new Set([...inputs.keys(), ...sources, TEMPLATE, CONTENT])].sort()

    let needed = builtMs === 0
    const stamp = paths.map(path => {
      const modifiedMs = (walk.files.get(path) ?? statsOf(join(folder, path)))?.mtimeMs
      if (modifiedMs === undefined ? inputs.has(path) : isChanged(modifiedMs, inputs.get(path), builtMs)) {
        needed = true
      }
      return `${path}:${modifiedMs ?? '-'}`
    })
    return { needed, stamp: stamp.join('|') }
  }

  function run(effect: Effect, stamp: string): Promise<BuildAnswer> {
    const { dir, id } = effect
    const answered = line
      .inSlot(dir, () => deps.buildEffectFolder(dir, id))
      .catch((error): BuildAnswer => ({ ok: false, errors: [messageOf(error)] }))
    const ended = answered.then(answer => {
      build.state = answer.ok ? 'ok' : 'failed'
      build.errors = answer.errors
      deps.onBuilt(effect, answer.ok)
      return answer
    })
    const build: Build = { state: 'building', errors: [], stamp, ended }
    builds.set(dir, build)
    return ended
  }

  /** Builds when the sources changed since the last try. Answers null when there was nothing to do. */
  async function buildIfNeeded(effect: Effect): Promise<BuildAnswer | null> {
    const need = buildNeeded(effect)
    const last = builds.get(effect.dir)
    // Whoever cleans up in the folder may take the player along.
    const isLost = last?.state === 'ok' && !hasPlayer(effect.dir)
    if (need?.needed && (last?.stamp !== need.stamp || isLost)) return run(effect, need.stamp)
    if (last?.state === 'building') await last.ended
    return null
  }

  /** Builds once the folder has been quiet for a moment: files are often saved in a row. */
  function scheduleBuild(effect: Effect, quietMs = QUIET_MS) {
    clearTimeout(timers.get(effect.dir))
    const timer = setTimeout(() => {
      timers.delete(effect.dir)
      void buildIfNeeded(effect)
    }, quietMs)
    timers.set(effect.dir, timer)
  }

  /** Waits until the player is as new as the sources, or cannot be. */
  async function ensureBuilt(effect: Effect): Promise<BuildAnswer> {
    const answer = await buildIfNeeded(effect)
    if (answer) return answer
    const last = builds.get(effect.dir)
    if (last?.state === 'failed') return { ok: false, errors: last.errors }
    return { ok: hasPlayer(effect.dir), errors: [] }
  }

  return {
    buildNeeded,
    buildIfNeeded,
    ensureBuilt,

    /**
     * Prepares the effect for being drawn. While a change does not build, the player made before it goes on playing;
     * without any the answer tells why.
     */
    async whyNoPlayer(effect: Effect): Promise<string | null> {
      const { errors } = await ensureBuilt(effect)
      return hasPlayer(effect.dir) ? null : (errors[0] ?? 'this effect has no player')
    },

    scheduleBuild,
    /** The member looks at the effect: of all that wait, its build comes first. */
    seekBuild(effect: Effect) {
      line.seek(effect.dir)
      scheduleBuild(effect, 0)
    },
    /** For those who only notice that a build is missing: asking again does not put it off. */
    remindBuild(effect: Effect) {
      if (!timers.has(effect.dir)) scheduleBuild(effect)
    },

    buildNow: (effect: Effect): Promise<BuildAnswer> => run(effect, buildNeeded(effect)?.stamp ?? ''),

    buildStateOf(effect: Effect, need: BuildNeed | null = buildNeeded(effect)): EffectBuild {
      const last = builds.get(effect.dir)
      if (last) return { state: last.state, errors: last.errors }
      if (!need) return { state: 'none', errors: [] }
      return { state: need.needed ? 'building' : 'ok', errors: [] }
    },

    /** For a folder that another effect may take the place of. */
    forget(folder: string) {
      builds.delete(folder)
      clearTimeout(timers.get(folder))
      timers.delete(folder)
    },
    close() {
      for (const timer of timers.values()) clearTimeout(timer)
      timers.clear()
    },
  }
}

/** Since the build that read the file with its time of then, if that is known. */
function isChanged(modifiedMs: number, wasMs: unknown, builtMs: number): boolean {
  if (!isNumber(wasMs)) return modifiedMs > builtMs
  // Put back from a backup. Only backwards: two computers that share the folder must not build in turns for ever.
  if (wasMs - modifiedMs > TIME_STEP_MS) return true
  // Files from a computer whose clock was ahead are not newer for ever.
  const isAhead = modifiedMs > Date.now() && Math.round(modifiedMs) === wasMs
  return modifiedMs > builtMs && !isAhead
}

const hasPlayer = (folder: string) => existsSync(join(folder, PLAYER_FILE))

/** Lets a player that came with its effect count as current until a source changes. */
export function markBuilt(folder: string) {
  if (!existsSync(join(folder, LIVE_SOURCE)) || !hasPlayer(folder)) return
  const info = { lumaquill: 1, player: PLAYER_VERSION, inputs: [] }
  const infoFile = join(folder, BUILD_INFO)
  writeFileSync(infoFile, prettyJson(info))
  // Files of a pack keep the times of another computer, whose clock may be ahead of ours.
  const newestMs = Math.max(...[...walkSources(folder).files.values()].map(stats => stats.mtimeMs))
  if (newestMs > Date.now()) utimesSync(infoFile, newestMs / 1000, newestMs / 1000 + 1)
}
