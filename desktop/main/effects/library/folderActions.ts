// What the member does with the folders of effects and of their groups.

import { randomUUID } from 'node:crypto'
import { constants, existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { chmod, cp, readdir, stat } from 'node:fs/promises'
import { basename, dirname, join, relative, sep } from 'node:path'
import { type Cue, type EffectInfo, isCue } from '../../../../shared/effectFormat'
import { asList, isRecord } from '../../../../shared/narrow'
import { readRecord } from '../../../../shared/node/readEffectFile'
import { isUnfinished } from '../../../../shared/node/wholeFile'
import type { NamedEffect } from '../../../bridge/effects'
import type { FileDoor } from '../../../shell/shell'
import { writeJson } from '../../base/jsonFiles'
import { report, succeeds } from '../../base/report'
import { freeDir, isSameItem, isTaken, safeName } from '../../base/safeName'
import { effectsDir } from '../../projects/projectFolders'
import type { Builds } from './builds'
import type { BusyMarks } from './busyMarks'
import { CONTENT, isEffectFolder, newId, readMeta, writeEffectMeta } from './effectFiles'
import type { EffectIndex } from './effectIndex'
import { identifyCopy } from './newEffect'
import type { Effect } from './scanEffects'
import { filesHash, filmsRead, sourceFiles, sourceHash } from './sourceHash'

export const workDir = (root: string) => join(effectsDir(root), '.tmp')

const isName = (name: unknown): name is string => typeof name === 'string' && name.trim() !== ''

export function createFolderActions(deps: {
  /** Null while the disk with the member's work is away. */
  root: () => string | null
  index: EffectIndex
  builds: Pick<Builds, 'forget' | 'scheduleBuild'>
  busy: Pick<BusyMarks, 'isInUse'>
  files: Pick<FileDoor, 'trash' | 'open'>
  changed: (ids: string[]) => void
  saveLegacyCue: (effect: Effect, cue: Cue) => boolean
}) {
  const { root, index, builds, busy, files, changed } = deps

  async function copyEffect(id: unknown, newName?: unknown): Promise<NamedEffect | null> {
    const effect = index.find(id)
    const libraryRoot = root()
    if (!effect || effect.legacy || !libraryRoot) return null
    const name = isName(newName) ? newName.trim().slice(0, 120) : effect.name
    try {
      const copy = await copyEffectFolder(effect, name, workDir(libraryRoot))
      index.scan()
      changed([copy.id])
      return { id: copy.id, name: basename(copy.dir) }
    } catch (error) {
      report('Copying an effect', error)
      return null
    }
  }

  /** Answers the new folder, or null when it could not be moved. */
  function moveToName(dir: string, name: string): string | null {
    const plain = join(dirname(dir), name)
    try {
      // A change of letter case alone finds the folder itself under its new name, on some disks.
      const target = isTaken(plain) && isSameItem(dir, plain) ? plain : freeDir(dirname(dir), name)
      renameSync(dir, target)
      return target
    } catch (error) {
      report('Renaming a folder of the effect library', error)
      return null
    }
  }

  function renameEffect(id: unknown, name: unknown): NamedEffect | null {
    const effect = index.find(id)
    if (!effect || effect.legacy || !isName(name) || busy.isInUse(effect)) return null
    const clean = safeName(name)
    if (clean === effect.name) return { id: effect.id, name: clean }
    const target = moveToName(effect.dir, clean)
    if (!target) return null
    builds.forget(effect.dir)
    index.scan()
    changed([effect.id])
    return { id: effect.id, name: basename(target) }
  }

  /** Needs no scan: many may be removed at once while the application ends. */
  async function removeGallery(id: unknown): Promise<boolean> {
    const effect = index.find(id)
    if (!effect || busy.isInUse(effect)) return false
    try {
      await files.trash(effect.legacy ? dirname(effect.dir) : effect.dir)
    } catch (error) {
      report('Moving an effect to the trash', error)
      return false
    }
    builds.forget(effect.dir)
    index.drop(effect.id)
    const groupDir = dirname(effect.dir)
    const tell = (error: unknown) => report('Moving an empty group to the trash', error)
    if (effect.group && isLeftEmpty(groupDir)) await files.trash(groupDir).catch(tell)
    return true
  }

  function saveGalleryCue(id: unknown, cue: unknown): boolean {
    const effect = index.find(id)
    if (!effect || !isCue(cue)) return false
    const save = () => (effect.legacy ? deps.saveLegacyCue(effect, cue) : writeCue(effect.dir, cue))
    if (!succeeds('Saving the texts of an effect', save)) return false
    if (!effect.legacy) builds.scheduleBuild(effect)
    return true
  }

  function saveToMine(ids: unknown): string[] {
    const saved = asList(ids).flatMap(id => {
      const effect = index.find(id)
      const isSaved = effect?.unsaved && succeeds('Keeping an effect', () => saveEffect(effect.dir))
      return isSaved ? effect.id : []
    })
    index.scan()
    if (saved.length > 0) changed(saved)
    return saved
  }

  function groupDirOf(name: unknown): string | null {
    const libraryRoot = root()
    if (!libraryRoot || typeof name !== 'string' || !/^[^./\\][^/\\]*$/.test(name)) return null
    const dir = join(effectsDir(libraryRoot), name)
    return existsSync(dir) && !isEffectFolder(dir) ? dir : null
  }
  const inGroup = (name: unknown) => index.all().filter(effect => effect.group === name)

  function renameGroup(name: unknown, next: unknown): { name: string } | null {
    const dir = groupDirOf(name)
    const effects = inGroup(name)
    if (!dir || !isName(next) || effects.some(busy.isInUse)) return null
    const clean = safeName(next)
    if (clean === name) return { name: clean }
    const target = moveToName(dir, clean)
    if (!target) return null
    for (const effect of effects) builds.forget(effect.dir)
    index.scan()
    changed(effects.map(effect => effect.id))
    return { name: basename(target) }
  }

  async function removeGroup(name: unknown): Promise<boolean> {
    const dir = groupDirOf(name)
    const effects = inGroup(name)
    if (!dir || effects.some(busy.isInUse)) return false
    try {
      await files.trash(dir)
    } catch (error) {
      report('Moving a group of effects to the trash', error)
      return false
    }
    for (const effect of effects) {
      builds.forget(effect.dir)
      index.drop(effect.id)
    }
    changed([])
    return true
  }

  const reveal = async (dir: string | null | undefined) => (dir ? files.open(dir) : false)

  return {
    isInUse(id: unknown): boolean {
      const effect = index.find(id)
      return effect !== null && busy.isInUse(effect)
    },
    copyEffect,
    renameEffect,
    removeGallery,
    revealEffect: (id: unknown) => reveal(index.find(id)?.dir),
    saveGalleryCue,
    saveToMine,
    revealGroup: (name: unknown) => reveal(groupDirOf(name)),
    renameGroup,
    removeGroup,
  }
}

function isLeftEmpty(dir: string): boolean {
  try {
    return readdirSync(dir).every(name => name.startsWith('.'))
  } catch {
    return false // gone, or closed to us
  }
}

/** Replaces the cue of the same id and class. False when there is none. */
export function writeCue(folder: string, cue: { id: string; class: string }): boolean {
  const content = readRecord(folder, CONTENT)
  if (!Array.isArray(content?.cues)) return false
  const place = content.cues.findIndex(old => isRecord(old) && old.id === cue.id && old.class === cue.class)
  if (place === -1) return false
  writeJson(join(folder, CONTENT), { ...content, cues: content.cues.with(place, cue) })
  return true
}

/** The member keeps an effect that was made for a project. */
export function saveEffect(folder: string): boolean {
  const meta = readMeta(folder)
  if (!meta) return false
  const { unsaved: _, ...kept } = meta
  writeEffectMeta(folder, kept)
  return true
}

/** Lays the fields over the effect's record; one given as undefined is removed. */
export function writeInfo(folder: string, info: EffectInfo): boolean {
  const meta = readMeta(folder)
  if (!meta) return false
  writeEffectMeta(folder, { ...meta, ...info })
  return true
}

/** What the library itself adds to an effect is no change by the member. */
export function keepUnchanged(folder: string, added: readonly string[]) {
  if (added.length === 0) return
  const meta = readMeta(folder)
  const before = sourceFiles(folder).filter(path => !added.includes(path))
  if (meta?.base === filesHash(folder, before)) writeEffectMeta(folder, { ...meta, base: sourceHash(folder) })
}

/** Copies an effect beside itself, through the work folder: the library never sees a half copy with a foreign id. */
export async function copyEffectFolder(
  effect: Pick<Effect, 'dir' | 'id' | 'name' | 'info'>,
  name: string,
  work: string,
): Promise<{ id: string; dir: string }> {
  const partDir = join(work, randomUUID())
  mkdirSync(work, { recursive: true })
  try {
    await cloneEffect(effect.dir, partDir)
    await filmsRead(partDir)
    const id = newId()
    identifyCopy(partDir, id, effect)
    const dir = freeDir(dirname(effect.dir), name)
    renameSync(partDir, dir)
    return { id, dir }
  } finally {
    rmSync(partDir, { recursive: true, force: true })
  }
}

/** File times stay, so that a built copy does not count as older than its sources. */
export async function cloneEffect(from: string, to: string) {
  await cp(from, to, {
    recursive: true,
    mode: constants.COPYFILE_FICLONE,
    preserveTimestamps: true,
    verbatimSymlinks: true,
    filter: source => {
      const inside = relative(from, source)
      return (
        inside !== 'output' && !isUnfinished(inside) && !inside.split(sep).some(part => part.startsWith('.'))
      )
    },
  })
  await openFolders(to)
}

/** A copy is there to be changed, also one of a folder that must stay as it is. */
async function openFolders(dir: string) {
  const { mode } = await stat(dir)
  if ((mode & 0o700) !== 0o700) await chmod(dir, mode | 0o700) // which some shared disks refuse in any case
  for (const entry of await readdir(dir, { withFileTypes: true }))
    if (entry.isDirectory()) await openFolders(join(dir, entry.name))
}
