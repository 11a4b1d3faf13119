// The export queue, which all long work on a finished thing waits in.

import type { NamesLanguage } from './account'
import { call, pushed } from './call'

export type ExportKind =
  | 'project-mp4'
  | 'project-fcp'
  | 'effect-video'
  | 'effect-image'
  | 'effects'
  | 'subtitles'
  | 'effect-make'
  | 'effect-upload'
/** What a project's video can become. */
export type ProjectFormat = 'mp4' | 'fcp'
/** What a cue of an effect can become. */
export type CueFormat = 'image' | 'video'
export type ExportState = 'queued' | 'running' | 'done' | 'failed' | 'interrupted' | 'stopped'
export type ExportTask = {
  id: string
  kind: ExportKind
  target: string
  name: string
  count: number
  state: ExportState
  progress: number
  part: { at: number; of: number } | null
  createdAt: number
  startedAt: number | null
  endedAt: number | null
  path: string | null
  bytes: number | null
  error: string | null
  skipped: string[]
  retry: boolean
  taskId: string | null
  taskPart: number | null
  local?: true
  own?: true
  member?: string | null
  step?: string | null
  effect?: string
}
export type QueueAnswer = { ok: true; task: string } | { ok: false; error: string }

export const exportCalls = {
  exportsList: call<() => ExportTask[]>(),
  exportCancel: call<(task: string) => void>(),
  exportRetry: call<(task: string) => boolean>(),
  exportsClear: call<() => void>(),
  exportVideo:
    call<
      (id: string, kind: ProjectFormat, cues: unknown[], language: NamesLanguage, name: string) => QueueAnswer
    >(),
  /** False when the file is not there any more. */
  showFile: call<(path: string) => boolean>(),
}

export const exportPushes = {
  exports: pushed<ExportTask[]>(),
}
