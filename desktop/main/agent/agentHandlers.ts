/*
 * Takes requests from the page and passes most of them on to the agent or to other dependencies as
 * they come. `makeEffect` does more: it refuses an unfit project id or style, then goes through
 * the queue's jobs for the same effect, and queues a new job only if none is under way or can be
 * retried.
 */
import { asString } from '../../../shared/narrow'
import { isProjectId, partOf } from '../../../shared/projectIds'
import type { Handlers } from '../../bridge/contract'
import { aiPickOf, enOrZh } from '../base/pageArguments'
import type { ExportQueue } from '../jobs/exportQueue'
import type { Agent } from './createAgent'
import type { OldComparisons } from './oldComparisons'

export function agentHandlers(deps: {
  agent: Pick<Agent, 'currentAsks' | 'answerAsk' | 'restoreTurn'>
  queue: Pick<ExportQueue, 'listExports' | 'retryExport' | 'enqueueExport'>
  projects: {
    videoPathOf: (id: string) => string | null
    taskOfProject: (id: string) => string | null
  }
  isPicture: (id: string) => boolean
  localMakeReady: () => boolean
  compareVideo: OldComparisons['compareVideo']
}) {
  const { agent, queue, projects } = deps
  return {
    agentAsks: () => agent.currentAsks(),
    agentAnswer: (_page, task, allow) => agent.answerAsk(task, allow),
    agentRestore: (_page, path, message, turn) => agent.restoreTurn(path, message, turn),
    localMakeReady: () => deps.localMakeReady(),
    extractVideo: (_page, run, build) => deps.compareVideo(run, build),

    makeEffect(_page, id, style, title, names, words, ai) {
      const isStyle = typeof style === 'string' && /^[\w-]{1,20}$/.test(style)
      if (!isProjectId(id) || !isStyle || !projects.videoPathOf(id)) return { ok: false, error: 'no-video' }
      // The key by which jobs for one effect find each other: project `p` with style `calm` gives
      // `p#calm`. The style pattern admits no `#`, so the last one splits the two.
      const target = `${id}#${style}`
      const before = queue.listExports().filter(task => task.kind === 'effect-make' && task.target === target)
      const underWay = before.find(task => task.state === 'queued' || task.state === 'running')
      if (underWay) return { ok: true, task: underWay.id }
      // The search itself does the retrying: `retryExport` runs for stopped tasks in turn, and the
      // first that accepts ends it. If all refuse, a new job is queued.
      const stopped = before.find(task => task.state === 'stopped' && queue.retryExport(task.id))
      if (stopped) return { ok: true, task: stopped.id }
      const meta = {
        kind: 'effect-make' as const,
        target,
        name: typeof title === 'string' ? title.slice(0, 200) : style,
        taskId: projects.taskOfProject(id),
        taskPart: partOf(style),
        local: deps.isPicture(id),
      }
      const args = [id, style, enOrZh(names), asString(words).slice(0, 400), aiPickOf(ai)]
      return { ok: true, task: queue.enqueueExport(meta, args).id }
    },
  } satisfies Partial<Handlers>
}
