import { existsSync, mkdirSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { asString, isNumber, isRecord } from '../../../shared/narrow'
import type { Hub, Project, ServerAnswer } from '../../bridge/contract'
import { isProjectId } from '../base/projectIds'
import type { CallServer } from '../base/serverCall'
import {
  breather,
  cleanGroup,
  hubAt,
  hubDir,
  isHub,
  leftovers,
  listDir,
  type ProjectItem,
  place,
  RESULT,
  readMeta,
  scan,
  writeMeta,
} from './projectFolders'
import { type ProjectEntry, type ProjectStore, readText } from './projectStore'
import type { ProjectsRoot } from './projectsRoot'
import { createResultSync, projectPath, type ServerProject, updatedAtOf } from './syncResults'

const REGISTER_AGAIN_MS = 10_000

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
  /** How long a folder that came from outside must rest before it is moved or read. */
  settleMs: number
}

/** Brings the folders under the projects root and the server's list of projects into step. */
export function createSync(deps: SyncDeps) {
  const { store, root, serial, onChange, trash } = deps
  const { entries, save } = store
  const { syncResult, push, pull } = createResultSync(store, deps.settleMs)
  let registerTimer: NodeJS.Timeout | null = null
  let settleTimer: NodeJS.Timeout | null = null
  let running: Promise<void> | null = null
  let isAskedAgain = false
  // Names that the server cleaned or refused. Sent again at every pass, they would never agree.
  const settledNames = new Map<string, string>()

  // Folders that the import brought in: they appeared complete.
  const whole = new Set<string>()

  function caller(): CallServer | null {
    const call = deps.call()
    return call && ((...request) => deps.atServer(call(...request)))
  }

  // Registration of imports

  /** Null when the server knows the project, else its refusal. Runs in the serial line. */
  async function registerNow(id: string): Promise<ServerAnswer | null> {
    const call = caller()
    const entry = entries.get(id)
    if (!call || !entry?.pending) return null
    const { name, fileName, fileSize, duration } = entry.pending
    const answer = await call('POST', '/api/projects', {
      id,
      hub: entry.hub,
      name: store.nameOfProject(id) || name,
      folder: entry.group ?? '',
      fileName,
      fileSize,
      duration,
    })
    if (answer.status !== 200) {
      if (answer.status === 0 || answer.status >= 500) registerLater()
      return answer
    }
    if (entries.get(id) !== entry) {
      await call('DELETE', projectPath(id)) // forgotten meanwhile
      return null
    }
    delete entry.pending
    entry.at = updatedAtOf(answer)
    save()
    onChange()
    return null
  }

  const pendingIds = () => [...entries].filter(([, entry]) => entry.pending).map(([id]) => id)

  function registerLater() {
    registerTimer ??= setTimeout(async () => {
      registerTimer = null
      for (const id of pendingIds()) {
        const refusal = await register(id).catch(() => null)
        if (refusal?.status === 0) return
      }
    }, REGISTER_AGAIN_MS)
    registerTimer.unref()
  }

  const register = async (id: string): Promise<ServerAnswer | null> =>
    entries.get(id)?.pending ? serial(() => registerNow(id)) : null

  // One pass

  /** Answers whether anything changed that the windows show. */
  async function pass(): Promise<boolean> {
    const call = caller()
    if (!call || !root.rootReady()) return false
    root.watch()
    const dir = root.projectsRoot()
    for (const id of pendingIds()) if ((await registerNow(id))?.status === 0) return findMoved()
    const answer = await call('GET', '/api/projects')
    if (answer.status !== 200 || !Array.isArray(answer.json.projects)) return findMoved()
    const listed = new Map(answer.json.projects.flatMap(projectOf).map(project => [project.id, project]))

    const hubs = [hubDir(dir, 'get'), hubDir(dir, 'add')]
    const isFirst = !hubs.every(existsSync)
    if (!root.rootReady()) return false // its disk may have gone while the server answered
    for (const hub of hubs) if (!existsSync(hub)) mkdirSync(hub)
    const { items, complete } = await scan(dir, store.metaOf)
    const { claimed, others } = claim(items)
    const fresh = others.filter(item => !item.meta.id || listed.has(item.meta.id)).filter(isSettled)

    let changed = false
    const left: string[] = []
    const put = (item: ProjectItem, hub: Hub) => {
      try {
        const folder = place(dir, item, hub)
        if (folder) left.push(folder)
      } catch {
        // it stays where it is until the next pass
      }
    }
    for (const [id, item] of claimed) {
      const project = listed.get(id)
      if (!project || (hubAt(dir, item.dir) !== project.hub && !isSettled(item))) continue
      put(item, project.hub)
      const entry = entries.get(id)
      if (entry?.dir !== item.dir) changed = true
      if (entry) entry.dir = item.dir
    }
    for (const item of fresh) put(item, hubAt(dir, item.dir) ?? item.meta.hub)
    for (const folder of await leftovers(dir, isFirst ? undefined : left)) await trash(folder).catch(() => {})

    // While a folder cannot be read, or the whole root has gone, what is missing here is not lost.
    const mayDrop = () => complete && root.rootReady()
    const pause = breather()
    for (const project of listed.values()) {
      const did = await syncProject(call, project, claimed.get(project.id), mayDrop).catch(() => false)
      changed ||= did
      await pause()
    }
    if (mayDrop()) {
      for (const [id, entry] of entries) {
        const isKept = listed.has(id) || !entry.dir || entry.pending || entry.own || entry.copying
        if (!isKept) entries.delete(id)
      }
    }
    for (const item of fresh) {
      const did = await adopt(call, item).catch(() => false)
      changed ||= did
    }
    save()
    return changed
  }

  // The folder where a project was seen last keeps it; a copy becomes a project of its own.
  function claim(items: ProjectItem[]) {
    const claimed = new Map<string, ProjectItem>()
    for (const item of items) {
      const id = item.meta.id
      if (id && entries.get(id)?.dir === item.dir) claimed.set(id, item)
    }
    const others = items.filter(item => {
      const id = item.meta.id
      if (!id || claimed.has(id)) return !id || claimed.get(id) !== item
      claimed.set(id, item)
      return false
    })
    return { claimed, others }
  }

  // Without the server, folders that the member renamed or moved are found again all the same.
  async function findMoved(): Promise<boolean> {
    const missing = [...entries].filter(([id, entry]) => entry.dir && !store.folderOf(id))
    if (missing.length === 0) return false
    const { claimed } = claim((await scan(root.projectsRoot(), store.metaOf)).items)
    const found = missing.filter(([id]) => claimed.has(id))
    for (const [id, entry] of found) entry.dir = claimed.get(id)?.dir
    save()
    return found.length > 0
  }

  // A folder that is still being copied in would be torn apart by a move, and read half.
  function isSettled(item: ProjectItem): boolean {
    if (whole.has(item.dir)) return true
    const source = join(item.dir, 'source')
    const files = listDir(source).map(name => join(source, name))
    const youngest = Math.max(
      ...[item.dir, source, ...files].map(path => statSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0),
    )
    if (Math.abs(Date.now() - youngest) >= deps.settleMs) return true
    settleTimer ??= setTimeout(() => {
      settleTimer = null
      void reconcile()
    }, deps.settleMs)
    settleTimer.unref()
    return false
  }

  async function syncProject(
    call: CallServer,
    project: ServerProject,
    item: ProjectItem | undefined,
    mayDrop: () => boolean,
  ): Promise<boolean> {
    const { id } = project
    let entry = entries.get(id)
    if (!item) {
      if (!entry || (entry.dir && existsSync(entry.dir))) return false
      if (!entry.dir && entry.path) {
        deps.makeFolder(id, project, entry.path)
        const made = entries.get(id)
        if (made?.dir) await pull(call, id, made, made.dir)
        return true
      }
      if (!mayDrop()) return false
      entries.delete(id)
      return true
    }

    const renamed = store.folderOf(id)
    if (renamed) Object.assign(item, { dir: renamed, name: basename(renamed) }) // since the scan
    if (!entry) {
      entry = { hub: project.hub }
      entries.set(id, entry)
    }
    entry.dir = item.dir
    delete entry.path
    const serverGroup = cleanGroup(project.folder)
    if (item.group !== serverGroup && entry.group === item.group) {
      // Regrouped on the server and not here.
      item.meta = { ...item.meta, group: serverGroup }
      item.group = serverGroup
      writeMeta(item.dir, item.meta)
    }
    if (item.group === serverGroup) entry.group = serverGroup
    const named = await sendName(call, project, item, entry)
    const synced = await syncResult(call, project, item.dir, entry)
    return named || synced
  }

  async function sendName(call: CallServer, project: ServerProject, item: ProjectItem, entry: ProjectEntry) {
    const here = { name: item.name.normalize(), folder: item.group }
    const there = { name: project.name.normalize(), folder: cleanGroup(project.folder) }
    if (isDeepStrictEqual(here, there)) return false
    const difference = JSON.stringify([here, there])
    if (settledNames.get(project.id) === difference) return false
    const answer = await call('PATCH', projectPath(project.id), here)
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
    return !isDeepStrictEqual(now, there)
  }

  // Folders that the member brought in

  async function adopt(call: CallServer, item: ProjectItem): Promise<boolean> {
    const { hub, video } = item.meta
    const file = video && join(item.dir, video)
    const size = file ? statSync(file, { throwIfNoEntry: false })?.size : undefined
    const facts = size === undefined ? null : await deps.probe(file!).catch(() => null)
    const answer = await call('POST', '/api/projects', {
      hub,
      name: item.name,
      folder: item.group,
      fileName: size === undefined ? null : basename(video!),
      fileSize: size ?? null,
      duration: facts?.duration ?? null,
    })
    const id = isRecord(answer.json.project) && answer.json.project.id
    if (answer.status !== 200 || !isProjectId(id)) return false
    try {
      writeMeta(item.dir, { ...(readMeta(item.dir) ?? item.meta), id })
    } catch {
      await call('DELETE', projectPath(id))
      return false
    }
    const entry: ProjectEntry = { dir: item.dir, hub, group: item.group, at: updatedAtOf(answer) }
    entries.set(id, entry)
    const text = readText(join(item.dir, RESULT))
    if (text !== null) await push(call, id, entry, text)
    return true
  }

  // Passes one after another

  async function passes() {
    do {
      const changed = await serial(() => {
        isAskedAgain = false
        return pass()
      }).catch(() => false)
      if (changed) onChange()
    } while (isAskedAgain)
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

  return {
    register,
    reconcile,
    findMoved,
    isWhole: (dir: string) => void whole.add(dir),
    close() {
      if (registerTimer) clearTimeout(registerTimer)
      if (settleTimer) clearTimeout(settleTimer)
    },
  }
}
export type Sync = ReturnType<typeof createSync>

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
      updatedAt: isNumber(updatedAt) ? updatedAt : 0,
    },
  ]
}
