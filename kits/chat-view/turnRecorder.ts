// Folds an agent's turn, as it streams in, into rows that a screen can draw at any moment: paragraphs, thoughts and
// calls of tools. Rows are replaced and never changed, so whoever holds one knows whether it is news; the work for an
// event does not grow with the turn.
import {
  parseRetry,
  parseStep,
  parseUsage,
  type StepEvent,
  type StepStatus,
  type TurnUsage,
  withoutGaps,
} from './turnEvents'
import {
  answerIndex,
  capStoredRows,
  firstLine,
  isContent,
  lastLine,
  MAX_LINE,
  type StepInfo,
  splitAnswer,
  type TurnRow,
  type TurnView,
} from './turnRows'

export type RecorderWords = {
  rowTitle: (kind: string) => string
  stepTitle: (step: StepEvent) => string
  /** `max` and `seconds` are known together, or neither. */
  retrying: (notice: { attempt: number; max?: number; seconds?: number }) => string
  retried: (attempts: number) => string
}
export type RecorderOptions = {
  words: RecorderWords
  /** A summary for a step that is to have a row of its own. Null: it may join the row of a like one before it. */
  ownLine?: (step: StepEvent, target: string) => string | null
  /** Calls of different families never share a row. Without it all tools are one family. */
  family?: (tool: string | undefined) => string
  newId?: (prefix: string) => string
}
type KnownCall = { row: string; status?: StepStatus; add: number; del: number }

/** With one of these the connection is back. */
const SIGNS_OF_LIFE = ['delta', 'assistant', 'message', 'thinkingDelta', 'thinking', 'step']

export class TurnRecorder {
  readonly #options: RecorderOptions
  readonly #rows: TurnRow[] = []
  readonly #places = new Map<string, number>()
  readonly #calls = new Map<string, KnownCall>()
  /** The call that a row shows, by row. */
  readonly #newestCall = new Map<string, string>()
  #version = 0
  #isDirty = false
  #paragraph: { row: string; hasFirstLine: boolean } | null = null
  #thinking: string | null = null
  #retry: { row: string; attempt: number } | null = null
  #plan: string | null = null
  #usage: TurnUsage | undefined

  constructor(options: RecorderOptions) {
    this.#options = options
  }

  /** Another number after every change. */
  get version() {
    return this.#version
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
      case 'retry':
        this.#paragraph = null
        return this.#retrying(text)
      case 'usage': {
        const usage = parseUsage(text)
        if (!usage) return
        this.#usage = usage
        this.#version++
        return
      }
      case 'runSnapshot':
        // The run tells everything anew: what it reports from here on are other calls.
        this.#paragraph = null
        this.#plan = null
        this.#calls.clear()
        this.#newestCall.clear()
    }
  }

  /** Adds a row that the application made itself. */
  push(row: TurnRow) {
    if (isContent(row.kind)) this.#paragraph = null
    this.#places.set(row.id, this.#rows.length)
    this.#rows.push(row)
    this.touch()
  }

  /** What the turn has used until now. */
  usage = () => this.#usage

  /** The rows so far, the answer among them apart. */
  view = (): TurnView => splitAnswer(this.#rows)

  /** The same within the limits of what is kept. */
  storedView(): TurnView {
    const { process, answer } = this.view()
    return { process: capStoredRows(process), answer }
  }

  snapshot = (): TurnRow[] => [...this.#rows]

  /** All rows, when something has changed since they were last taken: for whoever saves them now and then. */
  takeIfDirty(): TurnRow[] | null {
    if (!this.#isDirty) return null
    this.#isDirty = false
    return this.snapshot()
  }

  /** Nothing goes on any more: a call without an end has neither worked nor failed. */
  settleOpen() {
    this.#paragraph = null
    this.#thinking = null
    for (const { id, step } of this.#rows) {
      if (step?.status !== 'running') continue
      const { status: _status, ...ended } = step
      this.#replace(id, { step: ended })
    }
  }

  /** The turn failed or was stopped: what it had said by then is its answer. */
  settle(): TurnView {
    this.settleOpen()
    return this.storedView()
  }

  /** The turn has ended with these words, and is kept. */
  finish(outcome: string): TurnView {
    const { process, answer } = this.whole(outcome)
    return { process: capStoredRows(process), answer }
  }

  /** The same to be drawn. What was said on the way to the last words stays a paragraph of its own. */
  whole(outcome: string): TurnView {
    this.settleOpen()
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

  protected touch() {
    this.#isDirty = true
    this.#version++
  }

  #add(kind: string, summary: string, more: Partial<TurnRow> = {}): string {
    const { newId = randomId, words } = this.#options
    const id = newId('flow')
    this.push(withoutGaps({ id, kind, title: words.rowTitle(kind), summary, ...more }))
    return id
  }
  #row(id: string) {
    return this.#rows[this.#places.get(id)!]!
  }
  #replace(id: string, change: Partial<TurnRow>) {
    this.#rows[this.#places.get(id)!] = { ...this.#row(id), ...change }
    this.touch()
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
    if (isContent(kind)) this.#paragraph = null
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
    const { attempt, maxRetries: max, delayMs } = notice
    const isWhole = max !== undefined && delayMs !== undefined
    const until = isWhole ? { max, seconds: Math.ceil(delayMs / 1000) } : {}
    const summary = this.#options.words.retrying({ attempt, ...until })
    const last = this.#rows.at(-1)
    const isSame = last !== undefined && last.id === this.#retry?.row
    if (isSame) this.#replace(last.id, { summary })
    this.#retry = { row: isSame ? last.id : this.#add('status', summary), attempt }
  }
  #resolveRetry() {
    if (!this.#retry) return
    this.#replace(this.#retry.row, { summary: this.#options.words.retried(this.#retry.attempt) })
    this.#retry = null
  }

  #step(step: StepEvent) {
    const known = step.id === undefined ? undefined : this.#calls.get(step.id)
    if (known) return this.#update(step.id!, known, step)
    if (step.tool === 'todo') return this.#planStep(step)
    const target = step.text.trim()
    const own = this.#options.ownLine?.(step, target) ?? null
    if (own !== null) return this.#addStep(step, own, target)
    if (!target) return
    const summary = firstLine(target)
    const last = this.#rows.at(-1)
    const joined = last && this.#canJoin(last, step) ? joinedRow(last, step, summary) : null
    if (joined) this.#join(last!, step, joined)
    else this.#addStep(step, summary, target)
  }

  #addStep(step: StepEvent, summary: string, target = ''): string {
    const { kind, add, del, status, image, id } = step
    const info = {
      kind,
      count: 1,
      add,
      del,
      failed: status === 'failed' ? 1 : undefined,
      ...callFields(step),
    }
    const row = this.#add('step', summary, {
      title: this.#options.words.stepTitle(step),
      body: target.includes('\n') && !image ? target : undefined,
      image,
      step: withoutGaps(info),
      state: status === 'failed' ? 'error' : undefined,
      call: id,
    })
    this.#remember(row, step)
    return row
  }

  #canJoin({ id, step, image }: TurnRow, next: StepEvent): boolean {
    const { family = () => '' } = this.#options
    const isLike = step?.kind === next.kind && family(step.tool) === family(next.tool)
    return isLike && id !== this.#plan && !image && !next.image
  }

  /** All plans of a turn share one row, which shows the newest. */
  #planStep(step: StepEvent) {
    const summary = todoSummary(step)
    const plan = this.#plan && this.#row(this.#plan)
    if (plan) this.#join(plan, step, { summary: summary || plan.summary, count: plan.step!.count })
    else if (summary || step.todo?.length) this.#plan = this.#addStep(step, summary)
  }

  /** The row stands for this call, too, and shows what is known of it. */
  #join(row: TurnRow, step: StepEvent, { summary, body, ...sums }: Joined) {
    const { kind, count, add, del, failed = 0 } = row.step!
    const info = { kind, count: count + 1, add, del, ...sums, ...callFields(step) }
    this.#replace(row.id, {
      summary,
      ...(body !== undefined && { body }),
      ...failedTimes(info, failed + Number(step.status === 'failed')),
    })
    this.#remember(row.id, step)
  }

  #remember(row: string, { id, status, add = 0, del = 0 }: StepEvent) {
    if (id === undefined) return
    this.#calls.set(id, { row, status, add, del })
    this.#newestCall.set(row, id)
  }

  /** Another report of a call that has a row. */
  #update(id: string, known: KnownCall, report: StepEvent) {
    const { step, summary } = this.#row(known.row)
    const before = step!
    const lines = (name: 'add' | 'del') =>
      report[name] === undefined
        ? before[name]
        : Math.max(0, (before[name] ?? 0) - known[name] + report[name])
    const isNewest = this.#newestCall.get(known.row) === id
    const info = { ...before, add: lines('add'), del: lines('del'), ...(isNewest && callFields(report)) }
    const hasFailed = report.status === 'failed' && known.status !== 'failed'
    this.#replace(known.row, {
      ...failedTimes(info, (before.failed ?? 0) + Number(hasFailed)),
      ...(known.row === this.#plan && report.todo && { summary: todoSummary(report) || summary }),
    })
    const { status = known.status, add = known.add, del = known.del } = report
    this.#calls.set(id, { row: known.row, status, add, del })
  }
}

const randomId = (prefix: string) => `${prefix}-${crypto.randomUUID()}`

const callFields = ({ tool, status, exitCode, outputTail, diff, todo }: StepEvent) =>
  withoutGaps({ tool, status, exitCode, output: outputTail, diff, todo })

const failedTimes = (info: StepInfo, failed: number): Pick<TurnRow, 'step' | 'state'> => ({
  step: withoutGaps({ ...info, failed: failed || undefined }),
  ...(failed > 0 && { state: 'error' }),
})

type Joined = { summary: string; body?: string } & Partial<Pick<StepInfo, 'count' | 'add' | 'del'>>

/** Of a row that takes in one more call of its kind. Null where both are better told apart. */
function joinedRow(row: TurnRow, step: StepEvent, summary: string): Joined | null {
  if (step.kind === 'read') return { summary, body: `${row.body ?? row.summary}\n${summary}` }
  if (row.summary !== summary) return null
  if (step.kind === 'browse') return { summary }
  if (step.kind !== 'edit') return null
  const sum = (name: 'add' | 'del') => (row.step![name] ?? 0) + (step[name] ?? 0)
  return { summary, add: sum('add'), del: sum('del') }
}

function todoSummary({ text, todo = [] }: StepEvent): string {
  const item = todo.find(({ done }) => !done) ?? todo.at(-1)
  return firstLine(text) || item?.text.trim() || ''
}

/** The longer one, when what was streamed only goes on from what the server ended with. */
const finalAnswer = (outcome: string, said: string) =>
  !outcome || (said.length > outcome.length && said.startsWith(outcome)) ? said : outcome
