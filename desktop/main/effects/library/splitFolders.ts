// The library shows one type for each effect. Folders that hold several, from earlier versions or from other tools,
// become a group with an effect for each type that is used.

import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type Cue, type EffectMeta, type EffectOrigin, isCue } from '../../../../shared/effectFormat'
import { asList, asString, isRecord, type JsonRecord } from '../../../../shared/narrow'
import { readRecord } from '../../../../shared/node/readEffectFile'
import { clone } from '../../base/cloneFiles'
import { listDir } from '../../base/folders'
import { writeJson } from '../../base/jsonFiles'
import { report } from '../../base/report'
import { freeDir } from '../../base/safeName'
import { CONTENT, EFFECT_META, readMeta, STILLS, splitId, TEMPLATE, writeEffectMeta } from './effectFiles'
import { cloneEffect, workDir } from './folderActions'
import { pointPlayer } from './newEffect'
import { replaceFolder } from './replacedFolders'
import type { Effect } from './scanEffects'
import { filmsRead, isChanged, sourceHash, walkSources } from './sourceHash'

export type SplitDeps = {
  /** Somebody works in the effect's folder or draws it: it waits for the next run. */
  isInUse: (effect: Effect) => boolean
  trash: (path: string) => Promise<void>
}

/** Answers the ids of the effects that came apart. One that cannot does not stop the others. */
export async function splitFolders(root: string, effects: Effect[], deps: SplitDeps): Promise<string[]> {
  const split: string[] = []
  for (const effect of effects) {
    if (effect.group || effect.problems.length > 0 || effect.unfinished || deps.isInUse(effect)) continue
    const parts = partsOf(effect.dir)
    if (!parts) continue
    try {
      if (await splitFolder(root, effect, parts, deps)) split.push(effect.id)
    } catch (error) {
      report('Making an effect of each type in a folder', error)
    }
  }
  return split
}

type Parts = {
  template: JsonRecord
  content: JsonRecord
  cues: Cue[]
  used: (JsonRecord & { class: string })[]
}

/** Null for a folder that is to stay as it is. */
function partsOf(dir: string): Parts | null {
  const template = readRecord(dir, TEMPLATE)
  const types = new Map(
    asList(template?.effects).flatMap(type =>
      isRecord(type) && typeof type.class === 'string' ? [[type.class, { ...type, class: type.class }]] : [],
    ),
  )
  if (!template || types.size < 2) return null // nearly all of them: their cues need not be read
  const content = readRecord(dir, CONTENT)
  if (!content || !readMeta(dir)) return null
  const cues = asList(content.cues).filter(isCue)
  const used = [...types.values()].filter(type => cues.some(cue => cue.class === type.class))
  return used.length > 0 ? { template, content, cues, used } : null
}

async function splitFolder(root: string, effect: Effect, parts: Parts, deps: SplitDeps): Promise<boolean> {
  const { used, cues } = parts
  const work = join(workDir(root), randomUUID())
  const newDir = join(work, 'new')
  const before = stateOf(effect.dir)
  try {
    mkdirSync(work, { recursive: true })
    const pieces = new Map<string, string>()
    for (const type of used) {
      const dir = used.length === 1 ? newDir : freeDir(newDir, asString(type.name).trim() || type.class)
      await cloneEffect(effect.dir, dir)
      await filmsRead(dir)
      makePiece(dir, effect, parts, type)
      pieces.set(type.class, dir)
    }
    for (const name of listDir(join(effect.dir, 'output')).filter(name => !name.startsWith('.'))) {
      const cue = cues.find(({ id }) => name.startsWith(`${id.replace(/[/\\:]/g, '_')}_`))
      const dir = (cue && pieces.get(cue.class)) ?? pieces.values().next().value!
      await clone(join(effect.dir, 'output', name), join(dir, 'output', name))
    }
    // Copying takes a while, and the folder belongs to everybody.
    if (deps.isInUse(effect) || stateOf(effect.dir) !== before) return false
    await replaceFolder(root, effect.dir, newDir, deps.trash)
    return true
  } finally {
    await rm(work, { recursive: true, force: true }).catch(() => {}) // the next start clears it
  }
}

const stateOf = (dir: string) => walkSources(dir).signature + readFileSync(join(dir, EFFECT_META), 'utf8')

function makePiece(
  dir: string,
  effect: Effect,
  { template, content, cues, used }: Parts,
  type: Parts['used'][0],
) {
  const { class: cls } = type
  const { id, origin } = identityOf(effect, cls, used.length)
  writeJson(join(dir, TEMPLATE), { ...template, effects: [type] })
  writeJson(join(dir, CONTENT), { ...content, cues: cues.filter(cue => cue.class === cls) })
  rmSync(join(dir, STILLS), { force: true })
  const base = isChanged(effect) || effect.base === null ? effect.base : sourceHash(dir)
  const { formerly: earlier = [] } = effect.info
  const formerly = id === effect.id ? earlier : [...new Set([...earlier, `${effect.id}#${cls}`])]
  writeEffectMeta(dir, {
    lumaquill: 1,
    id,
    origin,
    ...(base !== null && { base }),
    ...(formerly.length > 0 && { formerly }),
  } satisfies EffectMeta)
  if (id !== effect.id) pointPlayer(dir, id)
}

/** Types of a pack have ids of their own on every computer. Another effect with a single used type stays what it is. */
function identityOf(
  { id, origin }: Effect,
  cls: string,
  usedCount: number,
): { id: string; origin: EffectOrigin } {
  const isOwnPack = origin.kind === 'library' && origin.pack === id
  if (usedCount === 1 && !isOwnPack) return { id, origin }
  return {
    id: splitId(id, cls),
    origin: origin.kind === 'library' ? { ...origin, pack: splitId(origin.pack, cls) } : origin,
  }
}
