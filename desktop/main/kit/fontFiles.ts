import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { fontDirs } from './link'

export const FONT_FILE = /\.(otf|ttf|ttc|otc|woff2?)$/i
const LEVELS = 3

/** The font files in the folders that the core named, and up to three folders deep in them. */
export const fontFiles = async (dirs = fontDirs()): Promise<string[]> =>
  (await Promise.all(dirs.map(dir => filesIn(dir, LEVELS)))).flat()

async function filesIn(dir: string, levels: number): Promise<string[]> {
  // One that is missing or closed to us must not cost the others.
  const entries = await readdir(dir, { withFileTypes: true }).catch(() => [])
  const found = entries.map(async entry => {
    const path = join(dir, entry.name)
    if (entry.name.startsWith('.') || entry.name === 'node_modules') return []
    if (entry.isDirectory()) return levels > 0 ? filesIn(path, levels - 1) : []
    const isFile = FONT_FILE.test(entry.name) && (await stat(path).catch(() => null))?.isFile()
    return isFile ? [path] : []
  })
  return (await Promise.all(found)).flat()
}
