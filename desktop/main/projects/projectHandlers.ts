/*
 * Answers what a page asks about projects and the files in them. The handlers check the values
 * that the page sends, turn a project id into a folder or video, and hand the work to the projects
 * object, the file functions or the shell's file door. Where an id or folder fails, the page
 * mostly gets a plain answer such as null, false or 'failed' instead of an error. Whether a path
 * stays inside the project is decided by the file functions, not here.
 */
import { isProjectId } from '../../../shared/projectIds'
import type { Handlers, PageId } from '../../bridge/contract'
import type { FileDoor } from '../../shell/shell'
import { badRequest, isSavableText } from '../base/pageArguments'
import { orReport, report } from '../base/report'
import type { PlayerCopies } from '../media/playerCopies'
import { videoMeta } from '../media/probe'
import type { Projects } from './createProjects'
import {
  addFiles,
  changeable,
  duplicateFile,
  inside,
  listFiles,
  openable,
  readDoc,
  readTextFile,
  renameFile,
  writeDoc,
  writeTextFile,
} from './projectFiles'
import { keepUnsentChoices, readUnsentChoices } from './unsentChoices'

/**
 * Of 250 files added in one call, the first 200 are passed on, in their order.
 */
const MOST_ADDED = 200

export type ProjectHandlerDeps = {
  projects: Projects
  files: FileDoor
  /** Over the window of the asking page; none when the member cancelled. */
  pickFolder: (page: PageId, startDir: string) => Promise<string | undefined>
  copies: PlayerCopies
}

export function projectHandlers(deps: ProjectHandlerDeps) {
  const { projects, files, copies } = deps
  return {
    localProjects: () => projects.localPaths(),
    importVideos(_page, hub, paths, pictures) {
      // One entry that is no string refuses the whole list, so nothing of it is imported.
      const isList = Array.isArray(paths) && paths.every(path => typeof path === 'string')
      if (!isList) return { added: [], skipped: [] }
      // Everything but 'add' counts as 'get', and pictures come along only for a real true.
      return projects.importPaths(hub === 'add' ? 'add' : 'get', paths, pictures === true)
    },
    videoFacts(_page, id) {
      const video = isProjectId(id) ? projects.videoPathOf(id) : null
      return video ? videoMeta(video).catch(() => null) : null // no video after all
    },
    playableVideo: (_page, id, fails) =>
      isProjectId(id) ? copies.playable(id, { fails: fails === true }) : null,
    syncedResult: (_page, id) => (isProjectId(id) ? projects.syncedResult(id) : null),
    unsentChoices: (_page, id) => (isProjectId(id) ? readUnsentChoices(projects.workDir(id)) : null),
    keepUnsentChoices(_page, id, choices) {
      if (isProjectId(id)) keepUnsentChoices(projects.workDir(id), choices)
    },
    forget: (_page, id) => (isProjectId(id) ? projects.forget(id) : badRequest()),
    renameProject: (_page, id, name) =>
      isProjectId(id) && typeof name === 'string' ? projects.renameProject(id, name) : 'failed',
    revealProject(_page, id) {
      const folder = isProjectId(id) && projects.folderOf(id)
      return folder ? files.open(folder) : false
    },
    projectsRoot: () => projects.projectsRoot(),
    isRootAway: () => !projects.rootReady(),
    openProjectsRoot: () => files.open(projects.projectsRoot()),
    async moveProjectsRoot(page) {
      const picked = await deps.pickFolder(page, projects.projectsRoot())
      if (!picked) return { ok: false, reason: 'cancelled', path: projects.projectsRoot() }
      const answer = await projects.moveRoot(picked)
      // Asked again after the move, so that the answer names the root that holds now, whether the
      // move succeeded or not.
      const path = projects.projectsRoot()
      return answer === 'moved' ? { ok: true, path } : { ok: false, reason: answer, path }
    },
  } satisfies Partial<Handlers>
}

export function projectFileHandlers(folderOf: (id: string) => string | null, files: FileDoor) {
  // The one place where these handlers check an id; null for a bad id or a project without a
  // folder ends each of them early.
  const folderHere = (id: unknown) => (isProjectId(id) ? folderOf(id) : null)
  return {
    projectDoc(_page, id) {
      const folder = folderHere(id)
      return folder && readDoc(folder)
    },
    saveProjectDoc(_page, id, text) {
      const folder = folderHere(id)
      return folder !== null && isSavableText(text) && writeDoc(folder, text)
    },
    projectFiles(_page, id) {
      const folder = folderHere(id)
      return folder ? listFiles(folder) : null
    },
    projectFileText(_page, id, path) {
      const folder = folderHere(id)
      return folder && readTextFile(folder, path)
    },
    saveProjectFile(_page, id, path, text) {
      const folder = folderHere(id)
      return folder !== null && isSavableText(text) && writeTextFile(folder, path, text)
    },
    addProjectFiles(_page, id, into, added) {
      const folder = folderHere(id)
      return folder && Array.isArray(added) ? addFiles(folder, into, added.slice(0, MOST_ADDED)) : []
    },
    async duplicateProjectFile(_page, id, path, name) {
      const folder = folderHere(id)
      // duplicateFile answers false for a refused path or name but rejects when the copying itself
      // fails; that is reported and becomes false too.
      return folder !== null && duplicateFile(folder, path, name).catch(orReport('Duplicating a file', false))
    },
    renameProjectFile(_page, id, path, name) {
      const folder = folderHere(id)
      try {
        // renameFile works synchronously and throws when the disk refuses, hence the try. Its own
        // 'taken' passes through to the page.
        return folder ? renameFile(folder, path, name) : 'failed'
      } catch (error) {
        report('Renaming a file', error)
        return 'failed'
      }
    },
    async trashProjectFile(_page, id, path) {
      const folder = folderHere(id)
      // `changeable` is stricter than `inside`: the project's records, its `source` folder and its
      // document can't be put in the trash.
      const file = folder && changeable(folder, path)
      if (!file) return false
      return files.trash(file).then(
        () => true,
        () => false,
      )
    },
    async openProjectFile(_page, id, path, how) {
      const folder = folderHere(id)
      if (!folder) return false
      // The empty path means the project folder itself. This has to come before `inside`, which
      // refuses an empty path.
      if (path === '') return files.open(folder)
      // `inside` is enough here, as opening or showing is also allowed for locked items.
      const file = inside(folder, path)
      if (!file) return false
      // With 'open', `notes.txt` opens in its application, while `run.sh`, or a file without an
      // extension, is only shown in its folder.
      if (how === 'open' && openable(file)) return files.open(file)
      await files.reveal(file)
      return true
    },
  } satisfies Partial<Handlers>
}
