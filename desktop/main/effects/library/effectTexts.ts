// Reads the records of effect folders. Whoever edits them may leave one broken for a while, and the library goes on
// with what it read last.

import { basename, dirname, join } from 'node:path'
import {
  type Cue,
  DEFAULT_CANVAS,
  type EffectCanvas,
  type EffectProblem,
  isCue,
} from '../../../../shared/effectFormat'
import type { EffectFile } from '../../../../shared/effectRecords'
import { asList, isNumber, isRecord, type JsonRecord } from '../../../../shared/narrow'
import { readEffectFile } from '../../../../shared/node/readEffectFile'
import { fileMemo } from '../../base/fileMemo'
import { CONTENT, TEMPLATE } from './effectFiles'

export type ParsedText = { value: unknown; text: string }
export type EffectTexts = {
  /** Null when the file never was readable. */
  template: ParsedText | null
  content: ParsedText | null
  problems: EffectProblem[]
}

export type EffectReader = ReturnType<typeof createEffectReader>

/** `withSavedCues` lays over a folder's content what is kept elsewhere. */
export function createEffectReader(
  withSavedCues: (folder: string, content: ParsedText | null) => ParsedText | null = (_, content) => content,
) {
  const memo = fileMemo(path => readEffectFile(dirname(path), basename(path)))
  const lastGood = new Map<string, ParsedText>()

  /** The parsed values are shared between all who ask: read them, never change them. */
  const read = (folder: string, file: string): EffectFile | null => memo(join(folder, file))

  function readFiles(folder: string): EffectTexts {
    const problems: EffectProblem[] = []
    function textOf(name: string): ParsedText | null {
      const path = join(folder, name)
      const file = memo(path)
      if (file && 'value' in file) {
        lastGood.set(path, file)
        return file
      }
      problems.push(file?.problem ?? { file: name, line: null, message: `${name} is missing` })
      return lastGood.get(path) ?? null
    }
    return { template: textOf(TEMPLATE), content: textOf(CONTENT), problems }
  }

  function readTexts(folder: string): EffectTexts {
    const texts = readFiles(folder)
    return { ...texts, content: withSavedCues(folder, texts.content) }
  }

  return { read, readFiles, readTexts }
}

// What the parsed records say. Files from elsewhere may lack any of it.

const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {})

export const templateOf = ({ template }: EffectTexts): JsonRecord => recordOf(template?.value)

export const typesOf = (texts: EffectTexts): JsonRecord[] =>
  asList(templateOf(texts).effects).filter(isRecord)

export const rawCuesOf = ({ content }: EffectTexts): unknown[] => asList(recordOf(content?.value).cues)

export const cuesOf = (texts: EffectTexts): Cue[] => rawCuesOf(texts).filter(isCue)

/** The canvas on which a type is drawn: the template's, with what the type says of its own. */
export const canvasOf = (texts: EffectTexts, type?: JsonRecord): JsonRecord => ({
  ...recordOf(templateOf(texts).canvas),
  ...recordOf(type?.canvas),
})

/** The effect's first type with its first cue: what stands for the whole effect. */
export function mainCue(texts: EffectTexts): { type: JsonRecord; cue: Cue } | null {
  const [type] = typesOf(texts)
  const cue = type && cuesOf(texts).find(one => one.class === type.class)
  return cue ? { type, cue } : null
}

export type Size = Pick<EffectCanvas, 'width' | 'height'>

const isSide = (value: unknown): value is number => isNumber(value) && value > 0

/** The last usable side among the canvases counts, so that a type's own size wins. */
export function drawnSize(...canvases: unknown[]): Size {
  const side = (name: 'width' | 'height') =>
    canvases.map(canvas => recordOf(canvas)[name]).findLast(isSide) ?? DEFAULT_CANVAS[name]
  return { width: side('width'), height: side('height') }
}
