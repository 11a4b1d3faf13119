// The colours that tell the kinds of found effects apart, the same on cards, timeline and outlines.

import type { ElementKind } from '../../../../../shared/effectFormat'
export const KIND_DOT: Record<ElementKind, string> = {
  flower: 'bg-pink-500',
  regular: 'bg-sky-500',
  other: 'bg-amber-500',
}
export const STROKE: Record<ElementKind, string> = {
  flower: 'var(--color-pink-500)',
  regular: 'var(--color-sky-500)',
  other: 'var(--color-amber-500)',
}
