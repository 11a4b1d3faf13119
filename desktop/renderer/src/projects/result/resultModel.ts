// What the result screen shows of a found result: its styles with their lines, and for each the effect that draws it
// or the look of a plain caption.

import type { Cue } from '../../../../../shared/effectFormat'
import { asList, asString, isRecord } from '../../../../../shared/narrow'
import type { ResultLine } from '../../../../../shared/server/finder'
import type { LibraryEntry, Look, PackRef } from '../../../../../shared/server/styleLibrary'
import type { GetHubResult, ResultStyle } from '../../../../bridge/videoResult'
import { isEffectLink, metaOf, splitElementId } from '../../effects/styleLibrary'

/** The effect that a style links to. */
export type StyleLink = {
  id: string
  cls: string
  title: string
  setTitle: string
  effect: PackRef
}
export type StyleView = {
  style: ResultStyle
  linked: StyleLink | null
  /** The colour of its dot, as a class. */
  dot: string
  look: Look
  /** The look was read from the video. */
  read: boolean
  lines: ResultLine[]
}
export type ResultModel = { styles: StyleView[]; byLine: ReadonlyMap<string, StyleView> }

const DOTS = [
  'bg-orange-500',
  'bg-blue-500',
  'bg-emerald-500',
  'bg-purple-500',
  'bg-pink-500',
  'bg-yellow-400',
  'bg-cyan-500',
  'bg-lime-500',
]
export const NO_STYLE_DOT = 'bg-muted-foreground/40'

export function buildModel(result: GetHubResult, library: LibraryEntry[] = []): ResultModel {
  const linesOf = new Map<string, ResultLine[]>()
  for (const line of result.lines) {
    const style = result.lineStyles[line.id]
    if (style) linesOf.set(style, [...(linesOf.get(style) ?? []), line])
  }
  const styles = result.styles.map(
    (style, index): StyleView => ({
      style,
      linked: linkedOf(library, style),
      dot: DOTS[index % DOTS.length]!,
      look: lookOfStyle(style, index),
      read: style.look !== undefined,
      lines: linesOf.get(style.id) ?? [],
    }),
  )
  return { styles, byLine: new Map(styles.flatMap(view => view.lines.map(line => [line.id, view]))) }
}

function linkedOf(library: LibraryEntry[], { effect: id }: ResultStyle): StyleLink | null {
  if (!isEffectLink(id)) return null
  const meta = metaOf(library, id)
  if (!meta?.effect) return null
  const { title, setTitle, effect } = meta
  return { id, cls: splitElementId(id).cls, title, setTitle, effect }
}

// Looks

export const REGULAR_LOOK: Look = { kind: 'regular', color: '#FFFFFF', box: true, y: 0.8, size: 0.034 }

/** The first rule that finds one of its words anywhere in the text gives the colour. */
const COLORS: [words: RegExp, color: string][] = [
  [/yellow|gold|黄/i, '#FFE14D'],
  [/pink|magenta|粉/i, '#FF5FA2'],
  [/red|红/i, '#FF4D4D'],
  [/teal|cyan|turquoise|青|蓝绿/i, '#2FD6D6'],
  [/blue|蓝/i, '#4DA3FF'],
  [/green|绿/i, '#54E07A'],
  [/orange|橙/i, '#FF9A3C'],
  [/purple|violet|紫/i, '#B07CFF'],
]
const CYCLE = ['#FFE14D', '#FF5FA2', '#2FD6D6', '#54E07A']

export function flowerLook(title: string, note: string, index: number): Look {
  const text = `${title} ${note}`
  const color = COLORS.find(([words]) => words.test(text))?.[1] ?? CYCLE[index % CYCLE.length]!
  return { kind: 'flower', color, box: false, y: 0.42, size: 0.058, stroke: '#000000' }
}

export function lookOfStyle({ kind, title, note, look }: ResultStyle, index: number): Look {
  const drawnAs = kind === 'regular' ? 'regular' : 'flower'
  if (look) return { ...look, kind: drawnAs }
  return drawnAs === 'regular' ? REGULAR_LOOK : flowerLook(title, note, index)
}

/** The colours of the looks, each with the titles of the styles that use it. */
export function colorsOf({ styles }: ResultModel): Map<string, Set<string>> {
  const users = new Map<string, Set<string>>()
  for (const { look, style } of styles) {
    for (const color of [look.color, look.box ? look.boxColor : look.stroke]) {
      if (color) users.set(color, (users.get(color) ?? new Set()).add(style.title))
    }
  }
  return users
}

const STILL_GAP_SECONDS = 1.5
export const stillTime = (times: GetHubResult['times'], index: number) =>
  times[index] ?? index * STILL_GAP_SECONDS

// Cues of effects that the member made, in place of the lines that were found

const PLAIN = ['counter', 'ring', 'name', 'title', 'text']
const CUE = 'cue:'
/** The id of the line that stands for a cue. */
export const cueLineId = (style: string, { id }: Cue) => `${CUE}${style}:${id}`
export const isCueLine = ({ id }: Pick<ResultLine, 'id'>) => id.startsWith(CUE)

export function textsOf(cue: Cue): string[] {
  const texts = [
    ...PLAIN.map(field => cue[field]),
    ...asList(cue.words).map(word => (Array.isArray(word) ? word[0] : word)),
    ...asList(cue.lines).map(line => (isRecord(line) ? line.text : line)),
  ]
  return texts.map(asString).filter(text => text.trim())
}

/** A cue that holds the same words in two of its fields says them once. */
export function cueText(cue: Cue): string {
  const words = textsOf(cue).join(' ').split(/\s+/).filter(Boolean)
  const half = words.slice(0, words.length / 2).join(' ')
  const isDouble =
    words.length >= 2 && words.length % 2 === 0 && half === words.slice(words.length / 2).join(' ')
  return isDouble ? half : words.join(' ')
}

/** The styles' own cues in place of their lines; none while the cues are not read yet. */
export function withOwnCues(result: GetHubResult, own: ReadonlyMap<string, Cue[] | null>): GetHubResult {
  if (own.size === 0) return result
  const styleOf = ({ id }: ResultLine) => result.lineStyles[id] ?? null
  const spoken = result.lines
    .map(line => ({ line, style: styleOf(line) }))
    .filter(({ style }) => style === null || !own.has(style))
  const made = [...own].flatMap(([style, cues]) =>
    (cues ?? []).map(cue => {
      const { start, end } = cue
      return { line: { id: cueLineId(style, cue), start, end, text: cueText(cue) }, style }
    }),
  )
  const all = [...spoken, ...made].sort((a, b) => a.line.start - b.line.start)
  return {
    ...result,
    lines: all.map(({ line }) => line),
    lineStyles: Object.fromEntries(all.map(({ line, style }) => [line.id, style])),
  }
}
