// A pack is an effect folder on its way between computers: its sources and its built player, without anything that is
// the member's own.

import { constants, cpSync, existsSync, lstatSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type EffectInfo, type EffectMeta, PLAYER_VERSION } from '../../../../shared/effectFormat'
import { writeJson } from '../../base/jsonFiles'
import { freeDir } from '../../base/safeName'
import { markBuilt } from '../library/builds'
import { CONTENT, newId, PLAYER_FILE, PLAYER_PAGE, TEMPLATE, writeEffectMeta } from '../library/effectFiles'
import { effectParent, pointPlayer } from '../library/newEffect'
import { describeKey, filesHash, sourceFiles, sourceHash } from '../library/sourceHash'

export const PACK = 'pack.json'
const PLAYER_FILES = [PLAYER_PAGE, PLAYER_FILE]
const PRIVATE = ['notes.md']

/** Copies what belongs into a pack, and answers its hash. Fails for an effect that was never built. */
export function stagePack(folder: string, stageDir: string, pack: { id: string; path: string }): string {
  const paths = [...sourceFiles(folder).filter(path => !PRIVATE.includes(path)), ...PLAYER_FILES]
  for (const path of paths) {
    const target = join(stageDir, path)
    mkdirSync(dirname(target), { recursive: true })
    cpSync(join(folder, path), target, { mode: constants.COPYFILE_FICLONE })
  }
  pointPlayer(stageDir, pack.id)
  const hash = filesHash(stageDir, paths.sort())
  writeJson(join(stageDir, PACK), { ...pack, player: PLAYER_VERSION, hash })
  return hash
}

const MOST = { bytes: 1024 ** 3, entries: 10_000 }
/** More than this an archive cannot hold that is to be installed: its entries have heads, and are padded. */
export const MOST_ARCHIVED_BYTES = MOST.bytes + MOST.bytes / 8

/** Whether there is nothing below a folder but files and folders, and no more of them than an effect has. */
export function isModest(folder: string, left = { ...MOST }): boolean {
  return readdirSync(folder).every(name => {
    if (--left.entries < 0) return false
    const path = join(folder, name)
    const stats = lstatSync(path)
    if (stats.isDirectory()) return isModest(path, left)
    left.bytes -= stats.size
    return stats.isFile() && left.bytes >= 0
  })
}

export const isWholePack = (folder: string) =>
  [TEMPLATE, CONTENT, ...PLAYER_FILES].every(path => existsSync(join(folder, path)))

export type PackToInstall = { id: string; name: string; hash: string; group: string; info: EffectInfo }

/** Makes an unpacked pack an effect of the library. With `copy` it gets an id of its own beside the one that is here. */
export function installPack(
  unpackedDir: string,
  root: string,
  { id: pack, name, hash, group, info }: PackToInstall,
  { copy }: { copy: boolean },
): { id: string; dir: string } {
  rmSync(join(unpackedDir, PACK), { force: true })
  const id = copy ? newId() : pack
  const { formerly, i18n } = info
  const isDescribed = (info.keywords ?? []).length > 0 || Boolean(info.description)
  writeEffectMeta(unpackedDir, {
    lumaquill: 1,
    id,
    origin: { kind: 'library', pack, hash },
    base: sourceHash(unpackedDir),
    ...(isDescribed
      ? { ...info, describedBy: 'library', describedFrom: describeKey(unpackedDir) }
      : { ...(formerly && { formerly }), ...(i18n && { i18n }) }),
  } satisfies EffectMeta)
  pointPlayer(unpackedDir, id)
  markBuilt(unpackedDir)
  const parent = effectParent(root, group)
  mkdirSync(parent, { recursive: true })
  const dir = freeDir(parent, name)
  renameSync(unpackedDir, dir)
  return { id, dir }
}
