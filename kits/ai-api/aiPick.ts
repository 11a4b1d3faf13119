// Which AI the member chose, out of what the server offers.
import { isRecord } from '../../shared/narrow'
import type { AiChoices, AiPick, AiProvider } from '../../shared/server/aiChoices'

export const offersModel = (provider: AiProvider, model: string) =>
  provider.models.some(({ id }) => id === model)

/** Model and effort are settled apart: the one that is no longer offered gives way to the server's. */
export function resolvePick(choices: AiChoices, pick: AiPick | null): AiPick | null {
  const isOffered = (model: string) => choices.providers.some(provider => offersModel(provider, model))
  const model =
    [pick?.model, choices.model].find(id => id !== undefined && isOffered(id)) ??
    choices.providers[0]?.models[0]?.id
  if (model === undefined) return null
  const effort = pick && choices.efforts.includes(pick.effort) ? pick.effort : choices.effort
  return { model, effort }
}

export function storedPick(key: string): AiPick | null {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(key) ?? 'null')
    if (!isRecord(kept) || typeof kept.model !== 'string' || typeof kept.effort !== 'string') return null
    return { model: kept.model, effort: kept.effort }
  } catch {
    return null
  }
}

export function keepPick(key: string, pick: AiPick) {
  try {
    localStorage.setItem(key, JSON.stringify(pick))
  } catch {}
}
