// The page's side of the bridge. The shell puts this script before all others of its page, so that
// `window.lumaquill` is there when they run. Frames and foreign pages never get it.

import { type Bridge, type CallName, callNames, type PushName, pushNames } from '../../bridge/contract'
import { MENU_KEY, showMenu } from './menu'
import { keepLinksOutside } from './outsideLinks'
import { createPageFiles } from './pageFiles'
import { showPanel } from './panel'
import { createRyAddress } from './ryAddress'
import { followTheme } from './theme'
import {
  type Ask,
  type FromPage,
  LATE_CALL,
  SETTING_NAME,
  START_KEY,
  type ToPage,
  type WindowSetting,
} from './wire'

/**
 * The conditional type goes through the union member by member, so each kind of message keeps its
 * own fields. A plain `Omit` on the union would leave only those that all kinds share.
 */
type Unnumbered<Message> = Message extends unknown ? Omit<Message, 'n'> : never
type Call = { resolve: (value: unknown) => void; reject: (error: Error) => void }

// One message above this size does not get out of a page that is being left.
const LATE_LIMIT = 30_000

function install(setting: WindowSetting) {
  const { held } = setting
  const calls = new Map<number, Call>()
  const heard = new Map<string, Set<{ listener: (payload?: unknown) => void }>>()
  const files = createPageFiles(setting.key)
  const theme = held ? null : followTheme()
  // Taken before `keepLinksOutside` puts its own function in the place of `window.open`; the
  // shell's own openings need the browser's.
  const openHere = window.open.bind(window)

  // Names this load of the page. It goes into the socket's address and before each text given to
  // the late call, so texts from both ways can be matched to one page.
  const mark = crypto.randomUUID()
  const socketQuery = new URLSearchParams({ key: setting.key, page: mark })
  const socket = new WebSocket(`${location.origin.replace('http', 'ws')}/-/bridge?${socketQuery}`)
  const unsent: string[] = []
  let sentCount = 0
  let callCount = 0
  let leaving = false

  // A message takes the next number whichever way it goes: by the late call, into `unsent` or
  // through the socket. While the page is being left, a text of 30,001 characters goes to the late
  // call if there is one, and one of 30,000 still takes the socket.
  function send(message: Unnumbered<FromPage>) {
    const text = JSON.stringify({ n: sentCount++, ...message })
    const lateCall = (window as unknown as Record<string, unknown>)[LATE_CALL]
    if (leaving && text.length > LATE_LIMIT && typeof lateCall === 'function') lateCall(mark + text)
    else if (socket.readyState === WebSocket.CONNECTING) unsent.push(text)
    else socket.send(text)
  }
  socket.onopen = () => {
    for (const text of unsent.splice(0)) socket.send(text)
  }
  socket.onmessage = event => receive(JSON.parse(event.data as string) as ToPage)
  // Calls still open would wait forever without an answer, so they fail here. The panel stays away
  // when the page itself is leaving, as its socket closes then too.
  socket.onclose = () => {
    for (const call of calls.values()) call.reject(new Error('Lumaquill has ended'))
    calls.clear()
    if (!leaving && !held) showPanel(endedPanel)
  }

  function receive(message: ToPage) {
    switch (message.kind) {
      case 'answer':
        calls.get(message.id)?.resolve(message.value)
        calls.delete(message.id)
        break
      case 'failure':
        calls.get(message.id)?.reject(new Error(message.message))
        calls.delete(message.id)
        break
      case 'push':
        // Goes through a copy, so listeners that are added or removed during the round do not
        // change it.
        for (const { listener } of [...(heard.get(message.name) ?? [])])
          if ('payload' in message) listener(message.payload)
          else listener()
        break
      case 'theme':
        theme?.set(message.theme)
        break
      case 'ask':
        // Not awaited: a panel may stand open for long, and other messages must get through
        // meanwhile. Failure sends a reply too, so the ask does not stay open.
        answerAsk(message.what).then(
          value => send({ kind: 'reply', ask: message.ask, value }),
          error => send({ kind: 'reply', ask: message.ask, value: null, error: String(error) }),
        )
    }
  }

  async function answerAsk(what: Ask): Promise<unknown> {
    switch (what.do) {
      case 'upload':
        return files.upload(what.file)
      case 'open-link':
        return openLink(what.address)
      case 'notify':
        return notify(what)
      case 'panel':
        return showPanel(what.panel, file => ({ file: files.keep(file) }))
      case 'menu':
        return showMenu(what.lines)
    }
  }

  async function openLink(address: string) {
    // Without `noopener`, because with it `window.open` answers null even on success, and a
    // blocked window could not be told from an opened one. The link back to this page is cut by
    // hand instead.
    const opened = openHere(address, '_blank')
    if (opened) opened.opener = null
    // Browsers open a window only right after a click.
    else await showPanel(linkPanel(address)).then(({ button }) => button === 0 && openHere(address, '_blank'))
  }

  // `filesAt` is the position of the argument that may hold files. Each `File` in it is kept under
  // a number and sent as that number: `['h', [file], false]` with `filesAt` 1 becomes `['h', [{
  // file: 1 }], false]` for the first file kept. The numbers hold until the call settles, so that
  // the shell can ask for an upload meanwhile.
  function call(name: CallName, args: unknown[], filesAt?: number): Promise<unknown> {
    const kept: number[] = []
    const sent = args.map((arg, index) => {
      if (index !== filesAt || !Array.isArray(arg)) return arg
      return arg.map(item => {
        if (!(item instanceof File)) return item
        kept.push(files.keep(item))
        return { file: kept.at(-1) }
      })
    })
    // JSON turns `undefined` in a list into null. Cutting it off at the end makes a left-out
    // argument stay left out: `[id, undefined]` goes as `[id]`.
    while (sent.length > 0 && sent.at(-1) === undefined) sent.pop()
    return new Promise((resolve, reject) => {
      // `onclose` rejects only the calls it finds, so one made after it would never settle.
      if (socket.readyState > WebSocket.OPEN) return reject(new Error('Lumaquill has ended'))
      const id = ++callCount
      calls.set(id, { resolve, reject })
      send({ kind: 'call', id, name, args: sent, ...(filesAt !== undefined && { filesAt }) })
    }).finally(() => files.drop(kept))
  }

  function subscribe(name: PushName, listener: (payload?: unknown) => void) {
    // A fresh object for each subscription: the same function added twice is heard twice, and each
    // way to stop removes just its own.
    const entry = { listener }
    const listeners = heard.get(name) ?? new Set()
    heard.set(name, listeners.add(entry))
    return () => void listeners.delete(entry)
  }

  const asked = Object.fromEntries(
    callNames.map(name => [name, (...args: unknown[]) => call(name, args)] as const),
  )
  const subscriptions = Object.fromEntries(
    pushNames.map(name => [
      `on${name[0]!.toUpperCase()}${name.slice(1)}`,
      (listener: (payload?: unknown) => void) => subscribe(name, listener),
    ]),
  )
  // Order matters: the entries written out below replace the plain ones of the same name, to fill
  // in defaults or to say where files are.
  const bridge = {
    ...asked,
    ...subscriptions,
    platform: setting.platform,
    pickVideos: (pictures = false) => call('pickVideos', [pictures]),
    importVideos: (hub, dropped, pictures = false) => call('importVideos', [hub, dropped, pictures], 1),
    addProjectFiles: (id, folder, dropped) => call('addProjectFiles', [id, folder, dropped], 2),
    run: (id, names, ai = null, chosen = [], subtitles = null) =>
      call('run', [id, names, ai, chosen, subtitles]),
    findSegments: (id, from, to, names, ai = null) => call('findSegments', [id, from, to, names, ai]),
    findElements: (id, anew, names, ai = null) => call('findElements', [id, anew, names, ai]),
    ryAddress: createRyAddress(setting.ry),
  } as Bridge
  // Neither the property nor what it holds can be changed by the page's scripts, as it is not
  // writable and the object is frozen.
  Object.defineProperty(window, 'lumaquill', { value: Object.freeze(bridge), enumerable: true })

  // Pages save in `pagehide`. By then a large text no longer gets out, so they are told while the page still lives.
  addEventListener('beforeunload', event => {
    leaving = true
    // The member may choose to stay, and then large messages have to take the socket again.
    setTimeout(() => {
      leaving = false
    }, 2000)
    dispatchEvent(new PageTransitionEvent('pagehide'))
    // Something has not got out yet, so the browser is asked to let the member confirm before it
    // leaves.
    if (!held && socket.bufferedAmount > 0) event.preventDefault()
  })
  addEventListener('pagehide', () => {
    leaving = true
  })
  // A page brought back from the browser's memory has lost its socket.
  addEventListener('pageshow', event => event.persisted && location.reload())

  keepLinksOutside(address => {
    if (!held) openHere(address, '_blank', 'noopener')
    send({ kind: 'link', address, opened: !held })
  })

  addEventListener('keydown', event => {
    // Shift with this key opens the context menu in browsers and is left alone.
    if (event.key !== MENU_KEY || event.shiftKey) return
    event.preventDefault()
    send({ kind: 'menu' })
  })

  const tellFocus = () => send({ kind: 'focus', focused: document.hasFocus() })
  addEventListener('focus', tellFocus)
  addEventListener('blur', tellFocus)
  // The shell learns the state at the start too, not just at a change. The socket is still
  // connecting here, so this waits in `unsent`.
  tellFocus()
  const dark = matchMedia('(prefers-color-scheme: dark)')
  const tellDark = () => send({ kind: 'dark', dark: dark.matches })
  dark.addEventListener('change', tellDark)
  tellDark()
  if (held) {
    let settled: ReturnType<typeof setTimeout> | undefined
    addEventListener('resize', () => {
      clearTimeout(settled)
      // Sent once the size has rested for 400 ms, not at each step of a drag.
      settled = setTimeout(() => send({ kind: 'size', widthPx: outerWidth, heightPx: outerHeight }), 400)
    })
  }
  if (setting.heldTitle) holdTitle(setting.heldTitle)
}

function holdTitle(title: string) {
  const hold = () => {
    // Setting the title is itself a change that the observer reports; without the comparison the
    // two would call each other without end.
    if (document.title !== title) document.title = title
  }
  new MutationObserver(hold).observe(document.documentElement, {
    childList: true,
    subtree: true,
    characterData: true,
  })
  hold()
}

async function notify({ title, body }: { title: string; body: string }) {
  if (Notification.permission !== 'granted' && (await Notification.requestPermission()) !== 'granted')
    return false
  const notice = new Notification(title, { body })
  return new Promise(resolve => {
    notice.onclick = () => {
      window.focus()
      notice.close()
      resolve(true)
    }
    notice.onclose = () => resolve(false)
  })
}

const oneButton = { defaultButton: 0, cancelButton: 0 }
const endedPanel = {
  message: 'Lumaquill has ended',
  detail: 'Start it again and open the address that it prints.',
  buttons: ['OK'],
  ...oneButton,
}
const linkPanel = (address: string) => ({
  message: 'Open this address?',
  detail: address,
  buttons: ['Open', 'Cancel'],
  defaultButton: 0,
  cancelButton: 1,
})

// The first load brings the setting; a reload finds it in the storage of its tab.
function readSetting(): WindowSetting | null {
  const given = document.querySelector<HTMLMetaElement>(`meta[name="${SETTING_NAME}"]`)
  if (given) {
    sessionStorage.setItem(SETTING_NAME, given.content)
    // Tag and start key go before the page's own scripts run. `replaceState` changes the address
    // without a reload or a new entry in the history.
    given.remove()
    const address = new URL(location.href)
    address.searchParams.delete(START_KEY)
    history.replaceState(null, '', address)
  }
  const text = sessionStorage.getItem(SETTING_NAME)
  return text ? (JSON.parse(text) as WindowSetting) : null
}

if (window.top === window) {
  const setting = readSetting()
  if (setting) install(setting)
  else {
    // Ends the loading, so the rest of the page does not start without its bridge. The body may
    // not exist this early, hence one is made.
    stop()
    document.documentElement.append(
      Object.assign(document.createElement('body'), {
        textContent:
          'This is not the address of a Lumaquill window. Open the one that Lumaquill printed last.',
      }),
    )
  }
}
