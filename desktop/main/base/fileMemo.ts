import { statsOf } from './statsOf'

// Some file systems count times in steps of two seconds: a younger file may change once more without a trace.
const SETTLED_MS = 2000

/**
 * What `read` makes of a file, read again only when the file changed. Null for a missing one. Thousands of
 * projects are looked at every two seconds while the page waits for one of them.
 */
export function fileMemo<T>(read: (file: string) => T | null) {
  const known = new Map<string, { mark: string; value: T | null }>()
  return (file: string): T | null => {
    const stats = statsOf(file)
    if (!stats) {
      known.delete(file)
      return null
    }
    const mark = `${stats.ino} ${stats.size} ${stats.mtimeMs} ${stats.ctimeMs}`
    const before = known.get(file)
    if (before?.mark === mark) return before.value
    const value = read(file)
    if (Date.now() - stats.ctimeMs > SETTLED_MS) known.set(file, { mark, value })
    else known.delete(file)
    return value
  }
}
