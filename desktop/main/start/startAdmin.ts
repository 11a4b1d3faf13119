import { isRecord } from '../../../shared/narrow'
import type { Handlers } from '../../bridge/contract'
import { createAdminPages } from '../admin/adminPages'
import { createAdminWatch } from '../admin/watchAdminPages'
import type { Services } from './services'
import type { Projects } from './startProjects'

/** The pages that administrators see, and nobody else. */
export function startAdmin({ shell, onMember }: Services, { projectsRoot }: Projects) {
  const tell = () => shell.bridge.push('adminChanged', undefined)
  const pages = createAdminPages()
  const { watch, close } = createAdminWatch(tell)
  let isAdmin = false
  onMember(member => {
    const wasAdmin = isAdmin
    isAdmin = isRecord(member) && member.role === 'admin'
    if (isAdmin !== wasAdmin) tell()
  })
  shell.lifeCycle.onQuit(close)

  return {
    adminCode: (path: string) => (isAdmin ? pages.code(projectsRoot(), path) : null),
    handlers: {
      async adminPages() {
        if (!isAdmin) return []
        watch(projectsRoot())
        return pages.read(projectsRoot())
      },
    } satisfies Partial<Handlers>,
  }
}
