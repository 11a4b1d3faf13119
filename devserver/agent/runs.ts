// Runs of the agent. A run is a script that calls tools; the tools work on the member's computer, which fetches each
// call, carries it out and posts what came of it. Everything that happens is kept as events.

import { setMaxListeners } from 'node:events'
import { existsSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { asList, asString, isRecord, type JsonRecord } from '../../shared/narrow'
import type { ChatEvent, FileChange, LiveEvent } from '../../shared/server/agent'
import { createBell } from '../bell'
import { openRecords, type Rising } from '../files'
import { notFound } from '../refusal'
import { type Call, fileAnswer, type Routes } from '../routes'
import { beginEvent, endEvents, type ToolAnswer, wholeEvents } from './events'

export type Phase = 'look' | 'write' | 'refine' | 'check' | 'serve'
export type MadeEffect = { id: string; folder: string; class?: string; words?: string }
export type Run = {
  id: string
  member: string
  device: string
  kind: 'make' | 'chat'
  /** "chat:12": under this name the computer keeps what the run changes. */
  turn: string
  status: 'running' | 'done' | 'stopped' | 'failed'
  phase: Phase
  effect?: MadeEffect
  code?: string
  error?: string
  /**
   * Empty while the run is under way: until it ends, its events are kept in `Live` and filled in
   * here afterwards.
   */
  events: ChatEvent[]
  changes: FileChange[]
  commands: string[]
  /** It ended during a tool that changes files: nobody will tell what that one changed. */
  isCutShort?: boolean
  /**
   * Images are numbered from 1, so the type of image 3 is at index 2.
   */
  imageTypes: string[]
}

/** What a script works with. Every call fails once the run is stopped. */
export type Hand = {
  signal: AbortSignal
  /** Fails with the computer's own words when the tool did. */
  tool: (name: string, input: JsonRecord) => Promise<ToolAnswer>
  /** The same for a tool whose failure is an answer too. */
  tryTool: (name: string, input: JsonRecord) => Promise<ToolAnswer>
  say: (text: string) => void
  /** A piece of what is being said or thought right now. */
  piece: (kind: 'text' | 'thinking', text: string) => void
  think: (text: string) => void
  phase: (phase: Phase) => void
  /**
   * Adds to what was told before: fields that are left out keep their values.
   */
  made: (effect: MadeEffect) => void
}
export type Script = (hand: Hand) => Promise<void>

/** A failure that the member reads in the words of the page. */
export class RunFailure extends Error {
  constructor(
    readonly code: string,
    message = code,
  ) {
    super(message)
  }
}

type Task = { id: string; tool: string; input: JsonRecord; isHandedOut: boolean }
/**
 * What is needed while a run is under way. It is kept in memory alone and dropped when the run
 * ends.
 */
type Live = {
  run: Run
  events: LiveEvent[]
  tasks: Task[]
  /**
   * By task id. An entry that is gone means that the answer was taken, which is how a second one
   * is recognised.
   */
  answers: Map<string, (answer: ToolAnswer) => void>
  calls: number
  onTool: (count: number) => void
}

/**
 * Tools that leave the files as they are. One that is missing here counts as changing them when a
 * run ends in the middle of it.
 */
const readingTools = ['list_files', 'read_file', 'sheet', 'frame', 'measure']
/**
 * How long a computer's question for work is held open when there is none.
 */
const holdMs = 25_000
/** A computer that is silent for so long has been shut or is lost. */
const silentMs = 10 * 60_000
/** Commands may take an hour, and wait for the member before that. */
const slowestToolMs = 75 * 60_000

export type AgentRuns = ReturnType<typeof createAgentRuns>

export function createAgentRuns({ dataDir, rising }: { dataDir: string; rising: Rising }) {
  const runs = openRecords<Run>(join(dataDir, 'agent-runs'))
  const live = new Map<string, Live>()
  const { ring: wake, heard: news } = createBell()
  const lastAsked = new Map<string, number>()
  const imageFile = (run: string, number: number) => join(dataDir, 'agent-images', run, String(number))

  // A script does not outlive the process, so a run that is still marked as running at this point
  // can never go on.
  for (const run of runs.all()) {
    if (run.status === 'running')
      runs.put({ ...run, status: 'failed', code: run.kind === 'make' ? 'extract-lost' : 'lost' })
  }

  // Returns at once while the script goes on. `ended` resolves for failed and stopped runs too,
  // since `carryOut` turns what the script throws into an outcome.
  function start(
    { id, ...about }: Pick<Run, 'member' | 'device' | 'kind' | 'turn'> & { id?: string },
    script: Script,
    signal: AbortSignal,
    /** Told after every tool call how many there were. */
    onTool: (count: number) => void = () => {},
  ): { run: Run; ended: Promise<Run> } {
    const run: Run = {
      id: id ?? `a_${rising().toString(36)}`,
      ...about,
      status: 'running',
      phase: 'look',
      events: [],
      changes: [],
      commands: [],
      imageTypes: [],
    }
    runs.put(run)
    const entry: Live = { run, events: [], tasks: [], answers: new Map(), calls: 0, onTool }
    live.set(run.id, entry)
    // Starting counts as a sign of life. Without it, a computer that has never asked would be
    // taken for lost at the first look of the watch.
    lastAsked.set(run.device, Date.now())
    const gone = new AbortController()
    // The script sees one signal, whether the caller stops the run or the computer falls silent;
    // the two are told apart once it has ended.
    const ending = AbortSignal.any([signal, gone.signal])
    setMaxListeners(0, ending) // each tool call under way listens, and many may be
    // With a look every 30 seconds, the silence is noticed up to half a minute after the ten
    // minutes are over.
    const watch = setInterval(() => {
      if (Date.now() - (lastAsked.get(run.device) ?? 0) > silentMs) gone.abort()
    }, 30_000)
    const ended = carryOut(entry, script, ending).then(result => {
      clearInterval(watch)
      // `carryOut` reports any abort as stopped. If the computer was lost and the caller did not
      // stop the run, that becomes a failure.
      const outcome =
        gone.signal.aborted && !signal.aborted ? { status: 'failed' as const, code: 'mac-gone' } : result
      // Answered tasks have left the list, so what remains was never answered. A `write_file` that
      // was handed out makes this true; a `read_file`, or a task nobody fetched, does not.
      run.isCutShort = entry.tasks.some(task => task.isHandedOut && !readingTools.includes(task.tool))
      Object.assign(run, outcome, { events: wholeEvents(entry.events) })
      // Has to come before `wake`: a question that is being held counts the live runs again and
      // returns at once when there are fewer.
      live.delete(run.id)
      runs.put(run)
      wake()
      return run
    })
    return { run, ended }
  }

  async function carryOut(entry: Live, script: Script, signal: AbortSignal): Promise<Partial<Run>> {
    try {
      await script(handOf(entry, signal))
      // A script that swallowed the stop and returned normally still counts as stopped.
      signal.throwIfAborted()
      return { status: 'done' }
    } catch (error) {
      // Looked at before the error itself, because a stop reaches the script as a failed tool
      // call.
      if (signal.aborted) return { status: 'stopped', code: 'stopped' }
      if (!(error instanceof RunFailure)) console.error(`The agent's run ${entry.run.id} failed:`, error)
      const unexpected = entry.run.kind === 'make' ? 'extract-unfinished' : 'upstream'
      const code = error instanceof RunFailure ? error.code : unexpected
      tell(entry, { kind: 'error', text: code })
      return { status: 'failed', code, error: error instanceof Error ? error.message : String(error) }
    }
  }

  // Numbers run from 1 without gaps, as events are only ever added. `eventsAfter` relies on this
  // to send a reader what is new.
  const tell = (entry: Live, event: ChatEvent) =>
    entry.events.push({ ...event, seq: entry.events.length + 1 })

  function handOf(entry: Live, signal: AbortSignal): Hand {
    const { run } = entry
    async function tryTool(tool: string, input: JsonRecord): Promise<ToolAnswer> {
      signal.throwIfAborted()
      const task: Task = { id: `t_${rising().toString(36)}`, tool, input, isHandedOut: false }
      tell(entry, beginEvent(task.id, tool, input))
      const begunMs = Date.now()
      // Ends in one of three ways: the computer's answer, the stop of the run, or the time limit.
      const answer = await new Promise<ToolAnswer>((resolve, reject) => {
        const stop = () => {
          clearTimeout(late)
          reject(signal.reason)
        }
        const late = setTimeout(() => reject(new RunFailure('mac-gone')), slowestToolMs)
        signal.addEventListener('abort', stop, { once: true })
        // The way back is in place before the task can be fetched, so that no answer can come too
        // early.
        entry.answers.set(task.id, given => {
          clearTimeout(late)
          signal.removeEventListener('abort', stop)
          resolve(given)
        })
        entry.tasks.push(task)
        wake()
      })
      // The images are on disk before the events give their numbers, so whoever reads an event can
      // load them.
      const images = await keepImages(run, answer)
      // Counted from when the task was queued, so the wait for the computer to fetch it is
      // included.
      const seconds = (Date.now() - begunMs) / 1000
      for (const event of endEvents({ id: task.id, tool, input, seconds, images }, answer)) tell(entry, event)
      entry.onTool(++entry.calls)
      // Changes are kept from failed tools as well, while a command is listed only if it
      // succeeded.
      run.changes.push(...answer.changes)
      if (tool === 'run_command' && answer.ok) run.commands.push(asString(input.command))
      return answer
    }
    return {
      signal,
      tryTool,
      async tool(name, input) {
        const answer = await tryTool(name, input)
        // This message becomes the run's `error` when the script does not catch it.
        if (!answer.ok) throw new Error(`${name}: ${answer.error}`)
        return answer
      },
      say: text => tell(entry, { kind: 'message', text }),
      piece: (kind, text) => tell(entry, { kind: kind === 'text' ? 'delta' : 'thinkingDelta', text }),
      think: text => tell(entry, { kind: 'thinking', text }),
      phase(phase) {
        run.phase = phase
      },
      made(effect) {
        run.effect = { ...run.effect, ...effect }
      },
    }
  }

  async function keepImages(run: Run, { images }: ToolAnswer): Promise<number[]> {
    const numbers: number[] = []
    for (const { type, data } of images) {
      // `push` gives the new length, which serves as the number: the first image is 1.
      const number = run.imageTypes.push(type)
      const file = imageFile(run.id, number)
      await mkdir(join(file, '..'), { recursive: true })
      await writeFile(file, data)
      numbers.push(number)
    }
    return numbers
  }

  // Holds the question until there is a task, a run has ended or the time is up, and hands out at
  // most one task. The list of runs tells the computer which are still alive.
  async function next({ member, device, gone, query }: Call) {
    const mine = () =>
      [...live.values()].filter(({ run }) => run.member === member.id && run.device === device.id)
    // A call that was handed out and is not there got lost: with the connection, or with the application's end.
    const have = query.get('have')?.split(',')
    if (have) {
      // Can only take a mark back, never set one: a task the computer does not name is offered
      // again. Without `have`, the marks stay as they are.
      for (const task of mine().flatMap(({ tasks }) => tasks)) task.isHandedOut &&= have.includes(task.id)
    }
    const known = mine().length
    const untilMs = Date.now() + holdMs
    for (;;) {
      // Renewed on each turn, so a computer that keeps asking is not taken for lost, even when it
      // gets no work.
      lastAsked.set(device.id, Date.now())
      const entries = mine()
      // A `Map` keeps the order of insertion, so runs that started earlier are served first.
      const entry = entries.find(({ tasks }) => tasks.some(task => !task.isHandedOut))
      const task = entry?.tasks.find(one => !one.isHandedOut)
      // A computer that has gone would take the task with it.
      if (gone.aborted) return { task: null, runs: [] }
      if (entry && task) {
        // Marked before the answer leaves, so that a second question at the same time does not get
        // the same task.
        task.isHandedOut = true
        const { id, tool, input } = task
        const { run } = entry
        return { task: { id, run: run.id, tool, input, turn: run.turn }, runs: listed(entries) }
      }
      const leftMs = untilMs - Date.now()
      // With two runs known at the start and one ended since, this returns right away, and the
      // computer learns of it from the list.
      if (entries.length === 0 || entries.length < known || leftMs <= 0) {
        return { task: null, runs: listed(entries) }
      }
      // The bell rings for the tasks of all computers, so after it the loop looks again for its
      // own.
      await news(leftMs, gone)
    }
  }
  const listed = (entries: Live[]) => entries.map(({ run }) => ({ run: run.id }))

  function ownRun({ member, params }: Call): Run {
    const run = runs.get(params.run!)
    // Another member's run is answered like one that does not exist, so nobody learns which ids
    // are in use.
    if (run?.member !== member.id) throw notFound()
    return run
  }
  function image(call: Call) {
    const run = ownRun(call)
    const number = Number(call.params.number)
    // A number that cannot be read becomes NaN, finds no type and ends as not found.
    const type = run.imageTypes[number - 1]
    if (!type || !existsSync(imageFile(run.id, number))) throw notFound()
    return fileAnswer(imageFile(run.id, number), type)
  }
  const eventsAfter = (run: string, after: number) =>
    live.get(run)?.events.filter(({ seq }) => seq > after) ?? []

  const routes: Routes = {
    member: {
      'GET /api/agent/next': next,
      'POST /api/agent/tasks/:task': async call => {
        const body = await call.json()
        const entry = [...live.values()].find(
          ({ run, answers }) => run.member === call.member.id && answers.has(call.params.task!),
        )
        // Its run has ended, or this is the second try of an answer that did arrive.
        if (!entry) return
        const take = entry.answers.get(call.params.task!)!
        // Removed before the answer is passed on, so that a repeated one finds no entry and
        // changes nothing.
        entry.answers.delete(call.params.task!)
        entry.tasks = entry.tasks.filter(task => task.id !== call.params.task)
        take(answerOf(body))
      },
      'GET /api/agent/:run': call => {
        const { status, phase, effect, code, error } = ownRun(call)
        return { status, phase, ...(effect && { effect }), ...(code && { code }), ...(error && { error }) }
      },
      'GET /api/agent/:run/images/:number': image,
      'GET /api/runs/:run/images/:number': image,
      'GET /api/runs/:run': call => {
        const { id, status, kind, events } = ownRun(call)
        // Missing or unreadable means 0, which gives all live events. Once the run has ended
        // `live` is empty, and `events` holds the whole story.
        const after = Number(call.query.get('after')) || 0
        return { run: { state: status, kind }, events, live: eventsAfter(id, after) }
      },
    },
  }

  return { routes, start, eventsAfter }
}

/**
 * Brings whatever the computer posted into a fixed shape: wrong types become empty values, and
 * images other than PNG, JPEG or WebP are dropped. `value` keeps JSON that is not a record, such
 * as a list, for which `json` is just {}.
 */
function answerOf(body: JsonRecord): ToolAnswer {
  return {
    ok: body.ok === true,
    text: asString(body.text),
    json: isRecord(body.json) ? body.json : {},
    value: body.json ?? null,
    images: asList(body.images)
      .filter(isRecord)
      .filter(({ type }) => /^image\/(png|jpeg|webp)$/.test(asString(type)))
      .map(({ type, data, label }) => ({
        type: asString(type),
        data: Buffer.from(asString(data), 'base64'),
        label: asString(label),
      })),
    changes: asList(body.changes)
      .filter(isRecord)
      .map(({ path, change, from }) => ({
        path: asString(path),
        change: asString(change),
        ...(typeof from === 'string' && { from }),
      })),
    error: asString(body.error),
  }
}
