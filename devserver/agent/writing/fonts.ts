import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { asList, asString, isRecord } from '../../../shared/narrow'
import { packageDir } from '../../../shared/node/platform'
import { readJson } from '../../files'

/** A font that every copy of the application brings along. */
export type OwnFont = { family: string; file: string; data: string }

// Both here and in a bundle, the packages lie in the folder of the repository.
const fontsDir = () => join(packageDir('react'), '..', '..', 'shared', 'fonts')

let own: OwnFont[] | undefined
export function ownFonts(): OwnFont[] {
  const catalogue = readJson(join(fontsDir(), 'fonts.json'))
  own ??= asList(isRecord(catalogue) ? catalogue.fonts : null)
    .filter(isRecord)
    .map(font => {
      const file = asString(font.file)
      const family = file.replace(/^fonts\//, '').replace(/\.\w+$/, '')
      return { family, file, data: readFileSync(join(fontsDir(), `${family}.ttf`)).toString('base64') }
    })
  return own
}

/**
 * Families that videos are lettered with. Those that a computer lacks are passed over there. Linux shows the first three
 * under the names of others too, and of equals the first counts.
 */
const latin = [
  ...['Liberation Sans', 'Liberation Serif', 'Liberation Mono'],
  ...['Arial', 'Helvetica Neue', 'Helvetica', 'Arial Black', 'Impact', 'Verdana', 'Trebuchet MS', 'Tahoma'],
  ...[
    'Segoe UI',
    'Futura',
    'Avenir Next',
    'Gill Sans',
    'Optima',
    'Roboto',
    'Open Sans',
    'Montserrat',
    'Oswald',
  ],
  ...['Georgia', 'Times New Roman', 'Didot', 'Palatino', 'Rockwell', 'American Typewriter', 'Courier New'],
  ...['Menlo', 'Comic Sans MS', 'Marker Felt', 'Chalkboard SE', 'Brush Script MT', 'Snell Roundhand'],
  ...['DejaVu Sans', 'DejaVu Serif', 'DejaVu Sans Mono', 'DejaVu Sans Condensed', 'Liberation Sans Narrow'],
  ...['Noto Sans', 'Noto Serif', 'Ubuntu', 'Cantarell', 'URW Gothic', 'URW Bookman'],
]
const chinese = [
  ...['PingFang SC', 'Hiragino Sans GB', 'Heiti SC', 'Songti SC', 'Kaiti SC', 'Yuanti SC', 'Hannotate SC'],
  ...['HanziPen SC', 'Baoli SC', 'Microsoft YaHei', 'SimHei', 'SimSun', 'KaiTi', 'FangSong', 'YouYuan'],
  ...['Noto Sans CJK SC', 'Noto Serif CJK SC', 'Source Han Sans SC', 'Source Han Serif SC'],
  ...['WenQuanYi Zen Hei', 'Droid Sans Fallback'],
]

export const hasChinese = (text: string) => /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/.test(text)

export const systemFamilies = (text: string): string[] => (hasChinese(text) ? chinese : latin)
