// The sidebar's row that sums up all long work, and watches it for the whole window.

import { ClipboardList, Clock, LoaderCircle } from 'lucide-react'
import { SidebarRow } from '../../../../kits/sidebar-nav/SidebarRow'
import { HOWTO, isHowtoTask } from '../../../../shared/projectIds'
import type { TaskRun } from '../../../../shared/server/work'
import type { ExportTask } from '../../../bridge/exports'
import { Ring } from '../components/progress'
import { percent } from '../lib/percent'
import { openTab, useStore } from '../state/appState'
import { useProjects } from '../state/projects'
import { taskShare, type Work } from '../tasks/estimate'
import { useExports } from '../tasks/exports'
import { useTaskRuns, useWatchTaskRuns } from '../tasks/taskRuns'
import { useWork } from '../tasks/useWork'
import type { Strings } from '../words/tables'
import { useStrings } from '../words/useStrings'
import { useEndToasts, useProjectToasts } from './taskToasts'
import { doing } from './taskWords'

/**
 * The sidebar row is also where the runs are watched and the toasts are raised, so neither depends
 * on the tasks page being open.
 */
export function TasksRow() {
  const t = useStrings()
  const exports = useExports()
  const tasks = exports.filter(task => !isHowtoTask(task))
  const works = useWork()
  const runs = useTaskRuns()
  // Only the first project with an estimate is named; more of them don't change the label.
  const working = useProjects(({ projects }) => projects.find(({ id }) => id !== HOWTO && works.has(id)))
  useWatchTaskRuns()
  useEndToasts(tasks)
  useProjectToasts()
  // The project was picked because works has its id, which is what the non-null mark on the lookup
  // relies on.
  const { tip, mark, share, isSpinning, isWaiting } = summaryOf(t, {
    tasks,
    runs,
    working: working && { name: working.name, work: works.get(working.id)! },
  })
  // The icon goes by what is known best: a ring for a share, a spinner for work without one, a
  // clock when things only wait, and the list when there is nothing.
  return (
    <SidebarRow
      uiId="exports"
      icon={
        share !== null ? (
          <Ring p={share} />
        ) : isSpinning ? (
          <LoaderCircle className="animate-spin text-brand" />
        ) : isWaiting ? (
          <Clock />
        ) : (
          <ClipboardList />
        )
      }
      label={t.tabs.tasks}
      tip={tip}
      active={useStore(state => state.tab === 'tasks')}
      onClick={() => openTab('tasks')}
      status={mark && <span data-ui-id="exports-mark">{mark}</span>}
    />
  )
}

/**
 * Works from its arguments alone, without hooks, so the tests can call it directly.
 */
export function summaryOf(
  t: Strings,
  at: { tasks: readonly ExportTask[]; runs: readonly TaskRun[]; working?: { name: string; work: Work } },
) {
  const { tasks, runs, working } = at
  const running = tasks.find(({ state }) => state === 'running')
  const waiting = tasks.filter(({ state }) => state === 'queued').length
  // A make can run on the server with no running task in this queue, and still has to turn the
  // spinner.
  const isMaking = runs.some(({ kind, state }) => kind === 'make' && state === 'running')
  // A project's estimate knows more of its makes than the task that runs now.
  const own = running && !(running.kind === 'effect-make' && working) ? running : undefined
  // With a make running and an estimate at hand, own is undefined and the project's share is shown
  // instead. Null means that work may be going on but nobody knows how far it is.
  const share = own ? taskShare(own) : (working?.work.p ?? null)
  const shown = percent(share ?? 0)
  const isSpinning = running !== undefined || working !== undefined || isMaking
  // Waiting tasks are extra only beside a running one. Without it they are the main news and are
  // counted below.
  const more = running ? waiting : 0
  const label = own
    ? t.exports.running(doing(t, own), shown)
    : working
      ? t.tasks.runningOf(working.name, shown)
      : isMaking
        ? t.tasks.runningRun(t.tasks.kinds.make)
        : waiting > 0
          ? t.exports.queued
          : t.exports.title
  // A task at 40% with two waiting gives "40%" here and "+2" from the rest, so the mark is "40%
  // +2". Two waiting with nothing at work give just "2". Work without a share leaves this empty.
  const count = share !== null ? `${shown}%` : !isSpinning && waiting > 0 ? String(waiting) : ''
  return {
    label,
    tip: more > 0 ? `${label} · ${t.exports.moreTip(more)}` : label,
    mark: [count, more > 0 ? t.exports.more(more) : ''].filter(Boolean).join(' '),
    share,
    isSpinning,
    isWaiting: waiting > 0,
  }
}
