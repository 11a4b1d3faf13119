// What the server's AI sees in videos and pictures, and the stills that it is sent for that.

import type { ElementKind } from '../effectFormat'
import type { Language } from '../vocabulary'
import type { AiPick } from './aiChoices'

export type Span = { from: number; to: number }
/** A place on a picture, in fractions of it. */
export type Box = { x: number; y: number; width: number; height: number }

export type ChosenSegment = { title: string; kind: ElementKind; spans: Span[] }
export type FoundSegment = ChosenSegment & {
  id: string
  ideas?: string[]
  /** Where it was seen, when the finder tells. */
  seen?: { box?: Box }
}
export type PictureElement = {
  id: string
  kind: ElementKind
  title: string
  text: string | null
  solid?: boolean
  box: Box
  outline: [number, number][]
  ideas?: string[]
  background?: boolean
  whole?: boolean
  of?: string[]
}

/** `task`: the id of the application's task, under which the work is listed. */
type Asked = { task: string; names: Language; ai?: AiPick }
export type Word = { w: string; s: number; e?: number; d?: number }
export type ResultLine = { id: string; start: number; end: number; text: string; words?: Word[] }
/** What Dabcast chose for the spoken lines of a video, kept as the project's result. */
export type AddHubResult = {
  lines: ResultLine[]
  /** By line. */
  flowers: Record<string, FlowerPick | undefined>
  regular: string | null
  videoTags: string[]
  language: string
}
export type FlowerPick = { element: string; needs: string[]; why?: string }

export type FinderCalls = {
  'PUT /api/projects/:id/scan/:index': { body: 'file' }
  'PUT /api/projects/:id/stills/:index': { body: 'file' }
  'GET /api/projects/:id/frames/:index': { answer: 'file' }
  'POST /api/projects/:id/segments': {
    body: Asked & Span & { frames: { i: number; t: number }[] }
    answer: { segments: FoundSegment[] }
  }
  'POST /api/projects/:id/elements': {
    body: Asked & { words: { text: string; x: number; y: number; w: number; h: number }[] }
    answer: { elements: PictureElement[] }
  }
  /** The outlines of elements that others cover, by element. */
  'POST /api/projects/:id/complete': {
    body: Asked & { elements: { id: string; title: string; text: string | null }[] }
    answer: { pieces: Record<string, string[]> }
  }
  'POST /api/projects/:id/analyze': {
    body: Asked & { language: Language; lines: ResultLine[]; duration: number; local: object }
  }
}
