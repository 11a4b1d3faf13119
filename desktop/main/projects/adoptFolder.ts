import { statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { isRecord } from '../../../shared/narrow'
import { isProjectId } from '../../../shared/projectIds'
import type { CallServer } from '../base/serverCall'
import { type ProjectItem, RESULT, readMeta, writeMeta } from './projectFolders'
import { type ProjectEntry, type ProjectStore, readText } from './projectStore'
import { projectPath, type ResultSync, updatedAtOf } from './syncResults'

export type AdoptionDeps = {
  store: ProjectStore
  probe: (file: string) => Promise<{ duration: number }>
  push: ResultSync['push']
}

export function createAdoption({ store, probe, push }: AdoptionDeps) {
  /** Makes a project of a folder that the member brought in. False when the server takes none. */
  return async function adopt(call: CallServer, item: ProjectItem): Promise<boolean> {
    const { hub } = item.meta
    const answer = await call('POST', '/api/projects', {
      hub,
      name: item.name,
      folder: item.group,
      ...(await videoFacts(item)),
    })
    const id = isRecord(answer.json.project) && answer.json.project.id
    if (answer.status !== 200 || !isProjectId(id)) return false
    try {
      writeMeta(item.dir, { ...(readMeta(item.dir) ?? item.meta), id })
    } catch (error) {
      await call('DELETE', projectPath(id)) // else each pass would make one more
      throw error
    }
    const entry: ProjectEntry = { dir: item.dir, hub, group: item.group, at: updatedAtOf(answer) }
    store.entries.set(id, entry)
    const text = readText(join(item.dir, RESULT))
    if (text !== null) await push(call, id, entry, text)
    return true
  }

  async function videoFacts({ dir, meta: { video } }: ProjectItem) {
    const file = video && join(dir, video)
    const size = file ? statSync(file, { throwIfNoEntry: false })?.size : undefined
    if (!file || size === undefined) return { fileName: null, fileSize: null, duration: null }
    const facts = await probe(file).catch(() => null) // no video after all: the project shows that itself
    return { fileName: basename(file), fileSize: size, duration: facts?.duration ?? null }
  }
}
