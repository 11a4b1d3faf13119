// Every value that can be changed about the open type of an effect, with the words that tell an AI where in the effect's
// folder it stands.

import type { Cue } from '../../../../shared/effectFormat'
import { asList, asString, isRecord, type JsonRecord } from '../../../../shared/narrow'
import type { CuePath, PackTemplate } from '../player/pack'

export type LocationKey = { name: string; where: string; value: string }

/**
 * Where the value is stored: a path into the cue, or a style property of a part. Code tells the
 * two apart by whether there is a cue key.
 */
type Spot = { cue: CuePath; value: unknown } | { part: string; property: string; value: unknown }

export type ValueRow = {
  /**
   * Built from place and property, as in cue:lines[2].color or part:title.fill; a merged pair adds
   * its partner, as in +y.
   */
  key: string
  property: string
  /** What the value belongs to; empty for a value of the cue as a whole. */
  thing: string
  /** "cue", "cue:lines[2]" or "part:title". The picker knows things by the same names. */
  place: string
  /**
   * Set only for rows from a list of records; the index counts from 0.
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
  /**
   * True when the value is a reference to a token, so a change to the token can reach other places
   * too.
   */
  shared: boolean
  /**
   * One entry per stored value; a merged pair carries those of both.
   */
  keys: LocationKey[]
}

/** What rows of a list are called, by their list, its name and their places in it. */
export type ItemName = (list: string, label: string, indices: number[]) => string

const TEXT_KEYS = new Set(['words', 'lines', 'ring', 'name', 'title', 'counter'])
const ROW_TEXT_KEYS = new Set(['text', 'refText'])
const LONGEST_SHOWN = 80

/**
 * Up to 80 characters stay whole; 81 become 77 and an ellipsis. JSON.stringify gives undefined for
 * undefined, hence the empty string.
 */
export function shown(value: unknown): string {
  const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? '')
  return text.length > LONGEST_SHOWN ? `${text.slice(0, LONGEST_SHOWN - 3)}…` : text
}

/**
 * Hex colours are matched whole, rgb and hsl by their opening alone; names such as red do not
 * count. mergePairs and pickPlan decide by this too.
 */
export const isColor = (value: unknown): boolean =>
  typeof value === 'string' &&
  /^(?:#(?:[\da-f]{3}|[\da-f]{4}|[\da-f]{6}|[\da-f]{8})$|(?:rgb|hsl)a?\()/i.test(value.trim())

/** The name without what it says in brackets. */
export const plain = (name: string) => name.replace(/[(（][^)）]*[)）]/g, '').trim()

/**
 * An empty record stands for a missing or unfit value, so calls can be nested without checks.
 * hasOwn keeps inherited names such as constructor from being found.
 */
export const recordAt = (holder: JsonRecord, key: string): JsonRecord => {
  const value = Object.hasOwn(holder, key) ? holder[key] : undefined
  return isRecord(value) ? value : {}
}

/**
 * Lists the cue's values first, then the styles of the parts that the type names. pickPlan numbers
 * places in this order.
 */
export function valueRows(
  template: Pick<PackTemplate, 'raw' | 'name'>,
  cue: Cue,
  cls: string,
  itemName: ItemName = (_list, label, indices) => `${label} ${indices.map(index => index + 1).join(', ')}`,
): ValueRow[] {
  const { raw } = template
  const properties = recordAt(raw, 'properties')
  const parts = recordAt(raw, 'parts')
  // An entry may be a record with a name or the name itself; without either, the property's own
  // key serves.
  const nameOf = (property: string) => {
    const entry = Object.hasOwn(properties, property) ? properties[property] : undefined
    return (isRecord(entry) ? asString(entry.name) : asString(entry)) || property
  }

  type Place = Pick<ValueRow, 'key' | 'property' | 'thing' | 'place' | 'item' | 'spot'>
  const rowOf = (place: Place, path: string, location: string): ValueRow => {
    const name = nameOf(place.property)
    const label = plain(name) || name
    const reference = asString(place.spot.value).startsWith('$') ? asString(place.spot.value) : null
    const tokenKey = reference?.slice(1) ?? ''
    const token = reference === null ? {} : recordAt(recordAt(raw, 'tokens'), tokenKey)
    // An unknown token leaves the reference itself to be shown, so $ink reads as ink $ink.
    const rawText = shown(token.value ?? place.spot.value)
    const tokenName = reference === null ? '' : asString(token.name) || tokenKey
    const value = reference === null ? rawText : `${tokenName} ${rawText}`
    // A cue's location starts in content.json, so the way to its token must name the other file; a
    // part's location has named it already.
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
    // An empty or mixed list is no list of records and becomes one row as a whole.
    const isList = Array.isArray(value) && value.length > 0 && value.every(isRecord)
    const items: JsonRecord[] = isList ? value : isRecord(value) ? [value] : []
    // Texts get no row, but lines made of records pass, since they may have fields besides the
    // text; the text fields are filtered out below.
    if (TEXT_KEYS.has(key) && !(key === 'lines' && isList)) return []
    if (items.length === 0) {
      const spot = { cue: [key], value }
      const place = { key: `cue:${key}`, property: key, thing: '', place: 'cue', spot }
      return [rowOf(place, key, `${cueLocation}.${key}`)]
    }
    const listLabel = nameOf(key)
    return items.flatMap((record, index) => {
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
  const partRows = partKeys.flatMap(part => {
    const thing = shortName(parts, part, typeName)
    return Object.entries(recordAt(recordAt(parts, part), 'styles')).map(([property, value]) =>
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
  const nameOf = (part: string) => {
    const name = asString(recordAt(parts, part).name)
    return name.trim() ? plain(name) : part
  }
  const afterColon = (name: string) => /[:：](.*)$/s.exec(name)?.[1]?.trim() ?? ''
  const name = nameOf(key)
  if (afterColon(name)) return afterColon(name)

  const segments = key.split('-')
  // Tries the longest ending first: for a-b-c it looks for b-c, then c. A sibling whose name has a
  // colon is passed over.
  for (let from = 1; from < segments.length; from++) {
    const ending = segments.slice(from).join('-')
    if (Object.hasOwn(parts, ending) && !/[:：]/.test(nameOf(ending))) return nameOf(ending)
  }

  const type = plain(typeName)
  let common = 0
  while (common < name.length && common < type.length && name[common] === type[common]) common++
  // Fewer than four shared characters count as no shared name: Bird and Big Card share two. Big
  // Card shadow loses Big Card and leaves shadow.
  return common < 4 ? name : name.slice(common).trim() || headOf(name)
}

/**
 * A name that ends in a Chinese character gives its last two characters, as it may have no spaces
 * to cut at; others give their last word.
 */
const headOf = (name: string) =>
  /[\u3400-\u9fff]$/.test(name) ? name.slice(-2) : (name.trim().split(/\s+/).at(-1) ?? name)
