/*
 * Draws the menu of actions on one project: look again, run again, rename, show in the file
 * manager, remove. The outer component owns the menu and its closing, while the inner one reads
 * the project's state from the stores and decides which entries appear or are disabled. Renaming
 * spans both: the entry only leaves a mark, and the closing menu acts on it. The other entries
 * start their work directly when chosen.
 */
import { Captions, Folder, Pencil, RotateCw, ScanSearch, Trash2 } from 'lucide-react'
import { useRef } from 'react'
import { toast } from 'sonner'
import type { Project } from '../../../../../shared/server/projects'
import { storedAi } from '../../ai/chatAi'
import { MoreTrigger } from '../../components/MoreTrigger'
import { openOutside } from '../../components/openOutside'
import { confirmAsk } from '../../components/ui/confirm'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
} from '../../components/ui/dropdownMenu'
import { openProject, setState } from '../../state/appState'
import { bridge } from '../../state/bridge'
import { setAgain, useProjectLocal } from '../../state/projects'
import { makeTasksOf } from '../../tasks/estimate'
import { isActive, useExports } from '../../tasks/exports'
import { TaskIdItem } from '../../tasks/TaskIdItem'
import { useFailureOf } from '../../words/useStrings'
import { removeProject, runProject } from './finderCalls'
import { useProjectStrings } from './runFailure'
import { runWithSubtitles } from './runWithSubtitles'

export function ProjectMenu(props: {
  project: Project
  uiId?: string
  className?: string
  align?: 'start' | 'end'
}) {
  const { project, uiId = 'project-more', className, align = 'end' } = props
  // A ref and not state: the mark must outlive the choice until the menu closes, and nothing drawn
  // depends on it.
  const renames = useRef(false)
  return (
    <DropdownMenu>
      <MoreTrigger uiId={uiId} className={className} />
      <DropdownMenuContent
        align={align}
        className="min-w-48"
        onCloseAutoFocus={event => {
          // An open menu takes the focus back from everything, so the field for the new name comes after it.
          if (!renames.current) return
          // Cleared at once, or the next closing without a choice would start renaming again.
          renames.current = false
          // Keeps the focus from going back to the menu's trigger, which would take it from the
          // name field.
          event.preventDefault()
          setState({ tab: 'project', project: project.id, renamingProject: project.id })
        }}
      >
        <Items
          project={project}
          uiId={uiId}
          onRename={() => {
            renames.current = true
          }}
        />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

function Items({ project, uiId, onRename }: { project: Project; uiId: string; onRename: () => void }) {
  const t = useProjectStrings(project)
  const failureOf = useFailureOf()
  const { id, hub, name, status } = project
  // Without local facts the project counts as not here: renaming and showing the folder are
  // disabled, and the entries for another run are left out.
  const { here = false, step, task } = useProjectLocal(id)
  const isMaking = [...makeTasksOf(useExports(), id).values()].some(isActive)
  // Work shows in three places. A project whose status is 'done' still counts as working while a
  // step such as 'scan' runs on this computer or one of its exports is active.
  const working = step !== undefined || status === 'running' || isMaking

  async function remove() {
    const confirmed = await confirmAsk({
      title: t.confirmRemoveProjectTitle(name),
      body: t.confirmRemoveProject,
      ok: t.confirmRemove,
      uiId: 'project-confirm-remove',
    })
    if (!confirmed) return
    try {
      // Throws when the server refuses, before anything is cleared. On success it also leaves the
      // open project and reloads the list, so nothing is left to do here.
      await removeProject(project)
    } catch (error) {
      toast.error(failureOf(error, t.removeFailed))
    }
  }

  return (
    <>
      {hub === 'get' && here && !working && task && (
        <DropdownMenuItem
          data-ui-id={`${uiId}-again`}
          onSelect={() => {
            // Marked before opening, so that the choice is already set when the project comes up.
            setAgain(id, 'select')
            openProject(id)
          }}
        >
          <ScanSearch />
          {t.seg.again}
        </DropdownMenuItem>
      )}
      {hub === 'add' && here && status === 'done' && !step && (
        <>
          <DropdownMenuItem onSelect={() => void runProject(id, undefined, storedAi('add'))}>
            <RotateCw />
            {t.rerun}
          </DropdownMenuItem>
          <DropdownMenuItem
            data-ui-id={`${uiId}-subtitles`}
            onSelect={() => void runWithSubtitles(id, storedAi('add'), t)}
          >
            <Captions />
            {t.srt.again}
          </DropdownMenuItem>
        </>
      )}
      <DropdownMenuItem data-ui-id={`${uiId}-rename`} disabled={!here} onSelect={onRename}>
        <Pencil />
        {t.folder.rename}
      </DropdownMenuItem>
      <DropdownMenuItem
        data-ui-id={`${uiId}-finder`}
        disabled={!here}
        onSelect={() => void openOutside(bridge().revealProject(id))}
      >
        <Folder />
        {t.showInFinder}
      </DropdownMenuItem>
      {task && <TaskIdItem id={task} />}
      <DropdownMenuSeparator />
      <DropdownMenuItem variant="destructive" data-ui-id={`${uiId}-remove`} onSelect={remove}>
        <Trash2 />
        {t.remove}
      </DropdownMenuItem>
    </>
  )
}
