// Names a made effect and tells by which words it will be found.

import type { ElementKind } from '../../../shared/effectFormat'
import { type Language, standardIn } from '../../../shared/vocabulary'
import type { Move } from '../seeing/motion/fitMotion'

export type Made = {
  kind: ElementKind
  title: string
  by: 'all' | 'line' | 'word' | 'letter'
  hasHighlight: boolean
  hasPlate: boolean
  isStill: boolean
  enter: Move
  /** Where its middle is, as fractions of the picture. */
  across: number
  down: number
}

/**
 * The first test that fits decides, so their order matters: a highlight is named before stillness,
 * and coming by letter or word before scale is looked at. By line with scale 1 and y 30 passes
 * both scale tests and ends as sliding in.
 */
function ways({ enter, by, isStill, hasHighlight }: Made): { zh: string; en: string } {
  if (hasHighlight) return { zh: '说到哪个词就亮哪个词', en: 'words light up as they are spoken' }
  if (isStill) return { zh: '静止不动', en: 'stands still' }
  if (by === 'letter') return { zh: '一个字一个字打出来', en: 'typed letter by letter' }
  if (by === 'word') return { zh: '一个词一个词出现', en: 'comes word by word' }
  if (by === 'line' && enter.scale < 0.85) return { zh: '一行一行弹出来', en: 'pops in line by line' }
  if (enter.scale < 0.85) return { zh: '弹出来', en: 'pops in' }
  if (enter.scale > 1.2) return { zh: '盖章一样落下', en: 'comes down like a stamp' }
  // Both distances are added up, not measured diagonally: 12 across and 9 down make 21 and count
  // as sliding.
  if (Math.abs(enter.x) + Math.abs(enter.y) > 20) return { zh: '滑进来', en: 'slides in' }
  return enter.fadeSeconds > 0 ? { zh: '淡入', en: 'fades in' } : { zh: '直接出现', en: 'appears at once' }
}

export function summaryOf(made: Made, names: Language): string {
  const way = ways(made)[names]
  return names === 'zh' ? `${made.title}，${way}` : `${made.title}, ${way}`
}

/** The maker's answer about keywords, in the form that the application reads. */
export function keywordAnswer(made: Made): string {
  const { kind, by, enter, isStill, across, down } = made
  // The tags are put together in Chinese first. Height is asked before the middle: down 0.7 and
  // across 0.2 give 底部 and 靠左, while 0.5 and 0.5 give only 居中 for the place.
  const tags = [
    { regular: '常规字幕', flower: '标题', other: '表情贴纸' }[kind],
    ...(by === 'letter' ? ['打字机'] : by === 'word' ? ['逐字出现'] : []),
    ...(made.hasHighlight ? ['逐词高亮'] : []),
    ...(enter.ease === 'back' || enter.ease === 'elastic' || enter.ease === 'bounce' ? ['弹跳'] : []),
    ...(enter.scale > 1.2 ? ['盖章'] : []),
    ...(isStill ? ['静态'] : []),
    ...(down > 0.66 ? ['底部'] : down < 0.34 ? ['顶部'] : Math.abs(across - 0.5) < 0.1 ? ['居中'] : []),
    ...(across < 0.33 ? ['靠左'] : []),
    kind === 'regular' ? '简约' : '活泼',
  ]
  // A tag for which `standardIn` has no English word stays Chinese in `tagsEn`, so both lists keep
  // the same length and order.
  const answer = {
    tags,
    tagsEn: tags.map(tag => standardIn('en', tag) ?? tag),
    names: { zh: made.title, en: made.title },
    kind,
  }
  // The first line is the English summary whatever language the run speaks; the JSON follows on a
  // line of its own.
  return `${summaryOf(made, 'en')}\n${JSON.stringify(answer)}`
}
