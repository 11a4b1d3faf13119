// The list under "Details": an effect's values by subject, alike ones in one line.

import { mergePairs, unique } from './mergePairs'
import { type ItemName, isColor, type LocationKey, type ValueRow } from './valueRows'

export type Swatch = { color: string; name: string }
export type DetailLine = {
  key: string
  label: string
  hint: string
  value: string
  swatches: Swatch[]
  shared: boolean
  keys: LocationKey[]
  places: string[]
}
/**
 * A row lands in one section at most. What font, colour and time leave over goes to "more",
 * grouped by the thing it belongs to.
 */
export type DetailSections = {
  font: DetailLine[]
  color: DetailLine[]
  time: DetailLine[]
  more: { thing: string; lines: DetailLine[] }[]
}
export type DetailWords = {
  items: ItemName
  maxSize: (value: string) => string
  whole: string
  cueNames: Readonly<Record<string, string>>
}

/** Runs of indices as members count them: "1–3, 5". */
export function numbersOf(indices: readonly number[]): string {
  // Each run holds its first and last index, both inclusive and counted from 0; 1 is added only
  // when printing. So 4, 0, 1, 2, 1 becomes [0,2] and [4,4], then "1–3, 5". Without the Set, a
  // repeated index would open a second run.
  const runs: [number, number][] = []
  for (const index of [...new Set(indices)].sort((a, b) => a - b)) {
    const last = runs.at(-1)
    if (last && last[1] === index - 1) last[1] = index
    else runs.push([index, index])
  }
  return runs
    .map(([first, last]) => (first === last ? `${first + 1}` : `${first + 1}–${last + 1}`))
    .join(', ')
}

/** What a property is about, by its name. The first rule that fits decides. */
export function groupOf(property: string, value = ''): 'color' | 'font' | 'motion' | 'more' {
  // Fits whole words between hyphens, so "stroke-color" matches but "colorful" does not.
  const isPart = (words: string, flags = '') => new RegExp(`(?:^|-)(?:${words})(?:-|$)`, flags).test(property)
  // The value outranks the name: a property with a colour as its value is "color" whatever it is
  // called.
  if (isColor(value)) return 'color'
  if (isPart('colou?rs?', 'i') || /^background|opacity/i.test(property)) return 'color'
  if (
    /^(?:font(?:-.*)?|line-height|leading|optical-size|baseline-offset|word-gap|weight|letter-.*)$/i.test(
      property,
    )
  )
    return 'font'
  // These patterns heed case, unlike the ones above, because "[a-z]At" has to tell "exitAt" from a
  // word that merely ends in "at".
  const moves =
    /^(?:start|end|delay|duration|easing|stagger|fps|wobble|jitter|shake|squash|gravity|float|jolt|blink)$/.test(
      property,
    ) ||
    /(?:-from|-start|[a-z]At)$/.test(property) ||
    isPart('at|duration|delay|easing|stagger|speed|frames|fps|hold|fade') ||
    /^(?:enter|exit|in|out)-|-(?:in|out)(?:-|$)/.test(property)
  return moves ? 'motion' : 'more'
}

const joined = (
  key: string,
  label: string,
  rows: readonly ValueRow[],
  value: string,
  swatches: Swatch[] = [],
  hint = '',
): DetailLine => ({
  key,
  label,
  hint,
  value,
  swatches,
  shared: rows.some(row => row.shared),
  keys: rows.flatMap(row => row.keys),
  places: unique(rows.map(row => row.place)),
})
const lineOf = (row: ValueRow) => joined(row.key, row.label, [row], row.value, [], row.hint)

/**
 * One swatch per pair of colour and name, so the same colour under two tokens still shows twice.
 */
const swatchesOf = (rows: readonly ValueRow[]): Swatch[] => {
  const swatches = rows.map(({ raw, token }) => ({ color: raw, name: token || raw }))
  return [...new Map(swatches.map(swatch => [`${swatch.color}\n${swatch.name}`, swatch])).values()]
}

/**
 * Sections claim rows in turn: fonts, colours, times, then the rest. Each claim is recorded in
 * `used`, and later steps skip what is recorded there, so changing the order moves values between
 * sections.
 */
export function detailSections(rows: readonly ValueRow[], words: DetailWords): DetailSections {
  const places = unique(rows.map(({ place }) => place)).map(place => {
    const own = rows.filter(row => row.place === place)
    return { place, thing: own[0]!.thing || words.whole, rows: own }
  })
  // Holds the row objects themselves, so a copy of a row would count as unused. That is why
  // `named`, which may copy, is applied only after filtering.
  const used = new Set<ValueRow>()
  const use = (taken: ValueRow[]) => {
    for (const row of taken) used.add(row)
    return taken
  }
  // Only the cue's own rows are renamed. Object.hasOwn keeps a property called "constructor" from
  // picking up an inherited member as its label.
  const named = (row: ValueRow): ValueRow =>
    row.place === 'cue' && Object.hasOwn(words.cueNames, row.property)
      ? { ...row, label: words.cueNames[row.property]! }
      : row

  // One line per place, with families first and sizes after. Family "Inter", font-size "48" and
  // max-size "60" read "Inter · 48 · up to 60" if maxSize writes "up to". Font values of the cue
  // itself are left for the later sections.
  const font = places.flatMap(({ place, thing, rows: own }) => {
    if (place === 'cue') return []
    const families = own.filter(({ property }) => property.startsWith('font-family'))
    const sizes = own.filter(({ property }) => property.startsWith('font-size') || property === 'max-size')
    const taken = use([...families, ...sizes])
    if (taken.length === 0) return []
    const texts = [
      unique(families.map(({ raw }) => raw)).join(' / '),
      ...sizes.map(({ property, raw }) => (property === 'max-size' ? words.maxSize(raw) : raw)),
    ]
    return [joined(`font:${place}`, thing, taken, texts.filter(Boolean).join(' · '))]
  })

  // Has to run before `more` is built, since it marks the colour rows as used on the way.
  const color = colorLines(places, use, words, named)
  const timing = use(
    rows.filter(row => row.place === 'cue' && !used.has(row) && groupOf(row.property, row.raw) === 'motion'),
  )
  // A place whose rows were all claimed earlier is dropped rather than shown empty.
  const more = places.flatMap(({ thing, rows: own }) => {
    const lines = mergePairs(own.filter(row => !used.has(row)).map(named)).map(lineOf)
    return lines.length > 0 ? [{ thing, lines }] : []
  })
  return { font, color, time: mergePairs(timing.map(named)).map(lineOf), more }
}

/**
 * Picks rows by value alone, so an opacity of 0.5 is no colour here and ends up under "more".
 * Colours of the cue get a line each, other places one line together, and list items share a line
 * when their colours match.
 */
function colorLines(
  places: { place: string; thing: string; rows: ValueRow[] }[],
  use: (rows: ValueRow[]) => ValueRow[],
  words: DetailWords,
  named: (row: ValueRow) => ValueRow,
): DetailLine[] {
  type Alike = { list: string; label: string; indices: number[]; rows: ValueRow[]; swatches: Swatch[] }
  const alike = new Map<string, Alike>()
  const lines: (DetailLine | { key: string; alike: Alike })[] = []
  for (const { place, thing, rows } of places) {
    const colors = use(rows.filter(({ raw }) => isColor(raw)))
    const item = colors[0]?.item
    if (!item) {
      if (place === 'cue') {
        lines.push(...colors.map(row => joined(row.key, named(row).label, [row], '', swatchesOf([row]))))
      } else if (colors.length > 0)
        lines.push(joined(`color:${place}`, thing, colors, '', swatchesOf(colors)))
      continue
    }
    // Rows of a list that look the same share one line.
    const signature = `${item.list}|${colors.map(({ property, raw }) => `${property}=${raw}`).join(',')}`
    const group = alike.get(signature)
    // The group also sits in `lines`, so adding to it here extends the line already placed where
    // its first item stood.
    if (group) {
      group.indices.push(item.index)
      group.rows.push(...colors)
      continue
    }
    const first = { ...item, indices: [item.index], rows: [...colors], swatches: swatchesOf(colors) }
    alike.set(signature, first)
    lines.push({ key: `color:${signature}`, alike: first })
  }
  // Labels are made last, because a group knows all its indices only after every place has been
  // read. Indices 0, 1 and 2 are then passed to `items` in one call.
  return lines.map(line => {
    if (!('alike' in line)) return line
    const { list, label, indices, rows, swatches } = line.alike
    return joined(line.key, words.items(list, label, indices), rows, '', swatches)
  })
}
