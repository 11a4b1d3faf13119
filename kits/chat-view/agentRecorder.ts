// Folds an agent's turn, as it streams in, into rows that a screen can draw at any moment: paragraphs, thoughts and a
// row for each call of a tool. Rows are replaced and never changed, so whoever holds one knows whether it is news; the
// work for an event does not grow with the turn.
import type { ChatEvent } from '../../shared/server/agent'
import {
  parseRetry,
  parseStep,
  parseToolFacts,
  type StepEvent,
  type StepStatus,
  type TodoItem,
  type ToolFacts,
  withoutGaps,
} from './turnEvents'

/** What a row knows of its call, or of the turn's plan. */
export type StepInfo = {
  kind: StepEvent['kind']
  add?: number
  del?: number
  hasFailed?: boolean
  tool?: string
  status?: StepStatus
  exitCode?: number
  output?: string
  diff?: string
  todo?: TodoItem[]
}
export type TurnRow = {
  id: string
  kind: 'text' | 'thinking' | 'status' | 'log' | 'error' | 'step'
  title: string
  /** One line that stands for the row. */
  summary: string
  /** The whole text, where that is more. */
  body?: string
  state?: 'error'
  step?: StepInfo
  image?: string
  /** The id of the call that the row tells of. */
  call?: string
}
/** `answerDone`: something was told after the answer. */
export type TurnView = { process: readonly TurnRow[]; answer: string; answerDone?: boolean }
export type Facts = Readonly<Record<string, ToolFacts>>

export type RecorderWords = {
  rowTitle: (kind: string) => string
  stepTitle: () => string
  retrying: (attempt: number, seconds?: number) => string
  retried: (attempts: number) => string
}

/** These end a paragraph, and stand between an answer and what was said before it. */
const CONTENT: readonly string[] = ['step', 'thinking', 'error']
/** With one of these the connection is back. */
const SIGNS_OF_LIFE = ['delta', 'assistant', 'message', 'thinkingDelta', 'thinking', 'step']
const MAX_LINE = 120

/** The first line with words in it. Characters are never cut in half. */
export function firstLine(text: string): string {
  const line = /\S[^\n]*/.exec(text)?.[0].trimEnd() ?? ''
  return line.length <= MAX_LINE ? line : [...line].slice(0, MAX_LINE).join('')
}
export const lastLine = (text: string) => {
  const trimmed = text.trimEnd()
  return trimmed.slice(trimmed.lastIndexOf('\n') + 1).trim()
}

export class AgentRecorder {
  readonly #words: RecorderWords
  readonly #newId: () => string
  readonly #rows: TurnRow[] = []
  readonly #places = new Map<string, number>()
  readonly #calls = new Map<string, { row: string; add: number; del: number }>()
  /** The call that a row shows; only the plan's row has seen several. */
  readonly #newestCall = new Map<string, string>()
  readonly #facts = new Map<string, ToolFacts>()
  #paragraph: { row: string; hasFirstLine: boolean } | null = null
  #thinking: string | null = null
  #retry: { row: string; attempt: number } | null = null
  #plan: string | null = null

  constructor(words: RecorderWords, newId: () => string = () => `flow-${crypto.randomUUID()}`) {
    this.#words = words
    this.#newId = newId
  }

  /** As known now, by the call's id. */
  get facts(): Facts {
    return Object.fromEntries(this.#facts)
  }

  progress(kind: string, text: string) {
    if (SIGNS_OF_LIFE.includes(kind)) this.#resolveRetry()
    switch (kind) {
      case 'delta':
        return this.#say(text, body => body + text)
      case 'assistant':
        return this.#say(text, body => (text.startsWith(body) ? text : body + text))
      case 'message':
        this.#paragraph = null
        if (text.trim()) this.#add('text', firstLine(text), { body: text })
        return
      case 'thinkingDelta':
        this.#paragraph = null
        return this.#think(text)
      case 'thinking':
      case 'status':
      case 'log':
      case 'error':
        return this.#note(kind, text.trimEnd())
      case 'step': {
        this.#paragraph = null
        const step = parseStep(text)
        return step ? this.#step(step) : undefined
      }
      case 'agentTool': {
        const facts = parseToolFacts(text)
        if (facts) this.#facts.set(facts.id, facts)
        return
      }
      case 'retry':
        this.#paragraph = null
        return this.#retrying(text)
      case 'runSnapshot':
        // The run tells everything anew: what it reports from here on are other calls.
        this.#paragraph = null
        this.#plan = null
        this.#calls.clear()
        this.#newestCall.clear()
    }
  }

  /** The rows so far, the answer among them apart. */
  view(): TurnView {
    const at = answerIndex(this.#rows)
    if (at < 0) return { process: [...this.#rows], answer: '' }
    return {
      process: this.#rows.filter((_, index) => index !== at),
      answer: this.#rows[at]!.body ?? '',
      answerDone: this.#rows.slice(at).some(({ kind }) => kind === 'status'),
    }
  }

  /** The turn has ended with these words. What was said on the way to them stays a paragraph of its own. */
  finish(outcome: string): TurnView {
    this.#settle()
    const at = answerIndex(this.#rows)
    const said = (this.#rows[at]?.body ?? '').trim()
    const answer = finalAnswer(outcome.trim(), said)
    const lead =
      answer && said.length > answer.length && said.endsWith(answer)
        ? said.slice(0, -answer.length).trim()
        : ''
    const process = this.#rows.flatMap((row, index) => {
      if (index === at) return lead ? [{ ...row, body: lead, summary: firstLine(lead) }] : []
      return row.kind === 'text' && answer && row.body?.trim() === answer ? [] : [row]
    })
    return { process, answer }
  }

  /** Nothing goes on any more: a call without an end has neither worked nor failed. */
  #settle() {
    this.#paragraph = null
    this.#thinking = null
    for (const [index, row] of this.#rows.entries()) {
      if (row.step?.status !== 'running') continue
      const { status: _status, ...step } = row.step
      this.#rows[index] = { ...row, step }
    }
  }

  #add(kind: TurnRow['kind'], summary: string, more: Partial<TurnRow> = {}): string {
    const id = this.#newId()
    const title = kind === 'step' ? this.#words.stepTitle() : this.#words.rowTitle(kind)
    this.#places.set(id, this.#rows.length)
    this.#rows.push(withoutGaps({ id, kind, title, summary, ...more }))
    return id
  }
  #row(id: string) {
    return this.#rows[this.#places.get(id)!]!
  }
  #replace(id: string, change: Partial<TurnRow>) {
    this.#rows[this.#places.get(id)!] = { ...this.#row(id), ...change }
  }

  #say(text: string, merge: (body: string) => string) {
    if (!this.#paragraph) {
      if (!text.trim()) return
      const row = this.#add('text', firstLine(text), { body: text })
      this.#paragraph = { row, hasFirstLine: text.trimStart().includes('\n') }
      return
    }
    const { row, hasFirstLine } = this.#paragraph
    const { body = '', summary } = this.#row(row)
    const next = merge(body)
    if (next === body) return
    // A long answer grows by a word at a time, and its first line is soon known.
    const isExtended = next.length === body.length + text.length
    this.#replace(row, { body: next, summary: hasFirstLine && isExtended ? summary : firstLine(next) })
    if (text.includes('\n') || summary.length >= MAX_LINE) this.#paragraph = { row, hasFirstLine: true }
  }

  #think(text: string) {
    const last = this.#rows.at(-1)
    if (last && last.id === this.#thinking) {
      const line = text.trim().includes('\n')
        ? lastLine(text)
        : `${text.startsWith('\n') ? '' : last.summary}${text}`
      return this.#replace(last.id, { body: last.body + text, summary: line.trimEnd() || last.summary })
    }
    if (text.trim()) this.#thinking = this.#add('thinking', lastLine(text), { body: text })
  }

  #note(kind: 'thinking' | 'status' | 'log' | 'error', text: string) {
    if (!text) return
    if (CONTENT.includes(kind)) this.#paragraph = null
    const last = this.#rows.at(-1)
    const summary = lastLine(text)
    if (kind === 'thinking' && last?.kind === 'thinking') {
      const body = last.body + text
      return this.#replace(last.id, { body, summary: lastLine(body) })
    }
    if (last?.kind === kind && last.summary === summary) return
    this.#add(kind, summary, {
      body: kind === 'thinking' || text.includes('\n') ? text : undefined,
      state: kind === 'error' ? 'error' : undefined,
    })
  }

  #retrying(text: string) {
    const notice = parseRetry(text)
    if (!notice) return
    const { attempt, maxRetries, delayMs } = notice
    const isWhole = maxRetries !== undefined && delayMs !== undefined
    const summary = this.#words.retrying(attempt, isWhole ? Math.ceil(delayMs / 1000) : undefined)
    const last = this.#rows.at(-1)
    if (last && last.id === this.#retry?.row) this.#replace(last.id, { summary })
    this.#retry = {
      row: last && last.id === this.#retry?.row ? last.id : this.#add('status', summary),
      attempt,
    }
  }
  #resolveRetry() {
    if (!this.#retry) return
    this.#replace(this.#retry.row, { summary: this.#words.retried(this.#retry.attempt) })
    this.#retry = null
  }

  #step(step: StepEvent) {
    const known = step.id === undefined ? undefined : this.#calls.get(step.id)
    if (known) return this.#update(step.id!, known, step)
    if (step.tool === 'todo') return this.#planStep(step)
    const target = step.text.trim()
    const row = this.#add('step', firstLine(target), {
      body: target.includes('\n') && !step.image ? target : undefined,
      image: step.image,
      step: stepInfo(step),
      state: step.status === 'failed' ? 'error' : undefined,
      call: step.id,
    })
    this.#remember(row, step)
  }

  /** All plans of a turn share one row, which shows the newest. */
  #planStep(step: StepEvent) {
    const summary = todoSummary(step)
    if (this.#plan) {
      const { step: before, summary: old } = this.#row(this.#plan)
      const info = {
        ...stepInfo(step),
        hasFailed: before?.hasFailed || step.status === 'failed' || undefined,
      }
      this.#replace(this.#plan, { step: withoutGaps(info), summary: summary || old })
    } else if (summary || step.todo?.length) {
      this.#plan = this.#add('step', summary, { step: stepInfo(step), call: step.id })
    } else return
    this.#remember(this.#plan, step)
  }

  #remember(row: string, { id, add = 0, del = 0 }: StepEvent) {
    if (id === undefined) return
    this.#calls.set(id, { row, add, del })
    this.#newestCall.set(row, id)
  }

  /** Another report of a call that has a row. */
  #update(id: string, known: { row: string; add: number; del: number }, step: StepEvent) {
    const { step: before = { kind: step.kind }, summary } = this.#row(known.row)
    const lines = (name: 'add' | 'del') =>
      step[name] === undefined ? before[name] : Math.max(0, (before[name] ?? 0) - known[name] + step[name])
    const hasFailed = before.hasFailed || step.status === 'failed' || undefined
    const isNewest = this.#newestCall.get(known.row) === id
    const info = {
      ...before,
      ...(isNewest && callFields(step)),
      add: lines('add'),
      del: lines('del'),
      hasFailed,
    }
    this.#replace(known.row, {
      step: withoutGaps(info),
      ...(hasFailed && { state: 'error' }),
      ...(known.row === this.#plan && step.todo && { summary: todoSummary(step) || summary }),
    })
    this.#calls.set(id, { ...known, add: step.add ?? known.add, del: step.del ?? known.del })
  }
}

const callFields = ({ tool, status, exitCode, outputTail, diff, todo }: StepEvent) =>
  withoutGaps({ tool, status, exitCode, output: outputTail, diff, todo })
const stepInfo = (step: StepEvent): StepInfo =>
  withoutGaps({
    kind: step.kind,
    add: step.add,
    del: step.del,
    hasFailed: step.status === 'failed' || undefined,
    ...callFields(step),
  })

function todoSummary({ text, todo = [] }: StepEvent): string {
  const item = todo.find(({ done }) => !done) ?? todo.at(-1)
  return firstLine(text) || item?.text.trim() || ''
}

/** The last paragraph, unless work was done after it. */
function answerIndex(rows: readonly TurnRow[]): number {
  const at = rows.findLastIndex(({ kind }) => kind === 'text' || CONTENT.includes(kind))
  return rows[at]?.kind === 'text' ? at : -1
}

/** The longer one, when what was streamed only goes on from what the server ended with. */
const finalAnswer = (outcome: string, said: string) =>
  !outcome || (said.length > outcome.length && said.startsWith(outcome)) ? said : outcome

/** An ended turn, drawn again from its events. */
export function storedTurn(events: readonly ChatEvent[], words: RecorderWords, answer: string) {
  const recorder = new AgentRecorder(words)
  for (const { kind, text } of events) recorder.progress(kind, text)
  return { view: recorder.finish(answer), facts: recorder.facts }
}
