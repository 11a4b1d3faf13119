// A call of a tool in the words of its row.

import type { ToolFacts } from '../../../../kits/chat-view/turnEvents'
import type { TurnRow } from '../../../../kits/chat-view/turnRows'
import { asString, isNumber } from '../../../../shared/narrow'
import type { FileChange } from '../../../../shared/server/agent'
import type { StepKind } from '../words/chat'
import type { Strings } from '../words/tables'

/**
 * Puts tool calls and their results into short phrases. wordsOfRow takes the tool and the text
 * from a row, finds the facts by its call and passes them to rowWords, which picks the target by
 * the TOOLS table and leaves the rest to detailOf. groupTitle sends each step through the same
 * path and counts the resulting kinds, so a title agrees with the icons under it.
 * madeEffectFolders and changeSummary work on file changes instead. The functions keep no state,
 * and the language comes in with the words.
 */
type AgentWords = Strings['agent']
/**
 * Taken from the verbs, so a verb added to the words does not compile until TOOLS has an entry for
 * it.
 */
type Tool = keyof AgentWords['verbs']

/**
 * The order matters: where a call names both, the effect is shown.
 */
const OF_EFFECT = ['effect', 'project']
/** The kind of each tool's row, and the argument that says what it worked on. */
const TOOLS: Record<Tool, [kind: StepKind, target: string[]]> = {
  read_file: ['read', ['path']],
  list_files: ['read', ['path']],
  read_reference: ['read', ['path']],
  write_file: ['write', ['path']],
  edit_file: ['write', ['path']],
  put_file: ['write', ['path']],
  add_font: ['write', OF_EFFECT],
  copy: ['copy', []],
  move: ['copy', []],
  trash: ['trash', ['path']],
  new_effect: ['copy', ['name']],
  build: ['build', OF_EFFECT],
  render: ['render', OF_EFFECT],
  study: ['video', OF_EFFECT],
  fit: ['render', OF_EFFECT],
  sheet: ['video', ['project']],
  frame: ['video', ['project']],
  measure: ['video', ['project']],
  export: ['render', OF_EFFECT],
  run_command: ['command', ['command']],
  finish: ['build', []],
}
/**
 * Looks at own keys alone. With the in operator a tool named "toString" would pass as known.
 */
const isTool = (name: string): name is Tool => Object.hasOwn(TOOLS, name)

export function rowWords(words: AgentWords, tool: string, text: string, facts: ToolFacts | null) {
  // An unknown tool is shown by its own name, with the row's text as its target.
  if (!isTool(tool))
    return { icon: 'other' as const, verb: tool, target: text, detail: detailOf(words, tool, facts) }
  const [icon, names] = TOOLS[tool]
  const args = facts?.args ?? {}
  // The first argument that is not empty wins: an empty effect with the project "intro" gives
  // "intro".
  const named = names.map(name => asString(args[name])).find(Boolean)
  // A copy or move from "a" to "b" reads "a → b". Without a source, as when there are no facts
  // yet, the row's text is used. A list_files call with neither path nor text shows ".".
  const isMoved = (tool === 'copy' || tool === 'move') && asString(args.from) !== ''
  const target = isMoved
    ? `${asString(args.from)} → ${asString(args.to)}`
    : named || text || (tool === 'list_files' ? '.' : '')
  return { icon, verb: words.verbs[tool], target, detail: detailOf(words, tool, facts) }
}

function detailOf(words: AgentWords, tool: string, facts: ToolFacts | null): string {
  if (!facts) return ''
  const { args, build, images, cwd, exitCode, seconds } = facts
  const errors = build?.ok === false && words.buildFailed(build.errors?.length ?? 0)
  // Parts that are false or empty are filtered out, and the rest keep this order. A failed render
  // with 2 errors and 3 pictures gives the words for 2 errors, then those for 3 pictures. A
  // command without an exit code passes null to its wording.
  const details = [
    tool === 'write_file' && isNumber(args.bytes) && words.bytes(args.bytes),
    tool === 'add_font' && asString(args.file),
    tool === 'build' && build && (errors || words.buildOk),
    (tool === 'render' || tool === 'fit') && errors,
    images.length > 0 && words.pictures(images.length),
    ...(tool === 'run_command'
      ? [
          words.inFolder(folderOf(cwd)),
          words.exit(exitCode ?? null),
          isNumber(seconds) && words.seconds(seconds),
        ]
      : []),
  ]
  return details.filter(Boolean).join(' · ')
}
export const folderOf = (cwd: string | undefined) => (cwd ? `${cwd}/` : './')

/** "Ran 3 commands, read 2 files". */
export function groupTitle(
  { agent, chatLive }: Strings,
  rows: readonly TurnRow[],
  facts: Readonly<Record<string, ToolFacts>>,
) {
  const steps = rows.filter(row => row.step)
  // A group without steps is named as thinking if it holds nothing else, and otherwise by its
  // number of rows.
  if (steps.length === 0)
    return rows.every(({ kind }) => kind === 'thinking') ? chatLive.rows.thinking : agent.steps(rows.length)
  // Counts kinds and not tools: one read_file and one list_files make 2 for 'read'.
  const counts: Partial<Record<StepKind, number>> = {}
  for (const row of steps) {
    const { icon } = wordsOfRow(agent, row, facts)
    counts[icon] = (counts[icon] ?? 0) + 1
  }
  return agent.group(counts)
}
/**
 * A row without a step gets an empty tool name and so ends as 'other'. A missing call or missing
 * facts become null, which detailOf answers with an empty text.
 */
export const wordsOfRow = (words: AgentWords, row: TurnRow, facts: Readonly<Record<string, ToolFacts>>) =>
  rowWords(words, row.step?.tool ?? '', row.body ?? row.summary, (row.call && facts[row.call]) || null)

/**
 * Matches one or two levels below Effects: "Effects/A" and "Effects/A/B", but not "Effects/A/B/c".
 */
const EFFECT_FOLDER = /^Effects\/[^/]+(\/[^/]+)?$/

/** The effects that a turn made: first its own, then those whose folders are new. */
export function madeEffectFolders(changes: readonly FileChange[], effect?: { folder: string }): string[] {
  const made = changes.filter(
    ({ path, change }) => (change === 'copied' || change === 'created') && EFFECT_FOLDER.test(path),
  )
  // The Set drops repeats and keeps the first place: the effect "Effects/A" with the new folders
  // "Effects/B" and "Effects/A" gives A, then B.
  return [...new Set([...(effect ? [effect.folder] : []), ...made.map(({ path }) => path)])]
}

export function changeSummary(
  words: AgentWords,
  changes: readonly FileChange[],
  commands: number,
  made: readonly string[],
): string {
  // Paths in made are not counted again as changes: of 3 changes with one in made, 2 remain. The
  // comparison is by exact path. The words for a created effect appear once however many there
  // are, and with nothing to tell the result is empty.
  const files = changes.filter(({ path }) => !made.includes(path)).length
  return [
    files > 0 && words.changed(files),
    made.length > 0 && words.createdEffect,
    commands > 0 && words.ranCommands(commands),
  ]
    .filter(Boolean)
    .join(' · ')
}
