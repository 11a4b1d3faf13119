// What Claude Code prints: a JSON object on each line. What follows here is all of it that others read.

import { asList, asString, isRecord, type JsonRecord } from '../../../shared/narrow'

const TOOLS: Record<string, string> = {
  Bash: 'run_command',
  Read: 'read_file',
  Write: 'write_file',
  Edit: 'edit_file',
  MultiEdit: 'edit_file',
  NotebookEdit: 'edit_file',
  Glob: 'list_files',
  Grep: 'list_files',
}
/** The name that our own agent has for a tool of Claude Code. */
export const toolName = (name: unknown) => TOOLS[asString(name)] ?? asString(name)

export function lineOf(text: string): JsonRecord | null {
  try {
    const line: unknown = JSON.parse(text)
    return isRecord(line) ? line : null
  } catch {
    return null // programs chatter
  }
}

/** The blocks of a message or of a tool's result. A bare text counts as one. */
export const blocksOf = (content: unknown): JsonRecord[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : asList(content).filter(isRecord)

export const contentOf = ({ message }: JsonRecord) => blocksOf(isRecord(message) ? message.content : null)

/** The file or folder that a tool is called for, as it is called inside of the workspace. */
export function shownPath(input: JsonRecord, workspace: string): string {
  const path = asString(input.file_path) || asString(input.notebook_path) || asString(input.path)
  return workspace && path.startsWith(`${workspace}/`) ? path.slice(workspace.length + 1) : path
}
