// An effect folder's two data files as the page reads them. Agents and members edit them at any moment, so nothing
// here fails: what does not fit is left out.
import type { Cue } from '../../../../shared/effectFormat'
import { cuesIn, recordIn } from '../../../../shared/effectRecords'
import { asList, asString, isNumber, isRecord, type JsonRecord } from '../../../../shared/narrow'
import type { Preview } from '../../../../shared/server/collection'

export type EffectModule = {
  name: string
  notes: string[]
  assets: string[]
  link: string | null
  /** The picture to lay over an asset, by the asset's path. */
  overlays: Record<string, string>
}
export type PackType = { class: string; name: string; module: EffectModule | null; canvas: JsonRecord | null }
export type PackTemplate = {
  /** Everything, for those who read parts, tokens and properties. */
  raw: JsonRecord
  name: string
  still: boolean
  canvas: JsonRecord
  effects: PackType[]
}

/** One type of an effect as the effect page offers it. */
export type EffectKind = {
  cls: string
  name: string
  count: number
  ratio: number
  /** The number of the server's clip of this type. */
  clip: number | null
  /** The address of a picture, for a type without a clip. */
  still: string | null
}

export const IMAGE = /\.(png|jpe?g|gif|webp|svg)$/i
const PORTRAIT = 9 / 16

export const stringsIn = (value: unknown): string[] => asList(value).filter(item => typeof item === 'string')

export function parseTemplate(text: string | null | undefined): PackTemplate | null {
  const raw = recordIn(text)
  if (!Array.isArray(raw?.effects)) return null
  return {
    raw,
    name: asString(raw.name),
    still: raw.still === true,
    canvas: isRecord(raw.canvas) ? raw.canvas : {},
    effects: raw.effects.flatMap(type =>
      isRecord(type) && typeof type.class === 'string' && typeof type.name === 'string'
        ? {
            class: type.class,
            name: type.name,
            module: parseModule(type.module),
            canvas: isRecord(type.canvas) ? type.canvas : null,
          }
        : [],
    ),
  }
}

function parseModule(value: unknown): EffectModule | null {
  if (!isRecord(value) || typeof value.name !== 'string') return null
  const overlays = Object.entries(isRecord(value.overlays) ? value.overlays : {})
  return {
    name: value.name,
    notes: stringsIn(value.notes),
    assets: stringsIn(value.assets),
    link: typeof value.link === 'string' ? value.link : null,
    overlays: Object.fromEntries(
      overlays.filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
    ),
  }
}

export const parseCues = (text: string | null | undefined): Cue[] => cuesIn(recordIn(text))

export function canvasRatio(template: Pick<PackTemplate, 'canvas' | 'effects'>, cls?: string | null): number {
  const own = cls ? template.effects.find(type => type.class === cls)?.canvas : null
  const { width, height }: JsonRecord = { ...template.canvas, ...own }
  return isNumber(width) && isNumber(height) && width > 0 && height > 0 ? width / height : PORTRAIT
}

/** The server's previews win, so that an effect that is not downloaded yet shows its types too. */
export function kindsOf(
  previews: readonly Preview[],
  template: PackTemplate | null,
  cues: readonly Cue[],
  stills: ReadonlyMap<string, string> = new Map(),
): EffectKind[] {
  if (previews.length > 0) {
    return previews.map(({ class: cls, name, count, width, height, clip }, index) => ({
      cls,
      name,
      count,
      ratio: width > 0 && height > 0 ? width / height : PORTRAIT,
      clip: clip ? index : null,
      still: clip ? null : (stills.get(cls) ?? null),
    }))
  }
  return (template?.effects ?? []).map(({ class: cls, name }) => ({
    cls,
    name,
    count: cues.filter(cue => cue.class === cls).length,
    ratio: canvasRatio(template!, cls),
    clip: null,
    still: stills.get(cls) ?? null,
  }))
}

export const galleryUrl = (pack: string, path: string) =>
  `ry://gallery/${pack}/${path.split('/').map(encodeURIComponent).join('/')}`

const lastAfter = (text: string, sign: string) => text.slice(text.lastIndexOf(sign) + 1)
export const fileNameOf = (path: string) => lastAfter(path, '/')

/** A picture of the effect's making belongs to the cue whose id ends like the picture's name. */
export function cueForAsset(asset: string, cues: readonly Cue[]): Cue | undefined {
  const file = fileNameOf(asset).toLowerCase()
  return cues.find(({ id }) => {
    const tail = lastAfter(id, '_').toLowerCase()
    return tail.length > 2 && file.includes(tail)
  })
}

export type CuePath = readonly (string | number)[]
export type Dye = { cue: CuePath; value: unknown }

/** A copy of the cue with other values in some of its places. */
export function dyedCue(cue: Cue, dyes: readonly Dye[]): Cue | null {
  if (dyes.length === 0) return null
  const copy = structuredClone(cue)
  for (const { cue: path, value } of dyes) {
    const holder = path
      .slice(0, -1)
      .reduce<unknown>((at, key) => (at as JsonRecord | null | undefined)?.[key as string], copy)
    if (typeof holder === 'object' && holder !== null) (holder as JsonRecord)[path.at(-1) as string] = value
  }
  return copy
}
