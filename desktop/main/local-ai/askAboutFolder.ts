// Asks Claude Code one thing about the files of a folder, which it may read and not change.

import { asString, isNumber, isRecord, type JsonRecord } from '../../../shared/narrow'
import type { Question } from '../effects/library/describeEffects'
import { claudeCommand, claudeEnv } from './claudeCode'
import { lineOf } from './claudeLines'
import type { CliCall } from './cliCalls'
import type { CliRuns } from './cliRuns'
import { startProgram } from './startProgram'

const LIMIT_MS = 15 * 60_000
const MAX_REASON = 300
/**
 * Given twice below: --tools limits what there is to use, and --allowedTools lets it run without
 * asking, as nobody is there to say yes.
 */
const TOOLS = ['Read', 'Glob', 'Grep']

/**
 * The prompt goes in through the program's input, all output is gathered until the program ends,
 * and oneAnswer reads it as a whole. Each run that was started is also ended, as done or failed.
 */
export function createFolderQuestions({
  runs,
  command = claudeCommand,
}: {
  runs: Pick<CliRuns, 'start'>
  command?: () => string | null
}) {
  /** Null without an answer. */
  return async function askAboutFolder(question: Question): Promise<string | null> {
    const { folder, title, prompt, model, effort } = question
    const path = command()
    if (!path) return null
    const args = [
      ...['-p', '--output-format', 'json', '--safe-mode', '--tools', ...TOOLS, '--allowedTools', ...TOOLS],
      ...(model ? ['--model', model] : []),
      ...(effort ? ['--effort', effort] : []),
    ]
    // Started only after the program was found: where it is not installed, no run is recorded.
    const run = runs.start({ kind: 'describe', title, project: null, task: null, part: null, effort })
    const startedMs = Date.now()
    let printed = ''
    const code = await new Promise<number | null>(resolve => {
      const program = startProgram(
        {
          command: path,
          args,
          cwd: folder,
          env: claudeEnv(path),
          signal: AbortSignal.timeout(LIMIT_MS),
        },
        {
          line(line) {
            printed += `${line}\n`
          },
          complaint() {},
          end: ({ code }) => resolve(code),
        },
      )
      // Ending the input matters as much as writing it: the program reads its prompt up to the end
      // of the input and would otherwise wait.
      program.input.end(prompt)
    })
    const answer = oneAnswer(printed, prompt, startedMs, Date.now())
    // Both must hold. A good result with exit code 3 counts as failed, and its text, cut to
    // MAX_REASON characters, becomes the run's error.
    const isGood = code === 0 && answer?.ok === true
    run.end(isGood ? 'done' : 'failed', answer?.calls ?? [], isGood ? '' : answer?.text.slice(0, MAX_REASON))
    return isGood ? answer.text : null
  }
}

/** The one result that Claude Code prints. Null when it printed something else. */
function oneAnswer(
  printed: string,
  words: string,
  startedMs: number,
  endedMs: number,
): { text: string; ok: boolean; calls: CliCall[] } | null {
  // The whole output is parsed as one JSON value, so any other text printed beside the result
  // makes this null.
  const result = lineOf(printed.trim())
  if (result?.type !== 'result') return null
  const text = asString(result.result)
  const usages = Object.entries(isRecord(result.modelUsage) ? result.modelUsage : {})
  const block = (text: string): JsonRecord[] => (text ? [{ type: 'text', text }] : [])
  // One call for each model that the result counts tokens for. The times of the single models are
  // not known, so each gets the span of the whole run. Question and answer go to the first alone,
  // or they would show up once per model.
  const calls = usages.map(([model, usage], index): CliCall => {
    const counts = isRecord(usage) ? usage : {}
    const count = (name: string) => (isNumber(counts[name]) ? counts[name] : 0)
    return {
      model,
      fresh: true,
      at: startedMs,
      ms: endedMs - startedMs,
      sent: index === 0 ? block(words) : [],
      answer: index === 0 ? block(text) : [],
      stop: asString(result.stop_reason) || null,
      usage: {
        input: count('inputTokens'),
        output: count('outputTokens'),
        cacheRead: count('cacheReadInputTokens'),
        cacheWrite: count('cacheCreationInputTokens'),
      },
    }
  })
  // Only a plain true marks a failure; a result without the field counts as good.
  return { text, ok: result.is_error !== true, calls }
}
