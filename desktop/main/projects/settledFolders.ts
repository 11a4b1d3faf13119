import { statSync } from 'node:fs'
import { join } from 'node:path'
import { listDir } from './projectFolders'

/**
 * Tells the folders that came to rest. One that is still being copied in would be torn apart by a move, and read
 * half. `lookAgain` is called when the young ones have had their time.
 */
export function createSettling(settleMs: number, lookAgain: () => void) {
  // Folders that the import brought in: they appeared complete.
  const whole = new Set<string>()
  let timer: NodeJS.Timeout | null = null

  return {
    isSettled(dir: string): boolean {
      if (whole.has(dir) || Math.abs(Date.now() - youngestMs(dir)) >= settleMs) return true
      timer ??= setTimeout(() => {
        timer = null
        lookAgain()
      }, settleMs)
      timer.unref()
      return false
    },
    isWhole: (dir: string) => void whole.add(dir),
    close() {
      if (timer) clearTimeout(timer)
    },
  }
}

/** When something last changed in a project folder or among its videos. */
function youngestMs(dir: string): number {
  const source = join(dir, 'source')
  const files = listDir(source).map(name => join(source, name))
  return Math.max(
    ...[dir, source, ...files].map(path => statSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0),
  )
}
