// Captions as the subtitle renderer of ffmpeg reads them.

import { isNumber, isRecord } from '../../../shared/narrow'

/**
 * Both colour options may be missing: without `stroke` a line has neither outline nor shadow, and
 * without `boxColor` its box is black.
 */
export type CaptionLook = {
  kind: 'regular' | 'flower'
  /** Colours are written #RRGGBB. */
  color: string
  /** The line sits on a filled box. */
  box: boolean
  /** Fractions of the picture's height: the line's centre from the top, and the font size. */
  y: number
  size: number
  stroke?: string
  boxColor?: string
}
/**
 * `start` and `end` are seconds of the film.
 */
export type CaptionCue = { start: number; end: number; text: string; look: CaptionLook }

/**
 * Colour, height and size are required, and one unusable value among them rejects the whole look.
 * An unusable `stroke` or `boxColor` is merely left out, and a `kind` other than 'regular' counts
 * as 'flower'.
 */
export function parseLook(raw: unknown, kind: unknown): CaptionLook | null {
  if (!isRecord(raw)) return null
  const color = hex(raw.color)
  const y = share(raw.y, 0.04, 0.96)
  const size = share(raw.size, 0.012, 0.25)
  if (!color || y === null || size === null) return null
  const stroke = hex(raw.stroke)
  const boxColor = hex(raw.boxColor)
  return {
    kind: kind === 'regular' ? 'regular' : 'flower',
    color,
    box: raw.box === true,
    y,
    size,
    ...(stroke && { stroke }),
    ...(boxColor && { boxColor }),
  }
}

/**
 * Upper case makes #ff8800 and #FF8800 the same key in `buildAss`, and the strict form is what the
 * slices in `assColor` count on.
 */
function hex(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim() : ''
  return /^#[0-9a-f]{6}$/i.test(text) ? text.toUpperCase() : null
}

/**
 * Numbers out of range are pulled to the nearest limit instead of refused: a `y` of 1.2 becomes
 * 0.96. Rounding to thousandths turns 0.12345 into 0.123.
 */
const share = (value: unknown, least: number, most: number) =>
  isNumber(value) ? Math.round(Math.min(most, Math.max(least, value)) * 1000) / 1000 : null

/**
 * FADE and GROW are milliseconds, FROM is a percentage of the full size. `captionMoves` reckons
 * with the same values as the tags in `buildAss`.
 */
const FADE = 90
const GROW = 160
const FROM = 70
/** Times are written in hundredths of a second. */
const ROUNDED = 0.01

/** When captions look other than just before. In between they stand still. */
export const captionMoves = (cues: readonly CaptionCue[]) =>
  cues.flatMap(({ start, end }) => [
    { from: start - ROUNDED, to: start + GROW / 1000 + ROUNDED },
    { from: end - FADE / 1000 - ROUNDED, to: end + ROUNDED },
  ])

/**
 * The order binds `styleLine`, which writes its values by position: a field added or moved here
 * must be moved there too.
 */
const STYLE_FIELDS =
  'Name, Fontname, Fontsize, PrimaryColour, SecondaryColour, OutlineColour, BackColour, Bold, Italic, Underline, StrikeOut, ScaleX, ScaleY, Spacing, Angle, BorderStyle, Outline, Shadow, Alignment, MarginL, MarginR, MarginV, Encoding'
/**
 * Text has to stay last, because only the last field may contain commas.
 */
const EVENT_FIELDS = 'Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text'

export function buildAss(
  cues: readonly CaptionCue[],
  width: number,
  height: number,
  fontName: string,
): string {
  // Cues with equal looks share one style. The map fills while the events are built, so these must
  // come before the style lines are written.
  const styles = new Map<string, { name: string; look: CaptionLook }>()
  const styleOf = (look: CaptionLook) => {
    const { kind, box, color, stroke = '', boxColor = '', y, size } = look
    const key = [kind, box, color, stroke, boxColor, y, size].join()
    const style = styles.get(key) ?? { name: `S${styles.size + 1}`, look }
    styles.set(key, style)
    return style.name
  }
  const events = cues.map(({ start, end, text, look }) => {
    // PlayResX and PlayResY equal the picture's size, so positions are plain pixels: at a height
    // of 1080, a `y` of 0.85 gives 918.
    const [x, y] = [Math.round(width / 2), Math.round(height * look.y)]
    const popIn = `{\\pos(${x},${y})\\fad(${FADE},${FADE})\\fscx${FROM}\\fscy${FROM}\\t(0,${GROW},\\fscx100\\fscy100)}`
    // Boxed lines lie on layer 0, beneath the others. They get no `\pos`, so the margins of their
    // style place them.
    const fields = [look.box ? 0 : 1, assTime(start), assTime(end), styleOf(look), '', 0, 0, 0, '']
    return `Dialogue: ${fields.join(',')},${look.box ? '' : popIn}${escapeText(text)}`
  })
  return [
    '[Script Info]',
    'ScriptType: v4.00+',
    `PlayResX: ${width}`,
    `PlayResY: ${height}`,
    'WrapStyle: 0',
    'ScaledBorderAndShadow: yes',
    '',
    '[V4+ Styles]',
    `Format: ${STYLE_FIELDS}`,
    ...[...styles.values()].map(({ name, look }) => styleLine(name, look, { width, height, fontName })),
    '',
    '[Events]',
    `Format: ${EVENT_FIELDS}`,
    ...events,
    '',
  ].join('\n')
}

type Picture = { width: number; height: number; fontName: string }

function styleLine(name: string, look: CaptionLook, { width, height, fontName }: Picture): string {
  const color = assColor(look.color)
  const fontSize = Math.round(height * look.size)
  const start = [name, fontName, fontSize, color, color]
  const usual = [1, 0, 0, 0, 100, 100, 0, 0]
  if (look.box) {
    const margin = Math.round(width * 0.08)
    // Alignment 2 measures from the bottom edge, so the centre becomes a distance from below, less
    // 0.6 of the font size. With height 1000, `y` 0.9 and size 0.05 that is 70; a line too low for
    // its size stops at 0.
    const below = Math.max(0, Math.round(height * (1 - look.y - look.size * 0.6)))
    // With border style 3 the outline colour fills the box and the outline width pads it.
    const colors = [assColor(look.boxColor ?? '#000000'), assColor('#000000', 64)]
    const border = [3, Math.round(height * 0.012), 0]
    return `Style: ${[...start, ...colors, ...usual, ...border, 2, margin, margin, below, 1].join()}`
  }
  const margin = Math.round(width * 0.06)
  const colors = [assColor(look.stroke ?? '#000000'), '&H80000000']
  // The outline is 7% of the font size but at least 3 pixels: height 1080 and size 0.05 give 3.78,
  // so 4. Alignment 5 below makes `\pos` mean the line's centre.
  const outline = look.stroke ? Math.round(Math.max(3, height * look.size * 0.07)) : 0
  const border = [1, outline, look.stroke ? Math.round(height * 0.003) : 0]
  return `Style: ${[...start, ...colors, ...usual, ...border, 5, margin, margin, 0, 1].join()}`
}

export function assTime(time: number): string {
  // Rounding before splitting lets the carry reach the minutes: 59.999 becomes 6000 hundredths and
  // reads 0:01:00.00, not 60 seconds. Times before 0 become 0.
  const hundredths = Math.max(0, Math.round(time * 100))
  const two = (value: number) => String(Math.floor(value)).padStart(2, '0')
  const seconds = hundredths / 100
  return `${Math.floor(seconds / 3600)}:${two((seconds / 60) % 60)}:${two(seconds % 60)}.${two(hundredths % 100)}`
}

/**
 * ASS puts blue first and counts alpha as transparency, 0 being opaque: #FF8800 becomes
 * &H000088FF.
 */
export function assColor(color: string, alpha = 0): string {
  const [red, green, blue] = [color.slice(1, 3), color.slice(3, 5), color.slice(5, 7)]
  return `&H${alpha.toString(16).padStart(2, '0')}${blue}${green}${red}`.toUpperCase()
}

// The renderer has no escape for a backslash, and "\N" or "\h" in a path would vanish: an invisible character
// between the two keeps both.
export const escapeText = (text: string) =>
  text
    .replace(/[{}]/g, '')
    .replaceAll('\\', '\\\u2060')
    .replace(/\r\n?|\n/g, '\\N')
