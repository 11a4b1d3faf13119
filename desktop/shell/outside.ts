import { existsSync } from 'node:fs'
import type { WindowMode } from './chromium/windows'
import { createListeners } from './listeners'
import type { System } from './system/system'

/** What went out to the system, kept for tests. */
export type Opened = { kind: 'link' | 'file' | 'reveal' | 'notice'; target: string }

const KEEP = 1000

/** The way out of the application: web addresses, files and folders that the system opens. */
export function createOutside(options: {
  mode: WindowMode
  system: Pick<System, 'open' | 'reveal'>
  /** Opens an address from a page, in the browser that shows it. Null without a page. */
  openFromPage: (address: string) => Promise<unknown> | null
}) {
  const { mode, system } = options
  const opened: Opened[] = []
  const listeners = createListeners<[Opened]>()

  function note(item: Opened) {
    opened.push(item)
    if (opened.length > KEEP) opened.shift()
    listeners.tell(item)
  }

  // Tests have no desktop that could open anything: there it only counts what would have been opened.
  async function hand(item: Opened, work: () => Promise<boolean>): Promise<boolean> {
    note(item)
    return mode === 'headless' || work()
  }

  async function openFromPage(address: string): Promise<boolean> {
    console.log(`To open in a browser: ${address}`)
    const asked = options.openFromPage(address)
    if (!asked) return false
    return asked.then(
      () => true,
      () => false, // the page went first
    )
  }

  return {
    note,
    opened: () => opened,
    onOpened: listeners.add,
    async openInBrowser(address: string): Promise<boolean> {
      if (!/^https?:\/\//i.test(address)) return false
      return hand({ kind: 'link', target: address }, () =>
        mode === 'address' ? openFromPage(address) : system.open(address),
      )
    },
    // Not every system says so when there is nothing to open.
    open: async (path: string) =>
      existsSync(path) && hand({ kind: 'file', target: path }, () => system.open(path)),
    reveal: async (path: string) =>
      existsSync(path) && hand({ kind: 'reveal', target: path }, () => system.reveal(path)),
  }
}
export type Outside = ReturnType<typeof createOutside>
