import { existsSync, type Stats } from 'node:fs'
import { join } from 'node:path'
import { breather } from '../base/breather'
import { listDir } from '../base/folders'
import { ownStatsOf, statsOf } from '../base/statsOf'
import type { ProjectItem } from './projectFolders'

// How much longer a folder rests before its video is given up: the copy may wait for the member, or for a slow disk.
const WITHOUT_VIDEO = 30

type Folder = Pick<ProjectItem, 'dir' | 'meta'>

/**
 * Tells the folders that came to rest. One that is still being copied in would be torn apart by a move, and read
 * half. `lookAgain` is called when one of the others has had its time.
 */
export function createSettling(settleMs: number, lookAgain: () => void) {
  // Folders that the import brought in: they appeared complete.
  const whole = new Set<string>()
  const restless = new Map<string, Folder>()
  let timer: NodeJS.Timeout | null = null

  function isAtRest({ dir, meta }: Folder): Promise<boolean> {
    const isComplete = !meta.video || existsSync(join(dir, meta.video))
    return hasRested(dir, isComplete ? settleMs : settleMs * WITHOUT_VIDEO)
  }

  function lookSoon() {
    timer ??= setTimeout(async () => {
      timer = null
      for (const folder of restless.values())
        if (await isAtRest(folder)) {
          restless.clear()
          return lookAgain()
        }
      if (restless.size > 0) lookSoon()
    }, settleMs)
    timer.unref()
  }

  return {
    async isSettled(folder: Folder): Promise<boolean> {
      if (whole.has(folder.dir) || (await isAtRest(folder))) return true
      restless.set(folder.dir, folder)
      lookSoon()
      return false
    },
    isWhole: (dir: string) => void whole.add(dir),
    close() {
      restless.clear()
      if (timer) clearTimeout(timer)
    },
  }
}

/** Whether nothing anywhere in the folder has changed for so long. */
async function hasRested(folder: string, restMs: number, pause = breather()): Promise<boolean> {
  const isYoung = (stats: Stats | null) => Math.abs(Date.now() - (stats?.ctimeMs ?? 0)) < restMs
  if (isYoung(statsOf(folder))) return false
  for (const name of listDir(folder)) {
    const path = join(folder, name)
    const stats = ownStatsOf(path)
    if (isYoung(stats)) return false
    await pause()
    if (stats?.isDirectory() && !(await hasRested(path, restMs, pause))) return false
  }
  return true
}
