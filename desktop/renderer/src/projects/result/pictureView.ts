// Which elements of a picture show in the player and which are ticked.
import type { PictureElement } from '../../../../../shared/server/finder'
import type { FoundElements } from '../../../../bridge/found'
import type { MadeElement } from '../../../../bridge/pictures'
import type { GetHubResult, ResultStyle } from '../../../../bridge/videoResult'
import { isEffectLink } from '../../effects/styleLibrary'
import { onForgotten } from '../../state/member'

export type PictureView = {
  /** By style. Null shows the current one alone. */
  shown: ReadonlySet<string> | null
  ticked: ReadonlySet<string>
  picked: string | null
}

const views = new Map<string, PictureView>()
onForgotten(() => views.clear())

/** As the member left the project, for as long as the page lives. */
export const pictureView = (project: string): PictureView =>
  views.get(project) ?? { shown: null, ticked: new Set(), picked: null }
export const keepView = (project: string, view: PictureView) => void views.set(project, view)

export const withId = (ids: ReadonlySet<string>, id: string, on: boolean): ReadonlySet<string> => {
  const next = new Set(ids)
  if (on) next.add(id)
  else next.delete(id)
  return next
}

export const styleOf = ({ id, kind, title, effect }: MadeElement): ResultStyle => ({
  id,
  kind,
  title,
  effect,
  note: '',
  tags: [],
  frame: null,
  frames: [],
})

/** The result as it will be once the server has heard of what was added and deleted here. */
export function shownResult(
  result: GetHubResult,
  added: readonly ResultStyle[],
  gone: ReadonlySet<string>,
): GetHubResult {
  const missing = added.filter(({ id }) => !result.styles.some(style => style.id === id))
  if (missing.length === 0 && gone.size === 0) return result
  return { ...result, styles: [...result.styles, ...missing].filter(({ id }) => !gone.has(id)) }
}

export const elementOf = (found: FoundElements | null, title: string): PictureElement | null =>
  found?.elements.find(element => element.title === title) ?? null

/** What the member sees first of a picture: large words before all else. Its effect need not be read for that. */
export function firstLook({ styles }: GetHubResult): string | null {
  const made = styles.filter(({ effect }) => isEffectLink(effect))
  return (made.find(({ kind }) => kind === 'flower') ?? made[0])?.id ?? null
}

export type Addition = 'background' | 'whole'

/** What every picture should have besides its elements, and this one lacks. `refused` are those that it cannot have. */
export function missingElement(
  result: GetHubResult | null,
  found: FoundElements | null,
  refused: readonly Addition[],
): Addition | null {
  if (!result || !found || result.styles.length === 0) return null
  const lacks = (which: Addition) =>
    !refused.includes(which) && !found.elements.some(element => element[which])
  if (lacks('background')) return 'background'
  return result.styles.length > 1 && lacks('whole') ? 'whole' : null
}
