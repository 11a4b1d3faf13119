// A project's name and group, the same in its folder and on the server, and so on the member's other computers. Each
// follows whichever side changed it, and this computer when both did.

import { basename, dirname } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { asString, isRecord } from '../../../shared/narrow'
import { pathTo } from '../../../shared/server/pathTo'
import { freeDir, safeName } from '../base/safeName'
import type { CallServer } from '../base/serverCall'
import { cleanGroup, type ProjectItem, writeMeta } from './projectFolders'
import type { ProjectEntry } from './projectStore'
import { renameFolder } from './renameFolder'
import { type ServerProject, updatedAtOf } from './syncResults'

export function createNameSync() {
  // Names that the server cleaned or refused. Sent again at every pass, they would never agree.
  const settledNames = new Map<string, string>()

  /** Answers whether the folder's name changed, or the server's name or group. */
  return async function syncName(
    call: CallServer,
    project: ServerProject,
    item: ProjectItem,
    entry: ProjectEntry,
  ): Promise<boolean> {
    const isRenamed = takeName(project.name, item, entry)
    takeGroup(cleanGroup(project.folder), item, entry)
    const here = { name: item.name.normalize(), folder: item.group }
    const there = { name: project.name.normalize(), folder: cleanGroup(project.folder) }
    if (isDeepStrictEqual(here, there)) return isRenamed
    const difference = JSON.stringify([here, there])
    if (settledNames.get(project.id) === difference) return false

    const answer = await call('PATCH', pathTo('/api/projects/:id', { id: project.id }), here)
    if (answer.status !== 200) {
      if (answer.status >= 400 && answer.status < 500) settledNames.set(project.id, difference)
      return false
    }
    const saved = isRecord(answer.json.project) ? answer.json.project : {}
    const now = {
      name: (asString(saved.name) || here.name).normalize(),
      folder: typeof saved.folder === 'string' ? cleanGroup(saved.folder) : here.folder,
    }
    settledNames.set(project.id, JSON.stringify([here, now]))
    // Unless the server had a state that was not seen here yet.
    if (entry.at === project.updatedAt) {
      entry.at = updatedAtOf(answer) ?? entry.at
      project.updatedAt = entry.at ?? project.updatedAt
    }
    entry.group = here.folder
    entry.name = now.name
    return !isDeepStrictEqual(now, there)
  }
}

function takeName(serverName: string, item: ProjectItem, entry: ProjectEntry) {
  const [here, there] = [item.name, serverName].map(name => name.normalize())
  const isRenamedThereOnly = here !== there && entry.name === here
  if (isRenamedThereOnly) {
    const name = safeName(serverName)
    item.dir =
      renameFolder(item.dir, name) ?? renameFolder(item.dir, basename(freeDir(dirname(item.dir), name)))!
    item.name = basename(item.dir)
    entry.dir = item.dir
  }
  if (here === there) entry.name = there
  return isRenamedThereOnly
}

function takeGroup(serverGroup: string, item: ProjectItem, entry: ProjectEntry) {
  const isRegroupedThereOnly = item.group !== serverGroup && entry.group === item.group
  if (isRegroupedThereOnly) {
    item.meta = { ...item.meta, group: serverGroup }
    item.group = serverGroup
    writeMeta(item.dir, item.meta)
  }
  if (item.group === serverGroup) entry.group = serverGroup
}
