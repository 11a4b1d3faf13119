import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '../../../../shared/narrow'
import { unfinished } from '../../../../shared/node/wholeFile'
import type { Runner } from '../../jobs/exportQueue'
import { effectsDir } from '../../projects/projectFolders'

/** About what a small effect takes. */
const ROOM = Buffer.alloc(1024 * 1024)

/** Why no effect can be written, in the system's words; null when it can. */
async function faultOf(root: string): Promise<string | null> {
  const trial = unfinished(join(effectsDir(root), '.room'))
  try {
    await mkdir(effectsDir(root), { recursive: true })
    await writeFile(trial, ROOM)
    return null
  } catch (error) {
    return messageOf(error)
  } finally {
    await rm(trial, { force: true }).catch(() => {}) // then it was not written either
  }
}

/**
 * Making an effect takes minutes and credits, and an agent that cannot write only says that it did not get there. So
 * the library is tried before, and once more when no effect came.
 */
export const withLibraryRoom =
  (root: () => string | null, make: Runner): Runner =>
  async (args, context) => {
    async function fault() {
      const folder = root()
      return folder === null ? 'no-root' : faultOf(folder)
    }
    const before = await fault()
    if (before) return { ok: false, error: before }
    const answer = await make(args, context)
    return answer.ok || context.signal.aborted
      ? answer
      : { ok: false, error: (await fault()) ?? answer.error }
  }
