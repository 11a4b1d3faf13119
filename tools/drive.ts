// Drives the real application: the built core with its own window in a headless browser. Everything goes through the
// page as a member would use it; only file dialogs get their answer beforehand.

import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { WebSocket } from 'ws'
import { userDataDir as userDataDirOf } from '../desktop/main/base/appKind'
import { type DevtoolsSession, evaluateIn } from '../desktop/shell/chromium/devtools'
import { type Running, readRunning } from '../desktop/shell/instance'
import { asString, isRecord, type JsonRecord } from '../shared/narrow'
import { appDataDir, SYSTEM } from '../shared/node/platform'
import { buildAll, buildDir, withTextReader } from './build'

const WAIT_MS = 120_000 // a busy machine may take its time

export type Opened = { kind: 'link' | 'file' | 'reveal' | 'notice'; target: string }
export type DrivenPage = {
  /** Runs an expression, or a function with plain arguments, in the page. */
  evaluate<Value, Args extends unknown[]>(
    code: ((...args: Args) => Value) | string,
    ...args: Args
  ): Promise<Awaited<Value>>
  /** Targets are `data-ui-id`s or CSS selectors; each call waits for its element first. */
  click(target: string, options?: { button?: 'left' | 'right'; count?: number }): Promise<void>
  hover(target: string): Promise<void>
  /** Replaces what the field holds. */
  type(target: string, text: string): Promise<void>
  /** "Enter", "Control+a", "Shift+Tab". */
  press(keys: string): Promise<void>
  /** Drops files or folders of this computer. */
  drop(target: string, files: string[]): Promise<void>
  /** Waits until the expression is true; answers its value. */
  waitFor<Value>(code: (() => Value) | string, what?: string): Promise<Awaited<Value>>
  text(target: string): Promise<string>
  screenshot(file: string): Promise<void>
  look(look: {
    widthPx?: number
    heightPx?: number
    theme?: 'light' | 'dark'
    reducedMotion?: boolean
  }): Promise<void>
  reload(): Promise<void>
  /** Errors that reached the console, and uncaught ones, since the start. */
  readonly errors: string[]
}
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
  const core = spawn(process.execPath, ['--enable-source-maps', entry, ...args], {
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
      void control.ask('listen', { method })
      return () => {}
    },
  }
}

/** An effect may be thrown away between the page's list and its picture. The page then shows none. */
const EFFECT_PICTURE = /\.gallery-[^/]+\/[^/]+\/preview\//

export async function drivePage(session: DevtoolsSession): Promise<DrivenPage> {
  const { send } = session
  const errors: string[] = []
  session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
    errors.push(JSON.stringify(exceptionDetails))
  })
  session.on('Runtime.consoleAPICalled', ({ type, args }) => {
    if (type !== 'error') return
    const texts = (args as JsonRecord[]).map(arg => String(arg.value ?? arg.description ?? arg.type))
    errors.push(texts.join(' '))
  })
  session.on('Log.entryAdded', ({ entry }) => {
    if (!isRecord(entry) || entry.level !== 'error') return
    const url = asString(entry.url)
    if (!EFFECT_PICTURE.test(url)) errors.push(`${entry.text} ${url}`)
  })
  await send('Log.enable')

  async function evaluate(code: unknown, ...args: unknown[]): Promise<never> {
    const expression = typeof code === 'function' ? `(${code})(...${JSON.stringify(args)})` : asString(code)
    return (await evaluateIn(session, expression, { userGesture: true })) as never
  }

  const waitFor = async (code: unknown, what?: string) =>
    (await until(
      () => evaluate(code).catch(() => false), // the page may be loading anew
      what ?? String(code),
      () => errors.join('\n'),
    )) as never

  /** The middle of the element once it stands still and nothing covers it. */
  async function pointOf(target: string): Promise<{ x: number; y: number }> {
    const expression = `(${findPoint})(${JSON.stringify(target)})`
    return (await until(() => evaluateIn(session, expression).catch(() => null), `"${target}"`)) as never
  }

  async function click(target: string, { button = 'left' as 'left' | 'right', count = 1 } = {}) {
    const point = await pointOf(target)
    await send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point })
    for (let clickCount = 1; clickCount <= count; clickCount++)
      for (const type of ['mousePressed', 'mouseReleased'])
        await send('Input.dispatchMouseEvent', { type, ...point, button, clickCount })
  }

  async function press(keys: string) {
    const names = keys.split('+')
    const key = names.pop() || '+'
    const modifiers = names.reduce((sum, name) => sum | (MODIFIERS[name] ?? 0), 0)
    const text = modifiers & ~8 ? undefined : key === 'Enter' ? '\r' : key.length === 1 ? key : undefined
    const event = {
      key,
      code: KEY_CODES[key] ? key : `Key${key.toUpperCase()}`,
      windowsVirtualKeyCode: KEY_CODES[key] ?? key.toUpperCase().charCodeAt(0),
      modifiers,
      // Editing shortcuts belong to the system, which a headless browser has not.
      ...(modifiers & 6 && key.toLowerCase() === 'a' && { commands: ['selectAll'] }),
    }
    await send('Input.dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', text, ...event })
    await send('Input.dispatchKeyEvent', { type: 'keyUp', ...event })
  }

  return {
    errors,
    evaluate,
    waitFor,
    click,
    press,
    async hover(target) {
      await send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...(await pointOf(target)) })
    },
    async type(target, text) {
      await click(target)
      await press('Control+a')
      await press('Delete')
      await send('Input.insertText', { text })
    },
    async drop(target, files) {
      const point = await pointOf(target)
      const data = { items: [], files, dragOperationsMask: 1 }
      for (const type of ['dragEnter', 'dragOver', 'drop'])
        await send('Input.dispatchDragEvent', { type, ...point, data })
    },
    text: target =>
      waitFor(`(${findElement})(${JSON.stringify(target)})?.innerText.trim()`, `text in "${target}"`),
    async screenshot(file) {
      const { data } = await send('Page.captureScreenshot', { format: 'png' })
      writeFileSync(file, Buffer.from(asString(data), 'base64'))
    },
    async look({ widthPx, heightPx, theme, reducedMotion }) {
      if (widthPx && heightPx)
        await send('Emulation.setDeviceMetricsOverride', {
          width: widthPx,
          height: heightPx,
          deviceScaleFactor: 1,
          mobile: false,
        })
      const features = [
        { name: 'prefers-color-scheme', value: theme ?? '' },
        { name: 'prefers-reduced-motion', value: reducedMotion ? 'reduce' : '' },
      ]
      if (theme || reducedMotion !== undefined) await send('Emulation.setEmulatedMedia', { features })
    },
    async reload() {
      await evaluate('void (window.isOldPage = true)')
      await send('Page.reload')
      await waitFor('!window.isOldPage && document.readyState === "complete"')
    },
  }
}

/** `Mod` is the key of shortcuts: Command on the Mac, Control elsewhere. */
const MODIFIERS: Record<string, number> = {
  Alt: 1,
  Control: 2,
  Meta: 4,
  Shift: 8,
  Mod: SYSTEM === 'mac' ? 4 : 2,
}
const KEY_CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
  F2: 113,
  F10: 121,
}

// These two run in the page. Panels of the shell keep their elements in a tree of their own.
function findElement(target: string): HTMLElement | null {
  const roots = [document, ...[...document.querySelectorAll('*')].map(element => element.shadowRoot)]
  const byId = /^[\w.:/-]+$/.test(target) ? `[data-ui-id="${target}"]` : null
  for (const selector of [byId, target])
    for (const root of roots) {
      const found = selector && root?.querySelector<HTMLElement>(selector)
      if (found) return found
    }
  return null
}

const findPoint = `async target => {
  const element = (${findElement})(target)
  if (!element) return null
  const before = element.getBoundingClientRect()
  if (before.bottom > innerHeight || before.top < 0 || before.right > innerWidth || before.left < 0)
    element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
  const first = element.getBoundingClientRect()
  await new Promise(resolve => setTimeout(resolve, 30))
  const { left, top, width, height } = element.getBoundingClientRect()
  if (left !== first.left || top !== first.top || width === 0 || height === 0) return null
  const point = { x: left + width / 2, y: top + height / 2 }
  const hit = element.getRootNode().elementFromPoint(point.x, point.y)
  return hit && (element.contains(hit) || hit.contains(element)) ? point : null
}`

async function until<Value>(
  look: () => Value | Promise<Value>,
  what: string,
  more: () => string = () => '',
): Promise<Value> {
  const end = Date.now() + WAIT_MS
  for (;;) {
    const value = await look()
    if (value) return value
    if (Date.now() > end) throw new Error(`Waited in vain for ${what}\n${more()}`)
    await wait(25)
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
    rmSync(home, { recursive: true, force: true })
  }
}
