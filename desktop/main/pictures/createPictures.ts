import type { FoundElements } from '../../bridge/found'
import { report } from '../base/report'
import type { FinderRuns } from '../finder/finderRuns'
import { createAddElements } from './addElements'
import { ensureCuts } from './cutElements'
import { createElementEffects, type EffectDeps } from './elementEffects'
import { createElementPicture } from './elementPicture'
import { createFindElements, type FindDeps } from './findElements'
import { createKeptElements } from './keptElements'

export type PicturesDeps = Omit<FindDeps & EffectDeps, 'store'> & {
  projects: { workDir: (id: string) => string }
  runs: Pick<FinderRuns, 'isRunning'>
}

/** Takes pictures apart into elements, and makes effects of them. */
export function createPictures(given: PicturesDeps) {
  const store = createKeptElements(given.projects.workDir)
  const deps = { ...given, store }
  const elementEffects = createElementEffects(deps)
  const { makeElement, trashElements, deleteElements, wordElement } = elementEffects

  /** What the page shows. Cuts that are gone are made again. */
  async function framedElements(id: string): Promise<FoundElements | null> {
    const kept = store.read(id)
    // A run makes them itself, and the page hears of its end.
    if (kept?.elements.length && !deps.runs.isRunning(id)) {
      try {
        await store.inTurn(id, () => ensureCuts(deps, id, kept.elements))
      } catch (error) {
        report('Cutting the elements of a picture', error) // they show as they were found
      }
    }
    return store.shown(id)
  }

  return {
    findElements: createFindElements(deps),
    shownElements: store.shown,
    framedElements,
    elementPicture: createElementPicture(store),
    ...createAddElements(deps, elementEffects),
    makeElement,
    trashElements,
    deleteElements,
    wordElement,
  }
}
export type Pictures = ReturnType<typeof createPictures>
