// What the finders see in a video and in a picture.

import type { FoundSegment, PictureElement } from '../../shared/server/finder'

export type FoundSegments = {
  from: number
  to: number
  every: number
  count: number
  segments: FoundSegment[]
  at: number
}

export type FoundElements = FoundSegments & { width: number; height: number; elements: PictureElement[] }
