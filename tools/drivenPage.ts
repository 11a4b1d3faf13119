// One page in a browser, used as a member would: with the pointer, the keyboard and dropped files.

import { writeFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { type DevtoolsSession, evaluateIn } from '../desktop/shell/chromium/devtools'
import { asString, isRecord, type JsonRecord } from '../shared/narrow'
import { SYSTEM } from '../shared/node/platform'

const WAIT_MS = 120_000 // a busy machine may take its time
const LOST_MS = 15_000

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
  /** Errors that reached the console, and uncaught ones, since the start; and files that the page still shows in vain. */
  readonly errors: string[]
}

/** What the core and the server keep for the member, unlike the page's own code. */
const MEMBERS_FILE = /^http:\/\/[^/]+-[0-9a-f]{24}\.localhost[:/]/

export async function drivePage(session: DevtoolsSession): Promise<DrivenPage> {
  const { send } = session
  /** Where a frame is taken away just as it gets a key, nobody ever tells that the key has arrived. */
  const input = (event: string, params: JsonRecord) =>
    Promise.race([send(`Input.${event}`, params), wait(LOST_MS, undefined, { ref: false })])
  const errors: string[] = []
  const lostFiles = new Set<string>()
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
    if (!MEMBERS_FILE.test(url)) errors.push(`${entry.text} ${url}`)
    else if (!lostFiles.has(url)) void watchLost(url)
  })
  await send('Log.enable')

  async function evaluate(code: unknown, ...args: unknown[]): Promise<never> {
    const expression = typeof code === 'function' ? `(${code})(...${JSON.stringify(args)})` : asString(code)
    return (await evaluateIn(session, expression, { userGesture: true })) as never
  }

  /** A file may be thrown away between the page's list and its picture. It is missed only if the page goes on showing it. */
  async function watchLost(url: string) {
    lostFiles.add(url)
    while (await evaluate(`(${isShown})(${JSON.stringify(url)})`).catch(() => false)) await wait(100)
    lostFiles.delete(url)
  }

  const waitFor = async (code: unknown, what?: string) =>
    (await until(
      () => evaluate(code).catch(() => false), // the page may be loading anew
      what ?? String(code),
      () => [...errors, ...lostFiles].join('\n'),
    )) as never

  /** The middle of the element once it can be used, stands still and nothing covers it. */
  async function pointOf(target: string): Promise<{ x: number; y: number }> {
    const expression = `(${findPoint})(${JSON.stringify(target)})`
    return (await until(() => evaluateIn(session, expression).catch(() => null), `"${target}"`)) as never
  }

  async function click(target: string, { button = 'left' as 'left' | 'right', count = 1 } = {}) {
    async function hits() {
      const point = await pointOf(target)
      await input('dispatchMouseEvent', { type: 'mouseMoved', ...point })
      await evaluate(`(${guardClick})(${JSON.stringify(target)})`)
      for (let clickCount = 1; clickCount <= count; clickCount++)
        for (const type of ['mousePressed', 'mouseReleased'])
          await input('dispatchMouseEvent', { type, ...point, button, clickCount })
      const hasMissed = await evaluate('window.endClick()').catch(() => false) // it may have closed the page
      return !hasMissed
    }
    await until(hits, `a click on "${target}"`)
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
    await input('dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', text, ...event })
    await input('dispatchKeyEvent', { type: 'keyUp', ...event })
  }

  return {
    get errors() {
      return [...errors, ...lostFiles]
    },
    evaluate,
    waitFor,
    click,
    press,
    async hover(target) {
      await input('dispatchMouseEvent', { type: 'mouseMoved', ...(await pointOf(target)) })
    },
    async type(target, text) {
      await click(target)
      await press('Control+a')
      await press('Delete')
      await input('insertText', { text })
    },
    async drop(target, files) {
      const point = await pointOf(target)
      const data = { items: [], files, dragOperationsMask: 1 }
      for (const type of ['dragEnter', 'dragOver', 'drop'])
        await input('dispatchDragEvent', { type, ...point, data })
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
  if (!element || element.matches(':disabled, [aria-disabled=true]')) return null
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

/** Keeps a click from whatever has come under the pointer since the target was looked for. */
const guardClick = `target => {
  const types = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick', 'auxclick', 'contextmenu']
  let hasMissed = null
  const guard = event => {
    if (hasMissed === null) {
      const element = (${findElement})(target)
      const { left, top, right, bottom } = element?.getBoundingClientRect() ?? {}
      const { clientX: x, clientY: y } = event
      const [hit] = event.composedPath()
      hasMissed = !(x >= left && x <= right && y >= top && y <= bottom && (element.contains(hit) || hit.contains(element)))
    }
    if (!hasMissed) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const type of types) addEventListener(type, guard, true)
  window.endClick = () => {
    for (const type of types) removeEventListener(type, guard, true)
    return hasMissed === true
  }
}`

/** Effects draw in frames of their own, and what they load lies beside their page. */
const isShown = `url => [...document.querySelectorAll('[src]')].some(({ localName, src, currentSrc }) =>
  src === url || currentSrc === url || (localName === 'iframe' && src && url.startsWith(new URL('..', src).href)))`

export async function until<Value>(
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
