import { existsSync } from 'node:fs'
import { isRecord } from '../../../shared/narrow'
import type { Handlers } from '../../bridge/contract'
import { adminDir, createAdminPages } from '../admin/adminPages'
import { report } from '../base/report'
import { type TreeWatcher, watchTree } from '../projects/watchTree'
import type { Services } from './services'
import type { Projects } from './startProjects'

const SETTLE_MS = 800

/** The pages that administrators see, and nobody else. */
export function startAdmin({ shell, onMember }: Services, { projectsRoot }: Projects) {
  const pages = createAdminPages()
  let isAdmin = false
  let watcher: TreeWatcher | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  const tell = () => shell.bridge.push('adminChanged', undefined)

  function watch() {
    watcher?.close()
    watcher = null
    const dir = adminDir(projectsRoot())
    if (!existsSync(dir)) return
    const changed = () => {
      clearTimeout(timer)
      timer = setTimeout(tell, SETTLE_MS)
      timer.unref()
    }
    try {
      watcher = watchTree(dir, changed, () => watcher?.close())
    } catch (error) {
      report('Watching the admin pages', error) // they are read again whenever the window is looked at
    }
  }
  onMember(member => {
    const wasAdmin = isAdmin
    isAdmin = isRecord(member) && member.role === 'admin'
    if (isAdmin !== wasAdmin) tell()
  })
  shell.lifeCycle.onQuit(() => watcher?.close())

  return {
    adminCode: (path: string) => (isAdmin ? pages.code(projectsRoot(), path) : null),
    handlers: {
      async adminPages() {
        if (!isAdmin) return []
        watch()
        return pages.read(projectsRoot())
      },
    } satisfies Partial<Handlers>,
  }
}
