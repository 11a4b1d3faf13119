import { cutLetters } from '../../../../shared/cutText'

/** Signs that are a letter each, wherever they stand. Most texts hold no others, and are cut at once. */
const PLAIN = /^[ -~\u4e00-\u9fff]*$/

/** A cut never leaves half a sign behind. */
export function firstLetters(text: string, count: number): string {
  if (PLAIN.test(text)) return text.slice(0, count)
  let left = count
  for (const { index } of cutLetters(text)) if (left-- === 0) return text.slice(0, index)
  return text
}
