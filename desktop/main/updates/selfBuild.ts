// Copies that developers build on their own computer: they follow their source, build themselves anew from it and
// deploy the server with it.

import { spawn } from 'node:child_process'
import { closeSync, existsSync, mkdirSync, openSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { asString, isRecord, messageOf } from '../../../shared/narrow'
import { endWithUs, OWN_GROUP } from '../../../shared/node/endGroup'
import { commandShell } from '../../../shared/node/platform'
import type { SelfBuildState } from '../../bridge/updates'
import type { OwnCopy } from '../../shell/shell'
import { childEnv } from '../base/childEnv'
import { readJson } from '../base/jsonFiles'
import { report } from '../base/report'
import { buildTarget, gitIn } from './versionControl'
import { type SourceStamp, waitingForDeploy, waitingForRebuild } from './waitingChanges'

const PROBE_MS = 30_000
const FETCH_MS = 5 * 60_000
const MOST_CHARS = 1500
const CONFLICT = 'Commits here and on origin/main conflict, so this has only the ones here.'

export const SOURCE_STAMP = 'source-stamp.json'

export type SelfBuild = {
  status(): SelfBuildState
  /** Looks at the source once more. */
  check(): Promise<SelfBuildState>
  /** Deploys and rebuilds what waits for it. A finished rebuild restarts the application. */
  run(): Promise<void>
}

export function readSourceStamp(coreDir: string): SourceStamp | null {
  const stamp = readJson(join(coreDir, SOURCE_STAMP))
  if (!isRecord(stamp)) return null
  const [repo, head, version] = [asString(stamp.repo), asString(stamp.head), asString(stamp.version)]
  return head && version && existsSync(join(repo, '.git')) ? { repo, head, version } : null
}

export const NOTHING_WAITS: SelfBuildState = {
  notice: null,
  running: false,
  changes: [],
  server: null,
  step: null,
  error: null,
}

export function createSelfBuild(options: {
  stamp: SourceStamp
  version: string
  /** False for a copy that was pointed at another server. */
  deploys: boolean
  logsDir: string
  copy: OwnCopy
  restart: () => Promise<void>
  /** A step began or failed. */
  onStep: () => void
}): SelfBuild & { startProbes(): void } {
  const { stamp, copy } = options
  const git = gitIn(stamp.repo)
  let state = NOTHING_WAITS
  let target = stamp.head
  let fetchedAtMs = Number.NEGATIVE_INFINITY

  async function probe() {
    if (state.running) return
    if (Date.now() - fetchedAtMs > FETCH_MS) {
      fetchedAtMs = Date.now()
      await git(['fetch', '--quiet', 'origin', 'main'], { GIT_TERMINAL_PROMPT: '0' }).catch(() => {}) // offline
    }
    const { commit, conflict } = await buildTarget(git)
    const [app, server] = await Promise.all([
      waitingForRebuild(git, commit, stamp, options.version),
      options.deploys ? waitingForDeploy(git, commit) : null,
    ])
    if (state.running) return // it goes on with what it was started for
    target = commit
    const kept = state.error?.step === 'merge' ? null : state.error
    state = { ...state, ...app, server, error: conflict ? { step: 'merge', text: CONFLICT } : kept }
  }
  const look = () => probe().catch(error => report('Looking at the source', error))

  async function step(name: 'deploy' | 'rebuild', work: () => Promise<void>): Promise<boolean> {
    state = { ...state, running: true, step: name, error: null }
    options.onStep()
    try {
      await work()
      return true
    } catch (error) {
      state = { ...state, running: false, step: null, error: { step: name, text: messageOf(error) } }
      options.onStep()
      return false
    }
  }

  const deploy = () =>
    runScript({
      checkout: stamp.repo,
      log: join(options.logsDir, 'deploy.log'),
      line: '"$LQ_NODE" server/deploy.mjs --commit "$LQ_COMMIT"',
      env: { LQ_NODE: process.execPath, LQ_COMMIT: target },
      outlivesUs: true,
    })

  async function rebuild() {
    if (!copy.canBeReplaced())
      throw new Error('This copy cannot be replaced: it was not installed, or its folder is read-only.')
    await copy.prepare(dir =>
      runScript({
        checkout: stamp.repo,
        log: join(options.logsDir, 'self-build.log'),
        line: '"$LQ_NODE" tools/selfBuild.mjs "$LQ_DEST" "$LQ_COMMIT"',
        env: { LQ_NODE: process.execPath, LQ_COMMIT: target, LQ_DEST: dir },
        outlivesUs: false,
      }),
    )
    await copy.replace()
    void options.restart()
  }

  return {
    status: () => state,
    async check() {
      await look()
      return state
    },
    async run() {
      if (state.running) return
      const isAppWaiting = state.notice === 'rebuild'
      if (state.server) {
        if (!(await step('deploy', deploy))) return
        state = { ...state, server: null }
      }
      if (isAppWaiting) {
        await step('rebuild', rebuild)
        return
      }
      state = { ...state, running: false, step: null }
      await look()
    },
    startProbes() {
      void look()
      setInterval(look, PROBE_MS).unref()
    },
  }
}

/** Runs in the developer's own shell, which knows where their tools are. Fails with what the script said. */
async function runScript(script: {
  checkout: string
  log: string
  line: string
  env: Record<string, string>
  /** A deploy that has begun goes on without us; half of it could leave the server without a version. */
  outlivesUs: boolean
}) {
  // The system would say that the shell is missing.
  if (!existsSync(script.checkout)) throw new Error(`The source is no longer in ${script.checkout}.`)
  mkdirSync(dirname(script.log), { recursive: true })
  const log = openSync(script.log, 'w')
  let exitCode: number | null
  try {
    exitCode = await new Promise((resolve, reject) => {
      const child = spawn(commandShell(), ['-lc', script.line], {
        cwd: script.checkout,
        env: childEnv(script.env),
        stdio: ['ignore', log, log],
        ...OWN_GROUP,
      })
      if (!script.outlivesUs) endWithUs(child)
      child.on('error', reject).on('close', resolve)
    })
  } finally {
    closeSync(log)
  }
  if (exitCode === 0) return
  throw new Error(shortened(readFileSync(script.log, 'utf8').trim(), script.log) || `exit ${exitCode}`)
}

/** Some programs name the cause first and explain themselves at length, others end with it. */
function shortened(said: string, log: string): string {
  if (said.length <= MOST_CHARS) return said
  const half = MOST_CHARS / 2
  return `${said.slice(0, half).trim()}\n…\n${said.slice(-half).trim()}\n\nAll of it: ${log}`
}
