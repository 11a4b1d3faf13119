import { rm } from 'node:fs/promises'
import { pathTo } from '../../../shared/server/pathTo'
import type { ServerAnswer } from '../../bridge/account'
import { orReport, report } from '../base/report'
import type { CallServer } from '../base/serverCall'
import type { ProjectEntry, ProjectStore } from './projectStore'

export type ForgettingDeps = {
  store: ProjectStore
  serial: <T>(work: () => Promise<T>) => Promise<T>
  call: () => CallServer | null
  trash: (path: string) => Promise<void>
  /** Looks for folders that are not where they were. */
  findMoved: () => Promise<unknown>
}

const GONE: ServerAnswer = { status: 200, json: {} }
const isGone = ({ status }: ServerAnswer) => (status >= 200 && status < 300) || status === 404

/** What stays of an import that was deleted here, for as long as the server may have it. */
const isTrace = (entry: ProjectEntry | undefined) => entry?.leaving && !entry.dir && !entry.path

/**
 * A project goes from the server, then from this computer. It is marked before, so that a crash in between leaves no
 * folder that nobody sees: the next pass goes on, or takes the mark away where the server has the project still.
 */
export function createForgetting({ store, serial, call, trash, findMoved }: ForgettingDeps) {
  const { entries, save, folderOf } = store
  const endings: ((id: string) => unknown)[] = []
  /** Cut short by the application's end, or left open by a server that did not answer. */
  const unfinished = new Set([...entries].filter(([, entry]) => entry.leaving).map(([id]) => id))

  function saveOrReport() {
    try {
      save()
    } catch (error) {
      report('Saving that a project is deleted', error) // a full disk must not keep the member from making room
    }
  }

  function mark(id: string, isLeaving: boolean) {
    const entry = entries.get(id)
    if (isLeaving && entry) entry.leaving = true
    else delete entry?.leaving
    saveOrReport()
  }

  /** For work in the serial line. */
  async function clearAway(id: string) {
    if (entries.get(id)?.dir && !folderOf(id)) await findMoved()
    const folder = folderOf(id)
    try {
      if (folder) await trash(folder)
    } catch (error) {
      report('Moving a project to the trash', error)
      unfinished.add(id)
      return
    }
    // Stills and other scratch files, which can be large.
    await rm(store.workDir(id), { recursive: true, force: true }).catch(
      orReport('Clearing away the work of a project', undefined),
    )
    const { hub, unanswered } = entries.get(id) ?? {}
    if (hub && unanswered) entries.set(id, { hub, leaving: true })
    else entries.delete(id)
    saveOrReport()
  }

  const deleteThere = async (id: string): Promise<ServerAnswer> =>
    (await call()?.('DELETE', pathTo('/api/projects/:id', { id }))) ?? { status: 0, json: {} }

  async function clearTrace(id: string) {
    if (isGone(await deleteThere(id))) {
      entries.delete(id)
      saveOrReport()
    } else unfinished.add(id)
  }

  async function endWork(id: string) {
    for (const end of endings) {
      try {
        await end(id)
      } catch (error) {
        report('Ending the work on a project', error)
      }
    }
  }

  return {
    /** Ends what still works on the project or only made sense with it. One after the other, as they were given. */
    beforeForgetting: (end: (id: string) => unknown) => void endings.push(end),

    /** Answers the server's refusal, with everything still in its place. */
    async forget(id: string): Promise<ServerAnswer> {
      const entry = entries.get(id)
      mark(id, true)
      const isOnlyHere = entry?.pending || entry?.own
      const answer = isOnlyHere ? GONE : await deleteThere(id)
      if (!isGone(answer)) {
        if (answer.status === 0) unfinished.add(id)
        else mark(id, false)
        return answer
      }
      await endWork(id)
      await serial(() => clearAway(id))
      if (isTrace(entries.get(id))) void clearTrace(id) // the member need not wait for a server that does not answer
      return GONE
    },

    /** For work in the serial line. Answers whether a project went. */
    async finishForgetting(listed: ReadonlyMap<string, unknown>): Promise<boolean> {
      const ids = [...unfinished].filter(id => entries.has(id))
      unfinished.clear()
      for (const id of ids) {
        if (listed.has(id) && isTrace(entries.get(id))) await clearTrace(id)
        else if (listed.has(id)) mark(id, false)
        else {
          await endWork(id)
          await clearAway(id)
        }
      }
      return ids.length > 0
    },
  }
}
