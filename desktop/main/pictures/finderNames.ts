/*
 * Holds the labels for what the finder makes, in English and Chinese, as plain data that is looked
 * up by language through `NAMES`. The English table sets the shape of both.
 */
import type { NamesLanguage } from '../../bridge/account'

const en = {
  whole: 'Original',
  background: 'Background',
  // A function, so that each language puts the name where its grammar wants it: 'Rose' gives
  // 'Without Rose'.
  without: (name: string) => `Without ${name}`,
  group: 'Group',
  picture: 'Picture',
  words: 'Words',
  rim: 'Outline',
  shadow: 'Shadow',
  properties: {
    file: 'Picture file',
    x: 'Horizontal position',
    y: 'Vertical position',
    width: 'Width',
    height: 'Height',
    opacity: 'Opacity',
    'font-family': 'Font',
    color: 'Color',
    'color-bottom': 'Color at the bottom',
    blur: 'Blur',
    spread: 'Spread',
  },
}
/**
 * Typed by the English table: a label missing here does not compile.
 */
const zh: typeof en = {
  whole: '原图',
  background: '背景',
  without: name => `去掉 ${name}`,
  group: '组合',
  picture: '图片',
  words: '文字',
  rim: '描边',
  shadow: '阴影',
  properties: {
    file: '图片文件',
    x: '水平位置',
    y: '垂直位置',
    width: '宽',
    height: '高',
    opacity: '不透明度',
    'font-family': '字体',
    color: '颜色',
    'color-bottom': '下边的颜色',
    blur: '模糊',
    spread: '扩展',
  },
}

/** How the finder names what it makes. These names are written into files, and stay when the page changes language. */
export const NAMES: Record<NamesLanguage, typeof en> = { en, zh }
