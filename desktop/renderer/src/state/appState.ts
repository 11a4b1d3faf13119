// The page-wide state and the ways to move between pages.

import type { Member } from '../../../../shared/server/accounts'
import type { ChatChip } from '../../../../shared/server/chat'
import type { Hub } from '../../../../shared/server/projects'
import type { PrefsAnswer } from '../../../bridge/account'
import { createStore } from './createStore'

export type ChatImage = { id: string; name: string; type: string; data: string; src: string }

/**
 * The three tools by the names that are stored and sent. On the screen they are called:
 * - get: Reelcast, which finds the effects of a video and makes them anew
 * - pic: Stillcast, which does so with the elements of a picture
 * - add: Dabcast, which puts effects on a video
 */
export type HubTab = 'get' | 'pic' | 'add'
export type Place = 'explore' | 'mine' | HubTab
export type Tab = Place | 'tasks' | 'settings' | 'admin' | 'project'

export type AppState = PrefsAnswer & {
  tab: Tab
  /** The open project while `tab` is "project"; empty before one was opened. */
  project: string
  projectView: 'editor' | 'doc'
  hub: Hub
  renamingProject: string | null
  sidebarOpen: boolean
  chatOpen: boolean
  adminPage: string | null
  section: 'all' | 'special' | 'subtitle'
  member: Member | null
  /** Why the member was signed out. */
  notice: 'elsewhere' | 'expired' | null
  offline: boolean
  /** The lowest version that the server accepts for AI work, when this copy is below it. */
  update: string | null
  updateOpen: boolean
  ready: boolean
  chips: ChatChip[]
  draft: string
  images: ChatImage[]
}

export const {
  get: getState,
  set: setState,
  subscribe: subscribeState,
  listeners,
  use: useStore,
} = createStore<AppState>({
  tab: 'explore',
  project: '',
  projectView: 'editor',
  hub: 'get',
  renamingProject: null,
  sidebarOpen: true,
  chatOpen: false,
  adminPage: null,
  section: 'all',
  member: null,
  notice: null,
  offline: false,
  update: null,
  updateOpen: false,
  ready: false,
  lang: 'system',
  theme: 'system',
  askBeforeCommands: false,
  systemLang: '',
  version: '',
  server: '',
  website: '',
  chips: [],
  draft: '',
  images: [],
})

export const openProject = (id: string) => setState({ tab: 'project', project: id })
export const openTab = (tab: Place | 'tasks') => setState({ tab })
export const openSettings = () => setState({ tab: 'settings' })
export const openAdminPage = (folder: string) => setState({ tab: 'admin', adminPage: folder })
