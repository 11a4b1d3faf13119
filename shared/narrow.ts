// Outside values (files, answers, calls from the page) are narrowed with these before anything reads them.

export type JsonRecord = Record<string, unknown>

export const isRecord = (value: unknown): value is JsonRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const isNumber = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value)

export const asString = (value: unknown): string => (typeof value === 'string' ? value : '')

export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** What a table of ours has under a foreign name; nothing for names it does not know. */
export const entryOf = <Entry>(table: Readonly<Record<string, Entry>>, name: unknown): Entry | null =>
  typeof name === 'string' && Object.hasOwn(table, name) ? table[name]! : null

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))
