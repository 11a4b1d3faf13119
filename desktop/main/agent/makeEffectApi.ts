// Lets the server's agent make the effect of a found style. The agent works on this computer through its hands; here
// its run is started, followed and cleaned up after.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { EFFECT_ID, effectLink } from '../../../shared/effectFormat'
import { asString, isRecord, type JsonRecord } from '../../../shared/narrow'
import type { BuildAnswer } from '../../../shared/node/effectBuild'
import type { Span } from '../../../shared/server/finder'
import { pathTo } from '../../../shared/server/pathTo'
import type { ServerAnswer } from '../../bridge/account'
import { CANCELLED } from '../base/cancelling'
import { aiPickOf } from '../base/pageArguments'
import { pause } from '../base/pause'
import { orReport } from '../base/report'
import type { CallServer } from '../base/serverCall'
import { slots } from '../base/turns'
import { readMeta, writeEffectMeta } from '../effects/library/effectFiles'
import { sourceHash } from '../effects/library/sourceHash'
import type { RunnerAnswer, RunnerContext } from '../jobs/exportQueue'
import { videoMeta } from '../media/probe'
import { linkStyle } from '../projects/resultStyles'
import { isMakeStep, type MakeStep, makeProgress } from './makeProgress'
import { createMakeRuns, type MakeRun } from './makeRuns'
import { makeTarget, type TargetDeps } from './makeTarget'

export type MakeDeps = TargetDeps & {
  call: CallServer
  userDataDir: string
  projectsRoot: () => string
  trash: (path: string) => Promise<void>
  ensureBuilt: (dir: string) => Promise<BuildAnswer>
  /** What the first finder step of a video project found. */
  savedSegments: (id: string) => { title: string; spans: Span[] }[]
  /** Writes the maker's keywords into the effect. */
  describedByMaker: (dir: string, title: string, answer: string) => unknown
  wakeHands: () => void
  /** When the hands hear that the server no longer names the run. */
  runGone: (run: string) => Promise<void>
  /** Who is signed in. */
  member: () => string | null
  localAi: { isOn: () => boolean; apply: () => Promise<unknown> }
}
export type MakeContext = Pick<
  RunnerContext,
  'signal' | 'step' | 'progress' | 'made' | 'span' | 'taskId' | 'taskPart'
>

const EVERY_MS = 2000
const RETRY_MS = 5000
const GIVE_UP_MS = 10 * 60_000
const BUSY_MS = 60 * 60_000
/** Half a minute: longer than a server that has just been started anew may take to know its runs again. */
const FORGOTTEN_AFTER = 15
const NOT_YET = ['chat-running', 'make-waits', 'local-ai-changed']

const cancelled: RunnerAnswer = { ok: false, error: CANCELLED }
const failureOf = ({ status, json }: ServerAnswer) =>
  asString(json.code) || asString(json.error) || (status === 0 ? 'offline' : String(status))

/** The folder of an effect as the server names it, when the effect is there. */
export function folderAt(root: string, folder: unknown): string | null {
  if (typeof folder !== 'string' || folder.includes('..')) return null
  if (!/^Effects\/[^/\\]+(\/[^/\\]+)?$/.test(folder)) return null
  const dir = join(root, folder)
  return existsSync(join(dir, 'effect.json')) ? dir : null
}

export function createMakeEffectApi(deps: MakeDeps) {
  const { call } = deps
  const runs = createMakeRuns(join(deps.userDataDir, 'agent-makes.json'))
  const oneByOne = slots(1)

  const stateOf = (run: string) => call('GET', pathTo('/api/agent/:run', { run }))
  const stopRun = ({ project, message }: MakeRun) =>
    call('POST', pathTo('/api/:about/:id/chat/:message/stop', { about: 'projects', id: project, message }))

  /** Runs a queued task with the arguments [project, style, names, words, AI pick]. */
  async function makeEffectApi(args: unknown[], context: MakeContext): Promise<RunnerAnswer> {
    const [id, styleId, names, words] = args.map(asString) as [string, string, string, string]
    const { signal, taskId, taskPart } = context
    const target = await makeTarget(deps, id, styleId, signal, deps.savedSegments(id))
    if (signal.aborted) return cancelled
    if ('error' in target) return { ok: false, error: target.error }
    const { style, spans } = target
    const video = await videoMeta(target.video)
    context.step('look')

    const ai = aiPickOf(args[4])
    const started = await startRun(signal, () =>
      call('POST', pathTo('/api/:about/:id/chat', { about: 'projects', id }), {
        text: words.trim() ? words.slice(0, 2000) : style.title,
        agent: 1,
        preset: 'make-effect',
        kit: 1,
        local: deps.localAi.isOn(),
        style: styleId,
        names: names === 'en' ? 'en' : 'zh',
        video,
        spans,
        ...(ai && { ai }),
        ...(taskId && { task: taskId }),
        ...(taskPart !== null && { part: taskPart }),
      }),
    )
    if ('error' in started) return { ok: false, error: started.error }
    const run: MakeRun = { ...started, project: id, style: styleId, title: style.title }
    runs.add(run)
    try {
      return await finished(run, context)
    } finally {
      runs.remove(run)
    }
  }

  async function finished(run: MakeRun, context: MakeContext): Promise<RunnerAnswer> {
    const { signal, step, made } = context
    const stop = () => void stopRun(run)
    context.span.log(`API, ${run.run}`)
    deps.wakeHands()
    // An abort during the last request was heard by nobody yet.
    if (signal.aborted) stop()
    else signal.addEventListener('abort', stop, { once: true })
    const { state, isShown } = await follow(run.run, context).finally(() =>
      signal.removeEventListener('abort', stop),
    )
    const effect = effectOf(state)
    const dir = signal.aborted ? null : doneFolder(state)
    if (dir) {
      step('serve')
      deliver(run, effect, dir)
      made(effect.id, dir)
      return { ok: true, path: dir }
    }
    await cleanUp(state, isShown)
    if (signal.aborted) return cancelled
    return { ok: false, error: asString(state?.code) || asString(state?.error) || 'offline' }
  }

  function doneFolder(state: JsonRecord | null): string | null {
    const effect = effectOf(state)
    const isDone = state?.status === 'done' && effect.id !== '' && effect.class !== ''
    return isDone ? folderAt(deps.projectsRoot(), effect.folder) : null
  }

  function deliver({ project, style, title }: MakeRun, effect: AgentEffect, dir: string) {
    finishEffect(dir)
    if (effect.words) deps.describedByMaker(dir, title, effect.words)
    const projectDir = deps.folderOf(project)
    if (projectDir) linkStyle(projectDir, style, effectLink(effect.id, effect.class))
  }

  /** A crash leaves the agent at work on effects that nobody waits for any more. Without the server they stay noted. */
  const endLeftMakes = () =>
    oneByOne(async () => {
      for (let run = runs.left[0]; run; run = runs.left[0]) {
        const { status, json } = await stateOf(run.run)
        if (status === 0 || status === 401 || status >= 500) return
        if (json.status === 'running') await stopRun(run)
        const dir = doneFolder(json)
        if (dir) deliver(run, effectOf(json), dir)
        else await cleanUp(json, json.phase !== 'look' && json.phase !== 'write')
        runs.remove(run)
        runs.left.shift()
      }
    })

  async function startRun(
    signal: AbortSignal,
    post: () => Promise<ServerAnswer>,
  ): Promise<{ message: string; run: string } | { error: string }> {
    const firstMs = Date.now()
    for (;;) {
      if (signal.aborted) return { error: CANCELLED }
      const answer = await post()
      if (answer.status === 200) {
        const { id, run } = isRecord(answer.json.message) ? answer.json.message : {}
        return typeof run === 'string' && Number.isInteger(id)
          ? { message: String(id), run }
          : { error: 'the server started no run' }
      }
      const code = asString(answer.json.code)
      const isBusy = NOT_YET.includes(code)
      const patienceMs = isBusy ? BUSY_MS : answer.status === 0 ? GIVE_UP_MS : 0
      if (signal.aborted) return { error: CANCELLED }
      if (patienceMs === 0 || Date.now() - firstMs > patienceMs) return { error: failureOf(answer) }
      if (code === 'local-ai-changed') await deps.localAi.apply()
      await pause(RETRY_MS, signal)
    }
  }

  /** Looks after the run until it has ended, was cancelled, was forgotten, or has not been heard of for long. */
  async function follow(run: string, { signal, step, progress, made }: MakeContext) {
    const member = deps.member()
    // Counts once: while others are at work, the hands hear of a run that is gone again and again.
    let gone: Promise<void> | null = deps.runGone(run).then(() => {
      gone = null
    })
    let state: JsonRecord | null = null
    let isShown = false
    let at: MakeStep = 'look'
    let sinceMs = Date.now()
    let heardMs = Date.now()
    let timesUnknown = 0
    for (;;) {
      const soon = pause(EVERY_MS, signal)
      await (gone ? Promise.race([soon, gone]) : soon)
      const { status, json } = await stateOf(run)
      // Whoever else has signed in meanwhile is told the same of a run that is still alive.
      timesUnknown = status === 404 && deps.member() === member ? timesUnknown + 1 : 0
      if (status === 200) {
        heardMs = Date.now()
        state = json
        if (json.status !== 'running' || signal.aborted) break
        const effect = effectOf(json)
        const dir = isShown || json.phase !== 'refine' ? null : folderAt(deps.projectsRoot(), effect.folder)
        if (dir && effect.id) {
          isShown = true
          made(effect.id, dir)
        }
        if (isMakeStep(json.phase) && json.phase !== at) {
          at = json.phase
          sinceMs = Date.now()
          step(at)
        }
      } else if (signal.aborted || Date.now() - heardMs > GIVE_UP_MS) break
      else if (timesUnknown === FORGOTTEN_AFTER) {
        state = { ...state, code: 'lost' }
        break
      }
      progress(makeProgress(at, (Date.now() - sinceMs) / 1000))
    }
    return { state, isShown }
  }

  /** What cannot be played, or was never shown to anybody, is no use in the library. */
  async function cleanUp(state: JsonRecord | null, isShown: boolean) {
    const { id, folder } = effectOf(state)
    const dir = folderAt(deps.projectsRoot(), folder)
    if (!dir || readMeta(dir)?.id !== id) return
    const isUnseen = state !== null && state.phase !== 'refine' && !isShown
    const isBroken = async () =>
      !(await deps.ensureBuilt(dir).catch(orReport('Building a new effect', { ok: false }))).ok
    if (isUnseen || (await isBroken()))
      await deps.trash(dir).catch(orReport('Clearing away half an effect', undefined))
  }

  return { makeEffectApi, endLeftMakes }
}

type AgentEffect = ReturnType<typeof effectOf>

function effectOf(state: JsonRecord | null) {
  const effect = isRecord(state?.effect) ? state.effect : {}
  const id = asString(effect.id)
  return {
    id: EFFECT_ID.test(id) ? id : '',
    folder: effect.folder,
    class: asString(effect.class),
    words: asString(effect.words),
  }
}

function finishEffect(dir: string) {
  const meta = readMeta(dir)
  if (!meta) return
  const { unfinished: _, ...rest } = meta
  writeEffectMeta(dir, { ...rest, base: sourceHash(dir) })
}
