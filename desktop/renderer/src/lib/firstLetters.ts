const letters = new Intl.Segmenter()

/** A cut never leaves half a sign behind: an emoji may be several characters long. */
export function firstLetters(text: string, count: number): string {
  let left = count
  for (const { index } of letters.segment(text)) if (left-- === 0) return text.slice(0, index)
  return text
}
