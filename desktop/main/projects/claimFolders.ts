import type { ProjectItem } from './projectFolders'

/**
 * Which folder is which project's, when several name the same: the one where the project was seen last keeps it,
 * and the others are copies that become projects of their own.
 */
export function claimFolders(items: readonly ProjectItem[], lastDirOf: (id: string) => string | undefined) {
  const claimed = new Map<string, ProjectItem>()
  for (const item of items) {
    const { id } = item.meta
    if (id && lastDirOf(id) === item.dir) claimed.set(id, item)
  }
  for (const item of items) {
    const { id } = item.meta
    if (id && !claimed.has(id)) claimed.set(id, item)
  }
  return { claimed, others: items.filter(item => !item.meta.id || claimed.get(item.meta.id) !== item) }
}
