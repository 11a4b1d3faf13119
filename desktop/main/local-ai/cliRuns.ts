// What Claude Code did for Lumaquill on this computer, told to the server. Each record waits in a file of its own
// until the server has it, through the application's end and times without a connection.

import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { asList, asString, isNumber, isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { readJson } from '../base/jsonFiles'
import { orReport, report, reportUnless } from '../base/report'
import { retryingFlush } from '../jobs/retryingFlush'
import type { CliCall } from './cliCalls'

type About = {
  kind: 'make' | 'describe'
  title: string
  project: string | null
  task: string | null
  part: number | null
  effort: string
}
export type CliRun = { id: string; member: string } & About & {
    startedAt: number
    endedAt: number
    /** "stopped" while it goes on: what the application's end leaves behind reads true. */
    state: 'done' | 'failed' | 'stopped'
    error: string
    calls: CliCall[]
  }
export type CliRuns = ReturnType<typeof createCliRuns>

const KEEP_MS = 365 * 24 * 3600 * 1000

export function createCliRuns({
  dir,
  member,
  send,
  now = Date.now,
  retryMs,
}: {
  dir: string
  /** Whose records may be sent now, and whose runs are recorded at all. */
  member: () => string | null
  /** Answers the status. */
  send: (run: CliRun) => Promise<number>
  now?: () => number
  retryMs?: number
}) {
  const fileOf = ({ id }: CliRun) => join(dir, `${id}.json`)
  let waiting = storedRuns(dir, now() - KEEP_MS)

  function save(run: CliRun) {
    try {
      mkdirSync(dir, { recursive: true })
      writeAtomic(fileOf(run), JSON.stringify(run))
    } catch (error) {
      report('Saving the record of an AI run', error) // it is sent all the same
    }
  }

  const flush = retryingFlush(
    async again => {
      for (;;) {
        const who = member()
        const run = waiting.find(one => one.member === who)
        if (!run) return
        const status = await send(run).catch(orReport('Sending the record of an AI run', 0))
        if (![200, 400, 413].includes(status)) return again(status)
        waiting = waiting.filter(one => one !== run)
        rmSync(fileOf(run), { force: true })
      }
    },
    retryMs,
    [403, 404],
  )

  return {
    flush,
    start(about: About) {
      const who = member()
      const startedAt = now()
      let run: CliRun | null = who
        ? {
            id: randomUUID(),
            member: who,
            ...about,
            startedAt,
            endedAt: startedAt,
            state: 'stopped',
            error: '',
            calls: [],
          }
        : null
      let kept = 0
      return {
        /** So that they are not lost with the application's end. */
        keep(calls: CliCall[]) {
          if (!run || calls.length === kept) return
          kept = calls.length
          save({ ...run, endedAt: now(), calls })
        },
        end(state: CliRun['state'], calls: CliCall[], error = '') {
          if (run && calls.length > 0) {
            const ended = { ...run, endedAt: now(), state, error, calls }
            waiting = [...waiting, ended]
            save(ended)
            void flush()
          }
          run = null
        },
      }
    },
  }
}

function storedRuns(dir: string, since: number): CliRun[] {
  try {
    return readdirSync(dir).flatMap(name => {
      const run = readJson(join(dir, name))
      if (isStored(run) && `${run.id}.json` === name && run.startedAt > since) return [run]
      rmSync(join(dir, name), { recursive: true, force: true })
      return []
    })
  } catch (error) {
    reportUnless('gone', 'Reading the records of AI runs', error)
    return []
  }
}

const isStored = (run: unknown): run is CliRun =>
  isRecord(run) &&
  asString(run.member) !== '' &&
  asList(run.calls).length > 0 &&
  isNumber(run.startedAt) &&
  typeof run.id === 'string'
