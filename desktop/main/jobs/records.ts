// The server counts who exported what. Records wait in a file until it has taken them, so that an export made
// offline is still counted, under the member who made it.

import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isNumber, isRecord } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { orReport, report, reportUnless } from '../base/report'
import type { CallServer } from '../base/serverCall'
import { retryingFlush } from './retryingFlush'

/**
 * What a runner tells of an export; the outbox adds the member, the time and the app itself.
 */
export type ExportFacts = {
  format: 'mp4' | 'fcp' | 'effect' | 'effects' | 'subtitles'
  /** `source`: the id of the effect it was copied or installed from, the farthest back. */
  effects: { id: string; source: string | null }[]
  project?: string
}
/**
 * `effect` and `source` are null for a project that used no effects.
 */
export type ExportRecord = {
  id: string
  member: string
  action: 'export'
  format: ExportFacts['format']
  effect: string | null
  source: string | null
  project: string | null
  at: number
  app: string
}

const BATCH = 100
/**
 * Applied only when the stored records are read, so a record does not expire while the app runs.
 */
const KEEP_MS = 365 * 24 * 3600 * 1000

export type OutboxDeps = {
  read: () => string
  write: (text: string) => void
  member: () => string | null
  /** Answers the status. */
  send: (records: ExportRecord[]) => Promise<number>
  app: string
  now?: () => number
  retryMs?: number
}

export function createOutbox({ read, write, member, send, app, now = Date.now, retryMs }: OutboxDeps) {
  // Replaced by a new array at each change and never altered in place, so a batch being sent stays
  // as it was.
  let records = storedRecords(read, now() - KEEP_MS)

  function save() {
    try {
      write(JSON.stringify(records))
    } catch (error) {
      report('Saving the records of exports', error) // they go into the file with the next change
    }
  }

  // Sends batch after batch until this member has none left. Calling `again` leaves the loop and
  // has the records tried later; they stay in the list and in the file.
  const flush = retryingFlush(async again => {
    for (;;) {
      // Asked for in each round, because the member can change while a batch is on its way.
      const who = member()
      const batch = records.filter(record => record.member === who).slice(0, BATCH)
      if (!who || batch.length === 0) return
      // A send that throws counts as status 0, which leads to another try.
      const status = await send(batch).catch(orReport('Sending the records of exports', 0))
      // 400 and 413 refuse the batch itself. It is dropped like one that was taken, as it would
      // otherwise stay first in line and hold up those behind it.
      if (![200, 400, 413].includes(status)) return again(status)
      // Removed by id, because an export may have added records during the send.
      const sent = new Set(batch.map(record => record.id))
      records = records.filter(record => !sent.has(record.id))
      save()
    }
  }, retryMs)

  function exported(who: string | null | undefined, { format, effects, project }: ExportFacts) {
    // A project without effects still counts once, through a single null: no effects with project
    // p1 make one record, two effects make two.
    const used = effects.length > 0 || !project ? effects : [null]
    if (!who || used.length === 0) return
    const at = now()
    const made = used.map(
      (effect): ExportRecord => ({
        id: randomUUID(),
        member: who,
        action: 'export',
        format,
        effect: effect?.id ?? null,
        source: effect?.source ?? null,
        project: project ?? null,
        at,
        app,
      }),
    )
    records = [...records, ...made]
    // Saved before sending, so that the records outlast a quit during the call.
    save()
    void flush()
  }

  return { flush, waiting: () => records, exported }
}

/**
 * Damaged text gives an empty list, while a damaged item is left out and the others stay.
 */
function storedRecords(read: () => string, since: number): ExportRecord[] {
  try {
    const stored: unknown = JSON.parse(read())
    return Array.isArray(stored) ? stored.filter(item => isStored(item) && item.at > since) : []
  } catch (error) {
    reportUnless('gone', 'Reading the records of exports', error)
    return []
  }
}

/**
 * Checks only the fields that the outbox itself relies on: the id for removal, the member for
 * choosing a batch and the time for the age limit.
 */
const isStored = (item: unknown): item is ExportRecord =>
  isRecord(item) && typeof item.id === 'string' && typeof item.member === 'string' && isNumber(item.at)

export type RecordsDeps = {
  userDataDir: string
  call: CallServer
  member: () => string | null
  app: string
}

export function createRecords({ userDataDir, call, member, app }: RecordsDeps) {
  const file = join(userDataDir, 'records.json')
  const outbox = createOutbox({
    read: () => readFileSync(file, 'utf8'),
    write: text => writeAtomic(file, text),
    member,
    send: async records => (await call('POST', '/api/records', { records })).status,
    app,
  })
  // Sends what an earlier run left behind, without keeping the caller waiting.
  void outbox.flush()
  return { recordExport: outbox.exported, sendRecords: outbox.flush }
}
export type Records = ReturnType<typeof createRecords>
