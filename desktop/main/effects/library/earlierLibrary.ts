// Earlier versions kept installed effects in the user-data folder, with the member's changed cues beside them. They move
// into the library; one that cannot yet is shown and played from where it is.

import { randomUUID } from 'node:crypto'
import { existsSync, renameSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import {
  type Cue,
  EFFECT_ID,
  type EffectMeta,
  type EffectOrigin,
  isCue,
} from '../../../../shared/effectFormat'
import { asList, isRecord, type JsonRecord } from '../../../../shared/narrow'
import { readRecord } from '../../../../shared/node/readEffectFile'
import { clone } from '../../base/cloneFiles'
import { listDir } from '../../base/folders'
import { prettyJson, readJson, writeJson } from '../../base/jsonFiles'
import { report } from '../../base/report'
import { freeDir } from '../../base/safeName'
import { effectsDir } from '../../projects/projectFolders'
import { markBuilt } from './builds'
import { CONTENT, TEMPLATE, writeEffectMeta } from './effectFiles'
import type { ParsedText } from './effectTexts'
import { workDir } from './folderActions'
import { pointPlayer } from './newEffect'
import type { Effect } from './scanEffects'
import { sourceHash } from './sourceHash'

type Installed = { id: string; name: string; hash: string }

const packIn = (folder: string) => join(folder, 'pack')
const savedIn = (folder: string) => join(folder, 'saved.json')

/** The folder's name is the id that everything else goes by. */
function installedOf(folder: string, id: string): Installed | null {
  const raw = EFFECT_ID.test(id) ? readJson(join(folder, 'installed.json')) : null
  if (!isRecord(raw) || raw.id !== id || typeof raw.path !== 'string' || typeof raw.hash !== 'string')
    return null
  if (!existsSync(join(packIn(folder), TEMPLATE))) return null
  return { id, name: raw.path.slice(raw.path.lastIndexOf('/') + 1) || id, hash: raw.hash }
}

/** The member's changes to cues, by the ids of the cues. */
function savedCues(folder: string): Record<string, Cue> {
  const raw = readJson(savedIn(folder))
  const cues = isRecord(raw) && isRecord(raw.cues) ? raw.cues : {}
  return Object.fromEntries(Object.entries(cues).filter((entry): entry is [string, Cue] => isCue(entry[1])))
}

/** The content with the member's changes laid over it. Null when there are none. */
function withSaved(content: unknown, saved: Record<string, Cue>): JsonRecord | null {
  if (!isRecord(content) || Object.keys(saved).length === 0) return null
  const cues = asList(content.cues).map(cue => {
    const own = isRecord(cue) && typeof cue.id === 'string' && Object.hasOwn(saved, cue.id) && saved[cue.id]
    return own && own.class === cue.class ? own : cue
  })
  return { ...content, cues }
}

const originOf = ({ id, hash }: Installed): EffectOrigin => ({ kind: 'library', pack: id, hash })

export type EarlierLibrary = ReturnType<typeof createEarlierLibrary>

export function createEarlierLibrary(earlierDir: string) {
  const installed = () =>
    listDir(earlierDir).flatMap(id => {
      const folder = join(earlierDir, id)
      const found = installedOf(folder, id)
      return found ? [{ ...found, folder }] : []
    })

  /** Those that the library has not got. */
  function legacyEffects(library: readonly Effect[]): Effect[] {
    const ids = new Set(library.map(effect => effect.id))
    return installed()
      .filter(({ id }) => !ids.has(id))
      .map(found => ({
        id: found.id,
        dir: packIn(found.folder),
        name: found.name,
        group: '',
        info: {},
        origin: originOf(found),
        base: null,
        problems: [],
        unfinished: false,
        unsaved: false,
        legacy: true,
      }))
  }

  /** What the content.json of any effect says, with changes that lie beside it. */
  function withSavedCues(dir: string, content: ParsedText | null): ParsedText | null {
    if (!content || dirname(dirname(dir)) !== earlierDir) return content
    const value = withSaved(content.value, savedCues(dirname(dir)))
    return value ? { value, text: prettyJson(value) } : content
  }

  /** False when the effect has no such cue. */
  function saveLegacyCue({ dir }: Effect, content: ParsedText | null, cue: Cue): boolean {
    const cues = isRecord(content?.value) ? asList(content.value.cues) : []
    if (!cues.some(old => isRecord(old) && old.id === cue.id && old.class === cue.class)) return false
    const folder = dirname(dir)
    writeJson(savedIn(folder), { cues: { ...savedCues(folder), [cue.id]: cue } })
    return true
  }

  /** Answers the ids of what moved. What fails stays where it is, and is tried again the next time. */
  async function migrateLegacy(
    root: string,
    scan: () => Effect[],
    trash: (path: string) => Promise<void>,
  ): Promise<string[]> {
    const moved: string[] = []
    let library = scan()
    for (const found of installed()) {
      const isHere = () => library.some(({ id, legacy }) => id === found.id && !legacy)
      try {
        if (!isHere()) {
          await moveIn(found, found.folder, root)
          // From now on the library's own is found under this id: nothing more is saved beside the old one.
          library = scan()
        }
        if (!isHere()) continue
        await trash(found.folder)
        moved.push(found.id)
      } catch (error) {
        report('Moving an effect of an earlier version into the library', error)
      }
    }
    return moved
  }

  return { legacyEffects, withSavedCues, saveLegacyCue, migrateLegacy }
}

async function moveIn(found: Installed, folder: string, root: string) {
  const work = join(workDir(root), randomUUID())
  try {
    await clone(packIn(folder), work)
    rmSync(join(work, 'pack.json'), { force: true })
    const { id } = found
    const base = sourceHash(work)
    const content = withSaved(readRecord(work, CONTENT), savedCues(folder))
    if (content) writeJson(join(work, CONTENT), content)
    writeEffectMeta(work, { lumaquill: 1, id, origin: originOf(found), base } satisfies EffectMeta)
    pointPlayer(work, id)
    markBuilt(work)
    renameSync(work, freeDir(effectsDir(root), found.name))
  } finally {
    await rm(work, { recursive: true, force: true }).catch(() => {}) // the next start clears it
  }
}
