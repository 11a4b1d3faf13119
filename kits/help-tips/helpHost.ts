// What the page gives to its guides: words, a way to tell the member something, pages, menu items and actions.
import { createContext, type ReactNode, useContext } from 'react'
import { createStore } from './store'

export type HelpWords = {
  entry: string
  dragEntry: string
  dot: string
  collapse: string
  drag: string
  select: string
  group: { mockup: string; page: string; basics: string }
  greeting: (title: string) => string
  more: (title: string) => string
  restart: string
  soft: (label: string) => string
  waiting: (label: string) => string
  gotIt: string
  missing: (label: string) => string
  skip: string
  actionMissing: (label: string) => string
  recommended: string
  empty: string
}
export type HelpHost = {
  words: HelpWords
  tell: (text: string) => void
  /** Whether the member's last press was a key: the keyboard then goes to what is pointed at. */
  isKeyboardUsed: () => boolean
}

const Context = createContext<HelpHost | null>(null)
export const HelpHostProvider = Context.Provider

export function useHelpHost(): HelpHost {
  const host = useContext(Context)
  if (!host) throw new Error('helpTipsKit: wrap the guides in <HelpHostProvider>')
  return host
}

let openPage: (page: string) => void = () => {}
/** How pages are opened that guides name. */
export function setHelpPages(opener: (page: string) => void) {
  openPage = opener
}
export const requestOpenPage = (page: string) => openPage(page)

export type HelpMenuItem = { id: string; label: string; icon?: ReactNode; onSelect: () => void }
export const helpMenuStore = createStore<Readonly<Record<string, readonly HelpMenuItem[]>>>({})
/** More items for the menu of one guide. */
export const setHelpMenu = (guideId: string, items: readonly HelpMenuItem[]) =>
  helpMenuStore.set(menus => ({ ...menus, [guideId]: items }))

const actions = new Map<string, () => void>()
export const registerGuideAction = (name: string, run: () => void) => void actions.set(name, run)
/** False when nobody knows the action. */
export function runGuideAction(name: string): boolean {
  const run = actions.get(name)
  run?.()
  return run !== undefined
}
