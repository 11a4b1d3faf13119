// The page's one view of the member's projects. The list comes from the server and from this computer; what works on
// a project right now is told by the core's progress events and by the calls in finderCalls.ts.

import { isRecord } from '../../../../shared/narrow'
import { PICTURE_FILE } from '../../../../shared/pictureTypes'
import { HOWTO } from '../../../../shared/projectIds'
import type { Project } from '../../../../shared/server/projects'
import { aiItemAttrs } from '../lib/aiItem'
import { getState } from './appState'
import { createStore } from './createStore'
import { KEPT, readKept, writeKept } from './kept'
import { langNow } from './lang'
import { onBack, onForgotten } from './member'

/** Stills taken so far, seconds between them, and the second at which they begin. */
export type ScanProgress = { count: number; every: number; from: number }

/** What this computer has and does of a project. */
export type ProjectLocal = {
  /** The video or picture is on this computer. */
  here?: boolean
  /** The size of its file. What shows the video is loaded anew when that changes. */
  bytes?: number
  /** The project's folder. */
  dir?: string | null
  size?: { width: number; height: number } | null
  /** The id that the member sends when asking for help. */
  task?: string | null
  /** Imported here, not yet known to the server. */
  pending?: boolean
  /** The step that runs on this computer now, by the core's names. */
  step?: string
  progress?: number
  scan?: ScanProgress
  /** Why the last run on this computer failed: a code, or the error's own text. */
  failure?: string
  /** When `step` last changed. */
  since?: number
}

export type ProjectsState = {
  loaded: boolean
  /** The folder that holds all projects is missing. */
  away: boolean
  projects: Project[]
  local: Record<string, ProjectLocal>
  /** Work on it ended while its page was not in view. */
  unseen: Record<string, true>
  /** The setup screen shows again over a finished project: choosing the part, or choosing what was found. */
  again: Record<string, 'select' | 'choose'>
  /** Its found styles still wait to be asked for making. */
  queuing: Record<string, true>
}

const empty: ProjectsState = {
  loaded: false,
  away: false,
  projects: [],
  local: {},
  unseen: {},
  again: {},
  queuing: {},
}

export const {
  get: getProjects,
  set: setProjects,
  subscribe: subscribeProjects,
  use: useProjects,
} = createStore<ProjectsState>(empty)

onForgotten(() => setProjects(empty))

export const useProject = (id: string) =>
  useProjects(({ projects }) => projects.find(project => project.id === id) ?? null)
const NOTHING_HERE: ProjectLocal = { here: false }
export const useProjectLocal = (id: string) => useProjects(({ local }) => local[id] ?? NOTHING_HERE)

export const useVideoBytes = (id: string) => useProjects(({ local }) => local[id]?.bytes)

export const isPicture = ({ fileName }: Pick<Project, 'fileName'>) => PICTURE_FILE.test(fileName ?? '')
export const isMade = ({ hasResult }: Pick<Project, 'hasResult'>) => hasResult

/** For the element that stands for the project's folder. */
export const projectItem = ({ name }: Pick<Project, 'name'>, dir?: string | null) =>
  dir ? aiItemAttrs({ path: `${dir}/`, label: name }) : {}

/** The language of everything that an AI or the core writes for the member. */
export const resolveNames = langNow

export function patchLocal(id: string, patch: ProjectLocal) {
  setProjects(({ local }) => {
    const before = local[id] ?? NOTHING_HERE
    const after = { ...before, ...patch }
    if ('step' in patch && patch.step !== before.step) after.since = Date.now()
    return { local: { ...local, [id]: after } }
  })
}

onBack(() => {
  for (const [id, { failure }] of Object.entries(getProjects().local))
    if (failure === 'offline') patchLocal(id, { failure: undefined })
})

function without<Value>(record: Record<string, Value>, id: string): Record<string, Value> {
  if (!(id in record)) return record
  const { [id]: _gone, ...rest } = record
  return rest
}

export const setAgain = (id: string, at: 'select' | 'choose' | null) =>
  setProjects(({ again }) => ({ again: at ? { ...again, [id]: at } : without(again, id) }))

export const setQueuing = (id: string, on: boolean) =>
  setProjects(({ queuing }) => ({ queuing: on ? { ...queuing, [id]: true } : without(queuing, id) }))

export const seen = (id: string) => setProjects(({ unseen }) => ({ unseen: without(unseen, id) }))

/** Marks the project as new to the member, unless its page is in view. Answers whether it did. */
export function ended(id: string): boolean {
  const { tab, project } = getState()
  const inView = tab === 'project' && project === id && document.visibilityState === 'visible'
  if (id === HOWTO || inView) return false
  setProjects(({ unseen }) => ({ unseen: { ...unseen, [id]: true } }))
  return true
}

/** The server's last list, when it was kept for the member who is signed in now. */
export function keptProjects(): Project[] {
  const kept = readKept(KEPT.projects)
  const memberId = getState().member?.id
  return isRecord(kept) && memberId && kept.member === memberId && Array.isArray(kept.projects)
    ? kept.projects
    : []
}

export function keepProjects(projects: Project[]) {
  const member = getState().member?.id
  if (member) writeKept(KEPT.projects, { member, projects })
}
