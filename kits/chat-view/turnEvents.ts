// What an agent's turn is told in: events of a kind and a text, of which some hold JSON. Foreign data all of it, so
// what does not pass its check is left out here and never met again.
import { asList, isNumber, isRecord, type JsonRecord } from '../../shared/narrow'

const STEP_KINDS = ['read', 'edit', 'run', 'commit', 'browse', 'other'] as const
const STEP_STATUSES = ['running', 'ok', 'failed'] as const
export type StepStatus = (typeof STEP_STATUSES)[number]
export type TodoItem = { text: string; done: boolean }

/** One call of a tool, told several times while it goes on. */
export type StepEvent = {
  kind: (typeof STEP_KINDS)[number]
  text: string
  add?: number
  del?: number
  /** A path that begins with "/". */
  image?: string
  id?: string
  status?: StepStatus
  exitCode?: number
  /** The plan's is "todo". */
  tool?: string
  outputTail?: string
  diff?: string
  todo?: TodoItem[]
}
export type RetryNotice = {
  attempt: number
  maxRetries?: number
  /** Until the next try. */
  delayMs?: number
  /** The failed answer's. */
  status?: number
  reason?: string
}
export type TurnUsage = {
  inputTokens: number
  outputTokens: number
  cacheReadTokens?: number
  cacheWriteTokens?: number
  reasoningTokens?: number
  costUsd?: number
}

/** What the server knows of a finished call. */
export type ToolFacts = {
  id: string
  tool?: string
  args: JsonRecord
  ok?: boolean
  seconds?: number
  /** The numbers of the pictures that it made. */
  images: number[]
  build?: { ok: boolean; errors?: BuildError[] }
  cwd?: string
  exitCode?: number | null
}
export type BuildError = { file?: string; line?: number; column?: number; message: string }

const MAX_ID = 200
const MAX_TOOL = 80
const MAX_OUTPUT = 4000
const MAX_DIFF = 8000
const MAX_TODO = 50

export function parseJsonObject(text: string): JsonRecord | null {
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) && !Array.isArray(value) ? value : null
  } catch {
    return null // an event that nobody can read says nothing
  }
}

const amount = (value: unknown) => (isNumber(value) && value >= 0 ? value : undefined)
const count = (value: unknown) => (isNumber(value) && value >= 0 ? Math.floor(value) : undefined)
const short = (value: unknown, most: number) =>
  typeof value === 'string' && value !== '' && value.length <= most ? value : undefined
const filled = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined)

export function parseStep(text: string): StepEvent | null {
  const raw = parseJsonObject(text)
  const kind = STEP_KINDS.find(name => name === raw?.kind)
  if (!raw || !kind || typeof raw.text !== 'string') return null
  const image = filled(raw.image)
  return withoutGaps({
    kind,
    text: raw.text,
    add: count(raw.add),
    del: count(raw.del),
    image: image?.startsWith('/') ? image : undefined,
    id: short(raw.id, MAX_ID),
    status: STEP_STATUSES.find(name => name === raw.status),
    exitCode: Number.isInteger(raw.exitCode) ? (raw.exitCode as number) : undefined,
    tool: short(raw.tool, MAX_TOOL),
    outputTail: filled(raw.outputTail)?.slice(-MAX_OUTPUT),
    diff: filled(raw.diff)?.slice(0, MAX_DIFF),
    todo: Array.isArray(raw.todo) ? todoOf(raw.todo) : undefined,
  })
}

const todoOf = (list: unknown[]): TodoItem[] =>
  list
    .flatMap(item =>
      isRecord(item) && typeof item.text === 'string' && typeof item.done === 'boolean'
        ? [{ text: item.text, done: item.done }]
        : [],
    )
    .slice(0, MAX_TODO)

export function parseRetry(text: string): RetryNotice | null {
  const raw = parseJsonObject(text)
  const attempt = amount(raw?.attempt)
  if (!raw || attempt === undefined) return null
  return withoutGaps({
    attempt,
    maxRetries: amount(raw.maxRetries),
    delayMs: amount(raw.delayMs),
    status: amount(raw.status),
    reason: filled(raw.reason),
  })
}

export function parseUsage(text: string): TurnUsage | null {
  const raw = parseJsonObject(text)
  const [inputTokens, outputTokens] = [amount(raw?.inputTokens), amount(raw?.outputTokens)]
  if (!raw || inputTokens === undefined || outputTokens === undefined) return null
  if (inputTokens + outputTokens === 0) return null
  return withoutGaps({
    inputTokens,
    outputTokens,
    cacheReadTokens: amount(raw.cacheReadTokens),
    cacheWriteTokens: amount(raw.cacheWriteTokens),
    reasoningTokens: amount(raw.reasoningTokens),
    costUsd: amount(raw.costUsd),
  })
}

export function parseToolFacts(text: string): ToolFacts | null {
  const raw = parseJsonObject(text)
  if (!raw || typeof raw.id !== 'string') return null
  return {
    ...(raw as Partial<ToolFacts>),
    id: raw.id,
    args: isRecord(raw.args) ? raw.args : {},
    images: asList(raw.images).filter(isNumber),
  }
}

/** Rows are compared and merged by the fields that they have. */
export function withoutGaps<Value extends object>(value: Value): Value {
  const kept = {} as Value
  for (const key in value) if (value[key] !== undefined) kept[key] = value[key]
  return kept
}
