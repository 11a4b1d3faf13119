// What the words and names of an effect say about it.
import { narrowKeywords } from '../../../../shared/vocabulary'
import type { SegmentKind } from '../../../bridge/found'

export function wordsOfEffect({ keywords, tags }: { keywords?: string[]; tags?: string[] }): string[] {
  const words = narrowKeywords(keywords)
  return words.length > 0 ? words : narrowKeywords(tags)
}

/** The kind of an effect that does not say it, from the name of its class. */
export function packEffectKind(name: string): SegmentKind {
  if (/花字|flower|emphasis|highlight|keyword/i.test(name)) return 'flower'
  return /字幕|caption|subtitle/i.test(name) ? 'regular' : 'other'
}
