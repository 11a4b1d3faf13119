// What the words and names of an effect say about it.
import { narrowKeywords } from '../../../../shared/vocabulary'

export function wordsOfEffect({ keywords, tags }: { keywords?: string[]; tags?: string[] }): string[] {
  const words = narrowKeywords(keywords)
  return words.length > 0 ? words : narrowKeywords(tags)
}
