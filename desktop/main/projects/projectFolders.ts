import { type Dirent, lstatSync, mkdirSync, readdirSync, renameSync } from 'node:fs'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { isRecord } from '../../../shared/narrow'
import { IS_WINDOWS } from '../../../shared/node/platform'
import { realPathIfThere } from '../../../shared/node/realPlace'
import { isProjectId } from '../../../shared/projectIds'
import type { Hub } from '../../../shared/server/projects'
import { breather } from '../base/breather'
import { byName, isDir, isInside, isPlainFolder, listDir } from '../base/folders'
import { readJson, writeJson } from '../base/jsonFiles'
import { reportUnless } from '../base/report'
import { freeDir } from '../base/safeName'

const HUB_DIRS: Record<Hub, string> = { get: 'Plumcast', add: 'Dabcast' }
export const EFFECTS_DIR = 'Effects'
export const FONTS_DIR = 'Fonts'
export const ADMIN_DIR = 'admin'
/** The system's own folder, which holds what the agent's turns changed. */
export const BACKUPS = '.lumaquill'
/** The folders of every root, which are one with those of the same name when two roots become one. */
export const JOINED = [...Object.values(HUB_DIRS), EFFECTS_DIR, FONTS_DIR, ADMIN_DIR]
export const META = 'project.json'
export const RESULT = 'result.json'

/** What project.json holds. A folder is a project folder when it has a readable one. */
export type ProjectMeta = {
  lumaquill: 1
  /** Null in a folder that the member brought in and that has no project yet. */
  id: string | null
  hub: Hub
  /** Relative to the folder. */
  video: string | null
  /** Null in older files: the folder's place tells the group then. */
  group: string | null
}
export type ProjectItem = { dir: string; name: string; group: string; meta: ProjectMeta }

export const isHub = (value: unknown): value is Hub => value === 'get' || value === 'add'
export const hubDir = (root: string, hub: Hub) => join(root, HUB_DIRS[hub])
export const effectsDir = (root: string) => join(root, EFFECTS_DIR)
export const fontsRoot = (root: string) => join(root, FONTS_DIR)

/** The hub whose folder holds this one directly. */
export function hubAt(root: string, folder: string): Hub | null {
  const parent = dirname(resolve(folder))
  if (parent === resolve(hubDir(root, 'get'))) return 'get'
  return parent === resolve(hubDir(root, 'add')) ? 'add' : null
}

export const cleanGroup = (value: unknown) => (typeof value === 'string' ? value.trim().slice(0, 120) : '')

export function readMeta(folder: string): ProjectMeta | null {
  const json = readJson(join(folder, META))
  if (!isRecord(json) || json.lumaquill !== 1 || !isHub(json.hub)) return null
  const { id, hub, video, group } = json
  return {
    lumaquill: 1,
    id: isProjectId(id) ? id : null,
    hub,
    video: typeof video === 'string' && isInside(folder, video) ? video : null,
    group: group === undefined ? null : cleanGroup(group),
  }
}

export function writeMeta(folder: string, { id, hub, video, group }: Omit<ProjectMeta, 'lumaquill'>) {
  writeJson(join(folder, META), { lumaquill: 1, id, hub, video, group: group ?? '' })
}

export const isProjectFolder = (folder: string) => readMeta(folder) !== null

// Entries of the root are on level 0. Folders of the last level are looked at and not opened.
const LAST_LEVEL = 5

/**
 * Finds the project folders, wherever the member put them. `complete` is false when a folder could not be read,
 * so that what is missing may still be there.
 */
export async function scan(
  root: string,
  metaOf: (folder: string) => ProjectMeta | null = readMeta,
): Promise<{ items: ProjectItem[]; complete: boolean }> {
  const items: ProjectItem[] = []
  let complete = true
  const pause = breather()
  const isNewLink = linkTest(root)

  async function walk(folder: string, level: number): Promise<void> {
    let entries: Dirent[]
    try {
      entries = readdirSync(folder, { withFileTypes: true }).sort(byName)
    } catch (error) {
      reportUnless('gone', 'Looking for projects in a folder', error)
      complete = false
      return
    }
    for (const entry of entries) {
      if (entry.name.startsWith('.')) continue
      if (level === 0 && (entry.name === EFFECTS_DIR || entry.name === FONTS_DIR)) continue
      const dir = join(folder, entry.name)
      if (entry.isSymbolicLink() ? !isDir(dir) || !isNewLink(dir) : !entry.isDirectory()) continue
      const meta = metaOf(dir)
      if (meta) items.push({ dir, name: entry.name, group: meta.group ?? groupAt(root, dir), meta })
      else if (level < LAST_LEVEL) await walk(dir, level + 1)
      await pause()
    }
  }
  await walk(root, 0)
  return { items, complete }
}

// A link back into the root would show its projects a second time, as if the member had copied them.
function linkTest(root: string) {
  const seen = [realPathIfThere(root)]
  return (link: string) => {
    const real = realPathIfThere(link)
    if (seen.some(folder => folder === real || isInside(folder, real) || isInside(real, folder))) return false
    seen.push(real)
    return true
  }
}

function groupAt(root: string, dir: string): string {
  const parts = relative(root, dirname(dir)).split(sep)
  if (Object.values(HUB_DIRS).includes(parts[0]!)) parts.shift()
  return cleanGroup(parts.join('/'))
}

/**
 * Brings project.json up to date and the folder directly into its hub's folder. Answers the folder it left, or
 * null when it stayed.
 */
export function place(root: string, item: ProjectItem, hub: Hub): string | null {
  if (item.meta.hub !== hub || item.meta.group !== item.group) {
    const meta = { ...item.meta, hub, group: item.group }
    writeMeta(item.dir, meta)
    item.meta = meta
  }
  if (hubAt(root, item.dir) === hub) return null
  mkdirSync(hubDir(root, hub), { recursive: true })
  const left = dirname(item.dir)
  const target = freeDir(hubDir(root, hub), item.name)
  renameSync(item.dir, target)
  item.dir = target
  item.name = basename(target)
  return left
}

const LITTER = ['.DS_Store', ...(IS_WINDOWS ? ['Thumbs.db', 'desktop.ini'] : [])]

/**
 * Folders that are left empty, the deepest first. With starting folders only those and their parents are looked
 * at.
 */
export async function leftovers(root: string, from?: string[]): Promise<string[]> {
  const kept = [EFFECTS_DIR, FONTS_DIR, ...Object.values(HUB_DIRS)].map(name => join(root, name))
  const closed = kept.slice(0, 2)
  const taken = new Set<string>()

  function take(folder: string): boolean {
    if (taken.has(folder)) return true
    if (!isInside(root, folder) || kept.includes(folder)) return false
    if (closed.some(dir => isInside(dir, folder))) return false
    try {
      if (!lstatSync(folder).isDirectory()) return false // what a link leads to is not the root's
      // Read here: a folder that cannot be read is anything but empty.
      const names = readdirSync(folder)
      if (!names.every(name => LITTER.includes(name) || taken.has(join(folder, name)))) return false
    } catch {
      return false // gone, or closed to us
    }
    taken.add(folder)
    return true
  }

  if (from) {
    for (const start of from) for (let folder = start; take(folder); ) folder = dirname(folder)
    return [...taken]
  }
  const pause = breather()
  async function walk(folder: string, level: number): Promise<void> {
    for (const name of listDir(folder)) {
      const dir = join(folder, name)
      if (name.startsWith('.') || closed.includes(dir) || !isPlainFolder(dir) || isProjectFolder(dir))
        continue
      if (level < LAST_LEVEL) await walk(dir, level + 1)
      take(dir)
      await pause()
    }
  }
  await walk(root, 0)
  return [...taken]
}
