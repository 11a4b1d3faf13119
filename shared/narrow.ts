// Outside values (files, answers, calls from the page) are narrowed with these before anything reads them.

export type JsonRecord = Record<string, unknown>

export const isRecord = (value: unknown): value is JsonRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const isNumber = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value)

export const asString = (value: unknown): string => (typeof value === 'string' ? value : '')

export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))
