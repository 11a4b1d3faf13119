/*
 * Says for each style of a project what is being made for it, from the export tasks on this
 * computer and the runs of the server. useMakes listens to both and hands them to makesOf, which
 * works on plain values, and keeps the outcome until one of them changes.
 */
import { useMemo } from 'react'
import type { TaskRun } from '../../../../../shared/server/work'
import type { ExportTask } from '../../../../bridge/exports'
import { makeTasksOf } from '../../tasks/estimate'
import { isActive, useExports } from '../../tasks/exports'
import { useTaskRuns } from '../../tasks/taskRuns'
import { goesOn } from '../list/makeEffects'
import type { StyleView } from './resultModel'

export type MakeState = {
  /** Null when no task matters to the style any more. */
  task: ExportTask | null
  /** The server's agent is making it in the project's chat. */
  inChat: boolean
}
export type Makes = {
  /** By style, also those that matter no more. */
  tasks: ReadonlyMap<string, ExportTask>
  of: (view: Pick<StyleView, 'style' | 'linked'>) => MakeState
}

type MakeRun = Pick<TaskRun, 'kind' | 'state' | 'projectId' | 'title'>

export function makesOf(projectId: string, tasks: Makes['tasks'], runs: readonly MakeRun[]): Makes {
  // Runs are matched by title, having no style id here, so styles of the same title share their
  // `inChat`.
  const inChat = new Set(
    runs
      .filter(run => run.kind === 'make' && run.state === 'running' && run.projectId === projectId)
      .map(run => run.title),
  )
  return {
    tasks,
    of({ style, linked }) {
      const task = tasks.get(style.id)
      // A linked style keeps its task only while that is active; for the others goesOn decides.
      const counts = task && (linked ? isActive(task) : goesOn(task))
      return { task: counts ? task : null, inChat: inChat.has(style.title) }
    },
  }
}

export function useMakes(projectId: string): Makes {
  const exports = useExports()
  const runs = useTaskRuns()
  return useMemo(() => makesOf(projectId, makeTasksOf(exports, projectId), runs), [projectId, exports, runs])
}
