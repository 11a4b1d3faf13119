/*
 * Names the files inside an effect folder, makes effect ids, and reads and writes the records kept
 * there. The paths are relative to the effect's folder and are joined to it on use. What is read
 * from disk is checked before it is handed on: a record without its basic fields gives null, while
 * a bad entry among the stills is dropped alone.
 */
import { createHash, randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type EffectMeta, stillFile } from '../../../../shared/effectFormat'
import { isNumber, isRecord, type JsonRecord } from '../../../../shared/narrow'
import { readRecord } from '../../../../shared/node/readEffectFile'
import { readJson, writeJson } from '../../base/jsonFiles'

export const EFFECT_META = 'effect.json'
export const TEMPLATE = 'template.json'
export const CONTENT = 'content.json'
export const LIVE_SOURCE = 'src/Live.tsx'
/** The built player, and the page that holds it. */
export const PLAYER_FILE = 'live/live.js'
export const PLAYER_PAGE = 'live/index.html'
export const BUILD_INFO = 'live/build.json'
export const STILLS = 'preview/stills.json'

/**
 * Five random bytes give ten hex digits, the same length as the ids from `splitId`.
 */
export const newId = () => randomBytes(5).toString('hex')

/** The id of an effect type that is split off into an effect of its own: the same one on every computer. */
export const splitId = (id: string, cls: string) =>
  createHash('sha1').update(`${id}#${cls}`).digest('hex').slice(0, 10)

/**
 * Looks only at which files exist, so a folder with a broken record still counts. Template and
 * content together are enough without an `effect.json`.
 */
export function isEffectFolder(folder: string): boolean {
  const has = (file: string) => existsSync(join(folder, file))
  return has(EFFECT_META) || (has(TEMPLATE) && has(CONTENT))
}

/** For those who change a few fields and write the rest back as it was. */
export function readMeta(folder: string): (JsonRecord & { id: string }) | null {
  // The other fields are passed on unchecked, so that writing the record back loses nothing.
  const raw = readRecord(folder, EFFECT_META)
  return raw?.lumaquill === 1 && typeof raw.id === 'string' ? { ...raw, id: raw.id } : null
}

/**
 * Nothing is merged here: `meta` has to be the whole record, with `lumaquill: 1` and the id, or
 * `readMeta` answers null afterwards.
 */
export const writeEffectMeta = (folder: string, meta: EffectMeta | JsonRecord) =>
  writeJson(join(folder, EFFECT_META), meta)

export type Box = { x: number; y: number; width: number; height: number }
/**
 * Files and boxes are both keyed by class but filtered separately, so a class can have one without
 * the other.
 */
export type Stills = { key: string; files: Record<string, string>; boxes: Record<string, Box> }

export function readStills(folder: string): Stills | null {
  const raw = readJson(join(folder, STILLS))
  if (!isRecord(raw) || typeof raw.key !== 'string') return null
  // The stored name must equal the one derived from the class, so a path written into the record
  // cannot lead out of `preview`.
  const files = Object.entries(isRecord(raw.files) ? raw.files : {}).filter(
    (entry): entry is [string, string] =>
      entry[1] === stillFile(entry[0]) && existsSync(join(folder, 'preview', stillFile(entry[0]))),
  )
  const boxes = Object.entries(isRecord(raw.boxes) ? raw.boxes : {}).flatMap(
    ([cls, box]): [string, Box][] => {
      // A box counts only with all four numbers: `{ x: 1 }` is left out, and further fields are
      // not copied.
      if (!isRecord(box)) return []
      const { x, y, width, height } = box
      return isNumber(x) && isNumber(y) && isNumber(width) && isNumber(height)
        ? [[cls, { x, y, width, height }]]
        : []
    },
  )
  return { key: raw.key, files: Object.fromEntries(files), boxes: Object.fromEntries(boxes) }
}
