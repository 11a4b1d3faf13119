// Lets Claude Code make the effect of a found style on this computer, in the developers' workspace. The server only
// says what to tell it.

import { basename, join } from 'node:path'
import { effectLink } from '../../../../shared/effectFormat'
import { asString } from '../../../../shared/narrow'
import type { Span } from '../../../../shared/server/finder'
import type { NamesLanguage } from '../../../bridge/account'
import { makeProgress } from '../../agent/makeProgress'
import { type MakeTarget, makeTarget, type TargetDeps } from '../../agent/makeTarget'
import { CANCELLED } from '../../base/cancelling'
import { aiPickOf } from '../../base/pageArguments'
import { orReport } from '../../base/report'
import type { CallServer } from '../../base/serverCall'
import { slots } from '../../base/turns'
import type { RunnerAnswer, RunnerContext } from '../../jobs/exportQueue'
import { linkStyle } from '../../projects/resultStyles'
import { claudeCommand, claudeEnv } from '../claudeCode'
import { createCliCalls } from '../cliCalls'
import type { CliRuns } from '../cliRuns'
import { askWords, type Brief, type MakeWords, studyVideo, type ToMake } from './briefClaude'
import { claudeTurn, type Told } from './claudeTurn'
import { MAKE_LOG, type MakeFolder, makeFolderFor, readDraft, videoIn, writeDraft } from './makeFolder'
import { type PublishDeps, publishMake } from './publishMake'
import { createWorkspaceScript, findWorkspace } from './workspace'

export type LocalMakeDeps = TargetDeps &
  PublishDeps & {
    call: CallServer
    /**
     * Asked anew at each use, so switching local AI off also stops queued tasks that have not
     * begun.
     */
    localAiOn: () => boolean
    savedSegments: (id: string) => { title: string; spans: Span[] }[]
    /** The language in which new values are named. */
    names: () => NamesLanguage
    /**
     * Gets the whole last answer, because the keywords for the library stand at its end.
     */
    describedByMaker: (dir: string, title: string, answer: string) => unknown
    madeHere: (dir: string, made: { task: string | null; part: number | null }) => Promise<unknown>
    runs: Pick<CliRuns, 'start'>
    /**
     * Null from this or from `workspace` means that it is not on this computer, and the maker is
     * not ready.
     */
    command?: () => string | null
    workspace?: () => string | null
  }
export type LocalMakeContext = Pick<
  RunnerContext,
  'signal' | 'step' | 'progress' | 'made' | 'span' | 'taskId' | 'taskPart'
>

const MODEL = 'claude-opus-5-5'
const EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max']
/**
 * 300000 ms give a shell command of Claude Code five minutes by default.
 */
const ENV = { TARNWICK_ACTOR: 'Claude Code', BASH_DEFAULT_TIMEOUT_MS: '300000' }

const NOT_READY = 'Local AI is off, or Claude Code or the Tarnwick workspace is not on this Mac'
/**
 * Has no article, as it stands both at the beginning of a message and after `Claude Code: `.
 */
const NO_WORDS = 'server did not answer what to tell Claude Code'

const failed = (error: string): RunnerAnswer => ({ ok: false, error })

/**
 * The folders in use and the waiting previews belong to one maker. Makes that may run at the same
 * time have to share it, or two of them could take the same folder.
 */
export function createLocalMake(deps: LocalMakeDeps) {
  const { command = claudeCommand, workspace = findWorkspace } = deps
  const used = new Set<string>()
  /** Pictures for the workspace's own pages: they wait until nobody makes anything. */
  let previews: (() => Promise<unknown>)[] = []
  const oneByOne = slots(1)

  const isReady = () => deps.localAiOn() && workspace() !== null && command() !== null

  /** Runs a queued task with the arguments [project, style, names, words, AI pick]. */
  async function makeEffectLocal(args: unknown[], context: LocalMakeContext): Promise<RunnerAnswer> {
    // Read once, so that the whole make keeps to one workspace and one program.
    const [place, program] = [workspace(), command()]
    if (!isReady() || !place || !program) return failed(NOT_READY)
    const [id, styleId] = args.map(asString) as [string, string]
    const target = await makeTarget(deps, id, styleId, context.signal, deps.savedSegments(id))
    // Looked at before the target's error, so that a make ended while waiting is told as
    // cancelled.
    if (context.signal.aborted) return failed(CANCELLED)
    if ('error' in target) return failed(target.error)

    const title = `${basename(target.projectDir)} ${target.style.title}`
    // For a project folder `Trip` and a style `Sale` the name is `Trip Sale`; another owner of
    // that name gets `Trip Sale 2`. Nothing may be awaited between this and the next line, or a
    // second make could choose the same folder.
    const folder = makeFolderFor(place, title, `${id}#${styleId}`, dir => used.has(dir))
    used.add(folder.dir)
    try {
      // Without the `await` the folder would be given free while the make still works in it.
      return await makeOne({ id, target, folder, place, program, ai: cliAiOf(args[4]), context })
    } finally {
      used.delete(folder.dir)
      // The last make to end starts the previews of all that were delivered meanwhile. They go one
      // after another, and no make waits for them.
      if (used.size === 0) {
        for (const preview of previews) void oneByOne(preview)
        previews = []
      }
    }
  }

  // Studies the video or takes up an earlier conversation, asks the server for the words, lets
  // Claude Code work, has the result checked and delivers it. Unfinished versions reach the
  // library along the way.
  async function makeOne({ id, target, folder, place, program, ai, context }: Make): Promise<RunnerAnswer> {
    const { title, id: style } = target.style
    const { signal, span, taskId: task, taskPart: part } = context
    context.step('look')
    const env = claudeEnv(program, ENV)
    const runScript = createWorkspaceScript(place, env)
    const toMake: ToMake = { folder, video: await videoIn(folder, target.video), title, spans: target.spans }
    const study = () => studyVideo(toMake, runScript, signal)
    const wordsFor = (brief: Brief | null) =>
      askWords(deps.call, toMake, { root: place, names: deps.names(), brief: brief !== null })

    const { session } = readDraft(folder)
    // A conversation that goes on has had its brief already. Null also tells the server and the
    // turns that nothing was studied this time.
    const brief = session ? null : await study()
    if (signal.aborted) return failed(CANCELLED)
    const words = await wordsFor(brief)
    // No run has been started yet, so returning here leaves none open.
    if (!words) return failed(`The ${NO_WORDS} (it cannot be reached, or is older than this app)`)
    const first: Told = { words: session ? words.goOn : words.request, session, brief }
    span.log(`${ai.model} ${ai.effort}, ${folder.path}\n${first.words}`)

    const calls = createCliCalls({ workspace: place })
    // From here on the run has to be closed, which the `finally` at the end does for each outcome.
    const run = deps.runs.start({ kind: 'make', title, project: id, task, part, effort: ai.effort })
    /** One at a time: what is published last is what was made last. */
    const alone = slots(1)
    // Answers null and reports nothing as long as there is no written effect.
    const publish = (isFinal: boolean) =>
      alone(async () => {
        const made = await publishMake(deps, folder, { title, project: id, style, isFinal })
        if (made) context.made(made.id, made.dir)
        return made
      })
    const turn = (told: Told, { goOn }: MakeWords) =>
      claudeTurn(
        {
          command: program,
          env,
          workspace: place,
          folder,
          ai,
          calls,
          context,
          goOn,
          studied: brief !== null,
          keepCalls: () => run.keep(calls.calls()),
          // Each drawing brings the present state into the library, marked as unfinished.
          drawn: () => publish(false),
        },
        told,
      )

    /** Answers what Claude Code said at the end. */
    async function work(words: MakeWords): Promise<{ said: string } | { error: string }> {
      // The words in use: when the conversation is lost they are replaced, and the later check has
      // to speak from the new ones.
      let told = words
      let end = await turn(first, told)
      if (!end.ok && end.isLost && !signal.aborted) {
        // Only the session is dropped. The owner, the id and the hash stay, so what is drawn next
        // still replaces the effect that was published from this folder before.
        const { session: _, ...draft } = readDraft(folder)
        writeDraft(folder, draft)
        const brief = await study()
        const anew = await wordsFor(brief)
        if (!anew) return { error: `the ${NO_WORDS}` }
        told = anew
        end = await turn({ words: told.request, brief }, told)
      }
      if (!end.ok || signal.aborted) return { error: end.reason }

      context.step('check')
      context.progress(makeProgress('check', 0))
      const check = await runScript(['check', folder.name], signal)
      // Read again, because the conversation may have begun only in the turn above.
      const { session: talk } = readDraft(folder)
      // With nothing to complain about, or no conversation to tell it to, the first answer stands.
      // An abort also leaves here and is told as cancelled by the caller.
      if (check.ok || !check.said || !talk || signal.aborted) return { said: end.answer }
      // The complaint goes into the same conversation, once: the check is not run again after the
      // mending.
      const mended = await turn({ words: `${told.check}\n${check.said}`, session: talk }, told)
      if (!mended.ok) return { error: mended.reason }
      // The keywords stand at the end of either.
      return { said: mended.answer.includes('{') ? mended.answer : end.answer }
    }

    // Publishing comes first, because the link in the project's result needs the id and the class
    // of the published effect. Without a finished effect nothing is linked and the draft stays, so
    // a later make can go on.
    async function deliver(said: string): Promise<RunnerAnswer> {
      context.step('serve')
      context.progress(makeProgress('serve', 0))
      const made = await publish(true)
      if (!made) return failed(`The Sceneforge project has no finished effect (${folder.path})`)
      linkStyle(deps.folderOf(id) ?? target.projectDir, style, effectLink(made.id, made.class))
      deps.describedByMaker(made.dir, title, said)
      // A failure here is reported, but the effect counts as made.
      void deps.madeHere(made.dir, { task, part }).catch(orReport('Keeping a made effect', undefined))
      // Keeps the owner alone. The next make of this style finds its folder, but begins a new
      // conversation and a new effect instead of overwriting the delivered one.
      writeDraft(folder, { owner: readDraft(folder).owner })
      void runScript(['log', folder.name, `Lumaquill 做成特效：${title}`])
      previews.push(() => runScript(['preview', folder.name]))
      return { ok: true, path: made.dir }
    }

    // Stands when something below throws: the run is then closed as failed with an empty reason,
    // and the error goes on to the caller.
    let answer = failed('')
    try {
      const end = await work(words)
      // The abort is asked about first, since an ended turn also comes back as an error.
      if (signal.aborted) answer = failed(CANCELLED)
      else answer = 'error' in end ? failed(claudeFailure(folder, end.error)) : await deliver(end.said)
      return answer
    } finally {
      // An empty task gets its turn after the publishings queued before it, which nobody else
      // awaits.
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
  folder: MakeFolder
  place: string
  program: string
  ai: { model: string; effort: string }
  context: LocalMakeContext
}

/**
 * Each half falls back on its own: a well-formed model with the effort `turbo` keeps the model and
 * gets `medium`.
 */
function cliAiOf(raw: unknown) {
  const { model = '', effort = '' } = aiPickOf(raw) ?? {}
  return {
    model: /^claude-[\w.-]{1,60}$/.test(model) ? model : MODEL,
    effort: EFFORTS.includes(effort) ? effort : 'medium',
  }
}

/**
 * An empty reason becomes the sentence about stopping, so the message is never blank before the
 * path of the log.
 */
const claudeFailure = ({ dir }: MakeFolder, reason: string) =>
  `Claude Code: ${reason || 'stopped before the effect was done'} (log: ${join(dir, MAKE_LOG)})`
