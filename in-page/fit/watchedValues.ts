// Draws an effect with other numbers than its template.json holds, and tells which numbers a drawing read. Texts,
// colours and references to tokens stay what they are.

type Keyed = Record<PropertyKey, unknown>
type Template = { parts?: Record<string, { styles?: object }> }

/** A part's name and the keys below its styles, down to a number. */
export type ValuePath = string
const JOINT = '\u0001'

let given: ReadonlyMap<ValuePath, number> = new Map()
let read = new Set<ValuePath>()

/** Has to come before the effect's own code reads the template. */
export function watchValues({ parts = {} }: Template) {
  for (const [name, part] of Object.entries(parts)) part.styles = watched(part.styles ?? {}, name)
}

/** Answers what was read since the last call. From now on these numbers take the place of the template's. */
export function giveValues(values: readonly (readonly [ValuePath, number])[] = []): ValuePath[] {
  const before = [...read]
  given = new Map(values)
  read = new Set()
  return before
}

function watched(record: object, path: ValuePath): object {
  return new Proxy(record, {
    get(target, key) {
      const value = (target as Keyed)[key]
      if (typeof key === 'symbol' || key === 'length' || !Object.hasOwn(target, key)) return value
      const place = `${path}${JOINT}${key}`
      if (typeof value === 'number') {
        read.add(place)
        return given.get(place) ?? value
      }
      return typeof value === 'object' && value !== null ? watched(value, place) : value
    },
  })
}
