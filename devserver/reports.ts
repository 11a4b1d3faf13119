// What applications report: the steps of long tasks, and finished exports. Either may come twice, when an answer was
// lost on its way.

import { appendFileSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { asList, asString, isNumber, isRecord, type JsonRecord } from '../shared/narrow'
import { openRecords } from './files'
import { badRequest, Refusal } from './refusal'
import type { Routes } from './routes'
import type { Works } from './work'

/**
 * One record for each task, replaced by every later report; the steps themselves go to the log.
 */
type Report = { id: string; member: string; task: JsonRecord; state: string; stuck: unknown }

const maxEvents = 200
const maxRecords = 100

export function reportRoutes({ dataDir, works }: { dataDir: string; works: Works }): Routes {
  const reports = openRecords<Report>(join(dataDir, 'task-reports'))
  const events = openLog(join(dataDir, 'task-events'))
  const exported = openLog(join(dataDir, 'exports'))

  return {
    member: {
      'POST /api/tasks/:id/events': async call => {
        const id = call.params.id!
        const body = await call.json()
        const { task, state } = body
        // Six characters follow the prefix: digits from 2 to 9 and capitals without I, L, O and U,
        // as in LQ-ABC234. The task in the body must carry the id of the path.
        if (!/^LQ-[2-9A-HJKMNP-TV-Z]{6}$/.test(id) || !isRecord(task) || task.id !== id) throw badRequest()
        // Whoever reports a task first owns it. This is checked before the log is touched, so
        // nobody adds steps to another member's task.
        const known = reports.get(id)
        if (known && known.member !== call.member.id)
          throw new Refusal(403, 'forbidden', '这个任务属于另一个账号。')
        const list = asList(body.events).filter(isRecord)
        if (list.length > maxEvents) throw new Refusal(413, 'too-big', '一次发送的步骤太多了。')
        // A step is known by its number; 0 counts, but a step without a number gets an empty key
        // and is passed over.
        events.add(id, list, event => (isNumber(event.seq) ? String(event.seq) : ''))
        reports.put({ id, member: call.member.id, task, state: asString(state), stuck: body.stuck ?? null })
        if (state === 'failed' || state === 'stopped') works.taskEnded(call.member.id, id)
      },
      'POST /api/records': async call => {
        const { records } = await call.json()
        if (!Array.isArray(records) || !records.every(isRecord)) throw badRequest()
        if (records.length > maxRecords) throw new Refusal(413, 'too-big', '一次发送的记录太多了。')
        // Each member has a log of their own, so equal record ids of two members do not displace
        // each other.
        exported.add(call.member.id, records, record => asString(record.id))
      },
    },
  }
}

/** Files that only grow, one line an entry; an entry whose key is there already is passed over. */
function openLog(dir: string) {
  mkdirSync(dir, { recursive: true })
  const keys = new Map<string, Set<string>>()
  return {
    add(name: string, entries: JsonRecord[], keyOf: (entry: JsonRecord) => string) {
      const path = join(dir, `${encodeURIComponent(name)}.jsonl`)
      // The file is read once for each name; after that the keys in memory decide, so lines added
      // by other means go unnoticed until a restart.
      const seen = keys.get(name) ?? new Set(linesOf(path).map(line => keyOf(JSON.parse(line))))
      keys.set(name, seen)
      const fresh = entries.filter(entry => {
        const key = keyOf(entry)
        if (!key || seen.has(key)) return false
        // Marked while filtering, so a key that comes twice in one batch is also kept once: 1, 1,
        // 2 gives 1, 2.
        seen.add(key)
        return true
      })
      if (fresh.length > 0) appendFileSync(path, fresh.map(entry => `${JSON.stringify(entry)}\n`).join(''))
    },
  }
}

function linesOf(path: string): string[] {
  try {
    // The newline after the last entry leaves an empty string behind, which would fail as JSON if
    // it were not filtered out. A file that cannot be read counts as empty.
    return readFileSync(path, 'utf8').split('\n').filter(Boolean)
  } catch {
    return []
  }
}
