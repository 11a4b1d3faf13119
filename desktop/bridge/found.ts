// What the finders see in a video and in a picture.

export type Span = { from: number; to: number }
export type SegmentKind = 'regular' | 'flower' | 'other'
/** A place on a picture, in fractions of it. */
export type Box = { x: number; y: number; width: number; height: number }

export type ChosenSegment = { title: string; kind: SegmentKind; spans: Span[] }
export type FoundSegment = ChosenSegment & {
  id: string
  ideas?: string[]
  /** Where it was seen, when the finder tells. */
  seen?: { box?: Box }
}
export type FoundSegments = {
  from: number
  to: number
  every: number
  count: number
  segments: FoundSegment[]
  at: number
}

export type PictureElement = {
  id: string
  kind: SegmentKind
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
export type FoundElements = FoundSegments & { width: number; height: number; elements: PictureElement[] }
