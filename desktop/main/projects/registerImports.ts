// An imported project is there at once, with or without the server. Here the server hears of it, asked again until
// it answers.

import type { ServerAnswer } from '../../bridge/account'
import { orReport } from '../base/report'
import type { CallServer } from '../base/serverCall'
import type { ProjectStore } from './projectStore'
import { updatedAtOf } from './syncResults'

const REGISTER_AGAIN_MS = 10_000

export type RegistrationDeps = {
  store: ProjectStore
  serial: <T>(work: () => Promise<T>) => Promise<T>
  call: () => CallServer | null
  onChange: () => void
}

export function createRegistration({ store, serial, call: callNow, onChange }: RegistrationDeps) {
  const { entries, save } = store
  let timer: NodeJS.Timeout | null = null

  const pendingIds = () =>
    [...entries].filter(([, entry]) => entry.pending && !entry.leaving).map(([id]) => id)

  /** Null when the server knows the project, else its refusal. Runs in the serial line. */
  async function registerNow(id: string): Promise<ServerAnswer | null> {
    const call = callNow()
    const entry = entries.get(id)
    if (!call || !entry?.pending) return null
    const { fileName, fileSize, duration } = entry.pending
    const name = store.nameOfProject(id) || entry.pending.name
    const answer = await call('POST', '/api/projects', {
      id,
      hub: entry.hub,
      name,
      folder: entry.group ?? '',
      fileName,
      fileSize,
      duration,
    })
    if (answer.status !== 200) {
      if (answer.status === 0 || answer.status >= 500) {
        entry.unanswered = true
        save()
        registerLater()
      }
      return answer
    }
    if (entry.leaving) {
      entry.unanswered = true // for whoever deletes it now
      return null
    }
    delete entry.pending
    delete entry.unanswered
    entry.name = name.normalize()
    entry.at = updatedAtOf(answer)
    save()
    onChange()
    return null
  }

  const register = async (id: string): Promise<ServerAnswer | null> =>
    entries.get(id)?.pending ? serial(() => registerNow(id)) : null

  /** False when the server cannot be reached. */
  async function registerAll(registerOne: typeof register): Promise<boolean> {
    for (const id of pendingIds()) if ((await registerOne(id))?.status === 0) return false
    return true
  }

  const registerOrReport = (id: string) =>
    register(id).catch(orReport('Telling the server of an import', null))

  function registerLater() {
    timer ??= setTimeout(() => {
      timer = null
      void registerAll(registerOrReport)
    }, REGISTER_AGAIN_MS)
    timer.unref()
  }

  return {
    register,
    /** For work in the serial line. */
    registerPending: () => registerAll(registerNow),
    close() {
      if (timer) clearTimeout(timer)
    },
  }
}
