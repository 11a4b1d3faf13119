// What travels between the page's side of the bridge and the shell, on one socket, in order.

import type { RyPlaces } from './ryAddress'

/** What a page must know before its first script runs. */
export type WindowSetting = {
  /** Admits this window to the bridge. */
  key: string
  ry: RyPlaces
  platform: 'mac' | 'windows' | 'linux'
  /** Whether the shell holds the browser itself, or the member opened the window in a browser of their own. */
  held: boolean
  heldTitle: string | null
}

/** The page numbers what it sends, so that a message which had to take another way keeps its turn. */
export type FromPage = { n: number } & (
  | {
      kind: 'call'
      id: number
      name: string
      args: unknown[]
      /** The argument whose list may hold files of the page, as {file: number}. */
      filesAt?: number
    }
  | { kind: 'focus'; focused: boolean }
  | { kind: 'dark'; dark: boolean }
  | { kind: 'size'; widthPx: number; heightPx: number }
  /** A link that leads out. `opened`: the page's own browser shows it already. */
  | { kind: 'link'; address: string; opened: boolean }
  /** The member wants the application menu. */
  | { kind: 'menu' }
  | { kind: 'reply'; ask: number; value: unknown; error?: string }
)

export type ToPage =
  | { kind: 'answer'; id: number; value?: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'push'; name: string; payload?: unknown }
  | { kind: 'theme'; theme: 'system' | 'light' | 'dark' }
  | { kind: 'ask'; ask: number; what: Ask }

/** What the shell asks of a page, because only a page can do it. */
export type Ask =
  /** Sends a file of the page that has no path to the shell; answers the path of the copy. */
  | { do: 'upload'; file: number }
  | { do: 'open-link'; address: string }
  /** Answers once the member clicks the notice. */
  | { do: 'notify'; title: string; body: string }
  | { do: 'panel'; panel: Panel }
  /** Answers the number of the chosen line, or null. */
  | { do: 'menu'; lines: MenuLine[] }

export type MenuLine = { label: string; enabled: boolean }

/** A question shown over the page. */
export type Panel = {
  message: string
  detail?: string
  buttons: string[]
  defaultButton: number
  cancelButton: number
  /** Also takes paths: typed, or files chosen with the browser's own picker. */
  paths?: { many: boolean; files: boolean; accept: string; chooseLabel: string; pathLabel: string }
}
export type PanelReply = { button: number; paths: string[] }

export const FILES_KEY = 'lumaquill.files'
export const LATE_CALL = 'lumaquillLateCall'
export const SETTING_NAME = 'lumaquill-window'
export const START_KEY = 'lumaquill-key'
