// Earlier versions made effects in runs of another kind, and left a film of each that shows the effect over its video.
// The page still plays them.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type Cue, isCue } from '../../../shared/effectFormat'
import { readRecord } from '../../../shared/node/readEffectFile'
import { fileResponse, notFound } from '../../shell/fileResponse'
import type { RyAnswer, RyRequest } from '../../shell/shell'

const RUN = /^x_[\w-]+$/
const COMPARE = 'compare.mov'

export type OldComparisons = ReturnType<typeof createOldComparisons>

export function createOldComparisons(userDataDir: string) {
  const runDir = (run: string) => join(userDataDir, 'extract', run)

  return {
    /** What the film shows of a build; without cues the server knows them. Null when there is no film. */
    compareVideo(run: unknown, build: unknown): { cues: Cue[] | null } | null {
      if (typeof run !== 'string' || !RUN.test(run) || !Number.isInteger(build)) return null
      const dir = runDir(run)
      if (!existsSync(join(dir, COMPARE))) return null
      const shown = readRecord(dir, 'compare.json')?.build
      const cues = readRecord(join(dir, String(build)), 'content.json')?.cues
      return { cues: shown === build && Array.isArray(cues) ? cues.filter(isCue) : null }
    },

    extractResponse({ path, range }: Pick<RyRequest, 'path' | 'range'>): RyAnswer {
      const [run = '', name, ...more] = path.split('/').filter(Boolean)
      if (!RUN.test(run) || name !== COMPARE || more.length > 0) return notFound
      return fileResponse(join(runDir(run), COMPARE), 'video/quicktime', { range })
    },
  }
}
