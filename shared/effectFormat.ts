// What an effect folder's records look like, and the rules for reading them that need no disk. Effect folders are
// written by people, agents and other tools at any moment: everything here takes what fits and leaves the rest.

import { isNumber, isRecord, type JsonRecord } from './narrow'
import { type EffectWords, LANGS, narrowKeywords } from './vocabulary'

export const EFFECT_ID = /^[0-9a-f]{10}$/

export const ELEMENT_KINDS = ['regular', 'flower', 'other'] as const
export type ElementKind = (typeof ELEMENT_KINDS)[number]
/** The kind of an effect that does not say it, from the name of its class. */
export function packEffectKind(name: string): ElementKind {
  if (/花字|flower|emphasis|highlight|keyword/i.test(name)) return 'flower'
  return /字幕|caption|subtitle/i.test(name) ? 'regular' : 'other'
}

export const SECTIONS = ['special', 'subtitle'] as const
export type EffectSection = (typeof SECTIONS)[number]

/** The version of the contract between a built player page and whoever shows it. */
export const PLAYER_VERSION = 1

/** One appearance of an effect. Its other fields are the effect's own and are handed on whole. */
export type Cue = { id: string; class: string; start: number; end: number; [field: string]: unknown }

export type EffectProblem = { file: string; line: number | null; message: string }

export type EffectOrigin =
  | { kind: 'library'; pack: string; hash: string }
  | { kind: 'made'; project: string; run?: string; style?: string }
  | { kind: 'copy'; from: string; name: string }
  | { kind: 'new' }

/** How an effect is described and found. Every field may be absent. */
export type EffectInfo = {
  keywords?: string[]
  description?: string
  tags?: string[]
  kind?: ElementKind
  section?: EffectSection
  describedBy?: 'ai' | 'library' | 'member'
  describedFrom?: string
  formerly?: string[]
  i18n?: EffectWords
}

/** effect.json, its fields in the order in which a new one is written. */
export type EffectMeta = {
  lumaquill: 1
  id: string
  origin: EffectOrigin
  /** The source hash that the folder had when it got this identity. */
  base?: string
  unfinished?: true
  unsaved?: true
} & EffectInfo

export type EffectCanvas = { width: number; height: number; fps: number }
export const DEFAULT_CANVAS: EffectCanvas = { width: 1080, height: 1920, fps: 30 }

export type TemplateToken = { name?: string; value: string; file?: string }
export type TemplatePart = { name?: string; styles: JsonRecord }
export type EffectType = {
  class: string
  name: string
  kind: ElementKind
  parts: string[]
  canvas?: Partial<EffectCanvas>
}
/** template.json as this system writes it. Files from elsewhere may lack any of it. */
export type EffectTemplate = {
  name: string
  summary: string
  canvas: EffectCanvas
  still?: boolean
  tokens: Record<string, TemplateToken>
  parts: Record<string, TemplatePart>
  properties: Record<string, { name: string; unit?: string }>
  effects: EffectType[]
}

export const INVALID_META =
  'effect.json must be { "lumaquill": 1, "id": ten lowercase hex digits, "origin": { "kind": "library" | "made" | "copy" | "new", … } }'

const MAX_CUE = 100_000
const MAX_TEXT = 1000
const MAX_ENTRIES = 60

/** Points from a found style of a project's result to the effect that was made for it. */
export const effectLink = (id: string, cls: string) => `fx:${id}#${cls}`
export const linkedEffect = (link: unknown): string | null =>
  (typeof link === 'string' && /^fx:([0-9a-f]{10})#/.exec(link)?.[1]) || null

export function isCue(value: unknown): value is Cue {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    typeof value.class === 'string' &&
    isNumber(value.start) &&
    isNumber(value.end) &&
    value.end > value.start &&
    JSON.stringify(value).length < MAX_CUE
  )
}

export function originOf(raw: unknown): EffectOrigin | null {
  if (!isRecord(raw)) return null
  const { kind, pack, hash, project, run, style, from, name } = raw
  if (kind === 'library' && typeof pack === 'string' && EFFECT_ID.test(pack) && typeof hash === 'string') {
    return { kind, pack, hash }
  }
  if (kind === 'made' && typeof project === 'string') {
    return {
      kind,
      project,
      ...(typeof run === 'string' && { run }),
      ...(typeof style === 'string' && { style }),
    }
  }
  if (kind === 'copy' && typeof from === 'string' && typeof name === 'string') return { kind, from, name }
  return kind === 'new' ? { kind } : null
}

/** A parsed effect.json, or null when it breaks the rules that INVALID_META tells. */
export function metaOf(raw: unknown): EffectMeta | null {
  if (!isRecord(raw) || raw.lumaquill !== 1) return null
  const origin = originOf(raw.origin)
  if (typeof raw.id !== 'string' || !EFFECT_ID.test(raw.id) || !origin) return null
  return {
    lumaquill: 1,
    id: raw.id,
    origin,
    ...(typeof raw.base === 'string' && { base: raw.base }),
    ...(raw.unfinished === true && { unfinished: true }),
    ...(raw.unsaved === true && { unsaved: true }),
    ...infoOf(raw),
  }
}

const oneOf = <T extends string>(choices: readonly T[], value: unknown): T | undefined =>
  choices.find(choice => choice === value)

export function infoOf(raw: unknown): EffectInfo {
  if (!isRecord(raw)) return {}
  const keywords = narrowKeywords(raw.keywords)
  const kind = oneOf(ELEMENT_KINDS, raw.kind)
  const section = oneOf(SECTIONS, raw.section)
  const describedBy = oneOf(['ai', 'library', 'member'], raw.describedBy)
  const formerly = formerlyOf(raw.formerly)
  const i18n = narrowWords(raw.i18n)
  return {
    ...(keywords.length > 0
      ? { keywords }
      : {
          ...(typeof raw.description === 'string' && { description: raw.description.slice(0, MAX_TEXT) }),
          ...(Array.isArray(raw.tags) && { tags: narrowKeywords(raw.tags).slice(0, 12) }),
        }),
    ...(kind && { kind }),
    ...(section && { section }),
    ...(describedBy && { describedBy }),
    ...(typeof raw.describedFrom === 'string' && { describedFrom: raw.describedFrom }),
    ...(formerly.length > 0 && { formerly }),
    ...(i18n && { i18n }),
  }
}

function formerlyOf(raw: unknown): string[] {
  if (!Array.isArray(raw)) return []
  const texts = raw.filter(item => typeof item === 'string').map(item => item.trim().slice(0, 120))
  return [...new Set(texts.filter(Boolean))].slice(0, 50).filter(text => /^[0-9a-f]{10}#[^#\s]+$/.test(text))
}

export function narrowWords(raw: unknown): EffectWords | undefined {
  if (!isRecord(raw)) return undefined
  const words: EffectWords = {}
  for (const language of LANGS) {
    const shown = raw[language]
    if (!isRecord(shown)) continue
    const entries = Object.entries(shown).filter(
      (entry): entry is [string, string] =>
        typeof entry[1] === 'string' &&
        entry[0].trim() !== '' &&
        entry[1].trim() !== '' &&
        entry[0].length <= MAX_TEXT,
    )
    words[language] = Object.fromEntries(
      entries.slice(0, MAX_ENTRIES).map(([key, text]) => [key, text.trim().slice(0, MAX_TEXT)]),
    )
  }
  return words
}

/** What the JSON reader says about a text, with the line where it stopped when it tells a place. */
export function jsonProblem(file: string, text: string, error: unknown): EffectProblem {
  const message = error instanceof Error ? error.message : String(error)
  // Some messages quote the text itself, which may well hold the word "line".
  const words = message.replace(/".*" is not valid JSON/s, '')
  const line = /\bline (\d+)/.exec(words)?.[1]
  const position = /\bposition (\d+)/.exec(words)?.[1]
  if (line) return { file, line: Number(line), message }
  return {
    file,
    line: position ? text.slice(0, Number(position)).split('\n').length : null,
    message,
  }
}

export function stillFile(cls: string): string {
  const name = cls.replace(/[^\p{L}\p{N}._-]/gu, '_').slice(0, 80)
  return `${name || '_'}.png`
}

/** The frame that shows an effect best: late enough to be complete, early enough not to be leaving. */
export function stillFrame(frames: number, fps: number, still: boolean): number {
  if (still || frames <= 1) return 0
  const exitFrame = frames - 1 - Math.round(fps / 2)
  const frame = Math.round(Math.max(frames / 2, Math.min(frames * 0.7, exitFrame)))
  return Math.min(frames - 1, Math.max(0, frame))
}
