// An effect that shows a piece of a picture as a still. Nobody has to write its source: the pieces differ only in
// their pictures, their places and their words.

import { copyFileSync, cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, extname, join } from 'node:path'
import { type EffectMeta, type EffectTemplate, effectLink } from '../../../shared/effectFormat'
import { ELEMENT_EFFECT, elementSpec } from '../../../shared/elementSource'
import { LAYERS_EFFECT } from '../../../shared/layersSource'
import { LETTERS } from '../../../shared/letterSource'
import { isRecord } from '../../../shared/narrow'
import { readRecord } from '../../../shared/node/readEffectFile'
import { HOWTO } from '../../../shared/projectIds'
import type { PictureElement } from '../../../shared/server/finder'
import type { NamesLanguage } from '../../bridge/account'
import { throwIfCancelled } from '../base/cancelling'
import { writeJson } from '../base/jsonFiles'
import { freeDir, safeName } from '../base/safeName'
import type { Effects } from '../effects/createEffects'
import { CONTENT, newId, TEMPLATE, writeEffectMeta } from '../effects/library/effectFiles'
import { scaffold } from '../effects/library/newEffect'
import { sourceHash } from '../effects/library/sourceHash'
import type { ElementCut, Wear } from '../kit/pictures/elementFolder'
import { effectsDir } from '../projects/projectFolders'
import { NAMES } from './finderNames'
import { ELEMENT_SECONDS, type LetterFit } from './keptElements'

export type Place = Pick<ElementCut, 'x' | 'y' | 'width' | 'height'>
export type Layer = Place & { file: string; name: string }
export type ElementParts = {
  element: PictureElement
  cut: Place & { canvas: { width: number; height: number } }
  letters: LetterFit | null
  /** Back to front. More than one makes an effect of layers. */
  layers?: Layer[]
  /** The folder of an effect of which this one is to be a copy, as it is now. */
  copied?: string | null
}

/** What a template keeps of the words as they were found, beside the values that can be changed. */
export type FoundWords = LetterFit['words'] & { colors: string[]; place: Place }

/**
 * Picks the four fields by name, so that an outline or canvas on the same object does not end up
 * in a template.
 */
export const placeOf = ({ x, y, width, height }: Place): Place => ({ x, y, width, height })

/**
 * Link, template and cue have to agree on this class; with a different one in any of them the
 * style would point at nothing.
 */
const CLASS = 'element'
export const elementLink = (effect: string) => effectLink(effect, CLASS)

const SPEC_FILE = join('src', 'spec.ts')

/** Writes the sources, over those that are there. `elementDir` holds the cut-outs and fonts. */
export function writeElement(elementDir: string, folder: string, made: ElementParts, names: NamesLanguage) {
  const { element, cut, letters, layers = [] } = made
  const words = NAMES[names]
  // One layer counts as none: its composed cut is used like that of any other element.
  const isLayered = layers.length > 1
  const single = { ...cut, name: words.picture, file: join(elementDir, `cut-${element.id}.png`) }
  const pictures = isLayered
    ? layers.map((layer, index) => ({ ...layer, key: `layer${index + 1}` }))
    : [{ ...single, key: 'picture' }]

  // Has to come first, since `src/spec.ts` is read back and rewritten below, and the files after
  // it replace what the scaffold put there.
  scaffold(folder)
  mkdirSync(join(folder, 'public'), { recursive: true })
  for (const { file, key } of pictures) copyFileSync(file, join(folder, 'public', `${key}.png`))
  writeFileSync(join(folder, 'src', 'Effect.tsx'), isLayered ? LAYERS_EFFECT : ELEMENT_EFFECT)
  if (!isLayered) {
    writeFileSync(join(folder, 'src', 'letters.ts'), LETTERS)
    const spec = join(folder, SPEC_FILE)
    writeFileSync(spec, elementSpec(readFileSync(spec, 'utf8')))
  }
  // Null without letters. The template's tokens check it again, so a font is named there only if
  // its file was copied.
  const fontFile = letters && `fonts/${safeName(letters.font.family)}${extname(letters.font.file)}`
  if (letters && fontFile) {
    mkdirSync(join(folder, 'public', 'fonts'), { recursive: true })
    copyFileSync(join(elementDir, letters.font.file), join(folder, 'public', fontFile))
  }

  // These styles are pixels. Others, such as opacity and colors, get no unit.
  const isLength = (key: string) => ['x', 'y', 'width', 'height', 'blur', 'spread'].includes(key)
  // Values with a `$` point at the tokens of the template below, and both exist only with letters.
  // If top and bottom color are the same, both use the token, so one change recolors the whole
  // word; a gradient keeps its own bottom color.
  const parts: EffectTemplate['parts'] = {
    ...Object.fromEntries(
      pictures.map(({ key, name, x, y, width, height }) => [
        key,
        { name, styles: { file: `${key}.png`, x, y, width, height, opacity: 1 } },
      ]),
    ),
    ...(letters && {
      words: {
        name: words.words,
        styles: {
          'font-family': '$font-words',
          color: '$color-words',
          'color-bottom': letters.colorBottom === letters.color ? '$color-words' : letters.colorBottom,
        },
      },
    }),
    ...partsOf(letters?.wear, words),
  }
  // Only properties that some part has a style for are listed: without letters there is no font to
  // change. The extra `words` keeps what was found in the picture, and its presence is what
  // `hasWords` looks for.
  const template: EffectTemplate & { words?: FoundWords } = {
    name: basename(folder),
    summary: '',
    canvas: { ...cut.canvas, fps: 30 },
    still: true,
    tokens:
      letters && fontFile
        ? {
            'font-words': { name: letters.font.family, value: letters.font.family, file: fontFile },
            'color-words': { name: words.properties.color, value: letters.color },
          }
        : {},
    parts,
    effects: [
      {
        class: CLASS,
        name: element.title,
        kind: element.kind,
        parts: Object.keys(parts),
      },
    ],
    properties: Object.fromEntries(
      Object.entries(words.properties)
        .filter(([key]) => Object.values(parts).some(({ styles }) => key in styles))
        .map(([key, name]) => [key, { name, ...(isLength(key) && { unit: 'px' }) }]),
    ),
    ...(letters && {
      words: { ...letters.words, colors: [letters.color, letters.colorBottom], place: placeOf(cut) },
    }),
  }
  writeJson(join(folder, TEMPLATE), template)
  const lines = letters && { lines: letters.words.lines.map(({ text }) => ({ text })) }
  // A single cue shows the element for its whole length. Without letters it has no lines.
  const cue = { id: `${CLASS}_1`, class: CLASS, start: 0, end: ELEMENT_SECONDS, ...lines }
  writeJson(join(folder, CONTENT), { cues: [cue] })
}

/** Rims come from the letters outwards. */
function partsOf(
  { rims, shadow }: Wear = { rims: [], shadow: null },
  { rim, shadow: name }: (typeof NAMES)['en'],
) {
  // Keys are numbered from 1, but the first name goes without a number: three rims become `rim1`,
  // `rim2` and `rim3`, named "rim", "rim 2" and "rim 3". The shadow follows them.
  const parts = rims.map((styles, index) => [
    `rim${index + 1}`,
    { name: index === 0 ? rim : `${rim} ${index + 1}`, styles },
  ])
  return Object.fromEntries([...parts, ...(shadow ? [['shadow', { name, styles: shadow }]] : [])])
}

/** A still whose words can be typed anew. */
export function hasWords(folder: string): boolean {
  // A folder whose template cannot be read counts as one without words.
  const template = readRecord(folder, TEMPLATE)
  return template?.still === true && isRecord(template.words)
}

/**
 * Makes the folder a copy of the effect as it is now, with the member's changes. The meta file is
 * not among the copied parts, because the copy has an id and an origin of its own.
 */
function copyElement(from: string, folder: string, title: string) {
  for (const part of ['src', 'public', CONTENT])
    cpSync(join(from, part), join(folder, part), { recursive: true })
  const template = readRecord(from, TEMPLATE) as EffectTemplate
  // New names, but the same classes, so that links and cues go on fitting.
  const types = template.effects.map(type => ({ ...type, name: title }))
  // The template's name follows the new folder, as it does for effects written from scratch.
  writeJson(join(folder, TEMPLATE), { ...template, name: basename(folder), effects: types })
}

/**
 * `elementDir` answers the folder of a project's cuts, from which pictures and fonts are copied.
 */
export type BuildDeps = {
  effects: Pick<Effects, 'buildEffect'>
  projectsRoot: () => string
  elementDir: (id: string) => string
}

/** Makes an effect folder. `begun` hears of it at once, so that a failure can be cleaned up. */
export async function buildElement(
  { effects, projectsRoot, elementDir }: BuildDeps,
  { project, style }: { project: string; style: string },
  parts: ElementParts,
  names: NamesLanguage,
  begun: (dir: string, effect: string) => void,
  signal?: AbortSignal,
): Promise<{ dir: string; effect: string }> {
  // The folder is named after the title, with a free name sought beside the effects already there.
  const dir = freeDir(effectsDir(projectsRoot()), parts.element.title)
  const effect = newId()
  mkdirSync(dir, { recursive: true })
  // Called before any file is written. The caller uses the folder to clean up, and the id to keep
  // the effect from being taken for a leftover while no style links to it.
  begun(dir, effect)
  // `unsaved` marks an effect that still belongs to its project.
  const meta: EffectMeta = {
    lumaquill: 1,
    id: effect,
    origin: { kind: 'made', project, style },
    kind: parts.element.kind,
    unsaved: true,
    ...(project === HOWTO && { keywords: ['海报', '贴纸'], describedBy: 'member' }),
  }
  // First of all: a folder without it would count as one that the member brought in.
  writeEffectMeta(dir, { ...meta, unfinished: true })
  // A copy needs neither cuts nor letters; they are passed over here.
  if (parts.copied) copyElement(parts.copied, dir, parts.element.title)
  else writeElement(elementDir(project), dir, parts, names)
  const built = await effects.buildEffect(dir)
  // The folder is left as it is; whoever got it through `begun` removes it.
  if (!built.ok) throw new Error(built.errors.join('\n'))
  // Checked after the long build, so that a cancelled effect is not marked as finished.
  throwIfCancelled(signal)
  // Has to be last. It drops `unfinished` and records the hash of the final sources, against which
  // later changes by the member are noticed. A hash taken before the sources were complete would
  // make every new effect look changed.
  writeEffectMeta(dir, { ...meta, base: sourceHash(dir) })
  return { dir, effect }
}
