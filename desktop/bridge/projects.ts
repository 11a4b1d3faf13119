// The projects of both hubs: how they come in, what this computer knows of them, and the folder they lie in.

import type { JsonRecord } from '../../shared/narrow'
import type { Choices, Hub, Project } from '../../shared/server/projects'
import type { ServerAnswer } from './account'
import { call, pushed } from './call'

export type PendingImport = {
  hub: Hub
  name: string
  folder: string
  fileName: string
  duration: number
  createdAt: number
}
export type LocalProject = {
  fileName: string | null
  exists: boolean
  /** The size of its video's file, by which a longer or another one is known; 0 without one. */
  bytes: number
  folder: boolean
  dir: string | null
  size: { width: number; height: number } | null
  task: string | null
  own: Project | null
  pending: PendingImport | null
}
export type LocalProjectFacts = Record<string, LocalProject>
export type SyncedResult = { at: number; result: JsonRecord; choices: unknown }
export type VideoFacts = { width: number; height: number; fps: number; duration: number }
/** What the page plays of a project's video: the file itself, or a copy that the core makes where no browser could. */
export type PlayableVideo = {
  plays: 'itself' | 'copy' | 'not-yet' | 'never'
  /** Of the copy, 0 to 1. */
  progress: number
  /** Of the video itself. Seconds and pixels; 0 when nothing tells them. */
  duration: number
  width: number
  height: number
  /** The size of the video's file, by which another one in its place is known. */
  bytes: number
}
export type RenameAnswer = 'ok' | 'taken' | 'failed'
export type MoveRootAnswer =
  { ok: true; path: string } | { ok: false; reason: 'cancelled' | 'nested' | 'failed'; path: string }

export type ImportAnswer = {
  added: { id: string }[]
  /** Names of the files that became no project. */
  skipped: string[]
  /** Nothing is wrong with those files: the projects folder takes nothing in. */
  isFolderClosed?: true
}

export const projectCalls = {
  localProjects: call<() => LocalProjectFacts>(),
  pickVideos: call<(pictures?: boolean) => string[]>(),
  /** Dropped files go in as they are; the bridge names their paths. */
  importVideos: call<(hub: Hub, files: (string | File)[], pictures?: boolean) => ImportAnswer>(),
  videoFacts: call<(project: string) => VideoFacts | null>(),
  /** Null when the video is not on this computer. `fails`: the page has tried to play the file itself. */
  playableVideo: call<(project: string, fails: boolean) => PlayableVideo | null>(),
  syncedResult: call<(id: string) => SyncedResult | null>(),
  /** What the member chose in Dabcast and the server has not taken yet. It outlives page and core. */
  unsentChoices: call<(id: string) => Choices | null>(),
  /** Null: the server has them. */
  keepUnsentChoices: call<(id: string, choices: Choices | null) => void>(),
  /** Deletes it, on the server too. A refusal leaves everything in its place. */
  forget: call<(id: string) => ServerAnswer>(),
  renameProject: call<(id: string, name: string) => RenameAnswer>(),
  revealProject: call<(id: string) => boolean>(),
  projectsRoot: call<() => string>(),
  /** Whether the projects folder is missing, as when its disk is unplugged. */
  isRootAway: call<() => boolean>(),
  openProjectsRoot: call<() => boolean>(),
  moveProjectsRoot: call<() => MoveRootAnswer>(),
}

export const projectPushes = {
  projectsChanged: pushed<void>(),
  playableVideoChanged: pushed<{ project: string; video: PlayableVideo }>(),
}
