import { existsSync, mkdirSync } from 'node:fs'
import { basename } from 'node:path'
import { asString, isNumber, isRecord } from '../../../shared/narrow'
import { isProjectId } from '../../../shared/projectIds'
import type { Hub, Project } from '../../../shared/server/projects'
import { breather } from '../base/breather'
import { orReport, report } from '../base/report'
import type { CallServer, SendRequest } from '../base/serverCall'
import { createAdoption } from './adoptFolder'
import { claimFolders } from './claimFolders'
import { hubAt, hubDir, isHub, leftovers, type ProjectItem, place, scan } from './projectFolders'
import type { ProjectEntry, ProjectStore } from './projectStore'
import type { ProjectsRoot } from './projectsRoot'
import { createRegistration } from './registerImports'
import { createSettling } from './settledFolders'
import { createNameSync } from './syncNames'
import { createResultSync, type ServerProject } from './syncResults'

export type SyncDeps = {
  store: ProjectStore
  root: ProjectsRoot
  serial: <T>(work: () => Promise<T>) => Promise<T>
  call: () => CallServer | null
  /** Lets short work on the folders in while the answer is awaited. */
  atServer: <T>(answer: Promise<T>) => Promise<T>
  /** Tells the windows. */
  onChange: () => void
  trash: (path: string) => Promise<void>
  probe: (file: string) => Promise<{ duration: number }>
  /** Makes the folder of a project that an older version kept without one. */
  makeFolder: (id: string, project: ServerProject, video: string) => void
  /** Ends the deletions that were cut short, by the projects that the server still lists. */
  finishForgetting: (listed: ReadonlyMap<string, unknown>) => Promise<boolean>
  /** How long a folder that came from outside must rest before it is moved or read. */
  settleMs: number
}

type Listed = ReadonlyMap<string, ServerProject>

/** Brings the folders under the projects root and the server's list of projects into step. */
export function createSync(deps: SyncDeps) {
  const { store, root, serial, onChange, trash } = deps
  const { entries, save } = store
  const { syncResult, push, pull } = createResultSync(store, deps.settleMs)
  const syncName = createNameSync()
  const registration = createRegistration({ store, serial, call: caller, onChange })
  const adoption = createAdoption({ store, probe: deps.probe, push })
  const settling = createSettling(deps.settleMs, () => void reconcile())
  let running: Promise<void> | null = null
  let isAskedAgain = false

  function caller(): CallServer | null {
    const call = deps.call() as SendRequest | null
    if (!call) return null
    const atServer: SendRequest = (...request) => deps.atServer(call(...request))
    return atServer
  }

  /** Runs a pass soon. Any number of requests during a pass bring exactly one more. */
  function reconcile(): Promise<void> {
    if (!deps.call()) return Promise.resolve()
    if (running) isAskedAgain = true
    running ??= passes().finally(() => {
      running = null
    })
    return running
  }

  async function passes() {
    do {
      const passed = serial(() => {
        isAskedAgain = false
        return pass()
      })
      if (await passed.catch(orReport('Syncing the projects', false))) onChange()
    } while (isAskedAgain)
  }

  /** Answers whether anything changed that the windows show. */
  async function pass(): Promise<boolean> {
    const call = caller()
    if (!call || !root.rootReady()) return false
    root.watch()
    const listed = (await registration.registerPending()) ? await listProjects(call) : null
    if (!listed) return findMoved()
    if (!root.rootReady()) return false // its disk may have gone while the server answered

    const isDeleted = await deps.finishForgetting(listed)
    const dir = root.projectsRoot()
    const isFirst = makeHubs(dir)
    const { items, complete } = await scan(dir, store.metaOf)
    const { claimed, others } = claimFolders(items, lastDirOf)
    // What names a project that the server no longer lists stays as it is.
    const isOwnOrListed = ({ meta }: ProjectItem) => !meta.id || listed.has(meta.id)
    const fresh: ProjectItem[] = []
    for (const item of others.filter(isOwnOrListed)) if (await settling.isSettled(item)) fresh.push(item)

    const { left, isMoved } = await bringIntoHubs(dir, listed, claimed, fresh)
    await clearLeftovers(dir, isFirst ? undefined : left)
    // While a folder cannot be read, or the whole root has gone, what is missing here is not lost.
    const mayDrop = () => complete && root.rootReady()
    const isSynced = await syncListed(call, listed, claimed, mayDrop)
    if (mayDrop()) dropUnlisted(listed)
    const isAdopted = await adoptAll(call, fresh)
    save()
    return isDeleted || isMoved || isSynced || isAdopted
  }

  const lastDirOf = (id: string) => entries.get(id)?.dir

  // Without the server, folders that the member renamed or moved are found again all the same.
  async function findMoved(): Promise<boolean> {
    const missing = [...entries].filter(([id, entry]) => entry.dir && !store.folderOf(id))
    if (missing.length === 0) return false
    const { claimed } = claimFolders((await scan(root.projectsRoot(), store.metaOf)).items, lastDirOf)
    const found = missing.filter(([id]) => claimed.has(id))
    for (const [id, entry] of found) entry.dir = claimed.get(id)?.dir
    save()
    return found.length > 0
  }

  /** Answers the folders that something left, and whether a known project lies elsewhere than before. */
  async function bringIntoHubs(
    dir: string,
    listed: Listed,
    claimed: ReadonlyMap<string, ProjectItem>,
    fresh: readonly ProjectItem[],
  ) {
    const left: string[] = []
    let isMoved = false
    function bring(item: ProjectItem, hub: Hub) {
      try {
        const folder = place(dir, item, hub)
        if (folder) left.push(folder)
      } catch (error) {
        report('Moving a project into its hub', error) // it stays where it is until the next pass
      }
    }
    for (const [id, item] of claimed) {
      const hub = listed.get(id)?.hub
      if (!hub || (hubAt(dir, item.dir) !== hub && !(await settling.isSettled(item)))) continue
      bring(item, hub)
      const entry = entries.get(id)
      if (entry?.dir !== item.dir) isMoved = true
      if (entry) entry.dir = item.dir
    }
    for (const item of fresh) bring(item, hubAt(dir, item.dir) ?? item.meta.hub)
    return { left, isMoved }
  }

  async function clearLeftovers(dir: string, left: string[] | undefined) {
    for (const folder of await leftovers(dir, left))
      await trash(folder).catch(error => report('Clearing away an empty folder', error))
  }

  async function syncListed(
    call: CallServer,
    listed: Listed,
    claimed: ReadonlyMap<string, ProjectItem>,
    mayDrop: () => boolean,
  ): Promise<boolean> {
    let isChanged = false
    const pause = breather()
    for (const project of listed.values()) {
      const item = claimed.get(project.id)
      const synced = item ? syncFolder(call, project, item) : syncMissing(call, project, mayDrop)
      // One project's trouble must not keep the others from being synced, nor one pass the next.
      if (await synced.catch(orReport('Syncing a project', false))) isChanged = true
      await pause()
    }
    return isChanged
  }

  async function syncFolder(call: CallServer, project: ServerProject, item: ProjectItem): Promise<boolean> {
    const { id, hub } = project
    const renamed = store.folderOf(id)
    if (renamed) Object.assign(item, { dir: renamed, name: basename(renamed) }) // since the scan
    const entry: ProjectEntry = entries.get(id) ?? { hub }
    entries.set(id, entry)
    entry.dir = item.dir
    delete entry.path
    delete entry.adopting
    // Its folder came without the video, which is there by now.
    if (project.fileName === null && store.videoPathOf(id) && (await settling.isSettled(item)))
      await adoption.sendFacts(call, id, item)
    const isNamed = await syncName(call, project, item, entry)
    const isSynced = await syncResult(call, project, item.dir, entry)
    return isNamed || isSynced
  }

  /** For a project that the scan did not find: it may be another computer's, be new, or have lost its folder. */
  async function syncMissing(call: CallServer, project: ServerProject, mayDrop: () => boolean) {
    const { id } = project
    const entry = entries.get(id)
    if (!entry || entry.leaving || (entry.dir && existsSync(entry.dir))) return false
    if (!entry.dir && entry.path) {
      deps.makeFolder(id, project, entry.path)
      const made = entries.get(id)
      if (made?.dir) await pull(call, id, made, made.dir)
      return true
    }
    return mayDrop() && entries.delete(id)
  }

  function dropUnlisted(listed: Listed) {
    for (const [id, entry] of entries) {
      const { dir, pending, own, copying, leaving } = entry
      const isKept = listed.has(id) || !dir || pending || own || copying || leaving
      if (!isKept) entries.delete(id)
    }
  }

  async function adoptAll(call: CallServer, fresh: readonly ProjectItem[]): Promise<boolean> {
    let isChanged = false
    for (const item of fresh)
      if (await adoption.adopt(call, item).catch(orReport('Taking in a project folder', false)))
        isChanged = true
    return isChanged
  }

  return {
    register: registration.register,
    reconcile,
    findMoved,
    isWhole: settling.isWhole,
    close() {
      registration.close()
      settling.close()
    },
  }
}
export type Sync = ReturnType<typeof createSync>

/** Null when the server cannot say. */
async function listProjects(call: CallServer): Promise<Listed | null> {
  const { status, json } = await call('GET', '/api/projects')
  if (status !== 200 || !Array.isArray(json.projects)) return null
  return new Map(json.projects.flatMap(projectOf).map(project => [project.id, project]))
}

function projectOf(row: unknown): ServerProject[] {
  if (!isRecord(row) || !isProjectId(row.id) || !isHub(row.hub)) return []
  const { id, hub, updatedAt } = row
  const status = asString(row.status) as Project['status']
  return [
    {
      id,
      hub,
      status,
      name: asString(row.name),
      folder: asString(row.folder),
      fileName: asString(row.fileName) || null,
      updatedAt: isNumber(updatedAt) ? updatedAt : 0,
    },
  ]
}

/** Answers whether a hub's folder was missing, as at the first start. */
function makeHubs(root: string): boolean {
  const missing = [hubDir(root, 'get'), hubDir(root, 'add')].filter(hub => !existsSync(hub))
  for (const hub of missing) mkdirSync(hub)
  return missing.length > 0
}
