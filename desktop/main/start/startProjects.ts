import type { FinderRuns } from '../finder/finderRuns'
import { createPlayerCopies, type PlayerCopies } from '../media/playerCopies'
import { probe } from '../media/probe'
import { takeFrame } from '../media/stills'
import { createProjects } from '../projects/createProjects'
import { mediaFile } from '../projects/projectFiles'
import { projectFileHandlers, projectHandlers } from '../projects/projectHandlers'
import type { FrameSource } from './keptFrames'
import { createKeptFrames } from './keptFrames'
import type { RySources } from './ryScheme'
import type { Services } from './services'
import type { Jobs } from './startJobs'

export function startProjects({ shell, userDataDir, preferences, client }: Services, { queue }: Jobs) {
  const { push } = shell.bridge
  const projects = createProjects({
    dataDir: userDataDir,
    videosDir: shell.folder('videos'),
    trash: shell.files.trash,
    keepRoot: projectsRoot => preferences.change({ projectsRoot }),
  })
  projects.beforeForgetting(queue.dropProject)
  projects.onProjectFilesChange(() => push('projectFilesChanged', undefined))
  projects.startFolders(
    client.callServer,
    () => push('projectsChanged', undefined),
    preferences.current().projectsRoot,
  )
  shell.lifeCycle.onQuit(projects.close)
  return projects
}
export type Projects = ReturnType<typeof startProjects>

export function startPlayerCopies({ shell }: Services, projects: Projects, runs: FinderRuns) {
  const copies = createPlayerCopies({
    ...projects,
    isSearched: runs.isRunning,
    tell: (project, video) => shell.bridge.push('playableVideoChanged', { project, video }),
  })
  projects.beforeForgetting(copies.stop)
  return copies
}

export function projectAnswers({ shell }: Services, projects: Projects, copies: PlayerCopies) {
  return {
    ...projectHandlers({
      projects,
      files: shell.files,
      pickFolder: async (page, startDir) => {
        const window = shell.windows.ofPage(page)
        const [folder] = await shell.dialogs.open({ window, kinds: 'folders', many: false, startDir })
        return folder
      },
      copies,
    }),
    ...projectFileHandlers(projects.folderOf, shell.files),
  }
}

/** What the ry scheme reads of the projects. */
export function projectSources(
  { workDir, videoPathOf, folderOf }: Projects,
  { dropOutdated }: PlayerCopies,
): Partial<RySources> {
  const frames: FrameSource = {
    workDir,
    videoPathOf,
    videoSeconds: async video => (await probe(video)).duration,
    dropOutdated,
    takeFrame,
  }
  return {
    workDir,
    videoPathOf,
    keptFrame: createKeptFrames(frames),
    projectFile(id, path) {
      const folder = folderOf(id)
      return folder ? mediaFile(folder, path) : null
    },
  }
}
