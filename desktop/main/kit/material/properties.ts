// What the properties of an effect's parts are called where they can be edited.

import type { EffectTemplate } from '../../../../shared/effectFormat'
import type { Language } from '../../../../shared/vocabulary'

/**
 * The unit is given by its key in UNITS, so a row with a unit that UNITS lacks does not compile.
 */
type Property = [key: string, zh: string, en: string, unit?: keyof typeof UNITS]

/**
 * Each key is itself the wording shown outside English and its value the English one, so changing
 * a key changes what people read.
 */
const UNITS = { px: 'px', 帧: 'frames', '帧/秒': 'fps', 倍字号: '× font size', 倍: '×' }

/**
 * Keys must stay unique: of two rows with the same key, Object.fromEntries silently keeps the
 * later one.
 */
const PROPERTIES: Property[] = [
  ['width', '宽度', 'Width', 'px'],
  ['height', '高度', 'Height', 'px'],
  ['fps', '帧率', 'Frame rate', '帧/秒'],
  ['codec', '导出格式', 'Export format'],
  ['alpha', '透明通道', 'Transparent'],
  ['background', '底色', 'Background'],
  ['color', '颜色', 'Color'],
  ['stroke', '描边色', 'Outline color'],
  ['stroke-width', '描边粗细', 'Outline width', 'px'],
  ['left', '左边', 'Left', 'px'],
  ['right', '右边', 'Right', 'px'],
  ['top', '上边', 'Top', 'px'],
  ['bottom', '下边', 'Bottom', 'px'],
  ['x', '水平位置', 'Horizontal position', 'px'],
  ['y', '垂直位置', 'Vertical position', 'px'],
  ['center-y', '中线', 'Middle line', 'px'],
  ['border-radius', '圆角', 'Corner radius', 'px'],
  ['font-family', '字体', 'Font'],
  ['font-size', '字号', 'Font size', 'px'],
  ['line-height', '行高', 'Line height', 'px'],
  ['letter-spacing', '字间距', 'Letter spacing', '倍字号'],
  ['in-frames', '进场用时', 'Entrance length', '帧'],
  ['out-frames', '退场用时', 'Exit length', '帧'],
  ['easing', '缓动', 'Easing'],
  ['scale', '缩放', 'Scale', '倍'],
  ['opacity', '透明度', 'Opacity'],
  ['line-width', '线条粗细', 'Line width', 'px'],
  // Those that the drawing helpers read, and two that agents use with them.
  ['font-variation', '可变字体设置', 'Variable font settings'],
  ['baseline', '各行基线的平均高度', 'Average baseline of the lines', 'px'],
  ['line-pitch', '行距', 'Line pitch', 'px'],
  ['max-width', '一行最宽', 'Widest line', 'px'],
  ['start-frame', '从第几帧开始', 'Starts at frame', '帧'],
  ['seed', '随机种子', 'Random seed'],
]

/**
 * For 'en', letter-spacing becomes name 'Letter spacing' with unit '× font size'; otherwise it
 * becomes '字间距' with '倍字号'.
 */
export const propertiesOf = (names: Language): EffectTemplate['properties'] =>
  Object.fromEntries(
    PROPERTIES.map(([key, zh, en, unit]) => {
      // Any language but 'en' gets the Chinese wording.
      const isEnglish = names === 'en'
      // Without a unit this stays undefined, and spreading undefined adds nothing: codec gets a
      // name and no unit field at all.
      const measured = unit && { unit: isEnglish ? UNITS[unit] : unit }
      return [key, { name: isEnglish ? en : zh, ...measured }]
    }),
  )
