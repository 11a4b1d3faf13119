// Lets Claude Code work on an effect until it says that it is done: one process, or several where one fell silent.

import { appendFileSync, readFileSync } from 'node:fs'
import { extname, join } from 'node:path'
import { asString } from '../../../../shared/narrow'
import { makeProgress } from '../../agent/makeProgress'
import { orReport, report } from '../../base/report'
import type { RunnerContext } from '../../jobs/exportQueue'
import { lineOf } from '../claudeLines'
import { createClaudeLog } from '../claudeLog'
import type { CliCalls } from '../cliCalls'
import { startProgram } from '../startProgram'
import type { Brief } from './briefClaude'
import { isWritten, MAKE_LOG, type MakeFolder, readDraft, writeDraft } from './makeFolder'
import { createMakeSteps, withoutKeywords } from './makeSteps'

export type Told = {
  words: string
  /** The conversation to go on with. */
  session?: string
  brief?: Brief | null
}
export type TurnEnd = {
  ok: boolean
  /** Why it failed, when Claude Code told. */
  reason: string
  /** The conversation to go on with is not there any more. */
  isLost: boolean
  answer: string
}
export type TurnDeps = {
  command: string
  env: Record<string, string | undefined>
  workspace: string
  folder: MakeFolder
  ai: { model: string; effort: string }
  calls: CliCalls
  /** The effect was measured before the first words. */
  studied: boolean
  /** Called after each line, to keep what was said until then. */
  keepCalls: () => void
  /** What to say to go on after a silence. */
  goOn: string
  /** The effect can be seen: it was drawn. */
  drawn: () => Promise<unknown>
  context: Pick<RunnerContext, 'signal' | 'span' | 'step' | 'progress'>
}

const TOOLS = ['Bash', 'Read', 'Write', 'Edit', 'Glob', 'Grep']
/**
 * For each process, not for the whole turn: a restart after a silence gets two hours of its own.
 */
const LIMIT_MS = 2 * 3600_000
const TICK_MS = 1000
const STALL_MS = 90_000
/**
 * Restarts after the first process, so at most four processes in a turn.
 */
const STALLS = 3
const MAX_BUFFER = 64_000
const MAX_REASON = 300
/**
 * Compared with the start of the printed line as it stands, so the order of the keys matters.
 */
const INIT = '{"type":"system","subtype":"init"'

export async function claudeTurn(deps: TurnDeps, told: Told): Promise<TurnEnd> {
  let end = await runOnce(deps, told)
  for (let stalls = 0; end.isStalled && stalls < STALLS && !deps.context.signal.aborted; stalls++) {
    deps.context.span.log('no output for 90 s: goes on in the same conversation')
    // The session is read from the draft, where the process wrote it as soon as it was announced.
    // If it fell silent before that, there is nothing to resume, and the first words are said
    // again, brief included.
    const { session } = readDraft(deps.folder)
    end = await runOnce(deps, session ? { words: deps.goOn, session } : told)
  }
  // Claude Code's own reason comes first; the general one is used only for a silence that
  // outlasted the restarts.
  return { ...end, reason: end.reason || (end.isStalled ? 'no answer from Claude' : '') }
}

function runOnce(deps: TurnDeps, told: Told): Promise<TurnEnd & { isStalled: boolean }> {
  const { command, env, workspace, folder, calls } = deps
  const { signal, span, step, progress } = deps.context
  const { words, session, brief } = told
  const sent = brief ? `${words}\n\n${brief.text}` : words
  calls.begin(sent, !session, brief?.images.length)

  const steps = createMakeSteps(() => isWritten(folder), deps)
  const logOf = createClaudeLog(workspace)
  const log = createMakeLog(join(folder.dir, MAKE_LOG))
  // Tools that were called and have not answered yet. A long command prints nothing meanwhile, and
  // that must not pass for a stall.
  const openCalls = new Set<string>()
  let [reason, answer] = ['', '']
  let [isLost, isStalled] = [false, false]
  // Two clocks: this one measures silence, the next one the time spent in the current step.
  let heardMs = Date.now()
  let stepMs = Date.now()
  step(steps.step())

  function line(printed: string) {
    heardMs = Date.now()
    const text = withoutKeywords(printed)
    // Lines taken by "calls" count as a sign of life, but go neither into the log nor to the
    // steps.
    if (calls.line(text)) return
    deps.keepCalls()
    log.add(`${printed}\n`)
    // Works on the text and not on parsed JSON: "type":"tool_use","id":"toolu_1" adds toolu_1, and
    // a later "tool_use_id":"toolu_1" removes it.
    for (const [, id] of text.matchAll(/"type":"tool_use","id":"([\w-]+)"/g)) openCalls.add(id!)
    for (const [, id] of text.matchAll(/"tool_use_id":"([\w-]+)"/g)) openCalls.delete(id!)
    const said = lineOf(text)
    if (!said) return
    for (const entry of logOf(said)) span.log(entry)
    // Stored right away and not at the end, because a process that is stopped for its silence must
    // leave the id behind. The rest of the draft is kept.
    if (text.startsWith(INIT) && asString(said.session_id)) {
      writeDraft(folder, { ...readDraft(folder), session: asString(said.session_id) })
    }
    // steps.line may move the step on, so it is read before and after; the step is announced and
    // its clock reset only on a change.
    const before = steps.step()
    if (steps.line(said)) void deps.drawn().catch(orReport('Showing an effect that is being made', undefined))
    if (steps.step() !== before) {
      stepMs = Date.now()
      step(steps.step())
    }
    if (said.type !== 'result') return
    // The last result decides: a good one clears the reason of an earlier failure, and an empty
    // one keeps the answer given before.
    if (said.is_error === true) reason = asString(said.result).slice(0, MAX_REASON)
    else {
      reason = ''
      answer = asString(said.result) || answer
    }
  }

  return new Promise(resolve => {
    const program = startProgram(
      {
        command,
        env,
        cwd: workspace,
        args: argumentsFor(deps, told),
        signal: AbortSignal.any([signal, AbortSignal.timeout(LIMIT_MS)]),
      },
      {
        line,
        complaint(text) {
          // Complaints are output too and put off the stall.
          heardMs = Date.now()
          isLost ||= text.includes('No conversation found')
          log.add(`# ${text}\n`)
        },
        end({ code, error }) {
          // "tick" is set only after startProgram returns, so "end" must not be called from within
          // it.
          clearInterval(tick)
          log.end()
          // What Claude Code said about the failure wins over the error of the process.
          reason ||= error
          // An exit code of 0 is not enough: a reported error, a cancelled job or a stall also
          // make the turn fail.
          const ok = code === 0 && !reason && !signal.aborted && !isStalled
          resolve({ ok, reason, answer, isLost, isStalled })
        },
      },
    )
    const tick = setInterval(() => {
      progress(makeProgress(steps.step(), (Date.now() - stepMs) / 1000))
      // At 89 seconds of silence nothing happens, from 90 on the program is stopped, unless a tool
      // is still running. The flag keeps the following ticks from stopping it again.
      if (openCalls.size > 0 || isStalled || Date.now() - heardMs < STALL_MS) return
      // Before the stop, so that "end" already sees the stall.
      isStalled = true
      program.stop()
    }, TICK_MS)
    // The input is closed in either case; without a brief the words are already among the
    // arguments.
    program.input.end(brief ? `${JSON.stringify(briefLine(sent, brief))}\n` : '')
  })
}

/**
 * With a brief the words go through the input together with the pictures, and must not be repeated
 * here.
 */
const argumentsFor = ({ ai }: TurnDeps, { words, session, brief }: Told) => [
  '-p',
  ...(brief ? ['--input-format', 'stream-json'] : [words]),
  ...(session ? ['--resume', session] : []),
  ...['--output-format', 'stream-json', '--verbose', '--include-partial-messages'],
  ...['--model', ai.model, '--effort', ai.effort],
  ...['--safe-mode', '--tools', ...TOOLS, '--allowedTools', ...TOOLS, '--permission-mode', 'acceptEdits'],
]

/**
 * The pictures come before the text. Whatever does not end in exactly ".png" is declared a JPEG.
 */
const briefLine = (text: string, { images }: Brief) => ({
  type: 'user',
  message: {
    role: 'user',
    content: [
      ...images.map(file => ({
        type: 'image',
        source: {
          type: 'base64',
          media_type: extname(file) === '.png' ? 'image/png' : 'image/jpeg',
          data: readFileSync(file).toString('base64'),
        },
      })),
      { type: 'text', text },
    ],
  },
})

/** All that was printed, for whoever looks into a make that went wrong. */
function createMakeLog(file: string) {
  let buffer = ''
  function write() {
    try {
      appendFileSync(file, buffer)
    } catch (error) {
      report('Writing the log of a make', error) // the make itself is as good without
    }
    // Emptied after a failed write too, so that a log that cannot be written does not grow in
    // memory.
    buffer = ''
  }
  return {
    add(text: string) {
      buffer += text
      // Counted in characters. What stays below the limit reaches the file only through "end".
      if (buffer.length > MAX_BUFFER) write()
    },
    end: write,
  }
}
