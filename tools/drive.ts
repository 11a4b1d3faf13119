// Drives the real application: the built core with its own window in a headless browser. Everything goes through the
// page as a member would use it; only file dialogs get their answer beforehand.

import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WebSocket } from 'ws'
import { userDataDir as userDataDirOf } from '../desktop/main/base/appKind'
import type { DevtoolsSession } from '../desktop/shell/chromium/devtools'
import { type Running, readRunning } from '../desktop/shell/instance'
import { asString, type JsonRecord } from '../shared/narrow'
import { appDataDir, SYSTEM } from '../shared/node/platform'
import { buildAll, buildDir, withTextReader } from './build'
import { type DrivenPage, drivePage, until } from './drivenPage'

export type Opened = { kind: 'link' | 'file' | 'reveal' | 'notice'; target: string }
export type DrivenApp = {
  readonly page: DrivenPage
  readonly userDataDir: string
  /** The next file dialog gets these paths, the next message box the button of this index. */
  answerDialog(answer: string[] | number): Promise<void>
  /** Links, files and notices that went out to the system. */
  opened(): Promise<Opened[]>
  /** A command of the browser's debugging protocol to the window's page. */
  devtools(method: string, params?: JsonRecord): Promise<unknown>
  /** What the core wrote to its terminal. */
  output(): string
  readonly exited: Promise<number | null>
  /** Ends it as the member would. */
  close(): Promise<void>
  /** Ends the core without warning. */
  kill(): Promise<void>
}

/** A home folder of its own for each application, removed by the caller. */
export const freshHome = () => mkdtempSync(join(tmpdir(), 'lumaquill-'))
/** What the application started may write its last words a moment after it. */
export const removeHome = (home: string) => rmSync(home, { recursive: true, force: true, maxRetries: 10 })

export async function startApp(options: {
  home: string
  env?: Record<string, string>
  args?: string[]
  /** The core's built entry. */
  entry?: string
  /** The entry belongs to an installed copy of this name. */
  installedAs?: string
  /** Offers the tutorial, as to every new member. */
  greets?: boolean
}): Promise<DrivenApp> {
  const { home, env, args = [], installedAs } = options
  const { entry = join(buildDir, 'core/main.js') } = options
  if (!options.entry) await buildAll()
  const environment = { ...withTextReader, ...homeEnvironment(home), LUMAQUILL_HEADLESS: '1', ...env }
  const core = spawn(process.execPath, [entry, ...args], {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: environment,
  })
  let output = ''
  for (const stream of [core.stdout, core.stderr])
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text
    })
  const exited = new Promise<number | null>(resolve => core.on('exit', resolve))
  let ended = false
  exited.then(() => {
    ended = true
  })

  const app = { name: installedAs ?? 'Lumaquill', packaged: installedAs !== undefined }
  const userDataDir = userDataDirOf(app, appDataDir(SYSTEM, environment, home), environment)
  const isOurs = () => readRunning(userDataDir)?.pid === core.pid
  await until(
    () => isOurs() || ended,
    'the core to start',
    () => output,
  )
  if (ended) throw new Error(`The core ended at once:\n${output}`)
  const attached = await attachApp(userDataDir).catch(cause => {
    core.kill('SIGKILL')
    throw new Error(`The application did not open its window:\n${output}`, { cause })
  })
  if (!options.greets) await attached.page.evaluate(SKIP_GREETING)
  return {
    ...attached,
    output: () => output,
    exited,
    async close() {
      core.kill('SIGTERM')
      await exited
    },
    async kill() {
      core.kill('SIGKILL')
      await exited
    },
  }
}

// The page may have read that before, and asks once somebody is signed in.
const SKIP_GREETING = `{
  localStorage.setItem('lumaquill.howto.welcomed', '1')
  const skip = () => document.querySelector('[data-ui-id="howto-welcome-skip"]')?.click()
  new MutationObserver(skip).observe(document, { childList: true, subtree: true })
  skip()
}`

/** The environment in which the application finds all its folders below one home. */
export function homeEnvironment(home: string): NodeJS.ProcessEnv {
  const {
    DISPLAY: _display,
    WAYLAND_DISPLAY: _wayland,
    DBUS_SESSION_BUS_ADDRESS: _bus, // behind it lies the developer's own keyring
    ...rest
  } = process.env
  return {
    ...rest,
    HOME: home,
    USERPROFILE: home,
    APPDATA: join(home, '.config'),
    XDG_CONFIG_HOME: join(home, '.config'),
    XDG_DATA_HOME: join(home, '.local/share'),
    XDG_STATE_HOME: join(home, '.local/state'),
    XDG_CACHE_HOME: join(home, '.cache'),
  }
}

/** Drives an application that runs already, started with LUMAQUILL_HEADLESS=1 or LUMAQUILL_DRIVE=1. */
export async function attachApp(userDataDir: string): Promise<Omit<DrivenApp, 'output' | 'exited' | 'kill'>> {
  const running = readRunning(userDataDir)
  if (!running) throw new Error(`No application runs on ${userDataDir}`)
  const control = await connect(running)
  await until(() => control.ask('hasPage'), 'the window')
  return {
    page: await drivePage(sessionOf(control)),
    userDataDir,
    answerDialog: async answer => void (await control.ask('preset', { answer })),
    devtools: (method, params = {}) => control.ask('devtools', { method, params }),
    opened: async () => (await control.ask('opened')) as Opened[],
    async close() {
      await control.ask('quit')
      await control.closed
    },
  }
}

type Control = {
  ask(name: string, params?: JsonRecord): Promise<unknown>
  on(event: string, listener: (params: JsonRecord) => void): void
  closed: Promise<void>
}

async function connect({ port, key }: Running): Promise<Control> {
  const socket = new WebSocket(`ws://127.0.0.1:${port}/drive`, {
    headers: { authorization: key },
    maxPayload: 1024 ** 3,
  })
  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  const listeners = new Map<string, (params: JsonRecord) => void>()
  let count = 0
  const closed = new Promise<void>(resolve => socket.on('close', () => resolve()))
  closed.then(() => {
    for (const { reject } of waiting.values()) reject(new Error('The application ended'))
  })
  socket.on('message', data => {
    const { id, value, error, event, params } = JSON.parse(data.toString()) as JsonRecord
    if (event) return listeners.get(asString(event))?.(params as JsonRecord)
    const ask = waiting.get(Number(id))
    waiting.delete(Number(id))
    if (error === undefined) ask?.resolve(value)
    else ask?.reject(new Error(asString(error)))
  })
  await new Promise((resolve, reject) => socket.on('open', resolve).on('error', reject))
  return {
    ask: (name, params = {}) =>
      new Promise((resolve, reject) => {
        if (socket.readyState !== socket.OPEN) return reject(new Error('The application ended'))
        waiting.set(++count, { resolve, reject })
        socket.send(JSON.stringify({ id: count, name, params }))
      }),
    on: (event, listener) => void listeners.set(event, listener),
    closed,
  }
}

function sessionOf(control: Control): DevtoolsSession {
  return {
    id: 'window',
    send: async (method, params = {}) => (await control.ask('devtools', { method, params })) as JsonRecord,
    on(method, listener) {
      control.on(method, listener)
      control.ask('listen', { method }).catch(() => {}) // the application has ended
      return () => {}
    },
  }
}

/** Gives a test an application of its own and removes everything afterwards. */
export async function withApp(
  options: Omit<Parameters<typeof startApp>[0], 'home'>,
  test: (app: DrivenApp) => Promise<void>,
) {
  const home = freshHome()
  const app = await startApp({ ...options, home })
  try {
    await test(app)
  } finally {
    await app.close()
    removeHome(home)
  }
}
