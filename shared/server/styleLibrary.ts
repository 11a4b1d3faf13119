// The styles that a member can put on a video: plain looks, and the effects of the collection.

import type { ElementKind } from '../effectFormat'

export type Look = {
  kind?: string
  color: string
  box?: boolean
  boxColor?: string | null
  y: number
  size: number
  stroke?: string | null
}
/** The effect that draws a class: its place in the pack, and its canvas in pixels. */
export type PackRef = {
  pack: string
  index: number
  clip: boolean
  hash: string
  width: number
  height: number
}
export type LibraryClass = {
  kind: ElementKind
  title: string
  note?: string
  tags: string[]
  keywords?: string[]
  image?: string
  /** Element ids under which the class was known before. */
  formerly?: string[]
  look?: Look
  effect?: PackRef
}
export type LibraryEntry = {
  folder: string
  title: string
  /** Entries of one set belong together. */
  set?: string
  focus?: number
  classes: Record<string, LibraryClass>
}

export type StyleLibraryCalls = {
  'GET /api/library': { answer: { projects: LibraryEntry[] } }
}
