// Which effect is drawn over the video at each moment.
import type { Cue } from '../../../../../shared/effectFormat'
import type { ResultLine } from '../../../../../shared/server/finder'
import { cueOfType } from '../../effects/cueForLine'
import type { PackCues } from '../../gallery/usePacks'
import { cueLineId, type ResultModel, type StyleView } from './resultModel'

export type PackDrawing = {
  /** An overlay lives as long as its key. */
  key: string
  pack: string
  version: string
  /** Width by height of the effect's canvas. */
  ratio: number
  cue: Cue
}
/** A cue of an effect that keeps in step with the player: it begins `at` this time. */
export type OwnDrawing = PackDrawing & { at: number; style: string; line: string }

type Packs = ReadonlyMap<string, PackCues>
export type LineDrawing = PackDrawing | 'loading' | 'missing' | null

/** The style's effect with the words of the line; without a line, a sample of it. */
export function drawingOf(
  view: StyleView | null | undefined,
  line: ResultLine | null,
  packs: Packs,
  failures: ReadonlyMap<string, string>,
  solo = 0,
): LineDrawing {
  if (!view?.linked) return null
  const { id, cls, effect } = view.linked
  const read = packs.get(effect.pack)
  if (!read) return failures.has(effect.pack) ? 'missing' : 'loading'
  const cue = line ? cueOfType(read.cues, read.samples, cls, line) : read.samples.get(cls)
  if (!cue) return null
  return {
    key: `${line ? line.id : `solo-${solo}`}:${id}:${read.version}`,
    pack: effect.pack,
    version: read.version,
    ratio: effect.width / effect.height,
    cue,
  }
}

/** The effects' own cues, as far as they belong to lines that show. */
export function ownDrawings({ styles }: ResultModel, packs: Packs): OwnDrawing[] {
  return styles.flatMap(({ style, linked, lines }) => {
    const read = linked && packs.get(linked.effect.pack)
    if (!read) return []
    const { cls, effect } = linked
    return read.cues
      .filter(cue => cue.class === cls)
      .filter(
        ({ start, end }) => lines.length === 0 || lines.some(line => line.end > start && line.start < end),
      )
      .map(cue => ({
        key: `own:${effect.pack}:${cue.id}:${read.version}`,
        pack: effect.pack,
        version: read.version,
        ratio: effect.width / effect.height,
        cue,
        at: cue.start,
        style: style.id,
        line: cueLineId(style.id, cue),
      }))
  })
}

/** One cue of each style, in their order: the selected one, else the first that holds the time. */
export function ownAt(drawings: OwnDrawing[], selected: ResultLine | null, time: number): OwnDrawing[] {
  const shown = drawings.filter(({ cue }) => time >= cue.start && time < cue.end)
  return shown.filter(drawing => {
    const sameStyle = shown.filter(({ style }) => style === drawing.style)
    return drawing === (sameStyle.find(({ line }) => line === selected?.id) ?? sameStyle[0])
  })
}

/** The one that begins next. */
export const ownAfter = (drawings: OwnDrawing[], time: number): OwnDrawing | null =>
  drawings.reduce<OwnDrawing | null>(
    (next, drawing) => (drawing.at > time && (!next || drawing.at < next.at) ? drawing : next),
    null,
  )

/** The selected line wins over those that overlap it. */
export function lineAt(lines: ResultLine[], selected: ResultLine | null, time: number): ResultLine | null {
  const holds = ({ start, end }: ResultLine) => time >= start && time < end
  const own = selected && holds(selected) ? lines.find(({ id }) => id === selected.id) : undefined
  return own ?? lines.find(holds) ?? null
}
