// The rows that an agent's turn is drawn from, and what can be told of a list of them.
import { firstLetters } from '../../shared/cutText'
import { type StepEvent, type StepStatus, type TodoItem, withoutGaps } from './turnEvents'

/** What a row knows of its calls, or of the turn's plan. */
export type StepInfo = {
  kind: StepEvent['kind']
  /** How many calls the row stands for. */
  count: number
  add?: number
  del?: number
  /** How many of them failed. */
  failed?: number
  // Of the newest call:
  tool?: string
  status?: StepStatus
  exitCode?: number
  output?: string
  diff?: string
  todo?: TodoItem[]
}
export type TurnRow = {
  id: string
  /** "text", "thinking", "status", "log", "error" or "step"; what an application adds itself may be something else. */
  kind: string
  title: string
  /** One line that stands for the row. */
  summary: string
  /** The whole text, where that is more. */
  body?: string
  state?: 'error'
  step?: StepInfo
  image?: string
  /** The id of the call that began the row. */
  call?: string
}
/** `answerDone`: something was told after the answer. */
export type TurnView = { process: readonly TurnRow[]; answer: string; answerDone?: boolean }

/** These end a paragraph, and stand between an answer and what was said before it. */
const CONTENT_KINDS = ['step', 'thinking', 'approval', 'error', 'steer']
export const isContent = (kind: string) => CONTENT_KINDS.includes(kind)

export const MAX_LINE = 120

/** The first line with words in it. */
export function firstLine(text: string): string {
  const line = /\S[^\n]*/.exec(text)?.[0].trimEnd() ?? ''
  return line.length <= MAX_LINE ? line : firstLetters(line, MAX_LINE)
}
export const lastLine = (text: string) => {
  const trimmed = text.trimEnd()
  return trimmed.slice(trimmed.lastIndexOf('\n') + 1).trim()
}

/** The last paragraph, unless work was done after it. */
export function answerIndex(rows: readonly TurnRow[]): number {
  const at = rows.findLastIndex(({ kind }) => kind === 'text' || isContent(kind))
  return rows[at]?.kind === 'text' ? at : -1
}

export function splitAnswer(rows: readonly TurnRow[]): TurnView {
  const at = answerIndex(rows)
  if (at < 0) return { process: [...rows], answer: '' }
  return {
    process: rows.filter((_, index) => index !== at),
    answer: rows[at]!.body ?? '',
    answerDone: rows.slice(at).some(({ kind }) => kind === 'status'),
  }
}

const STORED_OUTPUT_STEPS = 20
const STORED_OUTPUT = 2000
const STORED_DIFF = 4000
const STORED_TODO = 50

/** The rows as they are kept: outputs only of the newest steps and of those that failed, and nothing without end. */
export function capStoredRows(rows: readonly TurnRow[]): TurnRow[] {
  let outputs = 0
  return rows
    .toReversed()
    .map(row => {
      const { step } = row
      if (!step) return row
      const { output, diff, todo } = step
      const isKept = !output || ++outputs <= STORED_OUTPUT_STEPS || step.status === 'failed' || step.failed
      const isShort =
        (output?.length ?? 0) <= STORED_OUTPUT &&
        (diff?.length ?? 0) <= STORED_DIFF &&
        (todo?.length ?? 0) <= STORED_TODO
      if (isKept && isShort) return row
      const stored = {
        ...step,
        output: isKept ? output?.slice(-STORED_OUTPUT) : undefined,
        diff: diff?.slice(0, STORED_DIFF),
        todo: todo?.slice(0, STORED_TODO),
      }
      return { ...row, step: withoutGaps(stored) }
    })
    .reverse()
}
