import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import {
  DEFAULT_CANVAS,
  type EffectCanvas,
  type EffectInfo,
  type EffectMeta,
  type EffectOrigin,
  type EffectTemplate,
  infoOf,
} from '../../../../shared/effectFormat'
import { asString, isNumber, isRecord } from '../../../../shared/narrow'
import { readEffectFile } from '../../../../shared/node/readEffectFile'
import { writeAtomic } from '../../../../shared/node/wholeFile'
import { EMPTY_EFFECT, LIVE, pointedPage, SPEC } from '../../../../shared/playerPage'
import { isProjectId } from '../../../../shared/projectIds'
import { writeJson } from '../../base/jsonFiles'
import { freeDir, safeName } from '../../base/safeName'
import { effectsDir } from '../../projects/projectFolders'
import {
  CONTENT,
  EFFECT_META,
  isEffectFolder,
  newId,
  PLAYER_PAGE,
  TEMPLATE,
  writeEffectMeta,
} from './effectFiles'
import { sourceHash } from './sourceHash'

/** Writes the sources that every effect has, over any that are there. */
export function scaffold(folder: string) {
  mkdirSync(join(folder, 'src'), { recursive: true })
  writeFileSync(join(folder, 'src', 'Live.tsx'), LIVE)
  writeFileSync(join(folder, 'src', 'spec.ts'), SPEC)
}

export function effectParent(root: string, group: string): string {
  const library = effectsDir(root)
  if (!group) return library
  const folder = join(library, safeName(group))
  return isEffectFolder(folder) ? library : folder
}

/** With a canvas the effect is begun, with a type and a cue to fill; without one it is an empty shell. */
export function newEffect(
  root: string,
  name: string,
  origin: EffectOrigin,
  group = '',
  canvas: EffectCanvas | null = null,
): { dir: string; id: string } {
  const dir = freeDir(effectParent(root, group), name || 'Effect')
  scaffold(dir)
  const id = newId()
  writeEffectMeta(dir, {
    lumaquill: 1,
    id,
    origin,
    ...(canvas && { unfinished: true }),
  } satisfies EffectMeta)
  writeJson(join(dir, TEMPLATE), {
    name: basename(dir),
    summary: '',
    canvas: canvas ?? DEFAULT_CANVAS,
    tokens: {},
    parts: {},
    properties: {},
    effects: canvas ? [{ class: 'effect', name: name || 'Effect', kind: 'other', parts: [] }] : [],
  } satisfies EffectTemplate)
  writeJson(join(dir, CONTENT), {
    cues: canvas ? [{ id: 'effect_1', class: 'effect', start: 0, end: 1, lines: [] }] : [],
  })
  writeFileSync(join(dir, 'src', 'Effect.tsx'), EMPTY_EFFECT)
  writeFileSync(join(dir, 'notes.md'), '')
  return { dir, id }
}

export function canvasAsked(raw: unknown): EffectCanvas | null {
  if (!isRecord(raw)) return null
  const { width, height, fps } = raw
  const fits = [width, height, fps].every(value => isNumber(value) && value > 0)
  if (!fits) return null
  const canvas = {
    width: Math.round(width as number),
    height: Math.round(height as number),
    fps: fps as number,
  }
  return canvas.width > 0 && canvas.height > 0 ? canvas : null
}

export function originAsked(raw: unknown): EffectOrigin {
  if (!isRecord(raw) || raw.kind !== 'made' || !isProjectId(raw.project)) return { kind: 'new' }
  const style = typeof raw.style === 'string' && { style: raw.style.slice(0, 64) }
  return { kind: 'made', project: raw.project, ...style }
}

/**
 * Gives a copied effect folder an identity of its own. Null when the original cannot tell its own: the copy then
 * keeps the copied record, and the library's next scan sees to it.
 */
export function renewEffect(copy: string, original: string): string | null {
  const file = readEffectFile(original, EFFECT_META)
  if (!file || 'problem' in file) return null
  const id = newId()
  identifyCopy(copy, id, {
    id: isRecord(file.value) ? asString(file.value.id) : '',
    name: basename(original),
    info: infoOf(file.value),
  })
  return id
}

/** The copy keeps how the original is described, and counts as unchanged from now on. */
export function identifyCopy(
  copy: string,
  id: string,
  original: { id: string; name: string; info: EffectInfo },
) {
  const { formerly: _, ...info } = original.info
  writeEffectMeta(copy, {
    lumaquill: 1,
    id,
    origin: { kind: 'copy', from: original.id, name: original.name },
    base: sourceHash(copy),
    ...info,
  } satisfies EffectMeta)
  pointPlayer(copy, id)
}

/** A built page finds its fonts and pictures under the effect's id: every operation that gives a new id calls this. */
export function pointPlayer(folder: string, id: string) {
  const file = join(folder, PLAYER_PAGE)
  if (!existsSync(file)) return
  const html = readFileSync(file, 'utf8')
  const pointed = pointedPage(html, id)
  if (pointed !== html) writeAtomic(file, pointed)
}
