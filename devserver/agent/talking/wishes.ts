// What members ask of an effect in plain words, as far as this agent understands it.

import { asString, isNumber, isRecord, type JsonRecord } from '../../../shared/narrow'

/**
 * The first row that matches wins, so "blue instead of red" gives red. Chinese words stand outside
 * of \b, which knows only Latin letters, digits and the underscore as parts of words.
 */
const colours: [RegExp, string][] = [
  [/\bred\b|红/i, '#E5322D'],
  [/\borange\b|橙/i, '#FF8A1F'],
  [/\byellow\b|黄/i, '#FFD93B'],
  [/\bgreen\b|绿/i, '#2EB85C'],
  [/\b(teal|turquoise)\b|青/i, '#1FB5AC'],
  [/\bblue\b|蓝/i, '#2F6FED'],
  [/\bpurple\b|紫/i, '#8B46E0'],
  [/\bpink\b|粉/i, '#FF6FA8'],
  [/\bwhite\b|白/i, '#FFFFFF'],
  [/\bblack\b|黑/i, '#111111'],
]

type Change = { path: string[]; value: string | number }

const number = (styles: unknown, key: string): number | null =>
  isRecord(styles) && isNumber(styles[key]) ? styles[key] : null

/** The values of template.json that have to change, for as many of the wishes as are understood. */
export function wishedChanges(text: string, template: JsonRecord): Change[] {
  const changes: Change[] = []
  const parts = isRecord(template.parts) ? template.parts : {}
  const stylesOf = (part: string) => (isRecord(parts[part]) ? parts[part].styles : undefined)

  const colour = colours.find(([words]) => words.test(text))?.[1]
  const isEdge = /\b(outline|border|stroke)\b|描边/i.test(text)
  const isPlate = /\b(plate|background|box)\b|底板|背景/i.test(text)
  // An edge goes before a plate when both are named; with neither, the letters are meant.
  const place = colour && colourPlace(template, isEdge ? 'edge' : isPlate ? 'plate' : 'ink')
  if (colour && place) changes.push({ path: place, value: colour })

  const scale = (part: string, key: string, by: number) => {
    const value = number(stylesOf(part), key)
    // Missing values and 0 are left alone. Others are rounded to two decimals: 100 made smaller
    // becomes 83.33.
    if (value)
      changes.push({ path: ['parts', part, 'styles', key], value: Math.round(value * by * 100) / 100 })
  }
  const grow = /\b(bigger|larger)\b|大一点|放大|更大/i.test(text)
    ? 1.2
    : /\bsmaller\b|小一点|缩小|更小/i.test(text)
      ? 1 / 1.2
      : 1
  if (grow !== 1) {
    // Only the first part with a size changes, and font-size goes before size within it.
    const sized = Object.keys(parts).flatMap(part =>
      ['font-size', 'size'].filter(key => number(stylesOf(part), key) !== null).map(key => ({ part, key })),
    )[0]
    if (sized) scale(sized.part, sized.key, grow)
    else for (const key of ['width', 'height']) scale('picture', key, grow)
  }
  // These values are durations, so slower makes them larger: 0.4 becomes 0.6, and faster makes it
  // 0.27.
  const slow = /\bslower\b|慢/i.test(text) ? 1.5 : /\bfaster\b|快/i.test(text) ? 1 / 1.5 : 1
  if (slow !== 1) {
    for (const key of ['seconds', 'fade', 'every']) scale('enter', key, slow)
    for (const part of Object.keys(parts)) scale(part, 'in', slow)
  }
  return changes
}

/** The styles that hold a colour, and the token that usually does. */
const colourStyles = { ink: ['color'], edge: ['outline', 'stroke'], plate: ['plate', 'background'] }

/** Where the template says which colour the letters, their edge or their plate have. */
function colourPlace(template: JsonRecord, what: keyof typeof colourStyles): string[] | null {
  const tokens = isRecord(template.tokens) ? template.tokens : {}
  const isColour = (value: unknown) => /^#[0-9a-f]{6}/i.test(asString(value))
  for (const [part, record] of Object.entries(isRecord(template.parts) ? template.parts : {})) {
    const styles = isRecord(record) && isRecord(record.styles) ? record.styles : {}
    const style = colourStyles[what].find(name => typeof styles[name] === 'string')
    if (!style) continue
    const token = asString(styles[style]).replace(/^\$/, '')
    // For "$ink" the token is changed rather than the style, so every part that refers to it
    // follows.
    if (isRecord(tokens[token])) return ['tokens', token, 'value']
    if (isColour(styles[style])) return ['parts', part, 'styles', style]
  }
  // No part led to a colour: the token named like `what` is tried first, then the others in order.
  // Fonts drop out because their value is no hex colour.
  const token = [what, ...Object.keys(tokens)].find(key => {
    const value = tokens[key]
    return isRecord(value) && isColour(value.value)
  })
  return token ? ['tokens', token, 'value'] : null
}

/**
 * Copies only the records along the path and shares the rest, so the given template stays as it
 * was. For tokens, ink, value it goes down three keys; a step that is missing or no record is
 * begun as an empty one.
 */
export function changed(template: JsonRecord, { path, value }: Change): JsonRecord {
  const [key, ...rest] = path
  if (key === undefined) return template
  const inner = template[key]
  return {
    ...template,
    [key]: rest.length === 0 ? value : changed(isRecord(inner) ? inner : {}, { path: rest, value }),
  }
}
