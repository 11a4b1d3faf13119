import type { WebSocket } from 'ws'
import { asString, isRecord, messageOf } from '../../../shared/narrow'
import type { PageId } from '../../bridge/contract'
import type { Ask, FromPage, ToPage } from '../page/wire'
import type { BridgeDoor } from '../shell'

// A page is one load of a window's document: it begins with its socket and ends with it. Everything between page
// and core travels on that socket, so that no push overtakes the answer it belongs to.

export type Page = {
  readonly id: PageId
  readonly windowId: string
  focused: boolean
  send(message: ToPage): void
  /** Fails when the page goes before it answered. */
  ask(what: Ask): Promise<unknown>
  receive(text: string): void
}
export type PageEvent = Extract<FromPage, { kind: 'dark' | 'size' | 'link' | 'menu' }>

const MARK_LENGTH = 36
const LATE_MS = 10_000

export type Pages = ReturnType<typeof createPages>

export function createPages(options: {
  /** The paths behind the files that a page named. */
  pathOf: (page: Page, file: number) => Promise<string>
  onEvent: (page: Page, event: PageEvent) => void
}) {
  const handlers = new Map<string, (page: PageId, ...args: unknown[]) => unknown>()
  const pages = new Map<PageId, Page>()
  const pagesByMark = new Map<string, Page>()
  const changeListeners = new Set<() => void>()
  const underWay = new Set<Promise<void>>()
  let pageCount = 0
  const changed = () => {
    for (const listener of [...changeListeners]) listener()
  }

  async function pathsIn(page: Page, items: unknown): Promise<unknown> {
    if (!Array.isArray(items)) return items
    return Promise.all(
      items.map(item =>
        isRecord(item) && typeof item.file === 'number' ? options.pathOf(page, item.file) : item,
      ),
    )
  }

  async function answerCall(page: Page, call: Extract<FromPage, { kind: 'call' }>) {
    const { id, name, args, filesAt } = call
    try {
      const handler = handlers.get(name)
      if (!handler) throw new Error(`Nothing answers the call "${name}"`)
      if (filesAt !== undefined) args[filesAt] = await pathsIn(page, args[filesAt])
      page.send({ kind: 'answer', id, value: await handler(page.id, ...args) })
    } catch (error) {
      page.send({ kind: 'failure', id, message: messageOf(error) })
    }
  }

  function connect(socket: WebSocket, windowId: string, mark: string): Page {
    const asked = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
    const early = new Map<number, FromPage>()
    let nextNumber = 0
    let askCount = 0

    function handle(message: FromPage) {
      switch (message.kind) {
        case 'call': {
          const work = answerCall(page, message).finally(() => underWay.delete(work))
          underWay.add(work)
          break
        }
        case 'reply': {
          const ask = asked.get(message.ask)
          asked.delete(message.ask)
          if (message.error === undefined) ask?.resolve(message.value)
          else ask?.reject(new Error(message.error))
          break
        }
        case 'focus':
          page.focused = message.focused
          break
        default:
          options.onEvent(page, message)
      }
    }

    const page: Page = {
      id: `page-${++pageCount}`,
      windowId,
      focused: false,
      send(message) {
        if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(message))
      },
      ask: what =>
        new Promise((resolve, reject) => {
          if (!pages.has(page.id)) return reject(new Error('The page is gone'))
          asked.set(++askCount, { resolve, reject })
          page.send({ kind: 'ask', ask: askCount, what })
        }),
      receive(text) {
        const message = JSON.parse(text) as FromPage
        early.set(message.n, message)
        for (let next = early.get(nextNumber); next; next = early.get(nextNumber)) {
          early.delete(nextNumber++)
          handle(next)
        }
      },
    }
    pages.set(page.id, page)
    pagesByMark.set(mark, page)
    socket.on('message', data => page.receive(data.toString()))
    socket.on('error', () => socket.terminate())
    socket.on('close', () => {
      // What waited for a lost message is still a call that the page made.
      for (const number of [...early.keys()].sort((a, b) => a - b)) handle(early.get(number)!)
      early.clear()
      pages.delete(page.id)
      setTimeout(() => pagesByMark.delete(mark), LATE_MS).unref()
      for (const { reject } of asked.values()) reject(new Error('The page is gone'))
      changed()
    })
    changed()
    return page
  }

  const door: BridgeDoor = {
    answer(name, handler) {
      handlers.set(name, handler)
    },
    push(name, payload, page) {
      const message: ToPage = { kind: 'push', name, ...(payload !== undefined && { payload }) }
      for (const one of page === undefined ? pages.values() : [pages.get(page)]) one?.send(message)
    },
  }

  return {
    door,
    connect,
    pathsIn: async (page: Page, items: unknown) =>
      ((await pathsIn(page, items)) as unknown[]).map(asString).filter(Boolean),
    /** A message too large for the socket of a page that is being left, behind the mark of that page. */
    receiveLate(text: string) {
      pagesByMark.get(text.slice(0, MARK_LENGTH))?.receive(text.slice(MARK_LENGTH))
    },
    all: () => [...pages.values()],
    of: (id: PageId) => pages.get(id) ?? null,
    /** Runs at every page that comes or goes. */
    onChange(listener: () => void) {
      changeListeners.add(listener)
      return () => changeListeners.delete(listener)
    },
    /** Resolves when no accepted call is under way any more. */
    async settled() {
      while (underWay.size > 0) await Promise.all(underWay)
    },
  }
}
