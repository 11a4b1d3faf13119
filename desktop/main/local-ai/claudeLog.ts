// Tells in plain words what Claude Code does, for the log of a task.

import { asString, isNumber, isRecord, type JsonRecord } from '../../../shared/narrow'
import { blocksOf, contentOf, shownPath, toolName } from './claudeLines'

/**
 * Characters, counted from the end of the output: the last lines are kept.
 */
const MAX_OUTPUT = 4000
const KINDS: Record<string, string> = {
  run_command: 'run',
  read_file: 'read',
  list_files: 'read',
  write_file: 'edit',
  edit_file: 'edit',
}

/** Takes each line in turn and answers what there is to tell after it. */
export function createClaudeLog(workspace: string): (line: JsonRecord) => string[] {
  /** What is under way, told with its end. */
  const open = new Map<string, { tool: string; text: string }>()

  // Text and thoughts are told at once. A tool call tells nothing yet: it is put into `open` under
  // its id until its result comes.
  function said(block: JsonRecord, thoughtMs: unknown): string[] {
    if (block.type === 'text') return asString(block.text).trim() ? [asString(block.text)] : []
    if (block.type === 'thinking') {
      if (asString(block.thinking).trim()) return [`[thinking] ${block.thinking}`]
      // Thoughts without words are told by their length, if that rounds to a second or more: 1499
      // ms gives 1 s, 400 ms gives nothing.
      const seconds = isNumber(thoughtMs) ? Math.round(thoughtMs / 1000) : 0
      return seconds > 0 ? [`[thought for ${seconds} s]`] : []
    }
    if (block.type === 'tool_use') {
      const tool = toolName(block.name)
      open.set(asString(block.id), {
        tool,
        text: stepText(tool, isRecord(block.input) ? block.input : {}, workspace),
      })
    }
    return []
  }

  // Finds the step by the id of its call. A result for an unknown id tells nothing, and as the
  // step is taken out of `open`, neither does a second result for the same call.
  function done(block: JsonRecord): string[] {
    const id = asString(block.tool_use_id)
    const step = block.type === 'tool_result' && open.get(id)
    if (!step) return []
    open.delete(id)
    const isFailed = block.is_error === true
    const output = blocksOf(block.content)
      .flatMap(({ type, text }) => (type === 'text' ? [asString(text)] : []))
      .join('\n')
    const isCommand = step.tool === 'run_command'
    // The code is read from the start of the output, as in "Exit code 2"; a command that failed
    // without such a line gets 1. It shows only when the step failed.
    const exitCode = isCommand ? `, exit ${/^Exit code (\d+)/.exec(output)?.[1] ?? 1}` : ''
    // Commands show their output even when they went well, other tools only when they failed. So
    // the contents of a file that was read stay out of the log.
    const tail = isCommand || isFailed ? output.slice(-MAX_OUTPUT).trim() : ''
    const failed = isFailed ? ` (failed${exitCode})` : ''
    return [`[${KINDS[step.tool] ?? 'other'}] ${step.text}${failed}${tail && `\n${tail}`}`]
  }

  return line => {
    if (line.type === 'assistant') {
      return contentOf(line).flatMap(block => said(block, line.thinking_duration_ms))
    }
    return line.type === 'user' ? contentOf(line).flatMap(done) : []
  }
}

/**
 * The order counts: commands and searches have their own form, other known tools show their path,
 * and the rest take the first text they have, down to the tool's name. A search for "x" in /w/src,
 * with /w as the workspace, reads "x · src".
 */
function stepText(tool: string, input: JsonRecord, workspace: string): string {
  const path = shownPath(input, workspace)
  if (tool === 'run_command') return asString(input.command)
  if (tool === 'list_files') return [asString(input.pattern), path].filter(Boolean).join(' · ') || '.'
  if (KINDS[tool]) return path
  return asString(input.description) || asString(input.query) || asString(input.url) || path || tool
}
