// The member's account and preferences, and the way to the server.

import type { JsonRecord } from '../../shared/narrow'
import type { ChatMessage } from '../../shared/server/chat'
import { call, pushed } from './call'

export type NamesLanguage = 'en' | 'zh'

/** Status 0: no usable answer came from the server. */
export type ServerAnswer<Json = JsonRecord> = { status: number; json: Json }

/** A talk as the server tells it, but for the messages that the page has already: of them it gets the marks. */
export type TalkNews = {
  session?: number
  latest?: number
  messages: { mark: string; message?: ChatMessage }[]
}

export type Prefs = {
  lang: 'system' | NamesLanguage
  theme: 'system' | 'light' | 'dark'
  askBeforeCommands: boolean
}
export type PrefsAnswer = Prefs & {
  systemLang: string
  version: string
  server: string
  /** The product website, which has the terms, the privacy policy and the downloads. */
  website: string
}

export const accountCalls = {
  prefs: call<() => PrefsAnswer>(),
  /** Whether this computer holds a sign-in. Only the server knows whose it is, and whether it still counts. */
  isSignedIn: call<() => boolean>(),
  setPrefs: call<(patch: Partial<Prefs>) => Prefs>(),
  api: call<(method: string, path: string, body?: unknown) => ServerAnswer>(),
  /** `known`: the marks of the messages that the page has. */
  readTalk: call<(path: string, known: string[]) => ServerAnswer<JsonRecord | TalkNews>>(),
  webSignIn: call<(lang: NamesLanguage) => ServerAnswer>(),
  webSignInCode: call<(code: string) => ServerAnswer>(),
  webSignInCancel: call<() => void>(),
  openAccount: call<(lang: NamesLanguage) => void>(),
  signOut: call<() => void>(),
}

export const accountPushes = {
  webSignedIn: pushed<ServerAnswer>(),
}
