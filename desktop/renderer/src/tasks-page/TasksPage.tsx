// Everything long that the member started, on this computer and on the server: how far it is, what it cost, and why it
// failed.
import { CircleAlert, CircleCheck, CircleSlash, Clock, Ellipsis, LoaderCircle, Zap } from 'lucide-react'
import { memo, useEffect, useRef, useState } from 'react'
import { toast } from 'sonner'
import { cn } from '../../../../kits/cn'
import { HOWTO, isHowtoTask } from '../../../../shared/projectIds'
import { Bar, Ring } from '../components/progress'
import { Button } from '../components/ui/button'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../components/ui/dropdownMenu'
import { withUndo } from '../gallery/withUndo'
import { SwapIcon, useFlip } from '../lib/motion'
import { bridge } from '../state/bridge'
import { useProjects } from '../state/projects'
import { useExports } from '../tasks/exports'
import { TaskIdItem } from '../tasks/TaskIdItem'
import { clearRuns, loadTaskRuns, useTaskRuns } from '../tasks/taskRuns'
import { useWork } from '../tasks/useWork'
import { useFailureOf, useStrings } from '../words/useStrings'
import { type TaskListRow, taskLists } from './taskRows'

/**
 * Gathers the queue, the server's runs and the project work, has taskLists turn them into rows,
 * and takes out the rows that a clearing has hidden. The lists are built anew at each render;
 * TaskRow's comparison keeps that cheap.
 */
export function TasksPage() {
  const t = useStrings()
  const exports = useExports()
  const runs = useTaskRuns()
  const works = useWork()
  const { projects, local } = useProjects()
  // Ids of ended rows that were cleared but can still be brought back. They are only left out here
  // until the undo has passed.
  const [hidden, setHidden] = useState<ReadonlySet<string>>(new Set())
  // HOWTO is left out twice, from the queue here and from the projects below, because taskLists
  // makes rows from both.
  const tasks = exports.filter(task => !isHowtoTask(task))
  // The clock is needed only for the time left, which queue tasks alone show. Runs and projects
  // show a percentage or words, so they don't start it.
  const nowMs = useSeconds(tasks.some(({ state }) => state === 'running'))
  const shown = projects.filter(({ id }) => id !== HOWTO)
  const { active, ended: all } = taskLists(t, { tasks, runs, projects: shown, local, works, nowMs })
  const ended = all.filter(({ id }) => !hidden.has(id))
  const rows = [...active, ...ended]
  const list = useRef<HTMLDivElement>(null)
  // The joined ids change when a row comes, goes or moves, but not when its progress does.
  useFlip(list, rows.map(({ id }) => id).join(), { size: false })
  // The void keeps the promise from being returned, since React would take a returned value for
  // the cleanup function.
  useEffect(() => void loadTaskRuns(), [])

  const clear = () => {
    // Fixed at the click, so an undo brings back just what this click hid. If a and b are already
    // hidden and c ends later, a second clearing holds only c, and its undo leaves a and b hidden.
    const ids = new Set(ended.map(({ id }) => id))
    withUndo({
      message: t.exports.cleared(ids.size),
      undo: t.undo,
      // An earlier clearing may still wait for its own undo.
      hide: () => setHidden(now => new Set([...now, ...ids])),
      unhide: () => setHidden(now => new Set([...now].filter(id => !ids.has(id)))),
      // The order matters: the ids are let go only after both lists are emptied. Emptying the set
      // first would show the cleared rows again for a moment, and if exportsClear fails they stay
      // hidden.
      async go() {
        await bridge().exportsClear()
        clearRuns()
        setHidden(new Set())
      },
    })
  }

  // Hidden rows don't count, so clearing the last ones shows the empty text at once, even while
  // the undo is still open.
  if (rows.length === 0)
    return (
      <section data-ui-id="tasks" className="flex flex-1 items-center justify-center text-muted-foreground">
        {t.exports.empty}
      </section>
    )
  // The count and the sum of credits are taken from the rows on show, so a clearing lowers both.
  // The clear button needs at least one ended row.
  return (
    <section data-ui-id="tasks" data-layout="middle" className="min-h-0 flex-1 overflow-y-auto">
      <div ref={list} className="@container mx-auto flex max-w-[920px] flex-col gap-5 p-5">
        <div className="flex min-h-6 items-center justify-between gap-3 text-muted-foreground">
          <span data-ui-id="tasks-summary">
            {t.tasks.summary(
              rows.length,
              rows.reduce((sum, { credits }) => sum + credits, 0),
            )}
          </span>
          {ended.length > 0 && (
            <Button variant="ghost" size="xs" data-ui-id="exports-clear" onClick={clear}>
              {t.exports.clear}
            </Button>
          )}
        </div>
        <Section title={t.tasks.active} rows={active} uiId="tasks-active" />
        <Section title={t.tasks.ended} rows={ended} uiId="tasks-ended" />
      </div>
    </section>
  )
}

/** The time, for as long as something counts it down. */
function useSeconds(isCounting: boolean): number {
  // Date.now is handed over as a function, which React calls for the first value only.
  const [nowMs, setNow] = useState(Date.now)
  useEffect(() => {
    // Without a countdown there is no timer, so an idle page isn't redrawn each second. The
    // cleanup below stops the timer when the counting ends or the page closes.
    if (!isCounting) return
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [isCounting])
  // The state stands still while no timer runs, so the clock is then read afresh instead of giving
  // an old time.
  return isCounting ? nowMs : Date.now()
}

function Section({ title, rows, uiId }: { title: string; rows: readonly TaskListRow[]; uiId: string }) {
  // An empty group leaves out its heading as well.
  if (rows.length === 0) return null
  return (
    <section data-ui-id={uiId} className="flex flex-col gap-2">
      <h2 className="text-muted-foreground text-xs">{title}</h2>
      <ul className="divide-y rounded-xl border bg-card">
        {rows.map(row => (
          <TaskRow key={row.id} row={row} />
        ))}
      </ul>
    </section>
  )
}

// Progress comes several times a second: only the row that it belongs to is drawn again.
const TaskRow = memo(
  function TaskRow({ row }: { row: TaskListRow }) {
    const { id, name, kind, state, detail, credits, progress, actions, taskId, part } = row
    const t = useStrings()
    const failureOf = useFailureOf()
    // An action may return a promise or nothing; awaiting it covers both. A throw and a rejection
    // therefore end in the same toast, and the click handler never leaves a rejection behind.
    const act = async (run: () => unknown) => {
      try {
        await run()
      } catch (error) {
        toast.error(failureOf(error, t.failures.offline))
      }
    }
    return (
      <li data-ui-id={`task-${state}`} data-flip={id} className="flex flex-col gap-2 px-3.5 py-2.5">
        <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5 @min-[520px]:flex-nowrap">
          <SwapIcon swap={state}>
            <StateIcon state={state} p={progress} />
          </SwapIcon>
          <div className="min-w-0 flex-1 basis-[calc(100%-28px)] @min-[520px]:basis-0">
            <p className="flex whitespace-pre" title={`${name} · ${kind}`}>
              <span className="truncate">{name}</span>
              <span className="shrink-0 text-muted-foreground"> · {kind}</span>
            </p>
            {detail && (
              <p
                title={detail}
                className={cn(
                  'wrap-anywhere line-clamp-2 text-muted-foreground text-xs tabular-nums',
                  state === 'failed' && 'text-failure',
                )}
              >
                {detail}
              </p>
            )}
          </div>
          <span
            data-ui-id="task-credits"
            title={state === 'running' ? t.tasks.soFar : undefined}
            className="ml-7 flex shrink-0 items-center gap-1 text-muted-foreground text-xs tabular-nums empty:hidden @min-[520px]:ml-0 @min-[520px]:w-24 @min-[520px]:justify-end @min-[520px]:empty:flex"
          >
            {credits !== 0 && (
              <>
                <Zap className="size-3" />
                {t.credits(credits)}
              </>
            )}
          </span>
          <div className="ml-auto flex shrink-0 items-center justify-end gap-1.5 @min-[520px]:min-w-44">
            {actions.map(action => (
              <Button
                key={action.id}
                variant="outline"
                size="xs"
                data-ui-id={action.id}
                onClick={() => void act(action.run)}
              >
                {action.label}
              </Button>
            ))}
            {taskId ? <TaskMenu taskId={taskId} part={part} /> : <span className="size-6.5" />}
          </div>
        </div>
        {progress !== null && <Bar p={progress} label={name} />}
      </li>
    )
  },
  (before, after) => sameRow(before.row, after.row),
)

/**
 * Flattens a row to the values that are compared: its plain fields, then the id and label of each
 * action. The run functions are left out because they are made anew with every list and would
 * never be equal. A row therefore keeps its earlier functions until one of the compared values
 * changes. A new field must be a plain value too: an object built at each render would redraw the
 * row every time.
 */
const shownOf = ({ actions, ...rest }: TaskListRow) => [
  ...Object.values(rest),
  ...actions.flatMap(({ id, label }) => [id, label]),
]
const sameRow = (left: TaskListRow, right: TaskListRow) => {
  const [before, after] = [shownOf(left), shownOf(right)]
  // The lengths go first because every() looks only at the values of the old row. The ten plain
  // fields and one action make 12 values; when a second action joins them there are 14, and the
  // row is drawn again.
  return before.length === after.length && before.every((value, index) => value === after[index])
}

/**
 * Running work without a known share turns a spinner, and with one it draws a ring. A share of 0
 * is known, hence the test for null.
 */
function StateIcon({ state, p }: { state: TaskListRow['state']; p: number | null }) {
  switch (state) {
    case 'running':
      return p === null ? <LoaderCircle className="size-4 animate-spin text-brand" /> : <Ring p={p} />
    case 'queued':
      return <Clock className="size-4 text-muted-foreground" />
    case 'done':
      return <CircleCheck className="size-4 text-success" />
    case 'stopped':
      return <CircleSlash className="size-4 text-muted-foreground" />
    case 'failed':
      return <CircleAlert className="size-4 text-failure" />
  }
}

/**
 * Drawn only for rows with a task id; the others get an empty span of fixed size in its place, so
 * that the buttons keep their column. The menu item takes a missing part as undefined, the row has
 * null.
 */
function TaskMenu({ taskId, part }: { taskId: string; part: number | null }) {
  const { more } = useStrings()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="icon-xs" data-ui-id="task-more" aria-label={more} title={more}>
          <Ellipsis />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <TaskIdItem id={taskId} part={part ?? undefined} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
