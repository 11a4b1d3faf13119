import { existsSync } from 'node:fs'
import { report } from '../base/report'
import { type TreeWatcher, watchTree } from '../projects/watchTree'
import { adminDir } from './adminPages'

const SETTLE_MS = 800

/** Tells of changes once they have settled. Each `watch` follows the folder to where it lies now. */
export function createAdminWatch(changed: () => void) {
  let watcher: TreeWatcher | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  const settle = () => {
    clearTimeout(timer)
    timer = setTimeout(changed, SETTLE_MS)
    timer.unref()
  }
  function close() {
    watcher?.close()
    watcher = null
  }
  return {
    close,
    watch(projectsRoot: string) {
      close()
      const dir = adminDir(projectsRoot)
      if (!existsSync(dir)) return
      try {
        watcher = watchTree(dir, settle, close)
      } catch (error) {
        report('Watching the admin pages', error) // they are read again whenever the window is looked at
      }
    },
  }
}
