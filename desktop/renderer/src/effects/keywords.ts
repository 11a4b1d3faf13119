// The words by which an effect is found, whoever wrote them.
import { narrowKeywords } from '../../../../shared/vocabulary'
import type { SegmentKind } from '../../../bridge/contract'

/** Effects described before there were keywords have tags. */
export function wordsOfEffect({ keywords, tags }: { keywords?: unknown; tags?: unknown }): string[] {
  const words = narrowKeywords(keywords)
  return words.length > 0 ? words : narrowKeywords(tags)
}

/** What a type is for, guessed from its name. */
export function packEffectKind(name: string): SegmentKind {
  if (/花字|flower|emphasis|highlight|keyword/i.test(name)) return 'flower'
  return /字幕|caption|subtitle/i.test(name) ? 'regular' : 'other'
}
