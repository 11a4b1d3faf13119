import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { EFFECT_ID } from '../../../../shared/effectFormat'
import type { Effect } from './scanEffects'

export type EffectIndex = ReturnType<typeof createEffectIndex>

/** Every effect on this computer by its id, as the last scan found it. */
export function createEffectIndex(scanLibrary: () => Effect[]) {
  let byId = new Map<string, Effect>()

  function scan(): Effect[] {
    const effects = scanLibrary()
    byId = new Map(effects.map(effect => [effect.id, effect]))
    return effects
  }

  /** The disk is searched only when the effect is not where it was. */
  function find(id: unknown): Effect | null {
    if (typeof id !== 'string' || !EFFECT_ID.test(id)) return null
    const known = byId.get(id)
    if (known && existsSync(known.dir)) return known
    scan()
    return byId.get(id) ?? null
  }

  /** The library's effect in that folder. */
  function findDir(folder: string): Effect | null {
    const wanted = resolve(folder)
    const isWanted = (effect: Effect) => !effect.legacy && resolve(effect.dir) === wanted
    return [...byId.values()].find(isWanted) ?? scan().find(isWanted) ?? null
  }

  return {
    scan,
    find,
    findDir,
    /** As the last scan found them. */
    all: () => [...byId.values()],
    /** For a folder that is known to be gone. */
    drop: (id: string) => void byId.delete(id),
  }
}
