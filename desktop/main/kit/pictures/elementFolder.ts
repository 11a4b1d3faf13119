// A picture project's element folder: what the kit leaves there, and what its picture commands take and answer.
// Elements come back to front. Their places are fractions of the picture; cut-outs count pixels of `picture.png`.

import type { Curve } from '../../../../in-page/letters/layLetters'
import type { Box, PictureElement } from '../../../../shared/server/finder'

/** The element that shows the picture without all others. */
export const BACKGROUND = 'E0'

export type Outline = [x: number, y: number][]

/** What letters wear, from themselves outwards. Lengths are pixels of the picture. */
export type Wear = {
  rims: { color: string; width: number }[]
  /** One that is blurred takes `opacity` of the light. A halo is `spread` so far beyond the letters before that. */
  shadow: { color: string; x: number; y: number; blur: number; spread?: number; opacity: number } | null
}

/** Where a cut-out lies. Its picture is `cut-<id>.png`. */
export type ElementCut = {
  x: number
  y: number
  width: number
  height: number
  outline: Outline
  /** The letters without it are `letters-<id>.png`, a grey picture. */
  wear?: Wear
}

/** SVG paths of what lies hidden, by element. Their numbers are ten-thousandths of the picture's width and height. */
export type Pieces = Record<string, string[]>

/** The folder's `cuts.json`. An element of which nothing shows has null. */
export type ElementCuts = {
  canvas: { width: number; height: number }
  cuts: Record<string, ElementCut | null>
  pieces: Pieces
}

/** A line of text in the picture, as the system reads it. */
export type PictureWord = { text: string; x: number; y: number; w: number; h: number }

/** An element that another one covers in part, in two pictures of one size: as it is seen, and alone. */
export type HiddenElement = {
  id: string
  title: string
  text: string | null
  width: number
  height: number
  files: [seen: string, alone: string]
  at: Box
}

/** A line of found words, and how its letters lie in the unit square of the words' four corners. */
export type WordLine = {
  text: string
  x: [left: number, right: number]
  y: [top: number, bottom: number]
  /** Upper and lower edge of the letters, in fractions of the line's height. */
  top: Curve
  bottom: Curve
  /** How the letters grow along the line. */
  squeeze: number
  /** The text's ink in em of the fitted font: where it begins, how long and how tall it is. */
  left: number
  width: number
  ascent: number
  descent: number
  /** Between each two letters: where the cut runs, from the line's top to its bottom. */
  cuts?: number[][]
}
export type Words = {
  /** The four corners in pixels, clockwise from where the text begins. */
  quad: Outline
  /** Between letters, in em. */
  spacing: number
  align: 'left' | 'center' | 'right' | 'fill'
  lines: WordLine[]
}

/** An installed font by its PostScript name, or a font file. */
export type FontToTry = { local: string } | { file: string }

export type ElementLetters = {
  id: string
  /** The best fonts, by their place in the list that was asked about. */
  fits: { font: number; score: number }[]
  /** The words as each of `fits` draws them. */
  words: Words[]
  color: string
  colorBottom: string
  wear?: Wear
}

type InFolder = { dir: string; elements: readonly PictureElement[] }

export type PictureCommands = {
  /** Begins the folder anew with the picture. `longest` is the longer side of `sent.jpg`, which the server sees. */
  readPicture(asked: {
    file: string
    dir: string
    longest: number
  }): Promise<{ width: number; height: number; words: PictureWord[]; subjects: number }>
  /** Looks for the subjects around single elements, where the system finds such. */
  readAround(asked: InFolder): Promise<{ masks: number }>
  /** Cuts all elements and, unless `alone`, paints the background where they were. Answers how many show. */
  cutPicture(
    asked: InFolder & { pieces?: Pieces; alone?: boolean },
  ): Promise<{ cut: number; background: boolean }>
  /** Lays pictures over each other, back to front. Null when nothing shows. */
  composePicture(asked: {
    width: number
    height: number
    layers: { file: string; x: number; y: number }[]
    target: string
  }): Promise<ElementCut | null>
  hiddenPicture(asked: InFolder): Promise<HiddenElement[]>
  /** Finds the fonts of elements with words. One whose letters cannot be told apart is left out. */
  lettersOf(asked: InFolder & { fonts: FontToTry[] }): Promise<ElementLetters[]>
}

/** Groups are made of others, and the background is what remains. */
export const isCutOut = ({ of, background }: Pick<PictureElement, 'of' | 'background'>) => !of && !background
