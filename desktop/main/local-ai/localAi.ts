// Lets the Claude Code of this computer answer for the server's agent: tells the server that it may, fetches the rounds
// of its conversations, and sends back what Claude Code says while it says it.

import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { asList, asString, isRecord, messageOf } from '../../../shared/narrow'
import { pathTo } from '../../../shared/server/pathTo'
import type { LocalAiState } from '../../bridge/ai'
import { pause } from '../base/pause'
import { orReport, report } from '../base/report'
import type { CallServer, ServerFile } from '../base/serverCall'
import { claudeCommand } from './claudeCode'
import { createCliRuns } from './cliRuns'
import { jobOf, type LocalAiJob } from './localAiJob'
import { createLocalSessions, type LocalSessions } from './localSessions'

const RETRY_MS = 3000
/**
 * Pieces are gathered for this long and posted together, instead of one request for each.
 */
const PIECES_MS = 300
/**
 * With waits of 2, 4, 6, 8 and 10 seconds, the pauses add up to 30 seconds before an answer is
 * given up.
 */
const POST_TRIES = 5

export type LocalAiDeps = {
  call: CallServer
  serverFile: ServerFile
  /** The member's wish; null when there is none. */
  switchedOn: () => boolean | null
  userDataDir: string
  changed: () => void
  command?: () => string | null
}
export type LocalAi = ReturnType<typeof createLocalAi>

export function createLocalAi(deps: LocalAiDeps) {
  const { call, switchedOn, changed, command = claudeCommand } = deps
  let account: { id: string; admin: boolean } | null = null
  // What the server last answered about, and whether it accepted. It is kept after a refusal too,
  // so that the same refusal twice is not announced as a change.
  let told: { id: string; on: boolean; ok: boolean } | null = null
  let telling = false
  let polling = false
  let sessions: LocalSessions | null = null

  const isAdmin = () => account?.admin === true
  // No wish (null) counts as on; only an explicit false turns it off.
  const localAiOn = () => isAdmin() && switchedOn() !== false && command() !== null
  // The id matters: an "on" accepted for one member says nothing about the next who signs in.
  const isTaken = () => told?.ok === true && told.on && told.id === account?.id
  const localAiState = (): LocalAiState => ({
    on: localAiOn(),
    installed: command() !== null,
    ready: told?.ok === true,
  })

  const runs = createCliRuns({
    dir: join(deps.userDataDir, 'cli-runs'),
    // With null no run is recorded and no waiting record matches, so this holds for admins only.
    member: () => (account?.admin ? account.id : null),
    send: async run => (await call('POST', '/api/local-ai/runs', { runs: [run] })).status,
  })

  /** Brings the server and the work here to what holds now. Changes meanwhile are caught up with. */
  async function applyLocalAi(): Promise<void> {
    // Nothing is lost by returning: the loop under way compares the wish and the account again
    // after its answer.
    if (telling) return
    for (;;) {
      if (!account?.admin) return sessions?.endAll()
      const { id } = account
      const on = localAiOn()
      // Already accepted: no request, but the code after the loop still runs and can start the
      // polling again.
      if (told?.id === id && told.on === on && told.ok) break
      telling = true
      try {
        const { status } = await call('PUT', '/api/local-ai', { on })
        const before = told
        // An answer for a member who has left meanwhile is dropped, and the loop goes round for
        // the new one.
        if (account?.id === id) told = { id, on, ok: status === 200 }
        // Pages ask the server who is signed in when they hear of this, which leads here again.
        if (!isDeepStrictEqual(told, before)) changed()
      } finally {
        telling = false
      }
      // Leaves after a refusal as well. There is no retry here; the next call of applyLocalAi
      // tells again because "ok" is false.
      if (account?.id === id && localAiOn() === on) break
    }
    if (!localAiOn()) sessions?.endAll()
    else if (isTaken()) void poll().catch(error => report('Asking for the work of local AI', error))
  }

  async function poll() {
    // One loop at a time, however often applyLocalAi gets here.
    if (polling) return
    polling = true
    try {
      while (localAiOn() && isTaken()) {
        const path = command()
        if (!path) return
        const { id } = account!
        // Made once and kept when polling stops and starts again, because creating it empties the
        // folder.
        sessions ??= createLocalSessions({
          command: path,
          dir: join(deps.userDataDir, 'local-ai'),
          image: pictureOf,
        })
        const have = sessions.ids().join(',')
        const { status, json } = await call('GET', pathTo('/api/local-ai/next', { have }))
        // Ends the polling instead of retrying; a later applyLocalAi may start it anew.
        if (status === 401 || status === 403) return
        if (status !== 200) {
          await pause(RETRY_MS)
          continue
        }
        // The switch or the account may have changed while the request was out. Its jobs are then
        // dropped, and the loop condition decides whether to ask again.
        if (account?.id !== id || !localAiOn() || !isTaken()) continue
        // Before the new jobs, so that conversations the server has given up are ended first.
        sessions.keepOnly(asList(json.live).map(asString))
        for (const raw of asList(json.jobs)) {
          const job = jobOf(raw)
          // Not awaited: jobs run side by side while the loop asks for more.
          if (job) void work(sessions, job).catch(error => report('Answering for the agent', error))
        }
      }
    } finally {
      polling = false
    }
  }

  async function work(sessions: LocalSessions, job: LocalAiJob) {
    let pieces: [kind: string, text: string][] = []
    let posted: Promise<unknown> = Promise.resolve()
    const post = () => {
      if (pieces.length === 0) return
      const batch = pieces
      pieces = []
      // Each batch waits for the one before, which keeps the pieces in order. The catch is part of
      // the chain, so one failed batch does not block the next.
      posted = posted
        .then(() =>
          call('POST', pathTo('/api/local-ai/jobs/:job/pieces', { job: job.id }), { pieces: batch }),
        )
        .catch(orReport('Sending a piece of an answer', undefined)) // the answer itself follows whole
    }
    const timer = setInterval(post, PIECES_MS)
    // A failure becomes a body too, so the server hears of it in the same way as of an answer.
    const body = await sessions
      .answer(job, (kind, text) => void pieces.push([kind, text]))
      .then(
        response => ({ response }),
        error => ({ error: messageOf(error) }),
      )
    // The order counts: stop the timer, send what is left, and wait for it, so that "done" goes
    // out after the last piece.
    clearInterval(timer)
    post()
    await posted
    for (let tries = 1; tries <= POST_TRIES; tries++) {
      const { status } = await call('POST', pathTo('/api/local-ai/jobs/:job/done', { job: job.id }), body)
      // Anything from 1 to 499 is final, refusals included; 0 and 500 upwards are tried again.
      if (status > 0 && status < 500) return
      await pause(2000 * tries)
    }
  }

  async function pictureOf(file: string) {
    // 'local:7' asks for the file '7'. The prefix is taken for granted here, as withPictures
    // checks it.
    const answer = await deps.serverFile(
      pathTo('/api/local-ai/files/:file', { file: file.slice('local:'.length) }),
    )
    if (!answer?.ok) throw new Error('a picture could not be read from the server')
    const data = Buffer.from(await answer.arrayBuffer()).toString('base64')
    return { type: answer.headers.get('content-type') || 'image/jpeg', data }
  }

  return {
    /** Told of every member that the server names, and of null at a sign-out. */
    noteMember(member: unknown) {
      const id = isRecord(member) ? asString(member.id) : ''
      // Set before the two calls below, since both read it.
      account = id && isRecord(member) ? { id, admin: member.role === 'admin' } : null
      // Forgotten at a sign-out, so the next sign-in tells the server again even for the same
      // member.
      if (!account) told = null
      void runs.flush()
      void applyLocalAi().catch(error => report('Telling the server about local AI', error))
    },
    isAdmin,
    localAiOn,
    localAiState,
    applyLocalAi,
    /** Records of what Claude Code does here. */
    runs,
    endAll: () => sessions?.endAll(),
  }
}
