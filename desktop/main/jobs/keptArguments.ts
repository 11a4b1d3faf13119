import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { asList } from '../../../shared/narrow'
import { writeAtomic } from '../../../shared/node/wholeFile'
import { report } from '../base/report'

/** What each task was asked for, a file a task, so that it can run again after a quit. */
export function createKeptArguments(dir: string) {
  const fileOf = (id: string) => join(dir, `${id}.json`)
  const fresh = new Map<string, unknown[]>()

  return {
    has: (id: string) => existsSync(fileOf(id)),
    /** Answers whether they are kept; where they are not, the task still runs once, from memory. */
    put(id: string, args: unknown[]): boolean {
      fresh.set(id, args)
      try {
        mkdirSync(dir, { recursive: true })
        writeAtomic(fileOf(id), JSON.stringify(args))
        return true
      } catch (error) {
        report('Keeping what a task was asked for', error)
        return false
      }
    },
    take(id: string): unknown[] {
      const args = fresh.get(id) ?? asList(JSON.parse(readFileSync(fileOf(id), 'utf8')))
      fresh.delete(id)
      return args
    },
    drop(id: string) {
      fresh.delete(id)
      try {
        rmSync(fileOf(id), { force: true })
      } catch (error) {
        report('Removing what a task was asked for', error) // it only takes space: the task itself goes on
      }
    },
  }
}
