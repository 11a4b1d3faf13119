// The open project's part of the window's bar: its name, its menu and the choice of view.

import { useEffect, useRef } from 'react'
import { toast } from 'sonner'
import { HOWTO } from '../../../../shared/projectIds'
import type { Project } from '../../../../shared/server/projects'
import { RenameField } from '../components/ui/renameField'
import { Segmented } from '../components/ui/segmented'
import { HowtoHeader } from '../guides/HowtoScreens'
import { getState, setState, useStore } from '../state/appState'
import { bridge } from '../state/bridge'
import { projectItem, useProjectLocal } from '../state/projects'
import { useStrings } from '../words/useStrings'
import { reloadProjects } from './list/loadProjects'
import { ProjectMenu } from './list/ProjectMenu'
import { useOpenProject } from './ProjectPage'

const VIEWS = ['editor', 'doc'] as const

/**
 * With no open project this part of the bar stays empty. The project whose id is HOWTO is handed
 * to a header of its own, so the renaming and the view choice below never deal with it.
 */
export function ProjectHeader() {
  const project = useOpenProject()
  if (!project) return null
  return project.id === HOWTO ? <HowtoHeader /> : <Header project={project} />
}

function Header({ project }: { project: Project }) {
  const t = useStrings()
  const view = useStore(state => state.projectView)
  // The shared state holds the id of the project being renamed, not a plain yes or no, so the
  // title gives way to the field only in the header of that very project.
  const renaming = useStore(state => state.renamingProject === project.id)
  const { dir } = useProjectLocal(project.id)
  return (
    <div {...projectItem(project, dir)} className="flex min-w-0 items-center gap-1">
      {renaming ? (
        <ProjectName key={project.id} project={project} />
      ) : (
        <h1 data-ui-id="project-title" title={project.name} className="truncate font-semibold">
          {project.name}
        </h1>
      )}
      <ProjectMenu project={project} uiId="title-more" align="start" />
      <Segmented
        value={view}
        options={VIEWS.map(id => ({ id, label: t.projectViews[id], uiId: `project-view-${id}` }))}
        onChange={projectView => setState({ projectView })}
        label={t.projectViewsLabel}
        uiId="project-views"
        size="sm"
        className="ml-1 shrink-0 flex-nowrap"
      />
    </div>
  )
}

export function ProjectName({ project }: { project: Project }) {
  const t = useStrings()
  // Whether the field is mounted right now. It is a ref because the microtask below must read the
  // newest value, not the one of an old render.
  const shown = useRef(false)

  useEffect(() => {
    shown.current = true
    return () => {
      shown.current = false
      // Another page took the field away before the member settled on a name.
      queueMicrotask(() => {
        // The check waits for a microtask because React may run the cleanup and mount the effect
        // again at once; the flag is then true again and the renaming goes on. The id is compared
        // so that a renaming of another project, begun meanwhile, is not ended.
        if (!shown.current && getState().renamingProject === project.id) setState({ renamingProject: null })
      })
    }
  }, [project.id])

  // The field closes before the core has answered, so the old name shows until the projects are
  // read again.
  async function settle(name: string | null) {
    setState({ renamingProject: null })
    // Null, blank and unchanged names end the renaming without a call. For a project "Trip", the
    // text " Trip " counts as unchanged.
    if (!name?.trim() || name.trim() === project.name) return
    // A call that rejects becomes the answer 'failed' and so ends in the same message as other
    // refusals; only 'taken' has words of its own.
    const answer = await bridge()
      .renameProject(project.id, name)
      .catch(() => 'failed' as const)
    if (answer === 'ok') void reloadProjects()
    else toast.error(answer === 'taken' ? t.folderFailed.taken : t.folderFailed.rename)
  }

  return (
    <RenameField
      text={project.name}
      label={t.folder.rename}
      uiId="project-title-input"
      className="h-7 w-56 px-2 font-semibold"
      onDone={name => void settle(name)}
    />
  )
}
