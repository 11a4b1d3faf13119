// Tells the member when long work ends while they look at something else.

import { useEffect, useRef } from 'react'
import { toast } from 'sonner'
import { projectOfTarget } from '../../../../shared/projectIds'
import type { ExportTask } from '../../../bridge/exports'
import { openOutside } from '../components/openOutside'
import { loadGallery } from '../gallery/store'
import { openProject } from '../state/appState'
import { bridge } from '../state/bridge'
import { ended, useProjects } from '../state/projects'
import { exportErrorText } from '../tasks/errorWords'
import { isActive } from '../tasks/exports'
import type { Strings } from '../words/tables'
import { useStrings } from '../words/useStrings'
import { nameOf, skippedText, taskErrorText } from './taskWords'

/** Only of tasks that were seen at work: what ended before the window opened is no news. */
export function useEndToasts(tasks: readonly ExportTask[]) {
  const t = useStrings()
  // A ref, because noting a task must not redraw, and the set has to last from one render to the
  // next.
  const working = useRef(new Set<string>())
  useEffect(() => {
    for (const task of tasks) {
      // The delete is true only if the task was seen active before, and it forgets the task in the
      // same step. So an end is told once, even when the effect runs again for new strings, and a
      // task that becomes active again can be told again.
      if (isActive(task)) working.current.add(task.id)
      else if (working.current.delete(task.id)) tellEnd(t, task, tasks)
    }
  }, [tasks, t])
}

function tellEnd(t: Strings, task: ExportTask, tasks: readonly ExportTask[]) {
  const { kind, state, target, path } = task
  const name = nameOf(t, task)
  // A make raises no toast here. Its project is marked as ended once no other make of it is
  // active: of three, the first two end quietly and the last one reports.
  if (kind === 'effect-make') {
    const project = projectOfTarget(target)
    const others = tasks.some(
      other => other.kind === kind && isActive(other) && projectOfTarget(other.target) === project,
    )
    if (project && !others) ended(project)
    return
  }
  if (kind === 'effect-upload') {
    // The gallery is loaded again however the upload ended; only success and failure have words.
    void loadGallery()
    if (state === 'done') toast.success(t.gallery.uploaded(name))
    if (state === 'failed') toast.error(t.exports.uploadFailedToast(name, taskErrorText(t, task)))
    return
  }
  // Stopped and interrupted tasks pass both tests and stay silent.
  if (state === 'failed') toast.error(t.exports.failedToast(name, exportErrorText(t, task.error)))
  if (state === 'done')
    toast.success(t.exports.doneToast(name), {
      description: skippedText(t, task) || undefined,
      action: path
        ? { label: t.showInFinder, onClick: () => void openOutside(bridge().showFile(path)) }
        : undefined,
    })
}

/** One for each project whose work ended unseen, until the project is looked at. */
export function useProjectToasts() {
  const t = useStrings()
  const { unseen, projects } = useProjects()
  const told = useRef(new Set<string>())
  useEffect(() => {
    // Projects that were looked at lose their toast. Forgetting the id also lets the next unseen
    // end be told.
    for (const id of told.current) {
      if (unseen[id]) continue
      told.current.delete(id)
      toast.dismiss(`project-${id}`)
    }
    for (const { id, name } of projects) {
      // The ids already told keep a toast from coming back each time the projects change.
      if (!unseen[id] || told.current.has(id)) continue
      told.current.add(id)
      toast(t.ended.toast(name), {
        id: `project-${id}`,
        action: { label: t.ended.open, onClick: () => openProject(id) },
      })
    }
  }, [unseen, projects, t])
}
