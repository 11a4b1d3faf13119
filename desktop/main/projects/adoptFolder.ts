import { basename, join } from 'node:path'
import { pathTo } from '../../../shared/server/pathTo'
import type { CallServer } from '../base/serverCall'
import { statsOf } from '../base/statsOf'
import { type ProjectItem, RESULT, readMeta, writeMeta } from './projectFolders'
import { newProjectId, type ProjectEntry, type ProjectStore, readText } from './projectStore'
import { type ResultSync, updatedAtOf } from './syncResults'

export type AdoptionDeps = {
  store: ProjectStore
  probe: (file: string) => Promise<{ duration: number }>
  push: ResultSync['push']
}

export function createAdoption({ store, probe, push }: AdoptionDeps) {
  const told = new Set<string>()

  /** Makes a project of a folder that the member brought in. False when the server takes none. */
  async function adopt(call: CallServer, item: ProjectItem): Promise<boolean> {
    const { hub } = item.meta
    const { dir, group } = item
    const [id, entry] = promisedEntry(dir) ?? [newProjectId(), { dir, hub, group, adopting: true }]
    store.entries.set(id, entry)
    store.save() // first: after a crash the server is told of the same project, not of one more
    const answer = await call('POST', '/api/projects', {
      id,
      hub,
      name: item.name,
      folder: item.group,
      ...(await videoFacts(item)),
    })
    if (answer.status !== 200) return false
    try {
      writeMeta(item.dir, { ...(readMeta(item.dir) ?? item.meta), id })
    } catch (error) {
      await call('DELETE', pathTo('/api/projects/:id', { id })) // else each pass would make one more
      throw error
    }
    delete entry.adopting
    Object.assign(entry, { name: item.name.normalize(), at: updatedAtOf(answer) })
    const text = readText(join(item.dir, RESULT))
    if (text !== null) await push(call, id, entry, text)
    return true
  }

  const promisedEntry = (dir: string): [string, ProjectEntry] | undefined =>
    [...store.entries].find(([, entry]) => entry.adopting && entry.dir === dir)

  /** Once in each run of the application: another server may not take them. */
  async function sendFacts(call: CallServer, id: string, item: ProjectItem) {
    if (told.has(id)) return
    told.add(id)
    await call('PATCH', pathTo('/api/projects/:id', { id }), await videoFacts(item))
  }

  async function videoFacts({ dir, meta: { video } }: ProjectItem) {
    const file = video && join(dir, video)
    const size = file ? statsOf(file)?.size : undefined
    if (!file || size === undefined) return { fileName: null, fileSize: null, duration: null }
    const facts = await probe(file).catch(() => null) // no video after all: the project shows that itself
    return { fileName: basename(file), fileSize: size, duration: facts?.duration ?? null }
  }

  return { adopt, sendFacts }
}
