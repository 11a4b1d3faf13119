// The member's projects: their rows, and what was found in them.

import type { JsonRecord } from '../narrow'

export type Hub = 'get' | 'add'

/** The server's row of a project, as the project list holds it. */
export type Project = {
  id: string
  hub: Hub
  name: string
  /** The group in the sidebar. */
  folder: string
  fileName: string | null
  duration: number | null
  status: 'new' | 'queued' | 'running' | 'done' | 'failed'
  error: string | null
  errorCode?: string
  endReason: string | null
  hasResult: boolean
  createdAt?: number
  updatedAt: number
}
type VideoFile = { fileName: string | null; fileSize: number | null; duration: number | null }

/** Which style draws each line of a video, as far as the member has chosen. */
export type Choices = {
  /** Draws the regular captions; null is what the AI chose. */
  regular: string | null
  /** By line. Null is a regular caption; a line that is not here keeps what the AI chose. */
  lines: Record<string, string | null>
}
/** The application makes and reads the result, unless `POST /api/projects/:id/analyze` does. */
export type Content = { result: object | null; choices: unknown }

export type ProjectCalls = {
  'GET /api/projects': { answer: { projects: Project[] } }
  /** Asked again with the same id, it answers the same project. */
  'POST /api/projects': {
    body: { id: string; hub: Hub; name: string; folder: string } & VideoFile
    answer: { project: Project }
  }
  'GET /api/projects/:id': { answer: { project: Project } & Content }
  'PATCH /api/projects/:id': {
    body: { name: string; folder: string } | VideoFile
    answer: { project: Project }
  }
  'DELETE /api/projects/:id': object
  'PUT /api/projects/:id/result': { body: Content; answer: { project: Project } }
  'PATCH /api/projects/:id/choices': { body: Choices }
  /** Stops everything under way for it but the making of effects. */
  'POST /api/projects/:id/stop': { answer: { project: Project } }

  /** The comparison video of an earlier service. */
  'GET /api/projects/:id/extractions/latest': { answer: { extraction: JsonRecord | null } }
  'GET /api/projects/:id/extractions/:extraction/builds/:build/content.json': {
    answer: { cues: JsonRecord[] }
  }
}
