// Values that belong together, such as x and y, stand in one line of the details.

import { isColor, type ValueRow } from './valueRows'

export const unique = (texts: readonly string[]): string[] => [...new Set(texts.filter(Boolean))]

/** The property that is shown in one line with this one, and the text between their values. */
export function partnerOf(property: string): { property: string; join: string } | null {
  const rules: [RegExp, string, string][] = [
    [/^((?:.*-)?)x$/s, '$1y', ', '],
    [/^((?:.*-)?)width$/s, '$1height', ' × '],
    [/^start$/, 'end', ' – '],
    [/^enter-(.*)$/s, 'exit-$1', ' / '],
    [/^(.*)-in(-.*)?$/s, '$1-out$2', ' / '],
  ]
  const rule = rules.find(([pattern]) => pattern.test(property))
  return rule ? { property: property.replace(rule[0], rule[1]), join: rule[2] } : null
}

const AXES = [
  ['横向', '纵向'],
  ['横坐标', '纵坐标'],
  ['水平', '垂直'],
  ['左右', '上下'],
  ['横', '纵'],
  ['X', 'Y'],
  ['x', 'y'],
] as const

export function pairLabel(first: string, second: string): string {
  for (const [across, down] of AXES) {
    if (!first.includes(across) || !second.includes(down)) continue
    const rest = first.replace(across, '').trim()
    if (rest && rest === second.replace(down, '').trim()) return rest
  }
  return `${first} / ${second}`
}

/** Values that belong together become one row, where the first of them stood. */
export function mergePairs(rows: readonly ValueRow[]): ValueRow[] {
  const byProperty = new Map(rows.map(row => [`${row.place}\n${row.property}`, row]))
  const merged = new Map<ValueRow, ValueRow>()
  for (const row of rows) {
    const partner = partnerOf(row.property)
    const other = partner && byProperty.get(`${row.place}\n${partner.property}`)
    if (!other || other === row || merged.has(row) || merged.has(other)) continue
    if (isColor(row.raw) || isColor(other.raw)) continue
    const pair: ValueRow = {
      ...row,
      key: `${row.key}+${partner.property}`,
      label: pairLabel(row.label, other.label),
      hint: unique([row.hint, other.hint]).join(' / '),
      value: row.value + partner.join + other.value,
      raw: '',
      token: '',
      shared: row.shared || other.shared,
      keys: [...row.keys, ...other.keys],
    }
    merged.set(row, pair).set(other, pair)
  }
  return [...new Set(rows.map(row => merged.get(row) ?? row))]
}
