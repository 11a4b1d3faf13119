// Conversations with the AI on a member's own computer. The computer asks for the rounds, lets its AI answer them, and
// posts what it says.

import { join } from 'node:path'
import { asList, asString, isRecord, type JsonRecord } from '../../../../shared/narrow'
import { createBell } from '../../../bell'
import { openRecords } from '../../../files'
import type { ServerParts } from '../../../parts'
import { badRequest } from '../../../refusal'
import type { Call, Routes } from '../../../routes'
import { RunFailure } from '../../runs'
import { makeWords } from './makeWords'

export type ToolFacts = { name: string; description: string; input_schema: JsonRecord }
export type Block = JsonRecord
export type Result = { id: string; content: Block[]; isError: boolean }
export type OnPiece = (kind: string, text: string) => void
export type Talk = {
  /** One round: words or the results of tools in, the AI's next message out. */
  ask: (round: { content: Block[]; results?: Result[] }, onPiece: OnPiece) => Promise<Block[]>
  /** Fails when the member switches their AI off, also between two rounds. */
  off: Promise<never>
  end: () => void
}
type About = { system: string; tools: ToolFacts[]; model?: string; effort?: string }

type Job = {
  id: string
  session: string
  asked: JsonRecord
  onPiece: OnPiece
  handedOutMs: number | null
  resolve: (blocks: Block[]) => void
  reject: (error: Error) => void
}
type Computer = {
  askedMs: number
  /** The open conversations, each with the way to break it off. */
  live: Map<string, (error: Error) => void>
  jobs: Map<string, Job>
}

const holdMs = 25_000
/** A computer that asks no more has been shut, or its AI was switched off behind our back. */
const awayMs = 70_000
/** Its answer to a failed round may still be on the way for so long. */
const lostMs = 45_000

/** The conversation ended with the application, or at least nobody there knows of it. */
const isLost = ({ session, asked, handedOutMs }: Job, have: string[]) =>
  !have.includes(session) && (handedOutMs === null ? asked.first !== true : Date.now() - handedOutMs > lostMs)

export type LocalAi = ReturnType<typeof createLocalAi>

export function createLocalAi({
  accounts,
  dataDir,
  rising,
}: Pick<ServerParts, 'accounts' | 'dataDir' | 'rising'>) {
  const ownRuns = openRecords<JsonRecord & { id: string }>(join(dataDir, 'cli-runs'))
  const computers = new Map<string, Computer>()
  const { ring: wake, heard: news } = createBell()
  type Owner = Pick<Call, 'member' | 'device'>
  const keyOf = ({ member, device }: Owner) => `${member.id}.${device.id}`

  function computerOf(owner: Owner): Computer {
    const known = computers.get(keyOf(owner))
    if (known) return known
    const computer: Computer = { askedMs: 0, live: new Map(), jobs: new Map() }
    computers.set(keyOf(owner), computer)
    return computer
  }
  const isHere = ({ askedMs }: Computer) => Date.now() - askedMs < awayMs

  function open(owner: Owner, about: About): Talk {
    const computer = computerOf(owner)
    const session = `s_${rising().toString(36)}`
    let isFirst = true
    const off = new Promise<never>((_, reject) => computer.live.set(session, reject))
    off.catch(() => {}) // it may come when nobody waits any more
    return {
      off,
      ask({ content, results = [] }, onPiece) {
        const id = `j_${rising().toString(36)}`
        const asked = { id, session, first: isFirst, ...about, keep: true, content, results }
        isFirst = false
        const watch = setInterval(() => {
          if (!isHere(computer)) computer.jobs.get(id)?.reject(new RunFailure('local-ai-away'))
        }, 5000)
        return new Promise<Block[]>((resolve, reject) => {
          computer.jobs.set(id, { id, session, asked, onPiece, handedOutMs: null, resolve, reject })
          wake()
        }).finally(() => {
          clearInterval(watch)
          computer.jobs.delete(id)
        })
      },
      end() {
        computer.live.delete(session)
        for (const job of computer.jobs.values()) {
          if (job.session === session) job.reject(new RunFailure('stopped'))
        }
        wake()
      },
    }
  }

  async function next(call: Call) {
    const computer = computerOf(call)
    const have = (call.query.get('have') ?? '').split(',').filter(Boolean)
    const untilMs = Date.now() + holdMs
    for (;;) {
      computer.askedMs = Date.now()
      if (call.gone.aborted) return { jobs: [], live: [] }
      const lost = [...computer.jobs.values()].filter(job => isLost(job, have))
      for (const { reject } of lost) reject(new RunFailure('mac-gone'))
      const jobs = [...computer.jobs.values()].filter(job => job.handedOutMs === null && !lost.includes(job))
      const isAnyOver = have.some(session => !computer.live.has(session))
      if (jobs.length > 0 || isAnyOver || Date.now() >= untilMs) {
        for (const job of jobs) job.handedOutMs = Date.now()
        return { jobs: jobs.map(({ asked }) => asked), live: [...computer.live.keys()] }
      }
      await news(untilMs - Date.now(), call.gone)
    }
  }
  const isOn = ({ member }: Owner) => accounts.byLogin(member.id)?.localAi === true

  const jobOf = (call: Call) => computers.get(keyOf(call))?.jobs.get(call.params.job!)

  const routes: Routes = {
    admin: {
      'PUT /api/local-ai': async call => {
        const { on } = await call.json()
        if (typeof on !== 'boolean') throw badRequest()
        const computer = computerOf(call)
        accounts.update(call.member.id, { localAi: on })
        computer.askedMs = on ? Date.now() : 0
        if (!on) {
          for (const breakOff of computer.live.values()) breakOff(new RunFailure('stopped'))
          computer.live.clear()
        }
        wake()
      },
      'GET /api/local-ai/next': next,
      'POST /api/local-ai/jobs/:job/pieces': async call => {
        const { pieces } = await call.json()
        for (const piece of asList(pieces)) {
          const [kind, text] = asList(piece).map(asString)
          if (kind && text) jobOf(call)?.onPiece(kind, text)
        }
      },
      'POST /api/local-ai/jobs/:job/done': async call => {
        const { response, error } = await call.json()
        const job = jobOf(call)
        if (isRecord(response)) job?.resolve(asList(response.content).filter(isRecord))
        else job?.reject(new RunFailure('local-ai', asString(error) || 'no answer'))
      },
      'POST /api/local-ai/make-words': async call => makeWords(await call.json()),
      /** What the AI of a computer did without this server. */
      'POST /api/local-ai/runs': async call => {
        const runs = asList((await call.json()).runs).filter(isRecord)
        for (const run of runs) {
          if (typeof run.id !== 'string' || run.member !== call.member.id) throw badRequest()
          ownRuns.put({ ...run, id: run.id })
        }
      },
    },
  }
  return { routes, open, answersFor: (owner: Owner) => isOn(owner) && isHere(computerOf(owner)) }
}
