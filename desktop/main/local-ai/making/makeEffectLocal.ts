// Lets Claude Code make the effect of a found style on this computer, in the developers' workspace. The server only
// says what to tell it.

import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { effectLink } from '../../../../shared/effectFormat'
import { asString, isRecord } from '../../../../shared/narrow'
import type { NamesLanguage } from '../../../bridge/account'
import type { Span } from '../../../bridge/found'
import { makeProgress } from '../../agent/makeProgress'
import { type MakeTarget, makeTarget, type TargetDeps } from '../../agent/makeTarget'
import { CANCELLED } from '../../base/cancelling'
import { readJson } from '../../base/jsonFiles'
import { aiPickOf, textsOf } from '../../base/pageArguments'
import { orReport } from '../../base/report'
import type { CallServer } from '../../base/serverCall'
import { slots } from '../../base/turns'
import { TEMPLATE } from '../../effects/library/effectFiles'
import type { RunnerAnswer, RunnerContext } from '../../jobs/exportQueue'
import { linkStyle } from '../../projects/resultStyles'
import { claudeCommand, claudeEnv } from '../claudeCode'
import { createCliCalls } from '../cliCalls'
import type { CliRuns } from '../cliRuns'
import { type Brief, claudeTurn, type Told } from './claudeTurn'
import {
  type HubProject,
  hubProjectFor,
  isWritten,
  MAKE_LOG,
  readDraft,
  videoIn,
  writeDraft,
} from './hubProject'
import { type PublishDeps, publishMake } from './publishMake'
import { createHubScript, findWorkspace, type HubScript } from './workspace'

export type LocalMakeDeps = TargetDeps &
  PublishDeps & {
    call: CallServer
    localAiOn: () => boolean
    savedSegments: (id: string) => { title: string; spans: Span[] }[]
    /** The language in which new values are named. */
    names: () => NamesLanguage
    describedByMaker: (dir: string, title: string, answer: string) => unknown
    madeHere: (dir: string, made: { task: string | null; part: number | null }) => Promise<unknown>
    runs: Pick<CliRuns, 'start'>
    command?: () => string | null
    workspace?: () => string | null
  }
export type LocalMakeContext = Pick<
  RunnerContext,
  'signal' | 'step' | 'progress' | 'made' | 'span' | 'taskId' | 'taskPart'
>
type MakeWords = { request: string; goOn: string; check: string }

const MODEL = 'claude-opus-5-5'
const EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max']
const ENV = { TARNWICK_ACTOR: 'Claude Code', BASH_DEFAULT_TIMEOUT_MS: '300000' }

const NOT_READY = 'Local AI is off, or Claude Code or the Tarnwick workspace is not on this Mac'
const NO_WORDS = 'server did not answer what to tell Claude Code'

const failed = (error: string): RunnerAnswer => ({ ok: false, error })

export type LocalMake = ReturnType<typeof createLocalMake>

export function createLocalMake(deps: LocalMakeDeps) {
  const { command = claudeCommand, workspace = findWorkspace } = deps
  const used = new Set<string>()
  /** Pictures for the hub's own pages: they wait until nobody makes anything. */
  let previews: (() => Promise<unknown>)[] = []
  const oneByOne = slots(1)

  const isReady = () => deps.localAiOn() && workspace() !== null && command() !== null

  /** Runs a queued task with the arguments [project, style, names, words, AI pick]. */
  async function makeEffectLocal(args: unknown[], context: LocalMakeContext): Promise<RunnerAnswer> {
    const [place, program] = [workspace(), command()]
    if (!isReady() || !place || !program) return failed(NOT_READY)
    const [id, styleId] = args.map(asString) as [string, string]
    const target = await makeTarget(deps, id, styleId, context.signal, deps.savedSegments(id))
    if (context.signal.aborted) return failed(CANCELLED)
    if ('error' in target) return failed(target.error)

    const title = `${basename(target.projectDir)} ${target.style.title}`
    const hub = hubProjectFor(place, title, `${id}#${styleId}`, dir => used.has(dir))
    used.add(hub.dir)
    try {
      return await makeOne({ id, target, hub, place, program, ai: cliAiOf(args[4]), context })
    } finally {
      used.delete(hub.dir)
      if (used.size === 0) {
        for (const preview of previews) void oneByOne(preview)
        previews = []
      }
    }
  }

  async function makeOne({ id, target, hub, place, program, ai, context }: Make): Promise<RunnerAnswer> {
    const { style, spans, projectDir } = target
    const { signal, span, taskId: task, taskPart: part } = context
    const env = claudeEnv(program, ENV)
    const runHub = createHubScript(place, env)
    const video = await videoIn(hub, target.video)
    context.step('look')

    const studied = () => study(hub, runHub, { video, title: style.title, spans }, signal)
    async function wordsFor(brief: Brief | null): Promise<MakeWords | null> {
      const { status, json } = await deps.call('POST', '/api/local-ai/make-words', {
        ...{
          root: place,
          hub: hub.path,
          video: basename(video),
          title: style.title,
          names: deps.names(),
          spans,
        },
        ...{ written: isWritten(hub), brief: brief !== null },
      })
      const [request, goOn, check] = [json.request, json.goOn, json.check].map(asString)
      return status === 200 && request && goOn && check ? { request, goOn, check } : null
    }

    const { session } = readDraft(hub)
    let brief = session ? null : await studied()
    if (signal.aborted) return failed(CANCELLED)
    let words = await wordsFor(brief)
    if (!words) return failed(`The ${NO_WORDS} (it cannot be reached, or is older than this app)`)
    const first = session ? words.goOn : words.request
    span.log(`${ai.model} ${ai.effort}, ${hub.path}\n${first}`)

    const calls = createCliCalls({ workspace: place })
    const run = deps.runs.start({
      ...{ kind: 'make', title: style.title, project: id, task, part, effort: ai.effort },
    })
    /** One at a time: what is published last is what was made last. */
    const alone = slots(1)
    const publish = (isFinal: boolean) =>
      alone(async () => {
        const made = await publishMake(deps, hub, {
          title: style.title,
          project: id,
          style: style.id,
          isFinal,
        })
        if (made) context.made(made.id, made.dir)
        return made
      })
    const turn = (told: Told) =>
      claudeTurn(
        {
          ...{ command: program, env, workspace: place, hub, ai, calls, context, goOn: words!.goOn },
          keepCalls: () => run.keep(calls.calls()),
          drawn: () => publish(false),
        },
        told,
      )

    async function make(): Promise<RunnerAnswer> {
      let end = await turn({ words: first, session, brief })
      if (!end.ok && end.isLost && !signal.aborted) {
        const { session: _, ...draft } = readDraft(hub)
        writeDraft(hub, draft)
        brief = await studied()
        words = await wordsFor(brief)
        if (!words) return failed(claudeFailure(hub, `the ${NO_WORDS}`))
        end = await turn({ words: words.request, brief })
      }
      const firstAnswer = end.answer
      if (end.ok && !signal.aborted) {
        context.step('check')
        context.progress(makeProgress('check', 0))
        const { ok, said } = await runHub(['check', hub.name], signal)
        const { session: talk } = readDraft(hub)
        if (!ok && said && talk && !signal.aborted) {
          end = await turn({ words: `${words!.check}\n${said}`, session: talk })
        }
      }
      if (signal.aborted) return failed(CANCELLED)
      if (!end.ok) return failed(claudeFailure(hub, end.reason))

      context.step('serve')
      context.progress(makeProgress('serve', 0))
      const made = await publish(true)
      if (!made) return failed(`The Sceneforge project has no finished effect (${hub.path})`)
      linkStyle(projectDir, style.id, effectLink(made.id, made.class))
      deps.describedByMaker(made.dir, style.title, end.answer.includes('{') ? end.answer : firstAnswer)
      void deps.madeHere(made.dir, { task, part }).catch(orReport('Keeping a made effect', undefined))
      writeDraft(hub, { owner: readDraft(hub).owner })
      void runHub(['log', hub.name, `Lumaquill 做成特效：${style.title}`])
      previews.push(() => runHub(['preview', hub.name]))
      return { ok: true, path: made.dir }
    }

    let answer = failed('')
    try {
      answer = await make()
      return answer
    } finally {
      await alone(async () => {}) // nobody else may have the folder before
      const state = signal.aborted ? 'stopped' : answer.ok ? 'done' : 'failed'
      run.end(state, calls.calls(), answer.ok ? '' : answer.error)
    }
  }

  return { isReady, makeEffectLocal }
}

type Make = {
  id: string
  target: MakeTarget
  hub: HubProject
  place: string
  program: string
  ai: { model: string; effort: string }
  context: LocalMakeContext
}

function cliAiOf(raw: unknown) {
  const { model = '', effort = '' } = aiPickOf(raw) ?? {}
  return {
    model: /^claude-[\w.-]{1,60}$/.test(model) ? model : MODEL,
    effort: EFFORTS.includes(effort) ? effort : 'medium',
  }
}

const claudeFailure = ({ dir }: HubProject, reason: string) =>
  `Claude Code: ${reason || 'stopped before the effect was done'} (log: ${join(dir, MAKE_LOG)})`

/** Measures the effect in its video. Null where that failed, or is not needed any more. */
async function study(
  hub: HubProject,
  runHub: HubScript,
  { video, title, spans }: { video: string; title: string; spans: Span[] },
  signal: AbortSignal,
): Promise<Brief | null> {
  if (isWritten(hub)) return null
  if (!existsSync(join(hub.dir, TEMPLATE))) {
    const { ok } = await runHub(['new', hub.name, '--video', video], signal)
    if (!ok) return null
  }
  const out = join(hub.dir, '.edit', 'study')
  const times = spans.map(({ from, to }) => `${from}-${to}`).join(',')
  const asked = ['brief', hub.name, '--out', out, '--title', title, ...(times ? ['--spans', times] : [])]
  const { ok } = await runHub(asked, signal)
  const brief = ok ? readJson(join(out, '资料.json')) : null
  if (!isRecord(brief) || typeof brief.text !== 'string' || !Array.isArray(brief.images)) return null
  return { text: brief.text, images: textsOf(brief.images).filter(existsSync) }
}
