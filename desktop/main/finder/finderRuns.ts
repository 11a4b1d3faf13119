// What every finder run has in common: one run a project at a time, its report, its progress, its cancel, and what its
// failures answer. The video's two steps and the picture finder run inside it.

import { asString, messageOf } from '../../../shared/narrow'
import { PICTURE_FILE } from '../../../shared/pictureTypes'
import { pathTo } from '../../../shared/server/pathTo'
import type { ServerAnswer } from '../../bridge/account'
import type { PageId, Push } from '../../bridge/contract'
import type { ProgressMessage } from '../../bridge/finder'
import { CANCELLED, orCancelled, throwIfCancelled } from '../base/cancelling'
import { isDiskFull } from '../base/download'
import { report } from '../base/report'
import type { CallServer } from '../base/serverCall'
import type { TaskPlace, TaskReports, TaskSpan } from '../jobs/taskReports'

export type FindingContext = {
  /** The id of the run's task report. */
  task: string
  signal: AbortSignal
  send: (step: string, progress: number, more?: Pick<ProgressMessage, 'count' | 'every' | 'from'>) => void
  /** Ends the current span and opens the next one. */
  begin: (step: string, place?: TaskPlace) => void
  log: (text: string) => void
  /** Asks the server something long. The member's cancel ends the wait and tells the server to stop. */
  asking: (ask: (task: string) => Promise<ServerAnswer>) => Promise<ServerAnswer>
}

export type FinderRunsDeps = {
  projects: {
    videoPathOf: (id: string) => string | null
    nameOfProject: (id: string) => string
    setProjectTask: (id: string, task: string) => void
    /** Null once the server knows the project, else its failing answer. */
    register: (id: string) => Promise<ServerAnswer | null>
  }
  reports: Pick<TaskReports, 'openTask' | 'setTaskState' | 'taskSpan'>
  call: CallServer
  push: Push
}

const isGood = ({ status }: ServerAnswer) => status >= 200 && status < 300

export function createFinderRuns({ projects, reports, call, push }: FinderRunsDeps) {
  const running = new Map<string, AbortController>()
  const waiting = new Map<string, (() => void)[]>()
  /** What each run told last. */
  const told = new Map<string, ProgressMessage>()

  function startWork(id: string): AbortController | null {
    if (running.has(id)) return null
    const stop = new AbortController()
    running.set(id, stop)
    return stop
  }
  function endWork(id: string, refusal: ServerAnswer | null = null) {
    running.delete(id)
    for (const hear of waiting.get(id) ?? []) hear()
    waiting.delete(id)
    told.delete(id)
    push('stepEnded', { id, refusal })
  }
  const cancel = (id: string) => running.get(id)?.abort()

  /** Cancels, and waits until nothing works on the project any more. */
  async function stop(id: string) {
    if (!running.has(id)) return
    const ended = new Promise<void>(resolve => waiting.set(id, [...(waiting.get(id) ?? []), resolve]))
    cancel(id)
    await ended
  }

  const isPicture = (id: string) => PICTURE_FILE.test(projects.videoPathOf(id) ?? '')

  async function inRun(
    id: string,
    page: PageId,
    openTask: () => string,
    work: (context: FindingContext) => Promise<ServerAnswer>,
  ): Promise<ServerAnswer> {
    const stop = startWork(id)
    if (!stop) return { status: 409, json: { code: 'running' } }
    const { signal } = stop
    let task = ''
    let step = 'open'
    let place: TaskPlace = 'computer'
    let span: TaskSpan | null = null
    let lastSent = ''
    let refusal: ServerAnswer | null = null

    const context: FindingContext = {
      get task() {
        return task
      },
      signal,
      send(name, progress, more = {}) {
        // A shared download goes on after a cancel and would go on telling of it.
        if (signal.aborted || running.get(id) !== stop) return
        const seen = [name, Math.floor(progress * 1000), more.count].join()
        if (seen === lastSent) return
        lastSent = seen
        const message = { id, step: name, progress, ...more }
        told.set(id, message)
        // To every page: the one that asked may have been loaded anew.
        push('progress', message)
      },
      begin(name, at = 'computer') {
        span?.end('ok')
        step = name
        place = at
        span = reports.taskSpan(task, step, place)
      },
      log: text => span?.log(text),
      async asking(ask) {
        throwIfCancelled(signal)
        const stopServer = () => void call('POST', pathTo('/api/projects/:id/stop', { id }))
        signal.addEventListener('abort', stopServer, { once: true })
        return await orCancelled(ask(task), signal)
      },
    }

    function ended(answer: ServerAnswer) {
      const { error, code } = answer.json
      if (!isGood(answer)) refusal = answer
      if (signal.aborted) {
        span?.end('stopped')
        reports.setTaskState(task, 'stopped')
      } else if (isGood(answer)) {
        span?.end('ok')
        // For the member's choice, the server, or the making of effects, which takes the report up again.
        reports.setTaskState(task, 'waiting')
      } else {
        const text = asString(error) || asString(code) || String(answer.status)
        span?.end('failed', text)
        reports.setTaskState(task, 'failed', { place, step, part: null, text })
      }
      return answer
    }

    try {
      task = openTask()
      projects.setProjectTask(id, task)
      reports.setTaskState(task, 'running')
      push('projectsChanged', undefined, page)
      const answer = await work(context)
      throwIfCancelled(signal)
      return ended(answer.status === 0 ? { status: 0, json: { code: 'offline' } } : answer)
    } catch (error) {
      if (!signal.aborted) report('Finding effects', error)
      return ended(
        signal.aborted
          ? { status: 499, json: { code: CANCELLED } }
          : {
              status: 500,
              json: { code: isDiskFull(error) ? 'disk-full' : 'local', error: messageOf(error) },
            },
      )
    } finally {
      endWork(id, refusal)
    }
  }

  /** Answers what the server said when it could not be told of the project. */
  const register = (id: string, signal: AbortSignal) => orCancelled(projects.register(id), signal)

  /** The run of a first step. */
  const finding = (id: string, page: PageId, work: (context: FindingContext) => Promise<ServerAnswer>) => {
    const openTask = () =>
      reports.openTask({ kind: 'get', projectId: id, projectName: projects.nameOfProject(id) })
    return inRun(id, page, openTask, async context => {
      context.begin('open')
      return (await register(id, context.signal)) ?? (await work(context))
    })
  }

  return {
    startWork,
    endWork,
    cancel,
    stop,
    runningSteps: () => [...told.values()],
    isRunning: (id: string) => running.has(id),
    isPicture,
    inRun,
    register,
    finding,
  }
}
export type FinderRuns = ReturnType<typeof createFinderRuns>
