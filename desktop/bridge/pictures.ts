// Finding the elements of a picture, and making effects of them.

import type { ElementKind } from '../../shared/effectFormat'
import type { JsonRecord } from '../../shared/narrow'
import type { AiPick } from '../../shared/server/aiChoices'
import type { NamesLanguage, ServerAnswer } from './account'
import { call } from './call'
import type { FoundElements } from './found'

/**
 * `id` and `effect` are separate strings, both without a type of their own, so the compiler does
 * not notice when one is passed for the other.
 */
export type MadeElement = { id: string; kind: ElementKind; title: string; effect: string }

/**
 * `findElements` answers a plain record as well as `FoundElements`, so a page has to check the
 * answer before it reads `elements`. `addElement` takes several styles but answers one element or
 * null.
 */
export const pictureCalls = {
  findElements:
    call<
      (
        id: string,
        anew: boolean,
        names: NamesLanguage,
        ai?: AiPick | null,
      ) => ServerAnswer<JsonRecord | FoundElements>
    >(),
  addElement: call<(id: string, styles: string[], names: NamesLanguage) => MadeElement | null>(),
  wordElement: call<(id: string, style: string, names: NamesLanguage) => boolean>(),
  addWhole: call<(id: string, names: NamesLanguage) => MadeElement | null>(),
  addBackground: call<(id: string, names: NamesLanguage) => MadeElement | null>(),
  deleteElements: call<(id: string, styles: string[]) => string[]>(),
}
