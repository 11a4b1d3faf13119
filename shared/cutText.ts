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
