import type { Stats } from 'node:fs'
import { join } from 'node:path'
import { statsOf } from '../../base/statsOf'
import { CONTENT, EFFECT_META, PLAYER_FILE, TEMPLATE } from './effectFiles'
import { type SourceWalk, walkSources } from './sourceHash'

/** One look at an effect folder, for everybody who asks about it in the same moment. */
export type FolderLook = {
  walk: SourceWalk
  meta: Stats | null
  template: Stats | null
  content: Stats | null
  player: Stats | null
}

export function lookAt(folder: string): FolderLook {
  const walk = walkSources(folder)
  return {
    walk,
    meta: statsOf(join(folder, EFFECT_META)),
    template: walk.files.get(TEMPLATE) ?? null,
    content: walk.files.get(CONTENT) ?? null,
    player: statsOf(join(folder, PLAYER_FILE)),
  }
}

/** Equal texts mean an unchanged file: its time and size, short enough for an address. */
export const markOf = (stats: Stats | null) =>
  stats ? `${Math.round(stats.mtimeMs).toString(36)}.${stats.size.toString(36)}` : '-'

/** Changes with every build of the player. Every address of it carries this. */
export const versionOf = (folder: string) => markOf(statsOf(join(folder, PLAYER_FILE)))

export const bornAtMs = (stats: Stats | null) => (stats ? Math.round(stats.birthtimeMs || stats.mtimeMs) : 0)
