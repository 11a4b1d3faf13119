// Every call and event between the page and the core. Each subject has a file of its own with their names and
// types; here they become the page's bridge object and the core's handlers, so that neither side can name a call
// that the other does not know.

import { accountCalls, accountPushes } from './account'
import { adminCalls, adminPushes } from './admin'
import { agentCalls, agentPushes } from './agent'
import { aiCalls, aiPushes } from './ai'
import type { Call, Pushed } from './call'
import { effectCalls, effectPushes } from './effects'
import { exportCalls, exportPushes } from './exports'
import { finderCalls, finderPushes } from './finder'
import { fontCalls } from './fonts'
import { pictureCalls } from './pictures'
import { projectFileCalls, projectFilePushes } from './projectFiles'
import { projectCalls, projectPushes } from './projects'
import { subtitleCalls } from './subtitles'
import { tutorialCalls } from './tutorial'
import { updateCalls, updatePushes } from './updates'

const calls = {
  ...accountCalls,
  ...projectCalls,
  ...projectFileCalls,
  ...finderCalls,
  ...pictureCalls,
  ...effectCalls,
  ...exportCalls,
  ...subtitleCalls,
  ...fontCalls,
  ...agentCalls,
  ...aiCalls,
  ...tutorialCalls,
  ...updateCalls,
  ...adminCalls,
}
const pushes = {
  ...accountPushes,
  ...projectPushes,
  ...projectFilePushes,
  ...finderPushes,
  ...effectPushes,
  ...exportPushes,
  ...agentPushes,
  ...aiPushes,
  ...updatePushes,
  ...adminPushes,
}

export type CallName = keyof typeof calls
export type PushName = keyof typeof pushes
export const callNames = Object.keys(calls) as CallName[]
export const pushNames = Object.keys(pushes) as PushName[]

type Ask<Name extends CallName> = (typeof calls)[Name] extends Call<infer Asked> ? Asked : never
type Answer<Name extends CallName> = ReturnType<Ask<Name>>
type Payload<Name extends PushName> = (typeof pushes)[Name] extends Pushed<infer Sent> ? Sent : never

/** A page's id: new for every load, so that a push meant for a page that was reloaded reaches nobody. */
export type PageId = string

/**
 * The core's side of a call. The arguments come from the page and are foreign: the handler checks them before
 * it does anything and answers a plain value for those that fail.
 */
export type Handler<Name extends CallName> = (
  page: PageId,
  ...args: unknown[]
) => Answer<Name> | Promise<Answer<Name>>
export type Handlers = { [Name in CallName]: Handler<Name> }

/** Sends an event to one page, or to every page when none is named. */
export type Push = <Name extends PushName>(name: Name, payload: Payload<Name>, page?: PageId) => void

/** What the page finds as `window.lumaquill`. */
export type Bridge = {
  [Name in CallName]: (...args: Parameters<Ask<Name>>) => Promise<Answer<Name>>
} & {
  [Name in PushName as `on${Capitalize<Name>}`]: (listener: (payload: Payload<Name>) => void) => () => void
} & {
  platform: 'mac' | 'windows' | 'linux'
  /** Present when the window has no title bar, so that the system's window buttons lie over the page's top. */
  buttonsOverPage?: true
  /** The address under which this page can load an address of the ry scheme. */
  ryAddress(address: string): string
}
