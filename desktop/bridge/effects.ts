// The member's effects: the gallery, its groups, and what leaves it.

import type { Cue, EffectOrigin, EffectProblem, EffectSection, ElementKind } from '../../shared/effectFormat'
import type { JsonRecord } from '../../shared/narrow'
import { HOWTO } from '../../shared/projectIds'
import type { Box } from '../../shared/server/finder'
import type { NamesLanguage } from './account'
import { call, pushed } from './call'
import type { CueFormat, QueueAnswer } from './exports'

/**
 * `errors` is a list in every state, so `state` has to be read to tell a build that failed from
 * one that never ran.
 */
export type EffectBuild = { state: 'none' | 'building' | 'ok' | 'failed'; errors: string[] }
export type EffectStill = {
  cls: string
  file: string
  v: string
  box?: Box
}
/**
 * `isListed` reads four of these fields, `legacy`, `unsaved`, `cls` and `origin`, to decide
 * whether the server hears of an effect. A change to what they mean also changes what its AI may
 * choose. An empty `cls` is enough to keep an effect out.
 */
export type EffectView = {
  id: string
  name: string
  group: string
  cls: string
  typeName: string
  keywords: string[]
  description: string
  tags: string[]
  holds: string[]
  /**
   * The empty string stands here, and in `section`, where no value is known. It is falsy, but it
   * is no null: a check with `??` would let it through.
   */
  kind: ElementKind | ''
  section: EffectSection | ''
  i18n: JsonRecord
  formerly: string[]
  folder: string
  origin: EffectOrigin
  unfinished: boolean
  unsaved: boolean
  changed: boolean
  source: boolean
  summary: string
  still: boolean
  effects: number
  /** Of the first type, in pixels. */
  canvas?: { width: number; height: number }
  cues: number
  version: string
  stamp: string
  problems: EffectProblem[]
  build: EffectBuild
  stills: EffectStill[]
  createdAt: number
  legacy: boolean
}

/** The server is told of these, and its AI may choose them for a line: so Dabcast has to know the same ones. */
export const isListed = ({ legacy, unsaved, cls, origin }: EffectView) =>
  !legacy && !unsaved && cls !== '' && !(origin.kind === 'made' && origin.project === HOWTO)

/**
 * Holds no id of its own: whoever calls `galleryRead` has to remember which effect was asked for,
 * and be ready for null in place of the record.
 */
export type GalleryRead = {
  template: string
  content: string
  version: string
  problems: EffectProblem[]
  build: EffectBuild
}
export type NamedEffect = { id: string; name: string }
/** busy: it is being downloaded, exported or drawn. */
export type RemoveAnswer = 'moved' | 'busy' | 'failed'
/**
 * `ok` tells the two shapes apart, so `id` can be read only after it was checked.
 */
export type GalleryAnswer = { ok: true; id: string } | { ok: false; error: string }

/**
 * The contract spreads this object and those of the other subjects into one. A name has to be
 * unique among all of them, for of two equal names the later spread would win. The calls that
 * answer a `QueueAnswer` give the id of a task in the export queue, not a finished file.
 */
export const effectCalls = {
  galleryEffects: call<(names?: NamesLanguage) => EffectView[]>(),
  galleryRead: call<(id: string) => GalleryRead | null>(),
  gallerySave: call<(id: string, cue: Cue) => boolean>(),
  gallerySection: call<(id: string, section: EffectSection) => boolean>(),
  saveElements: call<(effects: string[]) => string[]>(),
  galleryCopy: call<(id: string, name?: string) => NamedEffect | null>(),
  galleryRename: call<(id: string, name: string) => NamedEffect | null>(),
  galleryReveal: call<(id: string) => boolean>(),
  galleryRemove: call<(id: string) => RemoveAnswer>(),
  galleryShowOutput: call<(id: string) => boolean>(),
  galleryGroupReveal: call<(name: string) => boolean>(),
  galleryGroupRename: call<(name: string, next: string) => { name: string } | null>(),
  galleryGroupRemove: call<(name: string) => boolean>(),
  galleryDownload: call<(id: string) => GalleryAnswer>(),
  galleryCancelDownload: call<(id: string) => void>(),
  galleryExport: call<(id: string, cue: Cue, kind: CueFormat) => QueueAnswer>(),
  galleryExportMany: call<(ids: string[]) => QueueAnswer>(),
  galleryExportSubtitles:
    call<(id: string, lines: { cue: Cue; at: number }[], name: string) => QueueAnswer>(),
  galleryUpload: call<(id: string) => QueueAnswer>(),
}

/**
 * On the bridge each name gets `on` and a capital letter: `effectsChanged` is heard through
 * `onEffectsChanged`, which returns a function.
 */
export const effectPushes = {
  effectsChanged: pushed<{ ids: string[] }>(),
  galleryDownloadProgress: pushed<{ id: string; progress: number }>(),
}
