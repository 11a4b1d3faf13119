// What the handlers of the bridge share in reading the page's arguments.

import type { ElementKind } from '../../../shared/effectFormat'
import { asList, isNumber, isRecord } from '../../../shared/narrow'
import type { AiPick } from '../../../shared/server/aiChoices'
import type { ChosenSegment, Span } from '../../../shared/server/finder'
import type { NamesLanguage, ServerAnswer } from '../../bridge/account'

/**
 * Counted as the string's length, in UTF-16 units: the bytes on disk may be more.
 */
const MAX_TEXT_CHARS = 5_000_000
export const isSavableText = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MAX_TEXT_CHARS

export const badRequest = (): ServerAnswer => ({ status: 400, json: { code: 'bad request' } })

/** Which language counts when the page's word is neither differs from call to call. */
export const zhOrEn = (value: unknown): NamesLanguage => (value === 'zh' ? 'zh' : 'en')
export const enOrZh = (value: unknown): NamesLanguage => (value === 'en' ? 'en' : 'zh')

export const textsOf = (value: unknown): string[] => asList(value).filter(item => typeof item === 'string')

/** Null leaves the choice to the server. */
export function aiPickOf(raw: unknown): AiPick | null {
  // Both texts or none: half a pick counts as no pick.
  if (!isRecord(raw) || typeof raw.model !== 'string' || typeof raw.effort !== 'string') return null
  return { model: raw.model.slice(0, 80), effort: raw.effort.slice(0, 20) }
}

export function chosenOf(raw: unknown): ChosenSegment[] {
  // Cut before the items are looked at, so a bad one among the first 50 uses up a place and none
  // moves up for it.
  return asList(raw)
    .slice(0, 50)
    .flatMap(item => {
      if (!isRecord(item) || typeof item.title !== 'string') return []
      // Here the bad ones go first: 100 good spans are kept, however many bad ones stand between
      // them.
      const spans = asList(item.spans).filter(isSpan).slice(0, 100)
      if (spans.length === 0) return []
      // Built anew with two fields, so nothing else that the page attached goes along.
      const plainSpans = spans.map(({ from, to }) => ({ from, to }))
      return [{ title: item.title.slice(0, 60), kind: segmentKind(item.kind), spans: plainSpans }]
    })
}

/**
 * An empty span such as 2 to 2 is refused, and so is NaN, which no comparison holds for.
 */
export const isSpan = (span: unknown): span is Span =>
  isRecord(span) && isNumber(span.from) && isNumber(span.to) && span.to > span.from

const segmentKind = (kind: unknown): ElementKind => (kind === 'regular' || kind === 'flower' ? kind : 'other')
