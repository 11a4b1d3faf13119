// The first of these takes as long to make as a small window takes to draw, so they are made when a text needs them.
let words: Intl.Segmenter | undefined
let letters: Intl.Segmenter | undefined

/** Into words and what stands between them, Chinese without blanks too. */
export function cutWords(text: string): Intl.Segments {
  words ??= new Intl.Segmenter('zh', { granularity: 'word' })
  return words.segment(text)
}

/** Into what readers take for one letter or sign: an emoji may be several characters long. */
export function cutLetters(text: string): Intl.Segments {
  letters ??= new Intl.Segmenter()
  return letters.segment(text)
}

/** Signs that are a letter each, wherever they stand. Most texts hold no others, and are cut at once. */
const PLAIN = /^[ -~\u4e00-\u9fff]*$/

/** A cut never leaves half a sign behind. */
export function firstLetters(text: string, count: number): string {
  if (PLAIN.test(text)) return text.slice(0, count)
  let left = count
  for (const { index } of cutLetters(text)) if (left-- === 0) return text.slice(0, index)
  return text
}
