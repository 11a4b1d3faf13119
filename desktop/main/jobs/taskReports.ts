// Long jobs tell the server step by step what they do, so that the member's task list and support see where and
// why one stopped. Each report has a file of its own: unsent events survive a quit.

import { randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { HOWTO } from '../../../shared/projectIds'
import { pathTo } from '../../../shared/server/pathTo'
import type { ExportKind } from '../../bridge/exports'
import { readJson } from '../base/jsonFiles'
import { orReport, report, reportUnless } from '../base/report'
import type { CallServer } from '../base/serverCall'

export type TaskPlace = 'computer' | 'claude' | 'member'
/** "waiting": this computer's share is done and the server or the member goes on. */
export type TaskState = 'running' | 'waiting' | 'done' | 'failed' | 'stopped'
export type TaskStuck = { place: TaskPlace; step: string; part: number | null; text: string }
export type TaskMeta = {
  id: string
  kind: 'get' | 'add' | ExportKind
  projectId: string | null
  projectName: string
  title: string
  app: string
  os: string
  device: string
  createdAt: number
}
export type SpanEnd = 'ok' | 'failed' | 'stopped'
export type TaskEvent = {
  seq: number
  /** The number of the event that started the span. */
  span: number
  part: number | null
  place: TaskPlace
  step: string
  state: 'start' | 'log' | SpanEnd
  at: number
  text: string
}
export type TaskRecord = {
  member: string | null
  meta: TaskMeta
  seq: number
  state: TaskState
  stuck: TaskStuck | null
  /** State or stuck changed since they were last sent. */
  dirty: boolean
  pending: TaskEvent[]
}
export type TaskSpan = { log: (text: string) => void; end: (state: SpanEnd, text?: string) => void }

export const TASK_ID = /^LQ-[2-9A-HJKMNP-TV-Z]{6}$/
const LETTERS = '23456789ABCDEFGHJKMNPQRSTVWXYZ'

const SEND_EVERY_MS = 2000
const RETRY_EVERY_MS = 30_000
const SAVE_AFTER_MS = 500
const BATCH = 200
const KEEP_PENDING = 5000
const KEEP_FILE_MS = 30 * 24 * 3600 * 1000
const MAX_TEXT = 16_000

export function newTaskId(random: (count: number) => Uint8Array = randomBytes): string {
  let letters = ''
  while (letters.length < 6) {
    // The bytes above 239 would make the first letters likelier than the others.
    for (const byte of random(12)) if (byte < 240 && letters.length < 6) letters += LETTERS[byte % 30]
  }
  return `LQ-${letters}`
}

const idleSpan: TaskSpan = { log: () => {}, end: () => {} }

export type TaskReportsDeps = {
  userDataDir: string
  homeDir: string
  call: CallServer
  member: () => string | null
  app: string
  /** The system's name and version, such as "macOS 26.1". */
  os: string
  device: string
}

export function createTaskReports({ userDataDir, homeDir, call, member, app, os, device }: TaskReportsDeps) {
  const dir = join(userDataDir, 'tasks')
  const fileOf = (id: string) => join(dir, `${id}.json`)
  const known = new Map<string, TaskRecord>()
  const unsaved = new Set<string>()
  let saveTimer: NodeJS.Timeout | null = null
  let sendTimer: NodeJS.Timeout | null = null
  let beingSent: TaskRecord | null = null
  let sending = false

  const clean = (text: string) => text.replaceAll(homeDir, '~').slice(0, MAX_TEXT)

  function saveNow() {
    if (saveTimer) clearTimeout(saveTimer)
    saveTimer = null
    for (const id of unsaved) {
      const record = known.get(id)
      if (!record) continue
      try {
        mkdirSync(dir, { recursive: true })
        // A quit before the server's answer must not lose a state that was on its way.
        writeAtomic(fileOf(id), JSON.stringify({ ...record, dirty: record.dirty || record === beingSent }))
      } catch (error) {
        report('Saving the report of a task', error) // it is written with its next change
      }
    }
    unsaved.clear()
  }

  function save(record: TaskRecord) {
    unsaved.add(record.meta.id)
    saveTimer ??= setTimeout(saveNow, SAVE_AFTER_MS).unref()
  }

  const hasNews = (record: TaskRecord) => record.dirty || record.pending.length > 0
  const isToSend = (record: TaskRecord) =>
    (record.member === null || record.member === member()) && hasNews(record)

  function soon(waitMs = SEND_EVERY_MS) {
    if (sendTimer || sending) return // the end of a send sees what came meanwhile
    sendTimer = setTimeout(() => {
      sendTimer = null
      void sendAll()
    }, waitMs).unref()
  }

  async function sendAll() {
    if (sending || !member()) return
    sending = true
    const failed = await sendKnown().catch(orReport('Sending the reports of tasks', true))
    sending = false
    if (failed) soon(RETRY_EVERY_MS)
    else if ([...known.values()].some(isToSend)) soon()
  }

  async function sendKnown(): Promise<boolean> {
    for (const record of known.values()) {
      while (isToSend(record)) if (!(await sendSome(record))) return true
    }
    return false
  }

  // False when the server could not be told and is to be asked again later.
  async function sendSome(record: TaskRecord): Promise<boolean> {
    const { meta, state, stuck } = record
    const events = record.pending.slice(0, BATCH)
    record.dirty = false
    beingSent = record
    const path = pathTo('/api/tasks/:id/events', { id: meta.id })
    const { status } = await call('POST', path, { task: meta, state, stuck, events }).catch(
      orReport('Sending the report of a task', { status: 0 }),
    )
    beingSent = null
    const refused = [400, 403, 413].includes(status)
    if (refused) record.pending = []
    else if (status === 200) {
      const lastSeq = events.at(-1)?.seq ?? 0
      record.pending = record.pending.filter(event => event.seq > lastSeq)
    } else record.dirty = true
    save(record)
    return refused || status === 200
  }

  function taskOf(id: string | null | undefined): TaskRecord | null {
    if (!id || !TASK_ID.test(id)) return null
    const record = known.get(id) ?? readRecord(fileOf(id), id)
    if (!record || known.has(id)) return record
    known.set(id, record)
    // What is read from a file was left by an earlier run of the application.
    if (record.state === 'running') {
      const text = 'Lumaquill quit before it was done'
      setTaskState(id, 'failed', { place: 'computer', step: 'quit', part: null, text })
    }
    return record
  }

  async function takeUpLeftReports() {
    for (const name of namesIn(dir)) {
      const id = name.endsWith('.json') ? name.slice(0, -5) : ''
      if (!TASK_ID.test(id)) continue
      await nextTurn() // a month of reports must not hold up the start
      if (known.has(id)) continue
      const record = taskOf(id)
      if (!record || hasNews(record)) continue
      known.delete(id)
      const file = fileOf(id)
      const changedAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? Date.now()
      if (changedAt < Date.now() - KEEP_FILE_MS) rmSync(file, { force: true })
    }
    soon()
  }

  function openTask(about: {
    kind: TaskMeta['kind']
    projectId?: string | null
    projectName?: string
    title?: string
  }): string {
    const id = newTaskId()
    const { kind, projectId = null, projectName = '', title = '' } = about
    if (projectId === HOWTO) return id
    const meta = { id, kind, projectId, projectName, title, app, os, device, createdAt: Date.now() }
    const record: TaskRecord = {
      member: member(),
      meta,
      seq: 0,
      state: 'running',
      stuck: null,
      dirty: true,
      pending: [],
    }
    known.set(id, record)
    save(record)
    soon()
    return id
  }

  function setTaskState(id: string | null | undefined, state: TaskState, stuck: TaskStuck | null = null) {
    const record = taskOf(id)
    const next = stuck && { ...stuck, text: clean(stuck.text) }
    if (!record || (record.state === state && JSON.stringify(record.stuck) === JSON.stringify(next))) return
    Object.assign(record, { state, stuck: next, dirty: true })
    save(record)
    soon()
  }

  function taskSpan(
    id: string | null | undefined,
    step: string,
    place: TaskPlace = 'computer',
    part: number | null = null,
    at = Date.now(),
  ): TaskSpan {
    const record = taskOf(id)
    if (!record) return idleSpan
    const add = (state: TaskEvent['state'], eventAt: number, text: string) => {
      record.seq++ // also for an event that is not kept: the gap shows the server that something is missing
      if (record.pending.length < KEEP_PENDING) {
        const event = { seq: record.seq, span, part, place, step, state, at: eventAt, text: clean(text) }
        record.pending.push(event)
      }
      save(record)
      soon()
    }
    const span = record.seq + 1
    add('start', at, '')
    let ended = false
    return {
      log(text) {
        if (!ended && text) add('log', Date.now(), text)
      },
      end(state, text = '') {
        if (!ended) add(state, Date.now(), text)
        ended = true
      },
    }
  }

  const ready = takeUpLeftReports()

  return {
    memberNow: member,
    openTask,
    setTaskState,
    taskSpan,
    taskOf,
    sendTasks: () => soon(),
    saveNow,
    /** The reports left by the last run are taken up. */
    ready,
  }
}
export type TaskReports = ReturnType<typeof createTaskReports>

function readRecord(file: string, id: string): TaskRecord | null {
  const record = readJson(file)
  return isRecord(record) &&
    isRecord(record.meta) &&
    record.meta.id === id &&
    Array.isArray(record.pending) &&
    typeof record.seq === 'number'
    ? (record as TaskRecord)
    : null
}

function namesIn(dir: string): string[] {
  try {
    return readdirSync(dir)
  } catch (error) {
    reportUnless('gone', 'Listing the reports of tasks', error)
    return []
  }
}
