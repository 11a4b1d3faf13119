import { existsSync, mkdirSync, type Stats, statSync, unwatchFile, watchFile } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { BACKUPS, EFFECTS_DIR, FONTS_DIR } from './projectFolders'
import { type TreeWatcher, watchTree } from './watchTree'

export type RootListeners = {
  /** The root went away or came back, with everything in it. */
  onRoot: () => void
  /** Something changed that may concern the list of projects. */
  onProjects: () => void
  onProjectFiles: () => void
  /** The name is relative to the root; an empty one means that anything may have changed. */
  onEffects: (name: string) => void
}

const PROJECT_FILES_MS = 300
const PROJECTS_MS = 400
const ROOT_LOOK_MS = 2000

/** The one folder that holds all of the member's work, and what changes in it. */
export function createProjectsRoot(dataDir: string, videosDir: string, listeners: RootListeners) {
  const defaultRoot = () => join(videosDir, basename(dataDir))
  let root = defaultRoot()
  let watcher: TreeWatcher | null = null
  let isClosed = false
  let filesTimer: NodeJS.Timeout | null = null
  let projectsTimer: NodeJS.Timeout | null = null

  // A chosen folder is never made anew: it may lie on a disk that is away.
  function rootReady(): boolean {
    if (existsSync(root)) return true
    if (root !== defaultRoot()) return false
    mkdirSync(root, { recursive: true })
    return true
  }

  function onChange(name: string | null) {
    const parts = name?.split(/[\\/]/) ?? []
    const first = parts[0] ?? ''
    if (![BACKUPS, FONTS_DIR, EFFECTS_DIR].includes(first)) {
      filesTimer ??= setTimeout(() => {
        filesTimer = null
        listeners.onProjectFiles()
      }, PROJECT_FILES_MS)
    }
    if (parts.includes('output') || parts.includes('source')) return
    if (first === BACKUPS || first === FONTS_DIR) return
    if (first === EFFECTS_DIR) {
      listeners.onEffects(name ?? '')
      return
    }
    if (projectsTimer) clearTimeout(projectsTimer)
    projectsTimer = setTimeout(listeners.onProjects, PROJECTS_MS)
  }

  function unwatch() {
    watcher?.close()
    watcher = null
  }
  function watch() {
    if (isClosed) return
    watcher ??= watchTree(root, onChange, unwatch)
  }

  // A disk that is plugged in again tells nobody: its folder is looked at now and then.
  let seen = 0
  function onLook({ ino }: Stats) {
    if (ino === seen) return
    seen = ino // 0 while it is away
    unwatch()
    if (ino !== 0) watch()
    listeners.onRoot()
    listeners.onEffects('')
  }

  return {
    projectsRoot: () => root,
    defaultRoot,
    rootReady,
    setRoot(path: string | null) {
      unwatch()
      unwatchFile(root, onLook)
      root = path ? resolve(path) : defaultRoot()
      if (rootReady()) watch()
      seen = existsSync(root) ? statSync(root).ino : 0
      watchFile(root, { persistent: false, interval: ROOT_LOOK_MS }, onLook)
      listeners.onEffects('')
    },
    /** Watches again after an error. */
    watch,
    close() {
      isClosed = true
      unwatch()
      unwatchFile(root, onLook)
      if (filesTimer) clearTimeout(filesTimer)
      if (projectsTimer) clearTimeout(projectsTimer)
    },
  }
}
export type ProjectsRoot = ReturnType<typeof createProjectsRoot>
