// What an agent's turn tells whoever follows it: a list of events, each a kind and a text.

import { asString, isNumber, isRecord, type JsonRecord } from '../../shared/narrow'
import type { ChatEvent, FileChange } from '../../shared/server/agent'

export type Picture = { type: string; data: Buffer; label: string }
/** What a computer answered to a tool call. */
export type ToolAnswer = {
  ok: boolean
  text: string
  json: JsonRecord
  /** The answer of code whose result is no object. */
  value: unknown
  images: Picture[]
  changes: FileChange[]
  /**
   * Shown as the step's output only if the call failed and gave no output of its own.
   */
  error: string
}

/**
 * Kinds that arrive in pieces, each with the kind that the finished event gets.
 */
const whole: Record<string, string> = { delta: 'message', thinkingDelta: 'thinking' }

/** What came in pieces becomes one event, as it is kept. */
export function wholeEvents(events: readonly ChatEvent[]): ChatEvent[] {
  // The pieces delta "Hel" and delta "lo", then a step, become message "Hello" and the step. Kept
  // events are new objects, so appending to one leaves the given events unchanged.
  const kept: ChatEvent[] = []
  let growing = ''
  for (const { kind, text } of events) {
    const last = kept.at(-1)
    if (last && kind === growing) last.text += text
    else kept.push({ kind: whole[kind] ?? kind, text })
    // Remembers the kind as it came, since the kept event is already renamed. Any other kind
    // resets it, so text after a step opens a new message and two steps in a row stay apart.
    growing = kind in whole ? kind : ''
  }
  return kept
}

/**
 * Tools not listed here, such as build and render, are shown as 'other'.
 */
const stepKinds: Record<string, string> = {
  list_files: 'read',
  read_file: 'read',
  write_file: 'edit',
  put_file: 'edit',
  edit_file: 'edit',
  run_command: 'run',
  sheet: 'browse',
  frame: 'browse',
  measure: 'browse',
}
const maxOutput = 4000
const maxDiff = 8000
const maxArgument = 300

/**
 * `??` passes over missing fields only: an empty `path` leads on to `name` and then to the tool,
 * not to `from`.
 */
const targetOf = (tool: string, input: JsonRecord) =>
  asString(
    tool === 'run_command' ? input.command : (input.path ?? input.from ?? input.effect ?? input.project),
  ) ||
  asString(input.name) ||
  tool

export function beginEvent(id: string, tool: string, input: JsonRecord): ChatEvent {
  const step = { id, tool, kind: stepKinds[tool] ?? 'other', text: targetOf(tool, input), status: 'running' }
  return { kind: 'step', text: JSON.stringify(step) }
}

export function endEvents(
  call: { id: string; tool: string; input: JsonRecord; seconds: number; images: number[] },
  answer: ToolAnswer,
): ChatEvent[] {
  const { id, tool, input, images } = call
  const { json, ok } = answer
  const exitCode = isNumber(json.exitCode) ? json.exitCode : undefined
  // A failed command's own output goes before the error. Further down its end is kept, as `slice`
  // counts from the back.
  const output = asString(json.output) || (ok ? '' : answer.error)
  const step = {
    id,
    tool,
    kind: stepKinds[tool] ?? 'other',
    text: targetOf(tool, input),
    status: ok ? 'ok' : 'failed',
    ...(exitCode !== undefined && { exitCode }),
    ...(output && { outputTail: output.slice(-maxOutput) }),
    ...(tool === 'edit_file' && { ...linesOf(input), diff: diffOf(input) }),
  }
  // The build tool's whole answer is the build result; other tools may carry one under `build`.
  const build = tool === 'build' ? json : json.build
  const facts = {
    id,
    tool,
    args: argumentsOf(input),
    ok,
    seconds: Math.round(call.seconds * 10) / 10,
    images,
    ...(isRecord(build) && typeof build.ok === 'boolean' && { build }),
    ...(tool === 'run_command' && { cwd: json.cwd, exitCode: json.exitCode }),
  }
  return [
    { kind: 'step', text: JSON.stringify(step) },
    { kind: 'agentTool', text: JSON.stringify(facts) },
  ]
}

const lineCount = (text: unknown) => asString(text).split('\n').length
const linesOf = (input: JsonRecord) => ({ add: lineCount(input.new), del: lineCount(input.old) })
/**
 * All old lines come first, then all new ones, without matching equal lines: "a" to "b" gives "-a"
 * and "+b". The cut comes last, so the end is what goes.
 */
const diffOf = (input: JsonRecord) =>
  [
    ...asString(input.old)
      .split('\n')
      .map(line => `-${line}`),
    ...asString(input.new)
      .split('\n')
      .map(line => `+${line}`),
  ]
    .join('\n')
    .slice(0, maxDiff)

/** Long texts are told by their size: nobody reads them again in the list of steps. */
function argumentsOf(input: JsonRecord): JsonRecord {
  const { content, base64, old: _old, new: _new, code: _code, ...rest } = input
  const short = Object.entries(rest).filter(
    ([, value]) => (JSON.stringify(value) ?? '').length <= maxArgument,
  )
  // Text is counted in UTF-8 bytes. Base64 is reckoned from its length, 8 characters as 6 bytes,
  // so padding can make it slightly too high.
  const bytes =
    typeof content === 'string'
      ? Buffer.byteLength(content)
      : typeof base64 === 'string'
        ? Math.floor((base64.length * 3) / 4)
        : undefined
  return { ...Object.fromEntries(short), ...(bytes !== undefined && { bytes }) }
}
