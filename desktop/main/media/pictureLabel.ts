import { writeFileSync } from 'node:fs'
import { LABEL_FONT } from '../../../shared/node/platform'
import { filterPath } from './ffmpeg'

const SMALLEST = 10

/** The font of labels on pictures, quoted for a filter. */
export const labelFont = () => filterPath(LABEL_FONT)

/**
 * A filter that writes the text into the top left corner of a picture of that size. ffmpeg reads the text from
 * `textFile`, so that nothing in it means anything to a filter.
 */
export function label(text: string, textFile: string, widthPx: number, heightPx: number): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it removes
  const line = text.replace(/[\u0000-\u001f\u007f]+/g, ' ')
  writeFileSync(textFile, line)
  const ems = [...line].reduce((sum, character) => sum + (character.codePointAt(0)! > 11_903 ? 1 : 0.6), 0)
  const fitting = Math.min(heightPx / 14, (widthPx - 24) / Math.max(1, ems))
  const options = {
    fontfile: labelFont(),
    textfile: filterPath(textFile),
    expansion: 'none',
    x: 8,
    y: 8,
    fontsize: Math.max(SMALLEST, Math.floor(fitting)),
    fontcolor: 'yellow',
    box: 1,
    boxcolor: 'black@0.75',
    boxborderw: 4,
  }
  const written = Object.entries(options).map(([name, value]) => `${name}=${value}`)
  return `drawtext=${written.join(':')}`
}
