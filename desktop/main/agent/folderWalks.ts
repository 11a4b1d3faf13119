import { type Dirent, readdirSync, type Stats } from 'node:fs'
import { join } from 'node:path'
import { IS_WINDOWS } from '../../../shared/node/platform'
import { breather } from '../base/breather'
import { ownStatsOf, statsOf } from '../base/statsOf'
import { BACKUPS } from '../projects/projectFolders'
import { insideRoot, realpath, relOf } from './workspacePaths'

const SKIP = new Set([
  ...['node_modules', '.git', BACKUPS, '.DS_Store'],
  ...(IS_WINDOWS ? ['Thumbs.db', 'desktop.ini'] : []),
])
/** What is made from an effect's sources: shown, but nobody wants to read through it. */
const SHALLOW = ['live', 'preview']
const MOST_STAMPS = 100_000

/** One line a name, folders with a "/", files with their size. */
export async function listing(
  root: string,
  folder: string,
  { recursive }: { recursive: boolean },
): Promise<string[]> {
  const realRoot = realpath(root)
  const pause = breather()
  const lines: string[] = []

  async function walk(dir: string, inside: string, above: readonly string[]): Promise<void> {
    let names: string[]
    try {
      names = readdirSync(dir).sort()
    } catch {
      return // gone again, or closed to us
    }
    for (const name of names) {
      if (SKIP.has(name)) continue
      await pause()
      const [path, shown] = [join(dir, name), inside + name]
      const stats = statsOf(path)
      if (!stats?.isDirectory()) {
        lines.push(`${shown} ${stats?.size ?? 0}`)
        continue
      }
      lines.push(`${shown}/`)
      if (!recursive || SHALLOW.includes(name)) continue
      const real = realpath(path)
      // A link may lead out of the workspace, or back to a folder that is being listed.
      if (insideRoot(realRoot, real) && !above.includes(real)) await walk(path, `${shown}/`, [...above, real])
    }
  }
  const start = relOf(root, folder)
  await walk(folder, start && `${start}/`, [realpath(folder)])
  return lines
}

export const stampOf = ({ size, mtimeMs }: Stats) => `${size}:${mtimeMs}`

/** What every file below the folder looks like at this moment: its size and when it was changed. */
export async function snapshot(folder: string): Promise<Map<string, string>> {
  const stamps = new Map<string, string>()
  const pause = breather()

  async function walk(dir: string, inside: string): Promise<void> {
    let entries: Dirent[]
    try {
      entries = readdirSync(dir, { withFileTypes: true })
    } catch {
      return // gone again, or closed to us
    }
    for (const entry of entries) {
      if (SKIP.has(entry.name) || entry.name === 'live') continue
      if (stamps.size > MOST_STAMPS) return
      const path = join(dir, entry.name)
      if (entry.isDirectory()) await walk(path, `${inside}${entry.name}/`)
      else {
        const stats = ownStatsOf(path)
        if (stats) stamps.set(inside + entry.name, stampOf(stats))
      }
      await pause()
    }
  }
  await walk(folder, '')
  return stamps
}
