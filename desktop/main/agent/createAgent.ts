// The member's side of the server's agent: fetches its tool calls, lets the hands carry them out, and answers.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { asList, asString, isNumber, isRecord } from '../../../shared/narrow'
import { commandShell, PLATFORM } from '../../../shared/node/platform'
import { pathTo } from '../../../shared/server/pathTo'
import type { Undone } from '../../bridge/agent'
import type { Push } from '../../bridge/contract'
import { pause } from '../base/pause'
import { orReport, report, reportUnless } from '../base/report'
import type { CallServer } from '../base/serverCall'
import { beside } from '../base/turns'
import { EFFECT_META } from '../effects/library/effectFiles'
import { EFFECTS_DIR } from '../projects/projectFolders'
import { type AgentTask, type ToolAnswer, taskOf } from './agentTask'
import { createCommandAsks } from './commandAsks'
import { createHands, type HandsMachine } from './hands'
import { createLookTools, type LookDeps } from './lookTools'
import { createOpenTasks } from './openTasks'
import { clearOldTurns } from './turnManifest'

/** Keeps what an effect was before a run changed it, and what it became. */
export type RunVersions = {
  beforeRun: (run: string, effectDir: string) => Promise<void>
  changedInRun: (run: string, effectDir: string) => void
  runsAtWork: () => string[]
  runOver: (run: string) => Promise<void>
}

export type AgentDeps = {
  call: CallServer
  projectsRoot: () => string
  folderOf?: HandsMachine['folderOf']
  trash: (path: string) => Promise<void>
  askBeforeCommands: () => boolean
  push: Push
  effects: LookDeps['effects'] & {
    buildEffect: NonNullable<HandsMachine['build']>
    effectMoves: NonNullable<HandsMachine['moves']>
  }
  versions?: RunVersions
} & Pick<LookDeps, 'userDataDir' | 'openOffscreen' | 'enqueueExport' | 'kit'>

const GIVE_UP_MS = 10 * 60_000
const RETRY_MS = 3000
const POST_TRIES = 5
const CHAT = /^\/api\/(projects|packs)\/([\w-]{1,64})\/chat$/
const TURN = /^(chat|pack):\d+$/

const NOT_UNDONE: Undone = { ok: false, lost: [] }

const noVersions: RunVersions = {
  beforeRun: async () => {},
  changedInRun: () => {},
  runsAtWork: () => [],
  runOver: async () => {},
}

type Work = { run: string; turn: string; stop: AbortController; done?: Promise<ToolAnswer> }

export type Agent = ReturnType<typeof createAgent>

export function createAgent(deps: AgentDeps) {
  const { call, projectsRoot, effects, versions = noVersions } = deps
  const { ask, answerAsk, currentAsks } = createCommandAsks(asks => deps.push('agentAsks', asks))
  const working = new Map<string, Work>()
  /** Whoever waits for the end of a run, by its id. */
  const waiting = new Map<string, { gone: Promise<void>; tell: () => void }>()
  const inTurn = beside()
  let running = false
  let again = false

  const look = createLookTools({
    ...deps,
    relative: path => hands.relative(path),
    stopOf: task => working.get(task.id)?.stop.signal,
  })
  const hands = createHands(projectsRoot, {
    trash: deps.trash,
    folderOf: deps.folderOf,
    build: effects.buildEffect,
    moves: effects.effectMoves,
    async canRunCommands(task) {
      const { status, json } = await call('GET', '/api/me')
      if (working.get(task.id)?.stop.signal.aborted) return false
      return status === 200 && isRecord(json.member) && json.member.runCommands === true
    },
    askFirst: deps.askBeforeCommands,
    ask: (task, command, cwd) => ask(task, command, cwd, working.get(task.id)!.stop.signal),
    shell: commandShell(),
    video: look,
  })

  const openTasks = createOpenTasks(join(deps.userDataDir, 'agent-tasks.json'))
  // What the server has yet to hear. Before any other tool: what changes from now on is not theirs.
  const owed = openTasks.cutOff.map(task => ({ task, answer: inTurn(true, () => hands.cutOff(task)) }))
  const allFound = Promise.all(owed.map(({ answer }) => answer))
  void allFound
    .then(() => clearOldTurns(projectsRoot()))
    .catch(error => reportUnless('gone', 'Clearing the backups of old turns', error))

  /** The effect that a workspace path lies in. */
  function effectFolderOf(path: unknown): string | null {
    const parts = asString(path).split('/')
    if (parts[0] !== EFFECTS_DIR || parts.some(part => ['', '.', '..'].includes(part) || part.includes('\\')))
      return null
    for (let depth = 2; depth <= parts.length; depth++) {
      const folder = join(projectsRoot(), ...parts.slice(0, depth))
      if (existsSync(join(folder, EFFECT_META))) return folder
    }
    return null
  }
  const effectsAt = (paths: unknown[]) =>
    [...new Set(paths.map(effectFolderOf))].filter(folder => folder !== null)

  function noteChanges({ run }: AgentTask, answer: ToolAnswer) {
    const { folder, path } = answer.ok && isRecord(answer.json) ? answer.json : {}
    for (const effect of effectsAt([...(answer.changes ?? []).map(change => change.path), folder, path])) {
      versions.changedInRun(run, effect)
    }
  }

  async function work(task: AgentTask) {
    const stop = new AbortController()
    const underWay: Work = { run: task.run, turn: task.turn, stop }
    working.set(task.id, underWay)
    openTasks.add(task)
    let isOwed = false
    try {
      const answer = await inTurn(task.tool === 'run_command', async () => {
        // Stopped while it waited in line: its run would never hear of what it changed.
        if (stop.signal.aborted) return null
        const touched = effectsAt(hands.placesWritten(task))
        await Promise.allSettled(touched.map(effect => versions.beforeRun(task.run, effect)))
        underWay.done = hands.run(task)
        const done = await underWay.done
        noteChanges(task, done)
        return done
      })
      // Outside of the turn: a slow upload holds nobody back.
      if (answer && !(await post(task, answer, stop.signal)) && !stop.signal.aborted) {
        isOwed = true
        const { changes } = answer // the pictures may be what was too much for the way
        const short = { ok: false, error: 'the answer did not reach the server', changes }
        owed.push({ task, answer: Promise.resolve(short) })
      }
    } finally {
      working.delete(task.id)
      if (!isOwed) openTasks.remove(task)
    }
  }

  const postOnce = ({ id }: AgentTask, answer: ToolAnswer) =>
    call('POST', pathTo('/api/agent/tasks/:task', { task: id }), answer)
  async function post(task: AgentTask, answer: ToolAnswer, signal: AbortSignal): Promise<boolean> {
    for (let tries = 1; tries <= POST_TRIES && !signal.aborted; tries++) {
      const { status } = await postOnce(task, answer)
      if (status > 0 && status < 500) return true
      if (tries < POST_TRIES) await pause(2000 * tries, signal)
    }
    return false
  }

  /** Those that cannot be sent now stay for the next time. */
  async function answerOwed() {
    for (let next = owed[0]; next; next = owed[0]) {
      const { status } = await postOnce(next.task, await next.answer)
      if (status === 0 || status === 401 || status >= 500) return
      openTasks.remove(next.task)
      owed.shift()
    }
  }

  const endRun = (run: string) =>
    void versions.runOver(run).catch(orReport('Keeping the versions of a run', undefined))

  /** Asks for work until there is none and no run is live any more. */
  async function pass() {
    let failedSinceMs: number | null = null
    for (;;) {
      await answerOwed()
      // A call that is missing here never reached this computer, and is handed out again.
      const have = openTasks.ids().join(',')
      const { status, json } = await call('GET', pathTo('/api/agent/next', { platform: PLATFORM, have }))
      if (status !== 200) {
        failedSinceMs ??= Date.now()
        if (status === 401 || status === 404 || Date.now() - failedSinceMs > GIVE_UP_MS) return
        await pause(RETRY_MS)
        continue
      }
      failedSinceMs = null
      const live = new Set(asList(json.runs).map(run => (isRecord(run) ? run.run : run)))
      for (const { run, stop } of working.values()) if (!live.has(run)) stop.abort()
      for (const [run, { tell }] of waiting) if (!live.has(run)) tell()
      const atWork = new Set([...working.values()].map(({ run }) => run))
      for (const run of versions.runsAtWork()) if (!live.has(run) && !atWork.has(run)) endRun(run)

      const task = taskOf(json.task)
      if (task) void work(task).catch(error => report('Running a tool of the agent', error))
      else if (live.size === 0) return
    }
  }

  async function wakeHands() {
    again = true
    if (running) return
    running = true
    try {
      while (again) {
        again = false
        await pass()
      }
    } finally {
      running = false
      for (const run of versions.runsAtWork()) endRun(run)
    }
  }

  return {
    /** Looks for work now; during a look, once more after it. */
    wakeHands: () => void wakeHands().catch(error => report('Looking for work of the agent', error)),
    /** Told when the server no longer names the run: it has ended, or only just begun. */
    runGone(run: string): Promise<void> {
      const known = waiting.get(run)
      if (known) return known.gone
      let tell = () => {}
      const gone = new Promise<void>(resolve => {
        tell = resolve
      }).finally(() => waiting.delete(run))
      waiting.set(run, { gone, tell })
      return gone
    },
    currentAsks,
    answerAsk,

    /** Puts back what a turn changed and tells the server. Asking again after a failed report is harmless. */
    async restoreTurn(path: unknown, message: unknown, turn: unknown): Promise<Undone> {
      const [, about, id] = CHAT.exec(asString(path)) ?? []
      if (!about || !id || !isNumber(message) || message % 1 !== 0) return NOT_UNDONE
      if (typeof turn !== 'string' || !TURN.test(turn)) return NOT_UNDONE
      try {
        // A command outlives its stopped run: what it still changes belongs to what is put back.
        await Promise.all([...working.values()].filter(work => work.turn === turn).map(({ done }) => done))
        await allFound
        const { lost } = await hands.restore(turn)
        const chat = pathTo('/api/:about/:id/chat/:message/restored', { about, id, message })
        return { ok: (await call('POST', chat)).status === 200, lost }
      } catch (error) {
        report('Putting back what a turn changed', error)
        return NOT_UNDONE
      }
    },
  }
}
