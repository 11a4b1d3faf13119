// The colours that tell the kinds of found effects apart, the same on cards, timeline and outlines.
import type { SegmentKind } from '../../../../bridge/found'

export const KIND_DOT: Record<SegmentKind, string> = {
  flower: 'bg-pink-500',
  regular: 'bg-sky-500',
  other: 'bg-amber-500',
}
export const STROKE: Record<SegmentKind, string> = {
  flower: 'var(--color-pink-500)',
  regular: 'var(--color-sky-500)',
  other: 'var(--color-amber-500)',
}
