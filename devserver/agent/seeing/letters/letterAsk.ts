// What is asked of the page that fits letters, and what it answers.

export type LetterLine = {
  text: string
  /** What it was read as from further away. */
  other?: string
  /** Middle, length and height of the line in source pixels, and its turn in radians. */
  x: number
  y: number
  length: number
  height: number
  turn: number
  /** The colour that the line seems to have. */
  ink: number[]
}
/** `isKerned`: some pairs of letters stand closer, as the font wishes. Not every program that letters videos does so. */
export type Face = { family: string; weight: number; italic: boolean; isKerned: boolean }
export type LetterAsk = {
  lines: LetterLine[]
  /**
   * `data` is a font file in base64; without it the family is the computer's own. `isFace`: one face of a family, under
   * the name that the font itself has.
   */
  fonts: { family: string; data?: string; isFace?: boolean }[]
  weights: number[]
  /** A font that was settled on before: only size and place are looked for. */
  known?: Face
}
export type FittedLine = Face & {
  text: string
  size: number
  /** In em, as the next one. */
  spacing: number
  wordSpacing: number
  /** Where the baseline begins, in source pixels. */
  x: number
  y: number
  turn: number
  /** The advance of the whole line. */
  width: number
  /** Likeness of the drawn and the seen letters, up to 1. */
  score: number
  /** By how much the letters are less like those of any other family that was asked for. */
  lead: number
  /** Where each word begins and ends along the baseline, from its start. */
  words: [number, number][]
  letters: [number, number][]
}
export type Fitted = {
  lines: FittedLine[]
  /** How much of each pixel of the region the letters cover, a byte each, in base64. */
  mask: string
  width: number
  height: number
}
/** A frame as the measuring page gives it. */
export type PageFrame = {
  t: number
  x0: number
  y0: number
  width: number
  height: number
  data: Uint8ClampedArray
}
