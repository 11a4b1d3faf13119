// AI work as members see it: a run in their task list, credits on hold while it lasts, and a way to stop it.

import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { asString, isNumber, isRecord, type JsonRecord } from '../shared/narrow'
import type { TaskRun } from '../shared/server/work'
import type { Language } from '../shared/vocabulary'
import type { Credits } from './credits'
import { openRecords, type Rising } from './files'
import { Refusal } from './refusal'
import type { Call, Routes } from './routes'
import type { Settings } from './settings'

export type RunKind = TaskRun['kind']

type Run = TaskRun & {
  member: string
  /** The row of the ledger that holds the credits. */
  row: string
}

export type WorkFacts = {
  kind: RunKind
  project: { id: string; name: string } | null
  /** What is made, for the task list; may be Markdown. */
  title?: string
  taskId?: string | null
  part?: number | null
  names: Language
  /** The most it can cost. Refused when the member has less. */
  hold: number
}

/** Work under way. Exactly one of `done`, `fail` and `stop` counts: the first. */
export type Work = {
  id: string
  signal: AbortSignal
  /** Credits used so far, for the task list. */
  used: (credits: number) => void
  done: (credits: number) => void
  fail: (reason: string) => void
  stop: () => void
}

export type Works = ReturnType<typeof createWorks>

const maxListed = 200
const labels = {
  en: { segments: 'Find effects', get: 'Extract effects', add: 'Dabcast', make: 'Make effect' },
  zh: { segments: '查找特效', get: '提取特效', add: 'Dabcast', make: '制作特效' },
}

export function createWorks(parts: {
  dataDir: string
  credits: Credits
  rising: Rising
  settings: Settings
}) {
  const { credits, rising, settings } = parts
  const runs = openRecords<Run>(join(parts.dataDir, 'runs'))
  const live = new Map<string, { run: Run; work: Work }>()

  for (const run of runs.all()) {
    if (run.state === 'running') runs.put({ ...run, state: 'failed', endedAt: rising(), credits: 0 })
  }

  function start({ member, device }: Pick<Call, 'member' | 'device'>, facts: WorkFacts): Work {
    settings.refuseOldApp(device.appVersion)
    const label = [labels[facts.names][facts.kind], facts.title ?? facts.project?.name]
      .filter(Boolean)
      .join(' · ')
    const row = credits.hold(member.id, label, facts.hold)
    const createdAt = rising()
    const run: Run = {
      id: `a_${createdAt.toString(36)}`,
      member: member.id,
      kind: facts.kind,
      state: 'running',
      title: facts.title ?? '',
      projectId: facts.project?.id ?? null,
      projectName: facts.project?.name ?? '',
      credits: 0,
      createdAt,
      endedAt: null,
      taskId: facts.taskId ?? null,
      part: facts.part ?? null,
      row,
    }
    runs.put(run)
    const abort = new AbortController()
    const end = (state: 'done' | 'failed' | 'stopped', used: number, reason = '') => {
      if (!live.delete(run.id)) return
      runs.put(Object.assign(run, { state, credits: used, endedAt: rising() }))
      credits.settle(member.id, row, state === 'done' ? { state, amount: used } : { state, reason })
      if (state !== 'done') abort.abort(new Refusal(409, 'stopped', '已停止。'))
    }
    const work: Work = {
      id: run.id,
      signal: abort.signal,
      used: amount => runs.put(Object.assign(run, { credits: amount })),
      done: amount => end('done', amount),
      fail: reason => end('failed', 0, reason),
      stop: () => end('stopped', 0),
    }
    live.set(run.id, { run, work })
    return work
  }

  const routes: Routes = {
    member: {
      'GET /api/tasks': ({ member }) => ({
        tasks: runs
          .all()
          .filter(run => run.member === member.id)
          .sort((a, b) => b.createdAt - a.createdAt)
          .slice(0, maxListed)
          .map(({ member: _member, row: _row, ...run }) => run),
      }),
    },
  }

  return {
    routes,
    start,

    /** Work whose asker waits for the answer. It never ends sooner than `workMs`, so that it can be seen and stopped. */
    async carryOut<T>(
      call: Call,
      facts: WorkFacts,
      job: (work: Work) => Promise<{ answer: T; cost: number }>,
    ) {
      const work = start(call, facts)
      // An asker who has gone cannot use the answer, and shall not pay for it.
      call.gone.addEventListener('abort', work.stop)
      try {
        const [{ answer, cost }] = await Promise.all([
          job(work),
          wait(settings.workMs, undefined, { signal: work.signal }),
        ])
        work.signal.throwIfAborted()
        work.done(cost)
        return answer
      } catch (error) {
        if (work.signal.aborted) throw work.signal.reason
        work.fail(error instanceof Refusal ? error.error : 'server')
        throw error
      } finally {
        call.gone.removeEventListener('abort', work.stop)
      }
    },

    /** Everything under way for a project but the making of effects, which has a stop of its own. */
    stopProject(projectId: string): boolean {
      const ours = [...live.values()].filter(({ run }) => run.projectId === projectId && run.kind !== 'make')
      for (const { work } of ours) work.stop()
      return ours.length > 0
    },

    /** The application reports that it gave a task up, perhaps because it was quit. */
    taskEnded(member: string, taskId: string) {
      const ours = [...live.values()].filter(({ run }) => run.member === member && run.taskId === taskId)
      for (const { work } of ours) work.stop()
    },
  }
}

export const languageOf = (value: unknown): Language => (value === 'zh' ? 'zh' : 'en')

export const taskIdOf = (body: JsonRecord) =>
  /^LQ-\w{6}$/.test(asString(body.task)) ? asString(body.task) : null

/** How closely the scripted AI looks: a member's choice of a thorough model and a higher effort is felt. */
export function careOf(ai: unknown): number {
  if (!isRecord(ai)) return 1
  const efforts = new Map([
    ['low', 0.6],
    ['medium', 1],
    ['high', 1.5],
    ['xhigh', 2],
    ['max', 3],
  ])
  const care = efforts.get(asString(ai.effort))
  return (isNumber(care) ? care : 1) * (ai.model === 'scripted-thorough' ? 1.5 : 1)
}
