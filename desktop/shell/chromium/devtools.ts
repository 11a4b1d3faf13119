import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { asString, isRecord, type JsonRecord } from '../../../shared/narrow'
import { endWithUs, OWN_GROUP } from '../../../shared/node/endGroup'
import { PageError } from '../shell'

// The debugging protocol spoken directly on the browser's pipe: no port that another program could reach, and
// no client in between that slows big messages.

export type DevtoolsSession = {
  readonly id: string
  send(method: string, params?: JsonRecord): Promise<JsonRecord>
  on(method: string, listener: (params: JsonRecord) => void): () => void
}
export type Devtools = DevtoolsSession & {
  /** Opens a session of its own to a page, for as long as the page lives. */
  attach(targetId: string): Promise<DevtoolsSession>
  onClosed(listener: () => void): () => void
}

type Waiting = { session: string; resolve: (result: JsonRecord) => void; reject: (error: Error) => void }

/** No string is much longer than that, and one that is too long would end the core. */
const MOST_BYTES = 2 ** 28
/** Nobody reads more of an error, and effects can throw texts of any length. */
const MOST_SAID = 4000

export function connectDevtools(input: Writable, output: Readable): Devtools {
  let lastId = 0
  let closed = false
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, Set<(params: JsonRecord) => void>>()
  const closeListeners = new Set<() => void>()
  const gone = () => new Error('The browser page is gone')

  function onMessage(text: string) {
    const message = JSON.parse(text) as {
      id?: number
      sessionId?: string
      method?: string
      params?: JsonRecord
      result?: JsonRecord
      error?: { message: string }
    }
    if (message.id !== undefined) {
      const call = waiting.get(message.id)
      waiting.delete(message.id)
      if (message.error) call?.reject(new Error(message.error.message))
      else call?.resolve(message.result ?? {})
      return
    }
    if (!message.method) return
    const params = message.params ?? {}
    if (message.method === 'Target.detachedFromTarget') failCalls(asString(params.sessionId))
    for (const listener of [...(listeners.get(`${message.sessionId ?? ''} ${message.method}`) ?? [])])
      listener(params)
  }

  function failCalls(session: string | null) {
    for (const [id, call] of waiting) {
      if (session !== null && call.session !== session) continue
      waiting.delete(id)
      call.reject(gone())
    }
  }

  let parts: Buffer[] = []
  let size = 0
  function take(part: Buffer) {
    size += part.length
    if (size <= MOST_BYTES || parts.length === 0) parts.push(part)
    else parts.length = 1 // its beginning names the call
  }
  function onEnd() {
    const [first = Buffer.alloc(0)] = parts
    const whole = parts.length === 1 ? first : Buffer.concat(parts)
    const isWhole = size <= MOST_BYTES
    parts = []
    size = 0
    if (isWhole) return onMessage(whole.toString('utf8'))
    const id = Number(/^\{"id":(\d+)/.exec(first.toString('latin1', 0, 30))?.[1])
    waiting.get(id)?.reject(new Error('The page answered more than can be taken'))
    waiting.delete(id)
  }
  output.on('data', (chunk: Buffer) => {
    let from = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
      take(chunk.subarray(from, end))
      from = end + 1
      onEnd()
    }
    if (from < chunk.length) take(chunk.subarray(from))
  })
  const end = () => {
    if (closed) return
    closed = true
    failCalls(null)
    for (const listener of [...closeListeners]) listener()
  }
  output.on('close', end)
  output.on('error', end)
  input.on('error', end)

  const sessionOf = (session: string): DevtoolsSession => ({
    id: session,
    send: (method, params = {}) =>
      new Promise((resolve, reject) => {
        if (closed) return reject(gone())
        const id = ++lastId
        waiting.set(id, { session, resolve, reject })
        input.write(`${JSON.stringify({ id, method, params, ...(session && { sessionId: session }) })}\0`)
      }),
    on(method, listener) {
      const key = `${session} ${method}`
      const set = listeners.get(key) ?? new Set()
      listeners.set(key, set.add(listener))
      return () => set.delete(listener)
    },
  })

  const root = sessionOf('')
  return {
    ...root,
    async attach(targetId) {
      const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true })
      return sessionOf(asString(sessionId))
    },
    onClosed(listener) {
      closeListeners.add(listener)
      return () => closeListeners.delete(listener)
    },
  }
}

/** Runs an expression; a promise is awaited, an error thrown there becomes an error here. */
export async function evaluateIn(session: DevtoolsSession, expression: string, more: JsonRecord = {}) {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    ...more,
  })
  if (isRecord(exceptionDetails)) throw new PageError(thrownText(exceptionDetails))
  return isRecord(result) ? result.value : undefined
}

function thrownText(details: JsonRecord) {
  const exception = isRecord(details.exception) ? details.exception : {}
  const preview = asString(exception.description) || String(exception.value ?? details.text)
  // The description of an error is its whole stack: the first line names the error as the page would.
  const said = preview.slice(0, MOST_SAID).split('\n    at ')[0]!
  return said.replace(/^(Uncaught )?(Error: )?/, '')
}

export type Browser = {
  readonly devtools: Devtools
  readonly pid: number
  readonly exited: Promise<void>
  /** The last that it wrote to its terminal. */
  complaint(): string
  /** Lets the browser write its storage first. */
  close(): Promise<void>
  kill(): void
}

// Without UTF-8 Chromium loses every dropped file whose name is not plain ASCII, and its storage crashes below a folder
// with such a name. A locale that is set but not installed counts for nothing.
function utf8Locale(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return {}
  const { stdout, stderr } = spawnSync('locale', ['charmap'], { env, encoding: 'utf8' })
  return stdout?.trim() === 'UTF-8' && !stderr ? {} : { LC_ALL: 'C.UTF-8' }
}

export async function startBrowser(program: string, flags: string[]): Promise<Browser> {
  const child: ChildProcess = spawn(program, ['--remote-debugging-pipe', ...flags], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    ...OWN_GROUP, // Ctrl-C in the terminal reaches the core alone, which closes the browser in order
    env: { ...process.env, ...utf8Locale(process.env) },
  })
  let complaint = ''
  child.stderr!.setEncoding('utf8').on('data', (text: string) => {
    complaint = (complaint + text).slice(-2000)
  })
  const exited = new Promise<void>(resolve => {
    child.on('exit', () => resolve())
    child.on('error', () => resolve())
  })
  await new Promise<void>((resolve, reject) => {
    child.on('spawn', resolve)
    child.on('error', cause => reject(new Error(`Could not start the browser ${program}`, { cause })))
  })
  const pid = child.pid!
  const kill = endWithUs(child)
  exited.then(kill) // helper processes of a crashed browser
  const devtools = connectDevtools(child.stdio[3] as Writable, child.stdio[4] as Readable)
  return {
    devtools,
    pid,
    exited,
    complaint: () => complaint.trim(),
    async close() {
      devtools.send('Browser.close').catch(() => {})
      const late = setTimeout(kill, 8000)
      await exited
      clearTimeout(late)
    },
    kill,
  }
}
