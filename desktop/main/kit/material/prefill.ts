// The first draft of an effect: what was measured in the video, as values of its template and its first cue.

import type { Cue, EffectTemplate } from '../../../../shared/effectFormat'
import type { Language } from '../../../../shared/vocabulary'
import { writeJson } from '../../base/jsonFiles'
import type { StudyResult } from '../study/study'
import { type FittedFont, type ReadTextLine, variation } from '../text/readText'
import { addColor, colorReference } from './colorTokens'
import { effectFile, readEffectJson } from './effectRecords'
import { propertiesOf } from './properties'

/**
 * The times count only when both are given and to is after from; otherwise the cue keeps its own.
 */
export type PrefillOptions = {
  /** Seconds of the video in which the effect is; null when nobody said. */
  from: number | null
  to: number | null
  title: string | null
  names: Language
}
/**
 * A line whose font was found; groupsOf drops the others.
 */
type FittedLine = ReadTextLine & { font: FittedFont }

const round = (value: number, places: number) => Math.round(value * 10 ** places) / 10 ** places
const sum = (values: number[]) => values.reduce((all, value) => all + value, 0)
/**
 * With an even count this is the upper of the two middle values. The list must not be empty.
 */
const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

/**
 * A template without any parts record counts as fresh too.
 */
export const isFresh = ({ parts }: Pick<EffectTemplate, 'parts'>) => Object.keys(parts ?? {}).length === 0

/** Leaves a template alone that has parts already. */
export function prefill(dir: string, study: StudyResult, { from, to, title, names }: PrefillOptions) {
  const template = readEffectJson<EffectTemplate>(dir, 'template.json')
  if (!isFresh(template)) return
  const content = readEffectJson<{ cues: Cue[] }>(dir, 'content.json')
  // Both are the objects inside the records, so changes to them are written with the records at
  // the end.
  const [type] = template.effects
  const [cue] = content.cues
  if (!type || !cue) throw new Error('the effect has no type or no cue to fill in')

  // These come first, so that the lines of the cue can refer to them instead of adding near
  // colours again.
  for (const hex of study.own) addColor(template.tokens, hex, names)
  const groups = groupsOf(study.read?.lines ?? [])
  for (const lines of groups) {
    const { frame, font } = lines[0]!
    const free = `text-f${frame}`
    // Two fonts in one frame make two groups: the first gets text-f60, the next text-f60-1 if one
    // part exists by then.
    const key = free in template.parts ? `${free}-${Object.keys(template.parts).length}` : free
    const name = names === 'en' ? `Words at f${frame}` : `f${frame} 的字`
    template.parts[key] = { name, styles: stylesOf(lines, study.token.get(font.candidate)!) }
    type.parts.push(key)
  }
  // Properties the template already has win over the general ones.
  template.properties = { ...propertiesOf(names), ...template.properties }

  // Type and cue change together, because the cue carries the class of its type.
  if (title) {
    type.class = classOf(title)
    type.name = title
    Object.assign(cue, { id: `${type.class}_1`, class: type.class })
  }
  if (from !== null && to !== null && to > from) {
    Object.assign(cue, { start: round(from, 3), end: round(to, 3) })
  }
  // Only the group with the greatest summed height gives the cue its text; the other groups are
  // still parts of the template.
  const heightOf = (lines: FittedLine[]) => sum(lines.map(({ h }) => h))
  const largest = groups.toSorted((a, b) => heightOf(b) - heightOf(a))[0]
  if (largest) {
    // A colour reference may add a token, so this has to happen before the template is written.
    cue.lines = largest.map(({ text, color }) => ({
      text,
      color: colorReference(template.tokens, color, names),
    }))
  }
  writeJson(effectFile(dir, 'template.json'), template)
  writeJson(effectFile(dir, 'content.json'), content)
}

/** Lines of one frame and font, from the top. */
function groupsOf(lines: readonly ReadTextLine[]): FittedLine[][] {
  // The map keeps the order in which frames and fonts first appear, and with it the order of the
  // parts.
  const groups = new Map<string, FittedLine[]>()
  for (const line of lines) {
    if (!line.font) continue
    const key = `${line.frame} ${line.font.candidate.name}`
    groups.set(key, [...(groups.get(key) ?? []), line as FittedLine])
  }
  return [...groups.values()].map(group => group.sort((a, b) => a.y - b.y))
}

/**
 * Expects lines sorted from the top. Baselines 220 and 310 give a baseline of 265 and a pitch of
 * 90, from which the kit's baseline function places both lines again. The width gets 4% of room,
 * so that a small error in measuring does not make TextLine shrink the text.
 */
function stylesOf(lines: FittedLine[], token: string): Record<string, string | number> {
  const baselines = lines.map(({ font }) => font.baseline)
  const pitch = lines.length > 1 ? (baselines.at(-1)! - baselines[0]!) / (lines.length - 1) : 0
  const settings = variation(lines[0]!)
  return {
    'font-family': `$${token}`,
    ...(settings && { 'font-variation': settings }),
    'font-size': round(median(lines.map(({ font }) => font.size)), 1),
    'letter-spacing': round(median(lines.map(({ font }) => font.spacing)), 4),
    x: round(median(lines.map(({ font }) => font.center)), 1),
    baseline: round(sum(baselines) / baselines.length, 1),
    'line-pitch': round(pitch, 1),
    'max-width': Math.round(Math.max(...lines.map(({ w }) => w)) * 1.04),
  }
}

/**
 * Harbour Lights! becomes harbour-lights. A title without Latin letters or digits leaves nothing,
 * and the class is effect.
 */
const classOf = (title: string) =>
  title
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '') || 'effect'
