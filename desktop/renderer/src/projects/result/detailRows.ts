// The rows that tell what a line, a look or a linked effect looks like.

import { asString, isNumber, isRecord, type JsonRecord } from '../../../../../shared/narrow'
import { PICTURE_FILE } from '../../../../../shared/pictureTypes'
import type { ResultLine } from '../../../../../shared/server/finder'
import type { Look } from '../../../../../shared/server/styleLibrary'
import { isColor } from '../../effects/valueRows'
import { clockTenths } from '../../lib/times'
import { parseTemplate } from '../../player/pack'

export type DetailRow = {
  /** The name of the value in the effect's files. */
  property: string
  /** What the effect's maker calls it. */
  name?: string | null
  shown: { kind: 'color' | 'text'; value: string }
}

/**
 * `more` is spread last and so can override the name as well as what is shown.
 */
const row = (property: string, value: string, more: Partial<DetailRow> = {}): DetailRow => ({
  property,
  shown: { kind: 'text', value },
  ...more,
})
const colorRow = (property: string, value: string): DetailRow => ({
  property,
  shown: { kind: 'color', value },
})

/**
 * `words` decides whether the text gets a row of its own. The length has two decimals: a line from
 * 1 to 3.5 ends in "2.50s".
 */
export function lineRows({ text, start, end }: ResultLine, words: boolean): DetailRow[] {
  const time = `${clockTenths(start)} – ${clockTenths(end)} · ${(end - start).toFixed(2)}s`
  return [...(words ? [row('text', text)] : []), row('time', time)]
}

/**
 * A fraction as a percentage with at most one decimal: 0.1234 becomes 123.4, is rounded to 123 and
 * gives 12.3%.
 */
const share = (fraction: number) => `${Math.round(fraction * 1000) / 10}%`

/**
 * Stroke and box colour exclude each other: a look with a box lists the box colour, one without
 * lists the stroke. An empty colour is replaced by the word for none but stays a colour row, so
 * whoever draws it must cope with a value that is no colour.
 */
export function lookRows(look: Look, words: { yes: string; no: string; none: string }): DetailRow[] {
  const { color, box, boxColor, stroke, y, size } = look
  return [
    colorRow('color', color),
    ...(box ? [] : [colorRow('stroke', stroke || words.none)]),
    row('box', box ? words.yes : words.no),
    ...(box ? [colorRow('boxColor', boxColor || words.none)] : []),
    row('y', share(y)),
    row('size', share(size)),
  ]
}

/**
 * Reads untyped JSON, so a part that is no record or has no record of styles is skipped and does
 * not throw.
 */
const partsOf = (raw: JsonRecord) =>
  Object.entries(isRecord(raw.parts) ? raw.parts : {}).flatMap(([name, part]) =>
    isRecord(part) && isRecord(part.styles) ? [{ name, styles: part.styles }] : [],
  )
const sizeText = (width: number, height: number) => `${width} × ${height}`

/** The values of an effect that the member can ask the AI to change: only what its parts and cues refer to. */
export function effectRows(template: string, cls: string, content: string): DetailRow[] {
  const parsed = parseTemplate(template)
  if (!parsed) return []
  // The tokens are taken out before the search for uses, or a token mentioned only among the
  // tokens themselves would count as used.
  const { tokens, ...rest } = parsed.raw
  const used = JSON.stringify(rest) + content
  const tokenRows = Object.entries(isRecord(tokens) ? tokens : {}).flatMap(([key, token]) => {
    const { value, name: named }: JsonRecord = isRecord(token) ? token : {}
    // The quotes are part of the search, so "$ink" is not found inside "$inkDark". It also means
    // that `content` has to be JSON text, as the picture screen passes it.
    if (typeof value !== 'string' || !used.includes(`"$${key}"`)) return []
    const isColour = isColor(value)
    // Of the values in use only colours and those whose key starts with "font" get a row.
    if (!isColour && !key.startsWith('font')) return []
    // A name that merely repeats the value tells nothing and is dropped.
    const name = named !== value && asString(named) ? asString(named) : null
    return [{ property: key, name, shown: { kind: isColour ? 'color' : 'text', value } } as DetailRow]
  })

  const { file, x, y, width, height } =
    partsOf(parsed.raw).find(({ name }) => name === 'picture')?.styles ?? {}
  // All five values have to be right before position and size are shown; a part with a file but no
  // width, for instance, gives neither row.
  const isPlaced =
    typeof file === 'string' && isNumber(x) && isNumber(y) && isNumber(width) && isNumber(height)
  const pictureRows = isPlaced
    ? [row('position', `${x}, ${y}`, { name: null }), row('size', sizeText(width, height), { name: null })]
    : []

  // The canvas of the effect's own class goes over that of the pack field by field, so a class
  // that sets only width and height keeps the pack's fps. Without a matching class the pack's
  // canvas stands alone.
  const canvas = { ...parsed.canvas, ...parsed.effects.find(type => type.class === cls)?.canvas }
  // Width and height are both needed, while fps is optional and rounded to two decimals: 29.97003
  // shows as 29.97.
  const canvasText =
    isNumber(canvas.width) && isNumber(canvas.height)
      ? sizeText(canvas.width, canvas.height) +
        (isNumber(canvas.fps) ? ` · ${Math.round(canvas.fps * 100) / 100} fps` : '')
      : null
  return [...tokenRows, ...pictureRows, ...(canvasText ? [row('canvas', canvasText, { name: null })] : [])]
}

/** The one picture that an effect shows, as a path in its folder. Null with none or several. */
export function cutPictureOf(template: string): string | null {
  // A template that cannot be parsed counts as one without parts and ends in null.
  const parsed = parseTemplate(template)
  const files = partsOf(parsed?.raw ?? {})
    .map(({ styles }) => asString(styles.file))
    .filter(file => PICTURE_FILE.test(file))
  // Counted by part and not by file, so two parts that show the same picture also give null.
  return files.length === 1 ? `public/${files[0]}` : null
}
