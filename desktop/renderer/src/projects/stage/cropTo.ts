// Cards are small, and so is much of what they are about: each shows its picture around the effect.

import type { CSSProperties } from 'react'
import type { ElementKind } from '../../../../../shared/effectFormat'
import type { Box } from '../../../../../shared/server/finder'

const CARD_RATIO = 1.55
/** How much more than the effect shows. Subtitles are as long as what is said. */
const ROOM: Record<ElementKind, number> = { regular: 1.4, flower: 1.25, other: 1.25 }
const MOST_ZOOM = 2.5

/** The style of a picture or video of this ratio that fills a card. */
export function cropTo(kind: ElementKind, box: Box | undefined, ratio: number | null): CSSProperties {
  if (!box || !ratio) return {}
  // In heights of the picture
  const tallest = Math.min(1, ratio / CARD_RATIO)
  const wanted = ROOM[kind] * Math.max(box.height, (box.width * ratio) / CARD_RATIO)
  const height = Math.min(tallest, Math.max(tallest / MOST_ZOOM, wanted))
  const width = (height * CARD_RATIO) / ratio
  const top = within(box.y + (box.height - height) / 2, 1 - height)
  const left = within(box.x + (box.width - width) / 2, 1 - width)
  const percents = [top, 1 - left - width, 1 - top - height, left].map(side => `${(side * 100).toFixed(2)}%`)
  return { objectViewBox: `inset(${percents.join(' ')})` }
}

const within = (value: number, most: number) => Math.min(most, Math.max(0, value))
