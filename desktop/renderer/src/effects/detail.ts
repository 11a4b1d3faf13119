// The list under "Details": every value that can be changed about the open type of an effect, with the words that tell
// an AI where in the effect's folder it stands; and the colours by which the picker tells the effect's things apart.
import type { Cue } from '../../../../shared/effectFormat'
import { asList, asString, isRecord, type JsonRecord } from '../../../../shared/narrow'
import type { CuePath, PackTemplate } from '../player/pack'
import type { PickPlan } from '../player/picks'

/**
 * The name is the short path, such as "title.fill"; where is the full route through file and keys.
 */
export type LocationKey = { name: string; where: string; value: string }

/**
 * Told apart by whether there is a "cue" key. The value is the one stored, so a reference such as
 * "$ink" is not resolved here.
 */
type Spot = { cue: CuePath; value: unknown } | { part: string; property: string; value: unknown }

export type ValueRow = {
  key: string
  property: string
  /** What the value belongs to; empty for a value of the cue as a whole. */
  thing: string
  /** "cue", "cue:lines[2]" or "part:title". The picker knows things by the same names. */
  place: string
  /**
   * Set only for rows out of a list of records; the index counts from 0. Colour lines use it to
   * group rows that look alike.
   */
  item?: { list: string; label: string; index: number }
  spot: Spot
  label: string
  /** The property's whole name where the label is only a part of it. */
  hint: string
  value: string
  /** The value without the name of its token. */
  raw: string
  token: string
  shared: boolean
  keys: LocationKey[]
}
export type Swatch = { color: string; name: string }
/**
 * Made of one or more rows. It carries the keys of all of them, and each place once.
 */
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
 * Each row is used in one section only: font takes first, then color, then time, and more gets
 * what is left.
 */
export type DetailSections = {
  font: DetailLine[]
  color: DetailLine[]
  time: DetailLine[]
  more: { thing: string; lines: DetailLine[] }[]
}
/**
 * The texts come from the caller. Indices handed to items count from 0, so it has to add one for
 * display.
 */
export type DetailWords = {
  items: (list: string, label: string, indices: number[]) => string
  maxSize: (value: string) => string
  whole: string
  cueNames: Readonly<Record<string, string>>
}

/**
 * These hold what an effect says and are left out of the list, except for lines made of records,
 * which also carry looks and times.
 */
const TEXT_KEYS = new Set(['words', 'lines', 'ring', 'name', 'title', 'counter'])
const ROW_TEXT_KEYS = new Set(['text', 'refText'])
const LONGEST_SHOWN = 80

/**
 * Empty texts are dropped, and the rest keep the order in which they first came.
 */
export const unique = (texts: readonly string[]): string[] => [...new Set(texts.filter(Boolean))]

export function shown(value: unknown): string {
  // JSON.stringify gives undefined for undefined, hence the empty text as a fallback.
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? '')
  return text.length > LONGEST_SHOWN ? `${text.slice(0, LONGEST_SHOWN - 3)}…` : text
}

/**
 * Hex colours need 3, 4, 6 or 8 digits. For rgb and hsl only the opening is checked, and colour
 * names such as "red" do not count.
 */
export const isColor = (value: unknown): boolean =>
  typeof value === 'string' &&
  /^(?:#(?:[\da-f]{3}|[\da-f]{4}|[\da-f]{6}|[\da-f]{8})$|(?:rgb|hsl)a?\()/i.test(value.trim())

/** The name without what it says in brackets. */
export const plain = (name: string) => name.replace(/[(（][^)）]*[)）]/g, '').trim()

/** Runs of indices as members count them: "1–3, 5". */
export function numbersOf(indices: readonly number[]): string {
  const runs: [number, number][] = []
  // Sorted as numbers, since the default order is that of text and would put 10 before 2.
  for (const index of [...new Set(indices)].sort((a, b) => a - b)) {
    const last = runs.at(-1)
    // Lengthens the run in place: with 0, 1, 2, 4 the first run grows to [0, 2] and 4 opens a new
    // one.
    if (last && last[1] === index - 1) last[1] = index
    else runs.push([index, index])
  }
  return runs
    .map(([first, last]) => (first === last ? `${first + 1}` : `${first + 1}–${last + 1}`))
    .join(', ')
}

/** What a property is about, by its name. The first rule that fits decides. */
export function groupOf(property: string, value = ''): 'color' | 'font' | 'motion' | 'more' {
  // Matches whole words between hyphens: "fade-in-speed" contains the part "speed", "speedy" does
  // not.
  const isPart = (words: string, flags = '') => new RegExp(`(?:^|-)(?:${words})(?:-|$)`, flags).test(property)
  // The value outranks the name, so a property called "start" that holds "#fff" is still a colour.
  if (isColor(value)) return 'color'
  if (isPart('colou?rs?', 'i') || /^background|opacity/i.test(property)) return 'color'
  if (
    /^(?:font(?:-.*)?|line-height|leading|optical-size|baseline-offset|word-gap|weight|letter-.*)$/i.test(
      property,
    )
  )
    return 'font'
  // Case counts here, as the pattern for names like "exitAt" needs a small letter followed by
  // "At".
  const moves =
    /^(?:start|end|delay|duration|easing|stagger|fps|wobble|jitter|shake|squash|gravity|float|jolt|blink)$/.test(
      property,
    ) ||
    /(?:-from|-start|[a-z]At)$/.test(property) ||
    isPart('at|duration|delay|easing|stagger|speed|frames|fps|hold|fade') ||
    /^(?:enter|exit|in|out)-|-(?:in|out)(?:-|$)/.test(property)
  return moves ? 'motion' : 'more'
}

/**
 * Looks at own keys only, so a key like "constructor" does not reach the prototype. Whatever is no
 * record becomes an empty one, which lets lookups be nested without checks.
 */
const recordIn = (holder: JsonRecord, key: string): JsonRecord => {
  const value = Object.hasOwn(holder, key) ? holder[key] : undefined
  return isRecord(value) ? value : {}
}

/**
 * Lists the cue's values first, then the styles of the parts that the open type names. Nothing is
 * grouped or merged yet; the rows keep the order of the data, on which the later steps build.
 */
export function detailRows(
  template: Pick<PackTemplate, 'raw' | 'name'>,
  cue: Cue,
  cls: string,
  itemName: DetailWords['items'] = (_list, label, indices) =>
    `${label} ${indices.map(index => index + 1).join(', ')}`,
): ValueRow[] {
  const { raw } = template
  const properties = recordIn(raw, 'properties')
  const parts = recordIn(raw, 'parts')
  // An entry is either a record with a name or the name itself; without one the property's key is
  // shown.
  const nameOf = (property: string) => {
    const entry = Object.hasOwn(properties, property) ? properties[property] : undefined
    return (isRecord(entry) ? asString(entry.name) : asString(entry)) || property
  }

  type Place = Pick<ValueRow, 'key' | 'property' | 'thing' | 'place' | 'item' | 'spot'>
  const rowOf = (place: Place, path: string, location: string): ValueRow => {
    const name = nameOf(place.property)
    // A name that stands wholly in brackets would leave nothing, so it is then kept as it is.
    const label = plain(name) || name
    const reference = asString(place.spot.value).startsWith('$') ? asString(place.spot.value) : null
    const tokenKey = reference?.slice(1) ?? ''
    const token = reference === null ? {} : recordIn(recordIn(raw, 'tokens'), tokenKey)
    // An unknown token has no value, so the reference itself, such as "$ink", is shown instead.
    const rawText = shown(token.value ?? place.spot.value)
    const tokenName = reference === null ? '' : asString(token.name) || tokenKey
    const value = reference === null ? rawText : `${tokenName} ${rawText}`
    // A cue's location begins in content.json while tokens stand in template.json, so the file has
    // to be named again. Locations of parts already begin with it.
    const inTemplate = 'cue' in place.spot ? 'template.json → ' : ''
    const where =
      reference === null ? location : `${location} = "${reference}" → ${inTemplate}tokens.${tokenKey}.value`
    return {
      ...place,
      label,
      hint: name === label ? '' : name,
      value,
      raw: rawText,
      token: tokenName,
      shared: reference !== null,
      keys: [{ name: path, where, value }],
    }
  }

  const cueLocation = `content.json → cues[id="${cue.id}"]`
  const cueRows = Object.entries(cue).flatMap(([key, value]): ValueRow[] => {
    if (key === 'id' || key === 'class') return []
    // One entry that is not a record makes the whole list a single value, because the rows below
    // are built from fields.
    const isList = Array.isArray(value) && value.length > 0 && value.every(isRecord)
    const items: JsonRecord[] = isList ? value : isRecord(value) ? [value] : []
    if (TEXT_KEYS.has(key) && !(key === 'lines' && isList)) return []
    // Numbers, texts, empty lists and mixed lists belong to the cue as a whole and have no thing
    // of their own.
    if (items.length === 0) {
      const spot = { cue: [key], value }
      const place = { key: `cue:${key}`, property: key, thing: '', place: 'cue', spot }
      return [rowOf(place, key, `${cueLocation}.${key}`)]
    }
    const listLabel = nameOf(key)
    return items.flatMap((record, index) => {
      // Gives keys such as "cue:lines[2].color"; a single record has no index in its path.
      const path = isList ? `${key}[${index}]` : key
      return Object.entries(record)
        .filter(([field]) => !ROW_TEXT_KEYS.has(field))
        .map(([field, fieldValue]) =>
          rowOf(
            {
              key: `cue:${path}.${field}`,
              property: field,
              thing: isList ? itemName(key, listLabel, [index]) : listLabel,
              place: `cue:${path}`,
              ...(isList && { item: { list: key, label: listLabel, index } }),
              spot: { cue: isList ? [key, index, field] : [key, field], value: fieldValue },
            },
            `${path}.${field}`,
            `${cueLocation}.${path}.${field}`,
          ),
        )
    })
  })

  const type = asList(raw.effects).find(item => isRecord(item) && item.class === cls) as
    | JsonRecord
    | undefined
  const typeName = typeof type?.name === 'string' ? type.name : template.name
  const partKeys = asList(type?.parts).filter(key => typeof key === 'string')
  // A part that is missing or has no styles adds no rows, since both lookups fall back to an empty
  // record.
  const partRows = partKeys.flatMap(part => {
    const thing = shortName(parts, part, typeName)
    return Object.entries(recordIn(recordIn(parts, part), 'styles')).map(([property, value]) =>
      rowOf(
        {
          key: `part:${part}.${property}`,
          property,
          thing,
          place: `part:${part}`,
          spot: { part, property, value },
        },
        `${part}.${property}`,
        `template.json → parts.${part}.styles.${property}`,
      ),
    )
  })
  return [...cueRows, ...partRows]
}

/** A part's name without what the names of its type and its siblings say already. */
export function shortName(parts: JsonRecord, key: string, typeName: string): string {
  // A name of nothing but spaces counts as none, and the part's key is used.
  const nameOf = (part: string) => {
    const name = asString(recordIn(parts, part).name)
    return name.trim() ? plain(name) : part
  }
  // Cuts at the first colon, plain or full-width: "Title：Main" becomes "Main".
  const afterColon = (name: string) => /[:：](.*)$/s.exec(name)?.[1]?.trim() ?? ''
  const name = nameOf(key)
  if (afterColon(name)) return afterColon(name)

  const segments = key.split('-')
  // Longer endings are tried first: "big-card-title" looks for "card-title", then for "title".
  // Starting at 1 keeps the key from finding itself. Names with a colon are passed over, as they
  // would need shortening too.
  for (let from = 1; from < segments.length; from++) {
    const ending = segments.slice(from).join('-')
    if (Object.hasOwn(parts, ending) && !/[:：]/.test(nameOf(ending))) return nameOf(ending)
  }

  const type = plain(typeName)
  let common = 0
  // Counts the characters both names share at the front: "Big Card shadow" in the type "Big Card"
  // has 8, which leaves "shadow".
  while (common < name.length && common < type.length && name[common] === type[common]) common++
  // Fewer than four shared characters are taken as chance. If the whole name is shared nothing
  // would remain, so its last word is used.
  return common < 4 ? name : name.slice(common).trim() || headOf(name)
}

/**
 * Chinese text has no spaces to split at, so a name that ends in such a character gives its last
 * two.
 */
const headOf = (name: string) =>
  /[\u3400-\u9fff]$/.test(name) ? name.slice(-2) : (name.trim().split(/\s+/).at(-1) ?? name)

// Pairs

/** The property that is shown in one line with this one, and the text between their values. */
export function partnerOf(property: string): { property: string; join: string } | null {
  // The first pattern that fits decides. Each works one way only: "x" leads to "y", but "y" finds
  // no partner, which settles whose value comes first. The greedy start in the last one makes it
  // turn the last "-in" that fits.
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

/**
 * Longer words must come before the single characters they contain. Were "横" tried before "横向",
 * the label for "位置横向" would keep a stray "向".
 */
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
    // The rest must be equal on both sides; "Offset X" with "Shadow Y" falls through to the label
    // with a slash.
    if (rest && rest === second.replace(down, '').trim()) return rest
  }
  return `${first} / ${second}`
}

/** Values that belong together become one row, where the first of them stood. */
export function mergePairs(rows: readonly ValueRow[]): ValueRow[] {
  // Partners are looked up within one place, so the x of one row is not joined to the y of
  // another.
  const byProperty = new Map(rows.map(row => [`${row.place}\n${row.property}`, row]))
  const merged = new Map<ValueRow, ValueRow>()
  for (const row of rows) {
    const partner = partnerOf(row.property)
    const other = partner && byProperty.get(`${row.place}\n${partner.property}`)
    // A row joins one pair at most; once taken, it is not offered to a later partner.
    if (!other || other === row || merged.has(row) || merged.has(other)) continue
    // Colours are shown as swatches, one for each value, which a joined text could not give.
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
    // Both rows lead to the same object, so the Set below keeps it once, at the position of
    // whichever row came first.
    merged.set(row, pair).set(other, pair)
  }
  return [...new Set(rows.map(row => merged.get(row) ?? row))]
}

// Lines and sections

export const joined = (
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
export const lineOf = (row: ValueRow) => joined(row.key, row.label, [row], row.value, [], row.hint)

const swatchesOf = (rows: readonly ValueRow[]): Swatch[] => {
  const swatches = rows.map(({ raw, token }) => ({ color: raw, name: token || raw }))
  // The same colour under two token names stays as two swatches; only a repeat of both colour and
  // name is dropped.
  return [...new Map(swatches.map(swatch => [`${swatch.color}\n${swatch.name}`, swatch])).values()]
}

/**
 * The order of the steps matters: each marks the rows it takes, and the next works with the rest.
 * Pairs are merged last, because a merged row is a new object that the marks would not know.
 */
export function detailSections(rows: readonly ValueRow[], words: DetailWords): DetailSections {
  const places = unique(rows.map(({ place }) => place)).map(place => {
    const own = rows.filter(row => row.place === place)
    return { place, thing: own[0]!.thing || words.whole, rows: own }
  })
  // Holds the row objects themselves, so the filters below must run before named makes relabelled
  // copies.
  const used = new Set<ValueRow>()
  const use = (taken: ValueRow[]) => {
    for (const row of taken) used.add(row)
    return taken
  }
  const named = (row: ValueRow): ValueRow =>
    row.place === 'cue' && Object.hasOwn(words.cueNames, row.property)
      ? { ...row, label: words.cueNames[row.property]! }
      : row

  // One line for each place, with families before sizes, such as "serif · 48 · up to 96". Font
  // values of the cue as a whole are not gathered here.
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

  const color = colorLines(places, use, words, named)
  // Only values of the whole cue count as timing; the delay of a part or the time of a list row
  // stays with its thing under more.
  const timing = use(
    rows.filter(row => row.place === 'cue' && !used.has(row) && groupOf(row.property, row.raw) === 'motion'),
  )
  const more = places.flatMap(({ thing, rows: own }) => {
    const lines = mergePairs(own.filter(row => !used.has(row)).map(named)).map(lineOf)
    return lines.length > 0 ? [{ thing, lines }] : []
  })
  return { font, color, time: mergePairs(timing.map(named)).map(lineOf), more }
}

/**
 * Colours of the whole cue get a line each, those of a part or single record share one, and list
 * rows are grouped by how they look.
 */
function colorLines(
  places: { place: string; thing: string; rows: ValueRow[] }[],
  use: (rows: ValueRow[]) => ValueRow[],
  words: DetailWords,
  named: (row: ValueRow) => ValueRow,
): DetailLine[] {
  type Alike = { list: string; label: string; indices: number[]; rows: ValueRow[]; swatches: Swatch[] }
  const alike = new Map<string, Alike>()
  // A group is put in where its first row stood but stays open, as later rows may still join it.
  const lines: (DetailLine | { key: string; alike: Alike })[] = []
  for (const { place, thing, rows } of places) {
    // Checks the resolved value, so a colour that comes from a token is found as well.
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
    // The signature reads like "lines|color=#111". It leaves out the index and values that are no
    // colours, so rows that differ only in time still meet.
    const group = alike.get(signature)
    if (group) {
      group.indices.push(item.index)
      group.rows.push(...colors)
      continue
    }
    // Later rows are pushed into these arrays, so the group starts with its own copies.
    const first = { ...item, indices: [item.index], rows: [...colors], swatches: swatchesOf(colors) }
    alike.set(signature, first)
    lines.push({ key: `color:${signature}`, alike: first })
  }
  // Labels are made only now, when the indices of each group are complete.
  return lines.map(line => {
    if (!('alike' in line)) return line
    const { list, label, indices, rows, swatches } = line.alike
    return joined(line.key, words.items(list, label, indices), rows, '', swatches)
  })
}

// Colours that name places

export const PICK_LIMIT = 256
/**
 * Only the middle pair of digits changes: index 0 gives "#FE00FD", 255 gives "#FEFFFD". Larger
 * indices would all end up at FF, so pickPlan stops handing them out before that.
 */
export const pickColor = (index: number) =>
  `#FE${Math.min(255, Math.max(0, index)).toString(16).toUpperCase().padStart(2, '0')}FD`

/**
 * Gives each place that holds a colour one pick colour and lists where to write it. The position
 * of a place in the list is the index in its colour, so the two must stay in step.
 */
export function pickPlan(
  { raw }: Pick<PackTemplate, 'raw'>,
  rows: readonly ValueRow[],
): Pick<PickPlan, 'places' | 'styles' | 'cue'> {
  const tokens = recordIn(raw, 'tokens')
  const plan: Pick<PickPlan, 'places' | 'styles' | 'cue'> = { places: [], styles: [], cue: [] }
  const indices = new Map<string, number>()

  /** The value in the colour, or nothing when it holds no colour. */
  const dyed = (value: unknown, color: string): unknown => {
    if (Array.isArray(value)) {
      // Entries without a colour keep their own value, so ["#111", 4] changes only in its first
      // entry. A list with no colour at all counts as nothing.
      const entries = value.map(entry => dyed(entry, color))
      if (entries.every(entry => entry === undefined)) return undefined
      return entries.map((entry, index) => entry ?? value[index])
    }
    if (typeof value !== 'string') return undefined
    // A reference is judged by what its token holds; an unknown token has no value and so is no
    // colour.
    const stored = value.startsWith('$') ? recordIn(tokens, value.slice(1)).value : value
    return isColor(stored) ? color : undefined
  }

  for (const { place, spot } of rows) {
    const index = indices.get(place) ?? plan.places.length
    // Goes on instead of stopping, because later rows may belong to a place that already has its
    // colour.
    if (index >= PICK_LIMIT) continue
    const value = dyed(spot.value, pickColor(index))
    // Checked before the place is entered, so places without colours use up no index.
    if (value === undefined) continue
    if (!indices.has(place)) {
      indices.set(place, index)
      plan.places.push(place)
    }
    // Further rows of a place reuse its colour, so a title's fill and stroke are picked as one
    // thing.
    if ('cue' in spot) plan.cue.push({ cue: spot.cue, value })
    else plan.styles.push({ part: spot.part, property: spot.property, value })
  }
  return plan
}
