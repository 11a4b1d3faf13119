// The library has no list of its own: its effects are the folders that are there at this moment, whoever made, copied
// or renamed them.

import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import {
  type EffectInfo,
  type EffectMeta,
  type EffectOrigin,
  type EffectProblem,
  INVALID_META,
  metaOf,
} from '../../../../shared/effectFormat'
import { clearUnfinished } from '../../base/hiddenParts'
import { report, reportUnless } from '../../base/report'
import { effectsDir } from '../../projects/projectFolders'
import { CONTENT, EFFECT_META, isEffectFolder, newId, TEMPLATE, writeEffectMeta } from './effectFiles'
import type { EffectReader } from './effectTexts'
import { pointPlayer } from './newEffect'
import { filmsRead, sourceHash } from './sourceHash'

export type Effect = {
  id: string
  dir: string
  /** The folder's name, and that of the group's folder; '' outside of any. */
  name: string
  group: string
  info: EffectInfo
  origin: EffectOrigin
  base: string | null
  /** Those of effect.json. The other records are read anew by everybody who shows them. */
  problems: EffectProblem[]
  unfinished: boolean
  /** Made for a project, and not yet kept by the member. */
  unsaved: boolean
  /** Still lies where earlier versions kept effects: it can be shown and drawn, and its cues changed. */
  legacy: boolean
}

const order = new Intl.Collator()

export function createEffectScan(
  reader: Pick<EffectReader, 'read'> & {
    /** The next scan finds an effect that this one could not take in yet. */
    onRead?: () => void
  },
) {
  /** Which folder held an id at the last scan: it keeps the id when a copy of it turns up. */
  let owners = new Map<string, string>()
  /** What a folder was called before its effect.json broke. */
  const lastIds = new Map<string, string>()

  function readFolder(dir: string, group: string): Effect | null {
    const place = { dir, name: basename(dir), group }
    const file = reader.read(dir, EFFECT_META)
    const meta = file && 'value' in file ? metaOf(file.value) : null
    if (meta) {
      const { lumaquill: _, id, origin, base = null, unfinished, unsaved, ...info } = meta
      return {
        ...place,
        id,
        origin,
        base,
        info,
        problems: [],
        unfinished: unfinished === true,
        unsaved: unsaved === true && origin.kind === 'made',
        legacy: false,
      }
    }
    // A file that is only locked or closed to us still is the effect's identity.
    if (!file && !existsSync(join(dir, EFFECT_META))) return adopt(place)
    const message = file ? INVALID_META : `${EFFECT_META} cannot be read`
    const problem = file && 'problem' in file ? file.problem : { file: EFFECT_META, line: null, message }
    const id = lastIds.get(dir) ?? createHash('sha1').update(dir).digest('hex').slice(0, 10)
    return { ...place, id, ...blank, problems: [problem] }
  }

  function adopt(place: Pick<Effect, 'dir' | 'name' | 'group'>): Effect | null {
    const { dir } = place
    if (!existsSync(join(dir, TEMPLATE)) || !existsSync(join(dir, CONTENT))) return null
    const reading = filmsRead(dir)
    if (reading) {
      void reading.then(reader.onRead)
      return null
    }
    const id = newId()
    try {
      const base = sourceHash(dir)
      writeEffectMeta(dir, { lumaquill: 1, id, origin: blank.origin, base } satisfies EffectMeta)
      pointPlayer(dir, id)
      return { ...place, id, ...blank, base }
    } catch (error) {
      report('Giving an effect its identity', error)
      return null // the next scan tries again
    }
  }

  /** Gives a second folder with one id an identity of its own. Null when that could not be written. */
  function asCopy(effect: Effect, original: Effect): Effect | null {
    if (effect.problems.length > 0) return null
    const { dir, base, info } = effect
    const id = newId()
    const origin: EffectOrigin = { kind: 'copy', from: original.id, name: original.name }
    try {
      writeEffectMeta(dir, {
        lumaquill: 1,
        id,
        origin,
        ...(base !== null && { base }),
        ...info,
      } satisfies EffectMeta)
      pointPlayer(dir, id)
      return { ...effect, id, origin, unfinished: false, unsaved: false }
    } catch (error) {
      report('Giving a copied effect its identity', error)
      return null
    }
  }

  function scanEffects(root: string): Effect[] {
    const library = effectsDir(root)
    try {
      mkdirSync(library, { recursive: true })
    } catch (error) {
      report('Making the folder of the effect library', error) // it is empty until then
    }
    const found = foldersIn(library).flatMap(dir => {
      if (isEffectFolder(dir)) return readFolder(dir, '') ?? []
      return foldersIn(dir)
        .filter(isEffectFolder)
        .flatMap(inside => readFolder(inside, basename(dir)) ?? [])
    })

    const holders = new Map<string, Effect>()
    for (const effect of found) if (owners.get(effect.id) === effect.dir) holders.set(effect.id, effect)
    const effects = found.flatMap(effect => {
      const holder = holders.get(effect.id)
      if (!holder) holders.set(effect.id, effect)
      return !holder || holder === effect ? effect : (asCopy(effect, holder) ?? [])
    })

    owners = new Map(effects.map(({ id, dir }) => [id, dir]))
    for (const { id, dir } of effects) {
      if (!lastIds.has(dir)) clearUnfinished(dir, [EFFECT_META, TEMPLATE, CONTENT])
      lastIds.set(dir, id)
    }
    return effects.sort(
      (a, b) => order.compare(a.group || a.name, b.group || b.name) || order.compare(a.name, b.name),
    )
  }

  return scanEffects
}

const blank = {
  info: {},
  origin: { kind: 'new' },
  base: null,
  problems: [],
  unfinished: false,
  unsaved: false,
  legacy: false,
} satisfies Partial<Effect>

function foldersIn(parent: string): string[] {
  try {
    return readdirSync(parent, { withFileTypes: true })
      .filter(entry => entry.isDirectory() && !entry.name.startsWith('.'))
      .map(entry => join(parent, entry.name))
      .sort()
  } catch (error) {
    reportUnless('gone', 'Listing the effect library', error)
    return []
  }
}
