import { existsSync } from 'node:fs'
import { IS_WINDOWS, MAX_NAME_BYTES } from '../../../shared/node/platform'
import type { Hub, Project } from '../../../shared/server/projects'
import type { LocalProjectFacts, RenameAnswer } from '../../bridge/projects'
import { breather } from '../base/breather'
import { clearParts } from '../base/hiddenParts'
import { merged } from '../base/merged'
import { orReport, report, reportUnless } from '../base/report'
import { safeName } from '../base/safeName'
import type { CallServer } from '../base/serverCall'
import { probe } from '../media/probe'
import { takeFrame } from '../media/stills'
import { createFolderLine } from './folderLine'
import { createForgetting } from './forgetProject'
import { createImport } from './importVideos'
import { tidyProject } from './projectFiles'
import { fontsRoot, writeMeta } from './projectFolders'
import { createProjectStore } from './projectStore'
import { createProjectsRoot } from './projectsRoot'
import { renameFolder } from './renameFolder'
import { createRootMoves } from './rootMoves'
import { createSync } from './syncProjects'

const POSTER_HEIGHT_PX = 720
const TELL_EVERY_MS = 300

export type ProjectsDeps = {
  /** The user-data folder. */
  dataDir: string
  /** The system's folder for videos, in which the default projects root lies. */
  videosDir: string
  trash: (path: string) => Promise<void>
  /** Writes the member's choice of a projects root to the preferences. */
  keepRoot: (path: string) => void
  /** How long a folder that came from outside must rest before it is moved or read. */
  settleMs?: number
}

/** The member's projects on this computer: their folders, what is known of them, and their way to the server. */
export function createProjects({ dataDir, videosDir, trash, keepRoot, settleMs = 2000 }: ProjectsDeps) {
  let call: CallServer | null = null
  let onProjectsChange = () => {}
  // An import changes several things one after the other, and the page reads everything anew each time.
  const onChange = merged(() => onProjectsChange(), TELL_EVERY_MS)
  let onProjectFiles = () => {}
  let onEffects = (_name: string) => {}
  let ownRow = (): Project | null => null

  const line = createFolderLine()
  const { serial } = line
  const store = createProjectStore(dataDir)
  const { entries, save, folderOf, videoPathOf } = store
  const root = createProjectsRoot(dataDir, videosDir, {
    onRoot() {
      rootMoves.recover(root.projectsRoot())
      onChange()
    },
    onProjects: () => void sync.reconcile(),
    onProjectFiles: () => onProjectFiles(),
    onEffects: name => onEffects(name),
  })
  const shared = { store, root, serial, trash, probe, call: () => call, onChange }
  const imports = createImport({
    ...shared,
    sync: () => sync,
    takePoster: (file, out) => takeFrame(file, 0, POSTER_HEIGHT_PX, out),
  })
  const forgetting = createForgetting({ ...shared, findMoved: () => sync.findMoved() })
  const sync = createSync({
    ...shared,
    finishForgetting: forgetting.finishForgetting,
    atServer: line.atServer,
    settleMs,
    makeFolder(id, { hub, name, folder }, video) {
      const dir = imports.makeFolder(id, hub, name, folder)
      entries.set(id, { dir, hub, group: folder, ...(existsSync(video) ? { copying: video } : {}) })
      void imports.copyIn(id)
    },
  })

  // Video sizes, which the page asks for with every list

  const unmeasurable = new Set<string>()
  let isMeasuring = false
  let isClosed = false
  async function measureVideos() {
    if (isMeasuring) return
    isMeasuring = true
    let isNew = false
    for (const [id, entry] of [...entries]) {
      if (isClosed) return
      const video = entry.size || unmeasurable.has(id) ? null : videoPathOf(id)
      if (!video) continue
      const { width, height } = await probe(video).catch(() => ({ width: 0, height: 0 })) // no video after all
      if (width && height) {
        entry.size = { width, height }
        isNew = true
      } else unmeasurable.add(id)
    }
    isMeasuring = false
    if (!isNew) return
    save()
    onChange()
  }

  const rootMoves = createRootMoves({ dataDir, store, root, serial, trash, keepRoot, noteMoved })

  /** A full disk does not undo the move: the next pass finds the folder by its id. */
  function noteMoved() {
    try {
      save()
    } catch (error) {
      report('Saving where projects are', error) // written with the next change
    }
  }

  async function renameProject(id: string, newName: string): Promise<RenameAnswer> {
    const name = newName.trim()
    if (!isProjectName(name)) return 'failed'
    const rename = (): RenameAnswer => {
      const entry = entries.get(id)
      const folder = folderOf(id)
      if (!entry || !folder) return 'failed'
      const named = renameFolder(folder, name)
      if (!named) return 'taken'
      if (named === folder) return 'ok'
      entry.dir = named
      noteMoved()
      return 'ok'
    }
    const answer = await line.slipIn(rename).catch(orReport<RenameAnswer>('Renaming a project', 'failed'))
    if (answer === 'ok') void sync.reconcile()
    return answer
  }

  async function tidyProjects() {
    clearParts(fontsRoot(root.projectsRoot()))
    const pause = breather()
    for (const { dir } of [...entries.values()]) {
      if (isClosed) return
      if (dir) {
        await tidyProject(dir).catch(error => reportUnless('gone', 'A project could not be tidied', error))
      }
      await pause()
    }
  }

  return {
    /** Called once at start. No pass runs yet: the first comes with the page's first list. */
    startFolders(callServer: CallServer, onChange: () => void, chosenRoot: string | null) {
      call = callServer
      onProjectsChange = onChange
      rootMoves.recover(chosenRoot ?? root.defaultRoot())
      root.setRoot(chosenRoot)
      imports.clearScraps()
      imports.resumeCopies()
      void tidyProjects()
    },
    /** Ends the watching and every timer. */
    close() {
      isClosed = true
      root.close()
      sync.close()
    },

    projectsRoot: root.projectsRoot,
    rootReady: root.rootReady,
    async moveRoot(picked: string) {
      const answer = await rootMoves.moveRoot(picked)
      if (answer === 'moved') void sync.reconcile()
      return answer
    },

    local: () => entries,
    folderOf,
    videoPathOf,
    workDir: store.workDir,
    hubOf: store.hubOf,
    nameOfProject: store.nameOfProject,
    outputDirOf: store.outputDirOf,
    taskOfProject: store.taskOfProject,
    setProjectTask: store.setProjectTask,
    syncedResult: store.syncedResult,
    localPaths(): LocalProjectFacts {
      void measureVideos()
      return store.facts(ownRow)
    },

    register: sync.register,
    reconcile: sync.reconcile,
    importPaths: imports.importPaths,
    addFolder: imports.addFolder,
    renameProject,
    forget: forgetting.forget,
    beforeForgetting: forgetting.beforeForgetting,
    serial,

    // The tutorial's project

    placeOwn(id: string, dir: string, hub: Hub, video: string, size: { width: number; height: number }) {
      writeMeta(dir, { id, hub, video, group: '' })
      entries.set(id, { dir, hub, size, own: true })
      save()
      onChange()
    },
    projectChanged: onChange,
    setOwnRow(row: () => Project | null) {
      ownRow = row
    },

    onProjectFilesChange(listener: () => void) {
      onProjectFiles = listener
    },
    /** The name is relative to the projects root; an empty one means that anything may have changed. */
    onEffectsChange(listener: (name: string) => void) {
      onEffects = listener
    },
  }
}
export type Projects = ReturnType<typeof createProjects>

// Windows' rules on every system: projects travel.
function isProjectName(name: string): boolean {
  if (name === '' || name.length > 120 || name.startsWith('.') || name.endsWith('.')) return false
  if (Buffer.byteLength(name) > MAX_NAME_BYTES) return false
  // biome-ignore lint/suspicious/noControlCharactersInRegex: no file name may hold them
  if (/[<>:"/\\|?*\u0000-\u001f]/.test(name)) return false
  return !IS_WINDOWS || safeName(name) === name
}
