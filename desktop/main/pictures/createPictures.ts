/*
 * Joins the parts that find, cut, add and remake elements into one object, all working on a single
 * store of kept elements. Requests for an element's picture go to the stored cuts first. If the
 * cut is gone, the elements are cut again in the project's turn, and the picture is then looked up
 * once more.
 */
import type { PictureElement } from '../../../shared/server/finder'
import { report } from '../base/report'
import type { FinderRuns } from '../finder/finderRuns'
import { createAddElements } from './addElements'
import { ensureCuts } from './cutElements'
import { createElementEffects, type EffectDeps } from './elementEffects'
import { createElementPicture, type ElementView } from './elementPicture'
import { createFindElements, type FindDeps } from './findElements'
import { createKeptElements } from './keptElements'

/**
 * The store is left out because it is made below; a second one handed in would not share its
 * turns.
 */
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

  const cutOf = createElementPicture(store)
  // One recut per project at a time. Ten cards asking at once share one promise, which is
  // forgotten when it settles. Errors are reported inside it, so waiting for it does not throw.
  const recutting = new Map<string, Promise<unknown>>()
  function recut(id: string, elements: readonly PictureElement[]) {
    const underWay =
      recutting.get(id) ??
      store
        .inTurn(id, () => ensureCuts(deps, id, elements))
        .catch(error => report('Cutting the elements of a picture', error))
        .finally(() => recutting.delete(id))
    recutting.set(id, underWay)
    return underWay
  }

  /** Cuts that are gone are made again. The stage waits for them; a card has other pictures to show meanwhile. */
  async function elementPicture(id: string, element: string, view?: ElementView): Promise<string | null> {
    const cut = await cutOf(id, element, view)
    // Elements are read just when the cut is missing; an id that is not among them gets null
    // without any cutting.
    const kept = cut ? null : store.read(id)
    // A run makes them itself, and the page hears of its end.
    if (!kept?.elements.some(one => one.id === element) || deps.runs.isRunning(id)) return cut
    const made = recut(id, kept.elements)
    if (view === 'card') return null
    await made
    return cutOf(id, element, view)
  }

  return {
    findElements: createFindElements(deps),
    shownElements: store.shown,
    elementPicture,
    ...createAddElements(deps, elementEffects),
    makeElement,
    trashElements,
    deleteElements,
    wordElement,
  }
}
export type Pictures = ReturnType<typeof createPictures>
