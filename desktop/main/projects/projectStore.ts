import { createHash, randomBytes } from 'node:crypto'
import { existsSync, readFileSync, renameSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { HOWTO, isProjectId } from '../../../shared/projectIds'
import type { Hub, Project } from '../../../shared/server/projects'
import type { LocalProjectFacts, SyncedResult } from '../../bridge/projects'
import { fileMemo } from '../base/fileMemo'
import { report, reportUnless } from '../base/report'
import { statsOf } from '../base/statsOf'
import { isHub, META, type ProjectMeta, RESULT, readMeta } from './projectFolders'

export type PendingRecord = {
  name: string
  fileName: string
  fileSize: number
  duration: number
  createdAt: number
}

/** What this computer knows of a project, beside what stands in its folder. */
export type ProjectEntry = {
  /** Missing only in entries of older versions. */
  dir?: string
  hub: Hub
  /** Both as last agreed with the server. */
  name?: string
  group?: string
  size?: { width: number; height: number }
  /** The task report of the latest finder run. */
  task?: string
  /** Lives only on this computer and is never synced. */
  own?: true
  /** Its folder is being made, or is to be made still where a crash came first. */
  making?: true
  /** The server hears of a folder that the member brought in; the folder does not name the project yet. */
  adopting?: true
  /** The member deletes it. Written down before anything happens, so that a crash hides no half-deleted folder. */
  leaving?: true
  /** An import that the server does not know yet. */
  pending?: PendingRecord
  /** An import that the server may know all the same: it was told, and its answer never came. */
  unanswered?: true
  /** The server's `updatedAt` when the project was last seen in step. */
  at?: number
  /** Hash of the result.json text that was last sent or received. */
  hash?: string
  /** Hash of a text that the server refused. */
  refused?: string
  /** Hash of a text that was sent and never answered for: the server may have it. */
  sent?: string
  /** The outside file that is being copied into the folder. Kept here, so that a quit only delays it. */
  copying?: string
  /** When that file was made: every camera card has files of the same names. */
  copyingBorn?: number
  /** Older entries only: the video's path, without a project folder. */
  path?: string
}

export const newProjectId = () => `p_${randomBytes(9).toString('base64url')}`
export const hashOf = (text: string) => createHash('sha256').update(text).digest('hex')

export function readText(file: string): string | null {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    reportUnless('gone', 'Reading a file of a project', error)
    return null
  }
}

/** Which projects are on this computer and where, kept in projects.json of the user-data folder. */
export function createProjectStore(dataDir: string) {
  const file = join(dataDir, 'projects.json')
  let savedText = ''
  const entries = load()

  function load(): Map<string, ProjectEntry> {
    const text = existsSync(file) ? readText(file) : '{}'
    try {
      const json: unknown = JSON.parse(text ?? '')
      if (!isRecord(json)) throw new Error('not a record')
      savedText = text ?? ''
      return new Map(Object.entries(json).flatMap(entryOf))
    } catch (error) {
      report('Reading the list of projects', error)
      // Never written over: it is the only trace of imports that the server does not know yet.
      renameSync(file, `${file}.unreadable-${Date.now()}`)
      return new Map()
    }
  }

  function save() {
    const text = JSON.stringify(Object.fromEntries(entries), null, 2)
    if (text === savedText) return
    writeAtomic(file, text, { flush: true })
    savedText = text
  }

  const metaByFile = fileMemo(metaFile => readMeta(metaFile.slice(0, -META.length - 1)))
  const metaOf = (folder: string): ProjectMeta | null => metaByFile(join(folder, META))
  const resultHash = fileMemo(resultFile => {
    const text = readText(resultFile)
    return text === null ? null : hashOf(text)
  })

  function folderOf(id: string): string | null {
    const dir = entries.get(id)?.dir
    return dir && metaOf(dir)?.id === id ? dir : null
  }

  /** Where the video should be, whether it is there or not. */
  function namedVideo(entry: ProjectEntry, folder: string | null): string | null {
    if (!entry.dir) return entry.path ?? null
    const video = folder && metaOf(folder)?.video
    return video ? join(folder, video) : (entry.copying ?? null)
  }

  function isHere(video: string, { copying, copyingBorn }: ProjectEntry): boolean {
    if (video !== copying || copyingBorn === undefined) return existsSync(video)
    return bornMs(video) === copyingBorn
  }

  function videoPathOf(id: string): string | null {
    const entry = entries.get(id)
    const video = entry && namedVideo(entry, folderOf(id))
    return video && isHere(video, entry) ? video : null
  }

  const nameOfProject = (id: string) => basename(folderOf(id) ?? '')

  return {
    entries,
    save,
    metaOf,
    /** The hash of the folder's result.json, or null without one. */
    resultHashOf: (folder: string) => resultHash(join(folder, RESULT)),
    folderOf,
    videoPathOf,
    nameOfProject,
    workDir: (id: string) => join(dataDir, 'work', id),
    hubOf: (id: string): Hub | null => entries.get(id)?.hub ?? null,
    outputDirOf(id: string): string | null {
      const folder = folderOf(id)
      return folder && join(folder, 'output')
    },
    taskOfProject: (id: string): string | null => entries.get(id)?.task ?? null,
    setProjectTask(id: string, task: string) {
      const entry = entries.get(id)
      if (!entry || entry.own) return
      entry.task = task
      save()
    },

    facts(ownRow: () => Project | null): LocalProjectFacts {
      const facts = [...entries].map(([id, entry]) => {
        const folder = folderOf(id)
        const video = namedVideo(entry, folder)
        const { hub, group = '' } = entry
        const pending = entry.leaving ? undefined : entry.pending
        const { name = '', fileName = '', duration = 0, createdAt = 0 } = pending ?? {}
        return [
          id,
          {
            fileName: video && basename(video),
            exists: video !== null && isHere(video, entry),
            bytes: (video && statsOf(video)?.size) || 0,
            folder: folder !== null,
            dir: folder,
            size: entry.size ?? null,
            task: entry.task ?? null,
            own: entry.own && id === HOWTO ? ownRow() : null,
            pending: pending ? { hub, name, folder: group, fileName, duration, createdAt } : null,
          },
        ] as const
      })
      return Object.fromEntries(facts)
    },

    syncedResult(id: string): SyncedResult | null {
      const { hash, at } = entries.get(id) ?? {}
      const folder = folderOf(id)
      if (!hash || at === undefined || !folder) return null
      const text = readText(join(folder, RESULT))
      const content = text !== null && hashOf(text) === hash ? contentOf(text) : null
      return content && { at, ...content }
    },
  }
}
export type ProjectStore = ReturnType<typeof createProjectStore>

export function bornMs(file: string): number | undefined {
  try {
    return statSync(file).birthtimeMs
  } catch {
    return undefined // not there
  }
}

// Entries of older versions may lack the hub: the next pass takes it from the server.
function entryOf([id, entry]: [string, unknown]): [string, ProjectEntry][] {
  if (!isProjectId(id) || !isRecord(entry)) return []
  return [[id, { ...entry, hub: isHub(entry.hub) ? entry.hub : 'get' }]]
}

/** What a result.json text holds, or null when it holds no result. */
export function contentOf(text: string): Omit<SyncedResult, 'at'> | null {
  try {
    const json: unknown = JSON.parse(text)
    return isRecord(json) && isRecord(json.result)
      ? { result: json.result, choices: json.choices ?? null }
      : null
  } catch (error) {
    report('Reading the result of a project', error)
    return null
  }
}
